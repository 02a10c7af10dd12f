import './node.mjs'

import('./prepare.mjs').then(({ start }) => start())
