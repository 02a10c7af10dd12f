import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openTestOffice } from '../office'
import { logIn, phones, top } from '../phone'

const { phone } = phones()

const alarm = (page: Page, text: string) => page.getByRole('alert').getByRole('button', { name: text })
const tab = (page: Page, name: string) => page.locator('.tab-bar').getByRole('button', { name }).click()

test('an alarm shows above any page until it is tapped or wiped away, and one of another company leads there', async () => {
  const { office, account, address, close } = await openTestOffice()
  try {
    const { id } = account('13800000005')
    const [here, there] = office.staff.organizationsOf(id)
    const page = await phone({ address })
    await logIn(page, '13800000005')
    await top(page).getByRole('button', { name: here.name }).click()
    await top(page).getByRole('button', { name: '确认选择' }).click()
    await top(page).getByText('系统消息').waitFor()
    const burn = (name: string, organizationId: number) =>
      office.notices.send([id], {
        ...{ typeCode: 'NOTICE', name, organizationId, asks: true, alarm: 'fire' },
        params: { deviceType: 2 },
      })

    await tab(page, '工作台')
    burn('泵房 火警', here.id)
    await alarm(page, '泵房 火警').waitFor()
    await tab(page, '通讯录')
    const { x, y } = (await alarm(page, '泵房 火警').boundingBox())!
    await page.mouse.move(x + 50, y + 30)
    await page.mouse.down()
    await page.mouse.move(x + 50, y - 30, { steps: 5 })
    await page.mouse.up()
    await alarm(page, '泵房 火警').waitFor({ state: 'detached' })

    burn('展厅 火警', there.id)
    await expect
      .poll(() => page.locator('.tab-bar').getByRole('button', { name: '个人中心' }).innerText())
      .toContain('1')
    await alarm(page, '展厅 火警').click()
    await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
    await top(page).getByText('展厅 火警').waitFor()
    expect(await page.evaluate(() => JSON.parse(localStorage.getItem('office.OrganizingId')!))).toBe(there.id)
    await alarm(page, '展厅 火警').waitFor({ state: 'detached' })
  } finally {
    await close()
  }
})
