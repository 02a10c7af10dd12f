import './node.mjs'

// Imported only after the check, so an old Node doesn't meet newer syntax first.
import('./installAndStart.mjs').then(({ start }) => start())
