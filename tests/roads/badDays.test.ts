import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { phones, top } from '../phone'
import { openProxy } from '../proxy'

const { as, phone, office } = phones({ worker: true })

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
  async 'the phone is full: pages open all the same, also when a release has taken the kept code away'({ proxy, behind }) {
    const page = await behind('13900000011')
    await kept(page)
    const device = await page.context().newCDPSession(page)
    await device.send('Storage.overrideQuotaForOrigin', { origin: proxy.address, quotaSize: 1 })
    const opens = async (name: string) => {
      await page.getByRole('button', { name: '工作台' }).click()
      await top(page).getByText(name, { exact: true }).click()
      await top(page).getByRole('heading', { name }).waitFor()
      await page.goBack()
    }
    await opens('汇报')
    await page.evaluate(() => caches.delete('app'))
    await device.send('Network.clearBrowserCache')
    await page.reload()
    await opens('公告')
  },
}

test('without a script of ours a browser that is too old is told so, and one whose script never comes can try again', async () => {
  const page = await phone({ worker: false })
  const outdated = page.getByText('请更新浏览器')
  await page.goto('/')
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  expect(await outdated.isVisible()).toBe(false)

  await page.route('**/assets/*.js', route => route.abort())
  await page.reload()
  const again = page.getByRole('link', { name: '点击重试' })
  expect(await again.isVisible()).toBe(false)
  await page.evaluate(() => document.getAnimations().forEach(wait => wait.finish()))
  await page.unroute('**/assets/*.js')
  await again.click()
  await page.getByRole('tab', { name: '账号密码' }).waitFor()

  // As for a browser that has never heard of it.
  await page.route(/:\d+\/$/, async route => {
    const reply = await route.fetch()
    await route.fulfill({ response: reply, body: (await reply.text()).replace('container-type', 'unheard-of') })
  })
  await page.goto('/')
  await outdated.waitFor()

  await page.unrouteAll()
  await page.addInitScript(() => Reflect.deleteProperty(AbortSignal, 'timeout'))
  await page.goto('/')
  await outdated.waitFor()
})

for (const [name, play] of Object.entries(days))
  test(name, async () => {
    const proxy = await openProxy(office())
    onTestFinished(proxy.close)
    await play({ proxy, behind: (mobile, options) => as(mobile, { address: proxy.address, ...options }) })
  })
