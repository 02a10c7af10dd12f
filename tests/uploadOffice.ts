import { existsSync } from 'node:fs'
import { Agent, request as ask } from 'node:http'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll } from 'vitest'
import { openTestOffice } from './office'

const agent = new Agent({ keepAlive: true, maxSockets: 1 })

export const formOf = (size: number, name = '图.png', fields: Record<string, string> = {}) => {
  const form = new FormData()
  for (const [key, value] of Object.entries(fields)) form.append(key, value)
  form.append('file', new Blob([new Uint8Array(size)], { type: 'image/png' }), name)
  return form
}

/** An office to which people send files. */
export const uploadOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => void (office = await openTestOffice()))
  afterAll(() => office.close())

  return {
    office: () => office,
    /** Over one connection, as a phone's requests may come. */
    async send(mobile: string, body: FormData, path = '/api/v1/attachment/upload') {
      const form = new Response(body)
      const bytes = Buffer.from(await form.arrayBuffer())
      const headers = {
        authorization: `Bearer ${office.token(mobile)}`,
        'content-type': form.headers.get('content-type')!,
        'content-length': bytes.length,
      }
      return new Promise<{ code: number; msg: string; data: { id: number; url: string } }>((resolve, reject) => {
        const sent = ask(
          office.address + path,
          { method: 'POST', headers, agent },
          reply => void text(reply).then(said => resolve(JSON.parse(said))),
        )
        sent.on('error', reject)
        sent.end(bytes)
      })
    },
    isThere(id: number) {
      const found = office.office.files.attachments.get(id)
      return !!found && existsSync(office.office.files.path(found))
    },
  }
}
