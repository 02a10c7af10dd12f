import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { late, openAbove, phones, says, top } from '../phone'

const { as } = phones({ kept: true })
const [writer, reader, keeper] = ['13900000013', '13900000014', '13800000001']
/** Nobody in the demo has written one, whatever the day. */
const free = /^自主汇报/
const address = async (page: Page) => {
  await top(page).getByRole('button', { name: '选择汇报给' }).click()
  await top(page).getByPlaceholder('搜索').fill('彭思远')
  await top(page).getByPlaceholder('搜索').press('Enter')
  await top(page)
    .getByRole('checkbox', { name: /彭思远/ })
    .setChecked(true)
  await top(page).getByRole('button', { name: '确认选择' }).click()
}

test('a report goes to somebody, who reads it, and its writer sees so', async () => {
  const [one, other] = await Promise.all([as(writer), as(reader)])
  await one.goto('/subpkgApprove/pages/report/report')
  await top(one).getByRole('button', { name: free }).click()
  await top(one).getByRole('button', { name: '提交', exact: true }).click()
  await says(one, '汇报给不能为空')
  await address(one)
  await top(one).getByRole('textbox', { name: '汇报内容' }).fill('调试返听音箱')
  await top(one).getByRole('button', { name: '提交', exact: true }).dblclick()
  await top(one).getByRole('button', { name: free }).click()
  await top(one)
    .getByText(/^本期 .*已提交$/)
    .waitFor()
  await one.goBack()

  await other.goto('/subpkgApprove/pages/report/report')
  await top(other).getByRole('tab', { name: '看汇报' }).click()
  await top(other).getByText('调试返听音箱').click()
  await top(other).getByText('未阅读 ·').waitFor()
  await top(one).getByRole('tab', { name: '看汇报' }).click()
  await top(one).getByRole('tab', { name: '我提交的' }).click()
  await top(one).getByText('调试返听音箱').first().waitFor()
  await expect.poll(() => top(one).getByText('调试返听音箱').count()).toBe(1)
  await top(one).getByText('调试返听音箱').click()
  await top(one)
    .getByText(/已阅读 · /)
    .waitFor()
})

test('a late report stays one when the phone loads its page again', async () => {
  const page = await as('13900000012')
  await page.goto('/subpkgApprove/pages/report/report')
  await top(page).getByRole('button', { name: free }).click()
  await top(page).getByRole('button', { name: '汇报周期' }).click()
  await page
    .getByText(/^补交 /)
    .first()
    .click()
  await page.getByRole('button', { name: '确定' }).click()
  await top(page).getByRole('textbox', { name: '汇报内容' }).fill('检修调音台')
  const late = await top(page).getByRole('button', { name: '汇报周期' }).innerText()
  expect(late).toContain('补交')
  await page.waitForTimeout(500)
  await page.reload()
  await top(page).getByRole('textbox', { name: '汇报内容' }).waitFor()
  await expect.poll(() => top(page).getByRole('button', { name: '汇报周期' }).innerText()).toBe(late)
})

test('what was begun for a day that another phone has reported is not found in the report of today', async () => {
  const page = await as(writer)
  await page.goto('/subpkgApprove/pages/report/report')
  const open = () => top(page).getByRole('button', { name: free }).click()
  const done = top(page).getByRole('textbox', { name: '汇报内容' })
  await open()
  await top(page).getByRole('button', { name: '汇报周期' }).click()
  await page
    .getByText(/^补交 /)
    .first()
    .click()
  await page.getByRole('button', { name: '确定' }).click()
  await done.fill('挂灯')
  await page.goBack()
  await done.waitFor({ state: 'detached' })
  const drafts = await page.evaluate(() => Object.entries(localStorage).filter(([key]) => key.startsWith('draft.')))
  expect(drafts.join()).toContain('挂灯')
  await open()
  await top(page).getByRole('button', { name: '提交', exact: true }).click()
  await done.waitFor({ state: 'detached' })
  // As they still lie on the phone that hasn't sent it.
  await page.evaluate(drafts => drafts.forEach(([key, text]) => localStorage.setItem(key, text)), drafts)
  await open()
  await top(page).getByText(/^本期/).waitFor()
  await expect.poll(() => done.inputValue()).toBe('')
})

