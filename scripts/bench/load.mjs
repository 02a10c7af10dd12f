import { connect } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { parentPort } from 'node:worker_threads'
import { WebSocket } from 'ws'

/** Each person asks over a bare connection, for the next reply once they have the last: this costs far less than the server's part. */
const requests = async ({ port, path, tokens, ms }) => {
  let done = 0
  const lines = await Promise.all(
    tokens.map(
      token =>
        new Promise(resolve => {
          const question = `GET ${path} HTTP/1.1\r\nhost: bench\r\nauthorization: Bearer ${token}\r\n\r\n`
          const socket = connect(port, '127.0.0.1', () => resolve({ socket, question }))
          let got = 0
          let whole = 0
          socket.on('data', bytes => {
            // A line's replies are all alike: the first one tells how long they are.
            if (!whole) whole = bytes.indexOf('\r\n\r\n') + 4 + Number(/content-length: (\d+)/i.exec(bytes)[1])
            got += bytes.length
            if (got < whole) return
            got -= whole
            done++
            socket.write(question)
          })
        }),
    ),
  )
  // A client that sleeps has to be woken by the server's own write, which then costs more than its answer.
  let isAwake = true
  const stayAwake = () => isAwake && setImmediate(stayAwake)
  stayAwake()
  for (const { socket, question } of lines) socket.write(question)
  await sleep(300)
  done = 0
  await sleep(ms)
  const counted = done
  isAwake = false
  for (const { socket } of lines) socket.destroy()
  return counted / (ms / 1000)
}

const isAnswer = bytes => bytes[2] === 114 // {"re…

const open = async ({ port, isOffice }, { id, token }, hear = () => {}) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/im`)
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
  let answered
  let n = 0
  socket.on('message', bytes => (isAnswer(bytes) ? answered?.() : hear(bytes)))
  const ask = question =>
    new Promise(resolve => {
      answered = resolve
      socket.send(JSON.stringify({ n: ++n, ...question }))
    })
  await ask(
    isOffice
      ? { ask: 'hello', token, clientId: id, platform: 2, position: Date.now() * 1000, records: Date.now() }
      : { hello: id },
  )
  const run = Math.random()
  return {
    close: () => socket.close(),
    send: (conversation, to, text) => {
      const content = { type: 1, searchableContent: text }
      return ask(isOffice ? { ask: 'send', key: `${run}.${n}`, conversation, content } : { to, content })
    },
  }
}

/** No office loses thousands within the same turn. */
const hangUp = async lines => {
  for (const [at, line] of lines.entries()) {
    line.close()
    if (at % 20 === 0) await sleep(2)
  }
  await sleep(500)
}

/** Each writer sends the next message once the last is acknowledged; answers deliveries to others and acknowledged messages a second. */
const messages = async ({ target, readers, writers, ms }) => {
  let heard = 0
  let sent = 0
  let isOver = false
  const listening = await Promise.all(readers.map(login => open(target, login, () => heard++)))
  const writing = await Promise.all(writers.map(({ login }) => open(target, login)))
  await sleep(700)
  const work = writing.map(async ({ send }, at) => {
    const { conversation, to } = writers[at]
    while (!isOver) {
      await send(conversation, to, '今天的演出设备已经检查完毕，可以开始。')
      sent++
    }
  })
  await sleep(300)
  heard = sent = 0
  await sleep(ms)
  const counted = { heard: heard / (ms / 1000), sent: sent / (ms / 1000) }
  isOver = true
  await Promise.all(work)
  for (const line of [...listening, ...writing]) line.close()
  return counted
}

/** Times from writer to reader, in ms, while each pair talks at leisure. */
const quiet = async ({ target, pairs, every, ms }) => {
  const times = []
  const lines = await Promise.all(
    pairs.map(async ([writer, reader]) => [
      await open(target, writer),
      await open(target, reader, bytes => {
        const [, at] = /"searchableContent":"([\d.]+)"/.exec(bytes) ?? []
        if (at) times.push(performance.now() - at)
      }),
    ]),
  )
  await sleep(1500)
  const end = performance.now() + ms
  await Promise.all(
    lines.map(async ([{ send }], at) => {
      await sleep(Math.random() * every)
      const to = pairs[at][1].id
      while (performance.now() < end) {
        await Promise.all([send({ type: 0, target: to, line: 0 }, [to], String(performance.now())), sleep(every)])
      }
    }),
  )
  await hangUp(lines.flat())
  return times
}

/** Some write to one chat, all together so many messages in this time. */
const greet = async ({ target, writers, conversation, count, ms }) => {
  const lines = await Promise.all(writers.map(login => open(target, login)))
  const begun = performance.now()
  for (let at = 0; at < count; at++) {
    await sleep(Math.max(0, begun + (at * ms) / count - performance.now()))
    await lines[at % lines.length].send(conversation, [], `新年快乐，万事如意！${at}`)
  }
  await hangUp(lines)
  return `！${count - 1}`
}

let idle = []
const stay = async ({ target, logins }) => {
  for (let at = 0; at < logins.length; at += 50)
    idle.push(...(await Promise.all(logins.slice(at, at + 50).map(login => open(target, login)))))
  return idle.length
}
const leave = () => {
  idle.forEach(({ close }) => close())
  idle = []
}

const works = { requests, messages, quiet, greet, stay, leave }
parentPort.on('message', async ({ work, given }) => parentPort.postMessage(await works[work](given)))
