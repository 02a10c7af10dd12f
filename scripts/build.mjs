/*
 * Runs the update of installAndStart.mjs, loaded only once node.mjs has been evaluated.
 */
import './node.mjs'

import('./installAndStart.mjs').then(({ update }) => update())
