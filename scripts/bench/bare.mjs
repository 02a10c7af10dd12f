import { join } from 'node:path'
import Database from 'better-sqlite3'
import fastify from 'fastify'
import { WebSocketServer } from 'ws'

// What the office is measured against: a route that returns ready bytes, and a relay that stores each message and passes it on.
const [, , port, folder] = process.argv
const app = fastify()
let body = ''
app.post('/body', request => ((body = request.body.text), {}))
app.get('/list', (_request, reply) => reply.type('application/json; charset=utf-8').send(body))
await app.listen({ port: Number(port), host: '127.0.0.1' })

const sql = new Database(join(folder, 'bare.db'))
sql.pragma('journal_mode = WAL')
sql.pragma('synchronous = NORMAL')
sql.exec('CREATE TABLE message (id INTEGER PRIMARY KEY, sender TEXT, receivers TEXT, content TEXT)')
const store = sql.prepare('INSERT INTO message (sender, receivers, content) VALUES (?, ?, ?)')

const sockets = new Map()
new WebSocketServer({ server: app.server }).on('connection', socket => {
  let id
  socket.on('message', text => {
    const { n, hello, to, content } = JSON.parse(text)
    if (hello) sockets.set((id = hello), socket)
    else {
      const uid = store.run(id, JSON.stringify(to), JSON.stringify(content)).lastInsertRowid
      const passed = JSON.stringify({ say: 'batch', messages: [{ uid, from: id, content }] })
      for (const person of to) sockets.get(person)?.send(passed)
    }
    socket.send(JSON.stringify({ re: n }))
  })
})
process.send('open')
