import { type AddressInfo, createServer, type Socket } from 'node:net'
import { Aedes } from 'aedes'
import { connect } from 'mqtt'

/** A broker as a company has one, and a gateway that speaks for its devices. */
export const openBroker = async () => {
  const broker = await Aedes.createBroker()
  const server = createServer(broker.handle)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const lines = new Set<Socket>()
  server.on('connection', line => lines.add(line))
  const url = `mqtt://127.0.0.1:${port}`
  const gateway = connect(url, { reconnectOnConnackError: true })
  const heard: [topic: string, message: unknown][] = []
  gateway.on('message', (topic, bytes) => heard.push([topic, JSON.parse(bytes.toString())]))
  await new Promise<void>(resolve => gateway.once('connect', () => resolve()))
  await gateway.subscribeAsync('hear/#')
  return {
    url,
    broker,
    heard,
    say: (topic: string, said: object, { retain = false } = {}) =>
      void gateway.publish(topic, JSON.stringify(said), { retain }),
    leave() {
      server.close()
      for (const line of lines) line.destroy()
      lines.clear()
    },
    /** At first it is busy. */
    async comeBack() {
      const tried = new Set<string>()
      broker.authenticate = ({ id }, _user, _password, answer) => {
        if (tried.has(id)) return answer(null, true)
        tried.add(id)
        answer(Object.assign(new Error('busy'), { returnCode: 3 as const }), null)
      }
      await new Promise<void>(resolve => server.listen(port, '127.0.0.1', resolve))
    },
    async close() {
      await gateway.endAsync(true)
      await new Promise<void>(resolve => broker.close(() => resolve()))
      server.close()
    },
  }
}
