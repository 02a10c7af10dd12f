import { spawn } from 'node:child_process'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { build, install } from './installAndStart.mjs'

install()
// `npm run bench thread` does this part alone, with a build of its own; one more word chooses requests.
const { benchThread } = await import('./bench/thread.mjs')
if (process.argv[2] === 'thread') {
  process.exit(await benchThread(26_000 + Math.floor(Math.random() * 2000), process.argv[3]))
}
build()
const { runnerImport } = await import('vite')
const { module: office } = await runnerImport(resolve('scripts/bench/fill.ts'), {
  logLevel: 'error',
  resolve: { alias: { '~': resolve('.') } },
  // As in the server's own build.
  environments: { inline: { resolve: { noExternal: ['chinese-days'] } } },
})

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const port = 26_000 + Math.floor(Math.random() * 2000)
const barePort = port + 2000
const children = []
const median = values => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]
const sum = values => values.reduce((all, one) => all + one, 0)

/** Goals missed by more than a fifth: the bench fails with them. */
const far = []
let above = ''
/** `goal` is a limit: at most so much, or at least when it is a share. */
const tell = (what, value, unit = '', goal, isLeast = false) => {
  const missed = goal !== undefined && (isLeast ? value < goal : value > goal)
  if (!what.startsWith(' ')) above = what
  if (isLeast ? value < goal * 0.8 : value > goal * 1.2) far.push(what === above ? what : above + what.slice(1))
  const shown = value >= 100 ? Math.round(value).toLocaleString('en') : value.toFixed(value < 10 ? 2 : 1)
  console.log(
    `${missed ? '✗' : ' '} ${what.padEnd(58)} ${shown.padStart(9)} ${unit.padEnd(5)}${goal === undefined ? '' : ` goal: ${isLeast ? 'at least' : 'at most'} ${goal}`}`,
  )
}

// It tells its memory on request, garbage taken away.
const memory = "data:text/javascript,process.on('message',()=>{gc();gc();process.send(process.memoryUsage().rss)})"
const open = async (data = 'data') => {
  const begun = performance.now()
  const child = spawn(process.execPath, ['--expose-gc', '--import', memory, 'dist/server/main.js'], {
    env: {
      ...process.env,
      PORT: String(port),
      DATA_DIR: join(folder, data),
      DEMO_PASSWORD: 'halvo-demo',
      DEMO: '1',
      TLS_CERT: '',
    },
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  })
  children.push(child)
  await new Promise(resolve =>
    child.stdout.on('data', text => String(text).includes('The office is open') && resolve()),
  )
  return { child, ms: performance.now() - begun }
}
const close = child =>
  new Promise(resolve => {
    child.once('exit', resolve)
    child.kill()
  })

const workers = Array.from({ length: 4 }, () => new Worker(new URL('bench/load.mjs', import.meta.url)))
const ask = (worker, work, given) =>
  new Promise(resolve => {
    worker.once('message', resolve)
    worker.postMessage({ work, given })
  })
/** The work, shared among all workers. */
const all = (work, given) =>
  Promise.all(
    workers.map((worker, at) =>
      ask(
        worker,
        work,
        given(list => list.filter((_, n) => n % workers.length === at)),
      ),
    ),
  )

/**
 * Both by turns, so that a busy machine slows both; the middle of the ratios counts, that of nine where the first
 * three miss the goal. In the first round both still warm up.
 */
const compare = async (what, unit, measure) => {
  const goal = 0.5
  const rounds = []
  const share = () => median(rounds.map(([ours, bare]) => ours / bare))
  const go = async times => {
    for (let round = 0; round < times; round++) rounds.push([await measure(true), await measure(false)])
  }
  await go(4)
  rounds.shift()
  if (share() < goal) await go(6)
  const [ours, bare] = [0, 1].map(side => median(rounds.map(round => round[side])))
  tell(what, ours, unit)
  tell('  as a share of the bare server', share(), '', goal, true)
  return bare
}

const target = isOffice => ({ port: isOffice ? port : barePort, isOffice })

