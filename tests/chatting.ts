import type { Page } from 'playwright-core'
import { top } from './phone'

export const field = (page: Page) => top(page).getByRole('textbox', { name: '消息', exact: true })
export const say = async (page: Page, text: string) => {
  await field(page).fill(text)
  await page.getByRole('button', { name: '发送', exact: true }).click()
}
/** Opens the chat with somebody, or founds a group. */
export const chatWith = async (page: Page, ...names: string[]) => {
  await page.getByRole('button', { name: '更多操作' }).click()
  await page.getByRole('button', { name: '发起单位群聊' }).click()
  for (const name of names) {
    await top(page).getByPlaceholder('搜索').fill(name)
    await top(page).getByRole('checkbox', { name }).click()
  }
  await page.getByRole('button', { name: '确定' }).click()
  await field(page).waitFor()
}
