import { expect, test, vi } from 'vitest'
import { cutOff, sendBody } from './http'

test('on a line that has died everything goes out again, but for what was given up', async () => {
  const sent: string[] = []
  class Request {
    upload = {}
    status = 200
    responseText = '"there"'
    url = ''
    onload?: () => void
    open(_: string, url: string) {
      this.url = url
    }
    abort() {}
    send() {
      sent.push(this.url)
      if (sent.filter(url => url === this.url).length > 1) this.onload?.()
    }
  }
  vi.stubGlobal('XMLHttpRequest', Request)
  const leaving = new AbortController()
  const [wanted, left] = [sendBody('wanted', {}), sendBody('left', { signal: leaving.signal })]
  leaving.abort()
  cutOff()
  await expect(wanted).resolves.toMatchObject({ data: 'there' })
  await expect(left).rejects.toMatchObject({ reason: 'cancelled' })
  expect(sent).toEqual(['wanted', 'left', 'wanted'])
  vi.unstubAllGlobals()
})