const benchServer = async () => {
  const members = 100
  const { logins, sessions, list, groupId } = await office.fill(join(folder, 'data'), 1000, members, 300)
  const { child, ms } = await open()
  tell('start with 1,000 more people', ms, 'ms', 1500)

  const bare = spawn(process.execPath, ['scripts/bench/bare.mjs', String(barePort), folder], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  children.push(bare)
  await new Promise(resolve => bare.once('message', resolve))

  const reply = await fetch(`http://127.0.0.1:${port}${list}`, { headers: { authorization: `Bearer ${sessions[0]}` } })
  const text = await reply.text()
  if (JSON.parse(text).data?.records.length !== 10) throw new Error(`no page of ten: ${text.slice(0, 200)}`)
  await fetch(`http://127.0.0.1:${barePort}/body`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ text }),
  })
  await compare('a page of ten out of 300 notices', '/s', async isOffice =>
    sum(
      await all('requests', mine => ({
        port: isOffice ? port : barePort,
        path: isOffice ? list : '/list',
        tokens: mine(sessions),
        ms: 1500,
      })),
    ),
  )

  const pairs = Array.from({ length: 100 }, (_, at) => [logins[at * 2], logins[at * 2 + 1]])
  await compare('messages in 100 pairs, each after the last one’s answer', '/s', async isOffice => {
    const counted = await all('messages', mine => ({
      target: target(isOffice),
      readers: mine(pairs).map(([, reader]) => reader),
      writers: mine(pairs).map(([login, { id }]) => ({
        login,
        conversation: { type: 0, target: id, line: 0 },
        to: [id],
      })),
      ms: 1500,
    }))
    return sum(counted.map(({ sent }) => sent))
  })

  const crowd = logins.slice(200, 200 + members)
  const chat = { type: 1, target: groupId, line: 0 }
  await compare(`deliveries to a group of ${members}, ten of them writing`, '/s', async isOffice => {
    const counted = await all('messages', mine => ({
      target: target(isOffice),
      readers: mine(crowd.slice(10)),
      writers: mine(crowd.slice(0, 10)).map(login => ({ login, conversation: chat, to: crowd.map(({ id }) => id) })),
      ms: 1500,
    }))
    return sum(counted.map(({ heard }) => heard))
  })

  const times = await all('quiet', mine => ({ target: target(true), pairs: mine(pairs), every: 200, ms: 3000 }))
  tell('from one to the other at 500 messages a second', median(times.flat()), 'ms', 8)

  await close(child)
  const rested = (await open()).child
  const used = () => new Promise(resolve => rested.once('message', resolve).send('memory'))
  const stay = async some => {
    await all('stay', mine => ({ target: target(true), logins: mine(some) }))
    await sleep(2500)
    return used()
  }
  // The first ones also pay for what the server reads once.
  const before = await stay(logins.slice(0, 200))
  const after = await stay(logins.slice(200))
  tell('memory for 1,000 idle connections', ((after - before) / 1e6 / (logins.length - 200)) * 1000, 'MB', 25)
  await all('leave', () => ({}))
  await close(rested)

  return benchThread(port)
}

try {
  const first = await open()
  tell('first start, with the demo', first.ms, 'ms', 3000)
  await close(first.child)
  cpSync(join(folder, 'data'), join(folder, 'phone'), { recursive: true })
  // `npm run bench server` and `npm run bench phone` do one half.
  if (process.argv[2] !== 'phone') process.exitCode = await benchServer()
  if (process.argv[2] !== 'server') {
    const chats = office.fillChats(join(folder, 'phone'), 1000, 10_000)
    await open('phone')
    const { benchPhone } = await import('./bench/phone.mjs')
    const conversation = { type: 1, target: 'crowd', line: 0 }
    const greet = () =>
      ask(workers[0], 'greet', { target: target(true), writers: chats.crowd, conversation, count: 500, ms: 30_000 })
    const runs = []
    // One odd moment of the machine decides nothing: what misses a goal is measured twice more, and the middle counts.
    while (!runs.length || (runs.length < 3 && Object.values(runs[0]).some(({ value, goal }) => value > goal)))
      runs.push(await benchPhone(`http://127.0.0.1:${port}`, chats, greet))
    for (const [what, { unit, goal }] of Object.entries(runs[0]))
      tell(what, median(runs.map(run => run[what].value)), unit, goal)
  }
} finally {
  workers.forEach(worker => worker.terminate())
  children.forEach(child => child.kill())
  await sleep(200)
  rmSync(folder, { recursive: true, force: true })
}
if (far.length) {
  console.log(`\nMissed by more than a fifth: ${far.join('; ')}`)
  process.exitCode = 1
}