test('a late report is put right, even if another phone has done so meanwhile', async () => {
  const page = await as('13900000012')
  await page.goto('/subpkgApprove/pages/report/report')
  const content = top(page).getByRole('textbox', { name: '汇报内容' })
  const write = async (text: string, day: RegExp) => {
    await top(page).getByRole('button', { name: free }).click()
    await top(page).getByRole('button', { name: '汇报周期' }).click()
    await page.getByRole('dialog').getByText(day).first().click()
    await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
    await content.fill(text)
  }
  const submit = () => top(page).getByRole('button', { name: '提交', exact: true }).click()
  const replace = async () => {
    await submit()
    await page.getByRole('dialog').getByText('替换已提交的汇报').click()
    await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  }
  await write('装灯', /^补交 /)
  await address(page)
  const sent = page.waitForRequest(/report\/submit/)
  await submit()
  const body = (await sent).postDataJSON() as object
  await content.waitFor({ state: 'detached' })

  await write('拆灯', /^已提交 /)
  await page.evaluate(async body => {
    const stored = (key: string) => JSON.parse(localStorage.getItem(`office.${key}`)!)
    const headers = {
      authorization: `Bearer ${stored('token')}`,
      id: String(stored('OrganizingId')),
      'content-type': 'application/json',
    }
    const { data } = await (await fetch('/api/v1/report/list/me?pageSize=1&page=1', { headers })).json()
    await fetch('/api/v1/report/submit', {
      method: 'POST',
      headers,
      body: JSON.stringify({ ...body, replaces: data.records[0].reports[0].id }),
    })
  }, body)
  // The new state arrives after the second try has begun.
  await page.route(/report\/template\//, late(2000), { times: 1 })
  await replace()
  await says(page, '上一份汇报已有变化，请再次点击提交')
  await replace()
  await content.waitFor({ state: 'detached' })
  await top(page).getByRole('tab', { name: '看汇报' }).click()
  await top(page).getByRole('tab', { name: '我提交的' }).click()
  await top(page).getByText('拆灯').waitFor()
  await expect.poll(() => top(page).getByText('已被替换').count()).toBe(2)
})

test('whoever writes a report that its reminder has opened once more is asked what becomes of the first', async () => {
  const page = await as('13900000012')
  await page.goto('/subpkgApprove/pages/report/report')
  await top(page).getByRole('button', { name: free }).click()
  const content = top(page).getByRole('textbox', { name: '汇报内容' })
  await address(page)
  await content.fill('布光')
  const { path, query } = await page.evaluate(() => history.state as { path: string; query: string })
  await openAbove(page, path, JSON.parse(query))
  await expect.poll(() => content.inputValue()).toBe('')
  await content.fill('收光')
  const submit = () => top(page).getByRole('button', { name: '提交', exact: true }).click()
  await submit()
  await expect.poll(() => content.inputValue()).toBe('布光')
  await submit()
  await page.getByRole('dialog').getByText('再提交一份').waitFor()
  await page.goBack()
  await expect.poll(() => content.inputValue()).toBe('布光')
})

test('how a report is due stays with its own kind, whatever a second window sets meanwhile', async () => {
  const first = await as(keeper)
  const second = await first.context().newPage()
  await second.goto('/')
  const row = (page: Page, name: string) => top(page).getByRole('button', { name }).first()
  const open = async (page: Page, kind: string) => {
    await page.bringToFront()
    await openAbove(page, '/subpkgApprove/pages/report/report', {})
    await top(page).getByRole('tab', { name: '管理' }).click()
    await row(page, kind).click()
    await row(page, '汇报方式').waitFor()
  }
  await open(second, '周报')
  const weekly = await row(second, '汇报方式').innerText()
  await open(first, '日报')
  await row(first, '汇报方式').click()
  await first.getByRole('switch', { name: '跳过周末' }).click()
  await row(first, '截止时间').click()
  await first.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(first).getByRole('button', { name: '保存修改' }).click()
  await row(first, '汇报方式').waitFor()
  await second.bringToFront()
  await expect.poll(() => row(second, '汇报方式').innerText()).toBe(weekly)
  await second.close()
})

test('what the warehouse hands out is collected with the code on the phone', async () => {
  const [admin, member] = await Promise.all([as(keeper), as(reader)])
  await admin.goto('/subpkgApprove/pages/writeOff/distribution')
  await top(admin).getByRole('button', { name: '申请物资' }).click()
  await admin.getByRole('checkbox', { name: /抽纸/ }).click()
  await admin.getByRole('button', { name: '确定' }).click()
  await top(admin).getByRole('button', { name: '选择分发人员' }).click()
  await top(admin).getByPlaceholder('搜索').fill('彭思远')
  await top(admin)
    .getByRole('checkbox', { name: /彭思远/ })
    .click()
  await top(admin)
    .getByRole('button', { name: /提交|确定/ })
    .click()
  await top(admin).getByText('彭思远').waitFor()
  await top(admin).getByRole('button', { name: '分发', exact: true }).click()
  await says(admin, '分发成功')

  await member.goto('/subpkgApprove/pages/writeOff/index')
  await top(member).getByRole('button', { name: '抽纸×1的二维码' }).click()
  await member.getByRole('img', { name: '二维码' }).waitFor()
  const code = await member.evaluate(async () => {
    const stored = (key: string) => JSON.parse(localStorage.getItem(`office.${key}`)!)
    const reply = await fetch('/api/v1/material/distribute/list/owner?status=0', {
      headers: { authorization: `Bearer ${stored('token')}`, id: String(stored('OrganizingId')) },
    })
    return (await reply.json()).data.records[0].code as string
  })
  for (const answer of ['核销成功', '该物资已核销']) {
    await admin.goto(`/subpkgApprove/pages/writeOff/administratorDetail?code=${code}`)
    await top(admin).getByRole('button', { name: '核销' }).click()
    await says(admin, answer)
  }
  await member.getByRole('img', { name: '二维码' }).waitFor({ state: 'hidden' })
  await top(member).getByRole('tab', { name: '已领取' }).click()
  await top(member).getByText('抽纸×1').click()
  await top(member).getByRole('img', { name: '已核销' }).waitFor()
})

test('what went to several people by mistake is taken back from all of them', async () => {
  const page = await as(keeper)
  await page.goto('/subpkgApprove/pages/writeOff/recordList?type=3')
  await page.evaluate(async () => {
    const stored = (key: string) => JSON.parse(localStorage.getItem(`office.${key}`)!)
    const ask = async (path: string, body?: object) => {
      const headers = {
        authorization: `Bearer ${stored('token')}`,
        id: String(stored('OrganizingId')),
        'content-type': 'application/json',
      }
      const reply = await fetch(`/api/v1/${path}`, {
        method: body ? 'POST' : 'GET',
        headers,
        body: JSON.stringify(body),
      })
      return (await reply.json()).data
    }
    const [{ id: materialId }] = (await ask('material/list?type=2&name=抽纸')).records
    const employees = (await ask('employee/list?pageSize=3')).records
    await ask('material/distribute', { employees, distributeDetails: [{ materialId, quantity: 1 }] })
  })
  await page.reload()
  const parcels = top(page).locator('.card').filter({ hasText: '未领取' })
  await parcels.first().waitFor()
  const before = await parcels.count()
  await parcels.first().getByRole('button', { name: '取消' }).click()
  await page.getByRole('alertdialog').getByText('同时分发的其余2份也取消？').waitFor()
  await page.getByRole('button', { name: '全部取消' }).click()
  await says(page, '已取消2份分发')
  await expect.poll(() => parcels.count()).toBe(before - 3)
})

test('whoever chooses the last day of a shelf life still sees it', async () => {
  const page = await as(keeper)
  await page.goto('/subpkgApprove/pages/writeOff/addMaterials')
  await top(page).getByRole('button', { name: '保质期' }).click()
  const middle = page.getByRole('gridcell', { name: /^15/ })
  await middle.click()
  await page.getByRole('button', { name: '下一年' }).click()
  await middle.click()
  await middle.getByText('结束').waitFor()
})

test('what somebody else took meanwhile leaves the form', async () => {
  const page = await as(keeper)
  await page.goto('/subpkgApprove/pages/writeOff/distribution')
  const open = () => top(page).getByRole('button', { name: '申请物资' }).click()
  await open()
  for (const name of [/5号电池/, /矿泉水/]) await page.getByRole('checkbox', { name }).click()
  await page.getByRole('button', { name: '确定' }).click()
  await top(page).getByText('已选择2个物品').waitFor()
  const left: Record<string, number> = { '5号电池': 0 }
  await page.route(/material\/list/, async route => {
    const response = await route.fetch()
    const json = await response.json()
    for (const item of json.data.records) item.stockQuantity = left[item.name] ?? item.stockQuantity
    await route.fulfill({ response, json })
  })
  await open()
  await page.getByRole('checkbox', { name: /矿泉水/ }).waitFor()
  await page.getByRole('button', { name: '确定' }).click()
  await top(page).getByText('已选择1个物品').waitFor()

  // Too late: the form says what is left.
  await top(page).getByRole('button', { name: '选择分发人员' }).click()
  await top(page).getByPlaceholder('搜索').fill('彭思远')
  await top(page)
    .getByRole('checkbox', { name: /彭思远/ })
    .click()
  await top(page)
    .getByRole('button', { name: /提交|确定/ })
    .click()
  await top(page).getByText('彭思远').waitFor()
  left['矿泉水'] = 3
  await page.route(/material\/distribute/, route =>
    route.fulfill({ json: { code: 1000, msg: '矿泉水库存不足', data: null } }),
  )
  await top(page).getByRole('button', { name: '分发', exact: true }).click()
  await top(page).getByText('剩余库存: 3', { exact: true }).waitFor()
})

test('who changes what a colleague has changed meanwhile sees it, and loses nothing of either', async () => {
  const page = await as(keeper)
  await page.goto('/subpkgApprove/pages/writeOff/administratorIndex')
  await top(page).getByText('5号电池').first().click()
  const price = top(page).getByRole('textbox', { name: '价格(元)' })
  await price.waitFor()
  await page.evaluate(async () => {
    const stored = (key: string) => JSON.parse(localStorage.getItem(`office.${key}`)!)
    const ask = async (method: string, path: string, body?: object) =>
      (
        await fetch(`/api/v1/material${path}`, {
          method,
          headers: {
            authorization: `Bearer ${stored('token')}`,
            id: String(stored('OrganizingId')),
            'content-type': 'application/json',
          },
          body: JSON.stringify(body),
        })
      ).json()
    const [thing] = (await ask('GET', '/list?type=2&name=5号电池')).data.records
    await ask('PUT', `/${thing.id}`, { ...thing, price: '99.00', unit: '盒' })
  })
  await price.fill('12.50')
  await top(page).getByRole('textbox', { name: '品牌' }).fill('双鹿')
  const save = () => top(page).getByRole('button', { name: '保存' }).click()
  await save()
  await top(page).getByText('已被他人修改为“99.00”').waitFor()
  await expect.poll(() => top(page).getByRole('textbox', { name: '单位' }).inputValue()).toBe('盒')
  // The list behind the form comes later than the next tap.
  await page.route('**/api/v1/material/list**', late(5000))
  await save()
  await price.waitFor({ state: 'detached' })
  await top(page).getByText('5号电池').first().click()
  for (const [name, value] of [
    ['价格(元)', '12.50'],
    ['品牌', '双鹿'],
    ['单位', '盒'],
  ])
    await expect.poll(() => top(page).getByRole('textbox', { name }).inputValue()).toBe(value)
})
