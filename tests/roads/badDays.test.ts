import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { phones } from '../phone'
import { openProxy } from '../proxy'

const { as, office } = phones({ worker: true })

type Proxy = Awaited<ReturnType<typeof openProxy>>
interface Day {
  /** Between the phones and the office. */
  proxy: Proxy
  /** A phone behind it, with the messages tab open. Each day has accounts of its own. */
  behind(mobile: string, options?: Parameters<typeof as>[1]): Promise<Page>
}

/** The worker holds the page: from now on the app opens without the office. */
const kept = (page: Page) => expect.poll(() => page.evaluate(async () => !!navigator.serviceWorker.controller && !!(await caches.match('/')))).toBe(true)

const days: Record<string, (day: Day) => Promise<void>> = {
  async 'the office is away, or nothing is answered at all: the app opens'({ proxy, behind }) {
    const page = await behind('13900000010')
    await kept(page)
    for (const begin of [proxy.away, () => proxy.silence({ all: true })]) {
      begin()
      await page.reload()
      await page.getByRole('button', { name: '工作台' }).waitFor()
      proxy.back()
    }
  },
}

for (const [name, play] of Object.entries(days))
  test(name, async () => {
    const proxy = await openProxy(office())
    onTestFinished(proxy.close)
    await play({ proxy, behind: (mobile, options) => as(mobile, { address: proxy.address, ...options }) })
  })
