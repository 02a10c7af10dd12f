import './node.mjs'

import('./copies.mjs').then(({ backup }) => backup(process.argv[2]))
