import { appendFileSync } from 'node:fs'
import { relative } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import type { Reporter, TestCase, TestModule } from 'vitest/node'

const firstFault = (it: TestCase) => {
  const [{ message, diff, stacks = [] } = { message: '' }] = it.result().errors ?? []
  const at = stacks.find(({ file }) => file === it.module.moduleId)
  return `${at ? `, line ${at.line}` : ''}\n  ${stripVTControlCharacters(diff ?? message)
    .slice(0, 1000)
    .replaceAll('\n', '\n  ')}`
}

/** Which tests have failed, and which only passed when tried again: the last lines of `npm test` say it, for all that ran side by side. */
export default class LastWords implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]) {
    const file = process.env.LAST_WORDS
    if (!file) return
    const lines = modules.flatMap(module => {
      const place = relative(process.cwd(), module.moduleId)
      const tests = [...module.children.allTests()]
      const named = (it: TestCase) => `${place}: ${it.fullName}`
      const failed = tests.filter(it => it.result().state === 'failed')
      return [
        ...failed.map(it => `failed: ${named(it)}`),
        // Before or after its tests.
        ...(module.state() === 'failed' && !failed.length ? [`failed: ${place}`] : []),
        // Nothing else tells what was wrong with them.
        ...tests
          .filter(it => it.diagnostic()?.flaky)
          .map(it => `passed when tried again: ${named(it)}${firstFault(it)}`),
      ]
    })
    if (lines.length) appendFileSync(file, `${lines.join('\n')}\n`)
  }
}
