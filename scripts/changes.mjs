/*
 * Builds the servers of one or two commits, then runs the changes test through Vitest with a
 * reporter that prints errors alone. The environment carries the options to the test, so it is
 * filled before Vitest starts.
 */
import { parseArgs } from 'node:util'
import { startVitest } from 'vitest/node'
import { buildEarlier } from './earlierServer.mjs'
import { install, stop } from './installAndStart.mjs'

install()
const {
  values: { seed = '1', each = '' },
  positionals: commits,
} = parseArgs({ options: { seed: { type: 'string' }, each: { type: 'string' } }, allowPositionals: true })
if (commits.length < 1 || commits.length > 2)
  stop('Say from which release on, and which one was in between, if any: npm run changes -- 08d54a7a df324331')
buildEarlier(commits)

// Two commits become "a,b", in the order of their folders 0 and 1 from buildEarlier.
Object.assign(process.env, { YEARS_CHANGES: '1', YEARS_FROM: commits.join(), YEARS_SEED: seed, YEARS_EACH: each })
/** What it has found is all that anybody wants to read. */
const quiet = {
  onTestRunEnd(modules, lost) {
    // Passed tests may have no errors at all, hence the empty list.
    const ofTests = modules.flatMap(it => [...it.children.allTests()].flatMap(test => test.result().errors ?? []))
    for (const { stack, message } of [...lost, ...modules.flatMap(it => it.errors()), ...ofTests])
      console.error(stack ?? message)
  },
}
const vitest = await startVitest('test', ['tests/years/changes.test.ts'], {
  project: 'years',
  watch: false,
  disableConsoleIntercept: true,
  reporters: [quiet],
})
await vitest.close()
