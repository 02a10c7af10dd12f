import { connect, createServer } from 'node:net'

/** A weak mobile line to the office: each way takes half the delay, and all that comes shares the width (bytes a second). */
export const openSlowLine = async (target, { delay, width }) => {
  const { hostname, port } = new URL(target)
  let free = 0
  const pass = (from, to, isDown) => {
    let last = 0
    const later = (work, bytes = 0) => {
      const now = Date.now()
      if (isDown) free = Math.max(free, now) + (bytes / width) * 1000
      last = Math.max(last, (isDown ? free : now) + delay / 2)
      setTimeout(work, last - now)
    }
    from.on('data', bytes => later(() => to.writable && to.write(bytes), bytes.length))
    from.on('end', () => later(() => to.end()))
    from.on('error', () => to.destroy())
  }
  const server = createServer(phone => {
    const office = connect(Number(port), hostname)
    pass(phone, office, false)
    pass(office, phone, true)
  })
  await new Promise(resolve => server.listen(0, '127.0.0.1', resolve))
  return { address: `http://127.0.0.1:${server.address().port}`, close: () => server.close() }
}
