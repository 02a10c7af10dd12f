import { isMainThread } from 'node:worker_threads'
import './clock.mjs'

// Loaded before an office that a test has started: it ends with its test, however that does.
if (isMainThread) process.stdin.resume().once('end', () => process.exit())
