/*
 * Runs the example receiver from the guide as a process of its own and sends codes to it with the
 * real `smsSender`. A local server plays the provider: it records what arrives and answers with
 * whatever `status` holds at that moment. So the example in `docs/running.md` is itself under
 * test, and a change to its text can break this.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import type { Settings } from '../settings'
import { smsSender } from './sms'

const provider = 'https://sms.example.com/messages'

test('the receiver that the guide shows hands codes on, and says when the provider refuses', async () => {
  const got: unknown[] = []
  let status = 200
  const server = createServer(async (request: IncomingMessage, answer) => {
    got.push({ ...((await json(request)) as object), key: request.headers.authorization })
    answer.writeHead(status).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const portOf = () => (server.address() as AddressInfo).port

  const [, example] = /```js\n(.*?sms\.example\.com.*?)```/s.exec(readFileSync('docs/running.md', 'utf8'))!
  // Two places in the example are rewritten: the provider's address leads to the local server, and
  // `listen` prints the port that the system chose for `SMS_PORT` 0.
  const code = example
    .replace(provider, `http://127.0.0.1:${portOf()}`)
    .replace(/\.listen\((.*)\)/, '.listen($1, function () { console.log(this.address().port) })')
  const env = { ...process.env, SMS_KEY: 'ours', PROVIDER_KEY: 'theirs', SMS_PORT: '0' }
  const receiver = spawn(process.execPath, ['--input-type=module', '--eval', code], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  try {
    const [port] = (await once(receiver.stdout, 'data')) as [Buffer]
    const send = (key: string) =>
      smsSender({ sms: { url: `http://127.0.0.1:${String(port).trim()}`, key } } as Settings).send(
        '13811112222',
        '123456',
        '验证码123456',
      )
    await send('ours')
    expect(got).toEqual([{ to: '13811112222', text: '验证码123456', key: 'Bearer theirs' }])
    // The sender puts the receiver's status into its error: 403 for a wrong key, and below 502
    // when the provider answers 500.
    await expect(send('wrong')).rejects.toThrow('403')
    status = 500
    await expect(send('ours')).rejects.toThrow('502')
  } finally {
    receiver.kill()
    server.close()
  }
})
