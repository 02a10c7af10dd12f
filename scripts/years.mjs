import { spawn } from 'node:child_process'
import { availableParallelism } from 'node:os'
import { parseArgs } from 'node:util'
import { buildEarlier } from './earlierServer.mjs'
import { install } from './installAndStart.mjs'

install()
const { values } = parseArgs({
  options: {
    minutes: { type: 'string' },
    seed: { type: 'string' },
    only: { type: 'string' },
    side: { type: 'string' },
    from: { type: 'string' },
    beside: { type: 'string' },
  },
})
const { seed, only = '', from = '', beside = '' } = values
const minutes = values.minutes ?? (seed ? '0' : '1')
// One seed is lived through once; new ones go on side by side, each telling its own story.
const side = Number(values.side ?? (minutes === '0' ? 1 : Math.max(1, Math.floor(availableParallelism() / 2))))
const first = Number(seed ?? Math.floor(Math.random() * 1e6) * 1000)

// Its office is updated in the middle of the story; what that works out of a day the rules of `beside` are asked, too.
if (from || beside) buildEarlier(from ? [from] : [], beside)

const live = at =>
  new Promise(done => {
    const env = {
      ...process.env,
      YEARS_SEED: String(first + at * 100_000_000),
      YEARS_MINUTES: minutes,
      YEARS_ONLY: only,
      YEARS_FROM: from,
      YEARS_BESIDE: beside,
    }
    const child = spawn('npx', ['--no-install', 'vitest', 'run', '--project', 'years'], {
      env,
      shell: process.platform === 'win32',
    })
    const said = []
    for (const stream of [child.stdout, child.stderr]) stream.on('data', text => said.push(text))
    child.on('exit', status => {
      console.log(Buffer.concat(said).toString())
      done(status)
    })
  })
const results = await Promise.all(Array.from({ length: side }, (_, at) => live(at)))
process.exitCode = results.some(status => status !== 0) ? 1 : 0
