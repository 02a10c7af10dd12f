/*
 * Runs a backup to the given target, after loading `node.mjs`.
 */
import './node.mjs'

import('./backupCopies.mjs').then(({ backup }) => backup(process.argv[2]))
