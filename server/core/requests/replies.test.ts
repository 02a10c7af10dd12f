/*
 * Runs a real server on a free port and asks twice for a sheet still being made: one gets its
 * bytes, the other fails.
 */
import fastify from 'fastify'
import { afterAll, expect, test, vi } from 'vitest'
import type { Line } from '~/model/api/service'
import { file, sendReply } from './replies'

const app = fastify()
const line = { method: 'GET' } as Line
afterAll(() => app.close())

test('a sheet is promised before it is made, and breaks off when it can’t be', async () => {
  // Requests leave their promises here in order of arrival, so `making[0]` belongs to `first` and
  // `making[1]` to `second`.
  const making: { resolve(bytes: Uint8Array): void; reject(error: Error): void }[] = []
  app.get('/sheet', (request, reply) => {
    const bytes = new Promise<Uint8Array>((resolve, reject) => making.push({ resolve, reject }))
    return sendReply(request, reply, file('考勤.xlsx', bytes), { line })
  })
  const address = `${await app.listen({ port: 0, host: '127.0.0.1' })}/sheet`
  // Answers as soon as its head is there.
  const [first, second] = [await fetch(address), await fetch(address)]
  expect(first.headers.get('content-disposition')).toContain(encodeURIComponent('考勤.xlsx'))
  making[0].resolve(new Uint8Array([80, 75]))
  expect([...new Uint8Array(await first.arrayBuffer())]).toEqual([80, 75])

  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  making[1].reject(new Error('out of memory'))
  // The head has gone out already, so the failure can't become an error reply: reading the body
  // must throw.
  await expect(second.arrayBuffer()).rejects.toThrow()
  expect(told).toHaveBeenCalledOnce()
  told.mockRestore()
})
