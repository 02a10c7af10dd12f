import { build, install, readSettings } from './prepare.mjs'

readSettings()
install()
build({ beside: true })
