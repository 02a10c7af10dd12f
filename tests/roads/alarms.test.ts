import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { applicationApi, meetingApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from '../office'
import { logIn, phones, top, watchNotices } from '../phone'

const { as, phone } = phones()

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

test('a meeting that is off and a decision wanted reach who has the app open on another tab, and who has put it away there', async () => {
  const { account, address, ask, close } = await openTestOffice()
  try {
    const [tech, brand] = ['13800000003', '13800000004']
    const page = await as(brand, { address, whole: true, worker: true })
    await tab(page, '工作台')
    const userBaseVos = [{ id: account(brand).id }]
    const startTime = Date.now() + 600_000
    const meeting = {
      meetingName: '合练',
      meetingAddress: '小厅',
      startTime,
      endTime: startTime + 3_600_000,
      userBaseVos,
    }
    await ask(tech, () => meetingApi.addInvitation(meeting))
    const [invitation] = (await ask(tech, () => meetingApi.myInvitation({}))).data.records
    await ask(tech, () => meetingApi.invitationRevoke(invitation.id))
    const row = top(page).getByRole('button', { name: '系统消息' })
    await tab(page, '消息')
    await row.getByText('周子昂撤销了会议邀请：合练').waitFor()
    // Only alarms lie above all pages.
    await page.locator('.alarms').waitFor({ state: 'detached' })

    await tab(page, '工作台')
    const raised = await watchNotices(page)
    await page.evaluate(() => {
      Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true })
      Object.defineProperty(document, 'hidden', { value: true, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    })
    const fault = { faultyEquipmentName: '消防水泵', faultyReason: '停机', repairDate: '2027-01-04 08:00:00' }
    const params = paramsOf(fieldsOf(kindOf(23)!), fault)
    await ask(tech, () => applicationApi.submit({ applicationType: 23, params, auditUser: userBaseVos }))
    await expect.poll(async () => (await raised()).at(-1)?.body).toMatch(/^周子昂的.+等待您的审批$/)
  } finally {
    await close()
  }
})
