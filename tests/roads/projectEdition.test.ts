import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { repair } from '~/model/rules/applicationTypes'
import { paramsOf } from '~/model/rules/templateFields'
import { askAs, openAbove, openingsFor, phones, says, smsCode, stored, top } from '../phone'

const { phone, as } = phones()
const [manager, approver, newcomer] = ['13800000001', '13800000002', '13700005678']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()

/** `npm run edition` builds the app for those who manage projects; in the other one people hand in a card. */
test.runIf(process.env.VITE_EDITION === 'PROJECT')(
  'somebody new says their name, is let into a company, and files what its approver finds among the notices',
  async () => {
    const me = await phone()
    await me.goto('/')
    await me.getByPlaceholder('请输入手机号').fill(newcomer)
    await me.getByRole('button', { name: '获取验证码' }).click()
    await me.getByPlaceholder('验证码').fill(await smsCode(newcomer))
    await me.getByLabel('若勾选即为同意').check()
    await me.getByRole('button', { name: '登录', exact: true }).click()
    await me.getByText('未实名', { exact: true }).click()
    await press(me, '确认')
    await says(me, '请输入姓名')
    await top(me).getByLabel('姓名').fill('沈小满')
    await press(me, '确认')
    await says(me, '提交成功')
    await top(me).getByText('已实名').waitFor()

    await top(me).getByText('组织机构申请').click()
    await top(me).getByPlaceholder('搜索').fill('海澜演艺')
    await me.keyboard.press('Enter')
    await top(me).getByText('海澜演艺有限公司').click()
    await press(me, '提交申请')
    await says(me, /^提交成功/)

    const boss = await as(manager)
    await boss.getByText('系统消息').click()
    await top(boss).getByText(`沈小满（${newcomer}）申请加入海澜演艺有限公司`).waitFor()
    await boss.goto('/subpkgRoomClient/pages/managerOrganize/OrganizeList')
    await top(boss).getByText(`沈小满（${newcomer}）`).waitFor()
    await press(boss, '更多')
    await boss.getByRole('menuitem', { name: '同意' }).click()
    const agree = boss.getByRole('alertdialog').getByRole('button', { name: '同意' })
    expect(await agree.evaluate(it => getComputedStyle(it).color), 'blue as the page').toBe('rgb(77, 86, 231)')
    await agree.click()
    await says(boss, '同意成功!')

    const head = await as(approver)
    await me.goto('/')
    await expect.poll(() => stored(me, 'OrganizingId')).toBeTruthy()
    const filed = await askAs(me, 'POST', 'application/submit', {
      applicationType: repair,
      params: paramsOf(fieldsOf(kindOf(repair)!), {
        faultyEquipmentName: '二号调音台',
        faultyReason: '无声',
        repairDate: '2027-01-04 08:00:00',
      }),
      auditUser: [{ id: await stored(head, 'userId') }],
    })
    expect(filed.msg).toBe('提交成功')
    await head.getByText('系统消息').click()
    await top(head).getByText('沈小满的物品维修等待您的审批').click()
    await top(head).getByText('二号调音台').waitFor()
  },
)

test.runIf(process.env.VITE_EDITION === 'PROJECT')(
  'a page that is blue has nothing golden on it',
  async () => {
    const page = await as(manager)
    for (const [path, opening] of await openingsFor(page))
      if (typeof opening !== 'string') await openAbove(page, path, await opening())
    await page.waitForTimeout(5000)
    const [blue, golden] = await page.evaluate(() => {
      const roots = [...document.querySelectorAll("[style*='--primary-color: #4D56E7']")]
      const golds = /rgb\((196, 157, 98|192, 154, 98|130, 100, 55|248, 241, 230)\)/
      const colours = ['color', 'backgroundColor', 'backgroundImage', 'borderTopColor', 'fill'] as const
      const found = roots.flatMap(root =>
        [root, ...root.querySelectorAll('*')].flatMap(it => {
          const style = getComputedStyle(it)
          const gold = colours.find(name => golds.test(style[name]))
          const route = it.closest<HTMLElement>('.page')?.dataset.route
          // Drawings in bars have a colour of their own.
          return gold && !it.closest('.page-bar-button')
            ? `${route} ${it.tagName}.${it.getAttribute('class')} ${gold}`
            : []
        }),
      )
      return [roots.length, [...new Set(found)]]
    })
    expect(blue).toBeGreaterThan(30)
    expect(golden).toEqual([])
  },
  600_000,
)
