import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'

interface Shown {
  title: string
  tag: string
  close(): void
}

const address = 'https://office'
type Files = Record<string, string>

/** The app's worker, with what its phone shows and keeps, and an office that may be slow or away. */
const openWorker = (office: { files: Files; delay?: number } = { files: {} }) => {
  let shown: Shown[] = []
  const heard: Record<string, (event: object) => void> = {}
  const registration = {
    getNotifications: async () => [...shown],
    async showNotification(title: string, { tag }: { tag: string }) {
      const made: Shown = { title, tag, close: () => (shown = shown.filter(it => it !== made)) }
      shown = [...shown.filter(it => it.tag !== tag), made]
    },
  }
  const kept = new Map<string, Response>()
  const full = (asked: string | { url: string }) => new URL(typeof asked === 'string' ? asked : asked.url, address).href
  const match = async (asked: string | { url: string }) => kept.get(full(asked))?.clone()
  const cache = {
    match,
    keys: async () => [...kept.keys()].map(url => ({ url })),
    put: async (asked: string | { url: string }, reply: Response) => void kept.set(full(asked), reply),
    delete: async (asked: string) => kept.delete(full(asked)),
  }
  const sleep = (ms: number) => new Promise(done => setTimeout(done, ms))
  const fetch = async (asked: string | { url: string }) => {
    const { files, delay = 0 } = office
    if (delay === Infinity) throw new TypeError('no network')
    await sleep(delay)
    const { pathname } = new URL(full(asked))
    const type = pathname === '/' ? 'text/html' : 'text/javascript'
    return new Response(files[pathname], { status: pathname in files ? 200 : 404, headers: { 'content-type': type } })
  }
  const self = { registration, addEventListener: (name: string, hear: () => void) => (heard[name] = hear) }
  const code = readFileSync(fileURLToPath(new URL('../app/public/worker.js', import.meta.url)), 'utf8')
  const caches = { open: async () => cache, match }
  const phone = { caches, fetch, Response, URL, AbortController, setTimeout }
  runInNewContext(code, { self, location: { origin: address }, ...phone })
  return {
    /** What comes for a page or its code, and whatever the worker does behind it. */
    async get(path: string) {
      let reply: Promise<Response> | undefined
      const work: Promise<unknown>[] = []
      const request = { url: full(path), method: 'GET', mode: path === '/' ? 'navigate' : 'cors' }
      heard.fetch({
        request,
        respondWith: (its: Promise<Response>) => (reply = its),
        waitUntil: (its: Promise<unknown>) => work.push(its),
      })
      const text = await reply!.then(it => it.text()).catch(() => 'no network')
      return { text, settled: Promise.all(work) }
    },
    push: (tag: string, title = tag) =>
      new Promise(done =>
        heard.push({ data: { json: () => ({ title, text: '', tag, opens: '/' }) }, waitUntil: done }),
      ).then(work => work),
    titles: () => shown.map(({ title }) => title),
  }
}

test('from the tenth on, notices of the office are gathered; a phone keeps room for chats, calls and alarms', async () => {
  const { push, titles } = openWorker()
  for (const tag of ['chat', 'alarm 1']) await push(tag)
  for (let at = 1; at <= 9; at++) await push(`/pages/index/noticeDetails ${at}`, `第${at}件`)
  await push('/pages/index/noticeDetails 9', '第9件再次')
  expect(titles()).toHaveLength(11)
  await push('/pages/index/noticeDetails 10', '第10件')
  expect(titles()).toEqual(['chat', 'alarm 1', '9条新通知', '第10件'])
  await push('/pages/index/noticeDetails 11', '第11件')
  await push('call')
  expect(titles()).toEqual(['chat', 'alarm 1', '10条新通知', '第11件', 'call'])
})

const release = (number: number, added: Files = {}): Files => ({
  '/': `<div id="app"></div><script src="/assets/index-0000000${number}.js"></script>`,
  [`/assets/index-0000000${number}.js`]: `import"./shared-0000000${number}.js";d=["assets/Patrol-0000000${number}.js","assets/Rare-0000000${number}.js"]`,
  [`/assets/shared-0000000${number}.js`]: 'shared',
  [`/assets/Patrol-0000000${number}.js`]: `patrol ${number}`,
  [`/assets/Rare-0000000${number}.js`]: 'rare',
  ...added,
})
const old = release(1)
const used = ['/', '/assets/index-00000001.js', '/assets/shared-00000001.js', '/assets/Patrol-00000001.js']

test.each([
  { it: 'the same release', files: old, delay: 0, now: 1 },
  { it: 'the same release, slowly', files: old, delay: 5000, now: 1 },
  { it: 'no network', files: old, delay: Infinity, now: 1 },
  { it: 'a new release', files: release(2), delay: 0, now: 2 },
  { it: 'a new release, slowly', files: release(2), delay: 5000, now: 2 },
  { it: 'a release that is gone before all of it came', files: { '/': release(2)['/'] }, delay: 0, now: 1 },
])('after $it the app opens without a network, with all that this phone had', async ({ files, delay, now }) => {
  vi.useFakeTimers()
  const office: Parameters<typeof openWorker>[0] = { files: old }
  const { get } = openWorker(office)
  const visit = async (path: string) => {
    const visited = get(path).then(async ({ text, settled }) => (await settled, text))
    await vi.runAllTimersAsync()
    return visited
  }
  for (const path of used) await visit(path)
  Object.assign(office, { files, delay })
  await visit('/')
  office.delay = Infinity
  const page = await visit('/')
  expect(page).toBe(release(now)['/'])
  for (const path of Object.keys(release(now)).filter(path => !path.includes('Rare')))
    expect(await visit(path)).toBe(release(now)[path])
  // It may still run with what it began with.
  expect(await visit('/assets/Patrol-00000001.js')).toBe('patrol 1')
  expect(await visit(`/assets/Rare-0000000${now}.js`)).toBe('no network')
  vi.useRealTimers()
})
