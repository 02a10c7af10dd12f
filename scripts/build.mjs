import './node.mjs'

import('./prepare.mjs').then(({ update }) => update())
