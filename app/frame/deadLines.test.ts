/*
 * Sends through a fake XMLHttpRequest that keeps silent on the first send of an address and
 * answers the second, so a result proves that the request went out again. `sent` keeps the order
 * of all sends, emptied before each test, and fake time carries the two tests that wait for
 * doubts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cutOff } from './deadLines'
import { sendBody } from './http'

const sent: string[] = []
/** Answers what is sent a second time. */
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
    if (this.url !== 'stuck' && sent.filter(url => url === this.url).length > 1) this.onload?.()
  }
}
beforeEach(() => {
  sent.length = 0
  vi.stubGlobal('XMLHttpRequest', Request)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('on a line that has died everything goes out again, but for what was given up', async () => {
  const leaving = new AbortController()
  const [wanted, left] = [sendBody('wanted', {}), sendBody('left', { signal: leaving.signal })]
  leaving.abort()
  cutOff()
  await expect(wanted).resolves.toMatchObject({ data: 'there' })
  await expect(left).rejects.toMatchObject({ reason: 'cancelled' })
  expect(sent).toEqual(['wanted', 'left', 'wanted'])
})

test('the office answers beside it: what stays silent goes out once more, unless it must not be repeated', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', async () => new Response())
  const page = sendBody('page', {})
  void sendBody('order', { method: 'POST' })
  // `look` asks at 2 s, is answered at once, and `renewSilent` pauses 2 s more: `page` goes out
  // again at 4 s.
  await vi.advanceTimersByTimeAsync(5000)
  await expect(page).resolves.toMatchObject({ data: 'there' })
  // An office that takes its time isn't asked again and again.
  void sendBody('report', {})
  // The doubts about `report` begin at 7 s, 5 s after those that renewed `page`; within 20 s
  // nothing is renewed again.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sent).toEqual(['page', 'order', 'page', 'report'])
})

test('an office that is too busy for everybody is asked again less and less often', async () => {
  vi.useFakeTimers()
  // The tests above have doubled `caution`; fresh modules begin at 3 s again.
  vi.resetModules()
  const [{ sendBody }, { cutOff, watchLine }] = [await import('./http'), await import('./deadLines')]
  watchLine({ check: patience => !!setTimeout(cutOff, patience), alive() {} })
  void sendBody('stuck', {})
  const after = async (seconds: number) => {
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return sent.length
  }
  // Each round is 2 s of quiet plus a patience of 3, 6, 12 and again 12 s, its limit: sends follow
  // at 5, 13, 27 and 41 s, just before the counts at 6, 14, 28 and 42 s.
  expect([await after(6), await after(8), await after(14), await after(14)]).toEqual([2, 3, 4, 5])
})
