import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { phones, top } from './phone'
import { openProxy } from './proxy'

export interface Day {
  /** Between the phones and the office. */
  proxy: Awaited<ReturnType<typeof openProxy>>
  /** A phone behind it, with the messages tab open. Each day has accounts of its own. */
  behind(mobile: string, options?: Parameters<ReturnType<typeof phones>['as']>[1]): Promise<Page>
}

/** Each is a test on a line of its own. */
export const liveThrough = (
  { as, office }: ReturnType<typeof phones>,
  days: Record<string, (day: Day) => Promise<void>>,
) => {
  for (const [name, play] of Object.entries(days))
    test(name, async ({ onTestFinished }) => {
      const proxy = await openProxy(office())
      onTestFinished(proxy.close)
      await play({ proxy, behind: (mobile, options) => as(mobile, { address: proxy.address, ...options }) })
    })
}

/** Nobody looks at this window any more, or somebody does again. */
export const look = (page: Page, isSeen: boolean) =>
  page.evaluate(isSeen => {
    Object.defineProperty(document, 'hidden', { value: !isSeen, configurable: true })
    Object.defineProperty(document, 'visibilityState', { value: isSeen ? 'visible' : 'hidden', configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }, isSeen)
export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
export const choosePhoto = async (page: Page, meanwhile?: () => Promise<void>) => {
  await press(page, '更多')
  const [album] = await Promise.all([page.waitForEvent('filechooser'), press(page, '相册')])
  await meanwhile?.()
  await album.setFiles({ name: '舞台.png', mimeType: 'image/png', buffer: await page.screenshot() })
}
export const arrives = (page: Page, text: string) => top(page).getByText(text).first().waitFor()
