import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'

interface Shown {
  title: string
  tag: string
  close(): void
}

/** The app's worker, with what its phone shows. */
const openWorker = () => {
  let shown: Shown[] = []
  const heard: Record<string, (event: object) => void> = {}
  const registration = {
    getNotifications: async () => [...shown],
    async showNotification(title: string, { tag }: { tag: string }) {
      const made: Shown = { title, tag, close: () => (shown = shown.filter(it => it !== made)) }
      shown = [...shown.filter(it => it.tag !== tag), made]
    },
  }
  const self = { registration, addEventListener: (name: string, hear: () => void) => (heard[name] = hear) }
  const code = readFileSync(fileURLToPath(new URL('../app/public/worker.js', import.meta.url)), 'utf8')
  runInNewContext(code, { self, location: { origin: '' }, AbortController })
  return {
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
