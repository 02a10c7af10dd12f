import { parseArgs } from 'node:util'
import { startVitest } from 'vitest/node'
import { buildEarlier } from './earlierServer.mjs'
import { install, stop } from './installAndStart.mjs'

install()
const {
  values: { seed = '1', each = '' },
  positionals: [commit],
} = parseArgs({ options: { seed: { type: 'string' }, each: { type: 'string' } }, allowPositionals: true })
if (!commit) stop('Say from which commit on: npm run changes -- 08d54a7a')
buildEarlier(commit)

Object.assign(process.env, { YEARS_CHANGES: '1', YEARS_FROM: commit, YEARS_SEED: seed, YEARS_EACH: each })
/** What it has found is all that anybody wants to read. */
const quiet = {
  onTestCaseResult(test) {
    for (const { stack, message } of test.result().errors ?? []) console.error(stack ?? message)
  },
}
const vitest = await startVitest('test', ['tests/years/changes.test.ts'], {
  project: 'years',
  watch: false,
  disableConsoleIntercept: true,
  reporters: [quiet],
})
await vitest.close()
