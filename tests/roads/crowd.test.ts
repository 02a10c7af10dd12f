import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { growOffice } from '../grownOffice'
import { askAs, openAbove, phones, stored, top } from '../phone'

const { as } = phones({ furnish: growOffice, kept: true })
const manager = '13800000001'

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const everybody = (page: Page) => top(page).getByRole('checkbox', { name: '全选', exact: true })
const seek = async (page: Page, word: string) => {
  await top(page).getByRole('searchbox').fill(word)
  await top(page).getByRole('searchbox').press('Enter')
}
/** As the office counts them. */
const totalOf = async (page: Page, path: string, query: Record<string, string> = {}) => {
  const organizationId = String(await stored(page, 'OrganizingId'))
  const asked = new URLSearchParams({ organizationId, projectId: '1', pageSize: '1', page: '1', ...query })
  const { data } = await askAs(page, 'GET', `${path}?${asked}`)
  return data.total as number
}
/** How many rows somebody comes by who scrolls to the end. Pickers draw those in sight alone, and know no two that are alike. */
const reached = async (page: Page, rows: string) => {
  await top(page).locator(rows).first().waitFor()
  return top(page).evaluate(async (page, rows) => {
    const seen = new Set<string>()
    const first = page.querySelector(rows)!
    let scroller = first.parentElement!
    while (!/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement!
    let most = (scroller.scrollTop = 0)
    for (let still = 0; still < 5;) {
      // The list hears of it with the next frame, and has drawn by the one after.
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
      if (still) await new Promise(done => setTimeout(done, 300))
      const drawn = page.querySelectorAll<HTMLElement>(rows)
      for (const row of drawn) seen.add(row.innerText)
      const now = Math.max(seen.size, drawn.length)
      const isEnd = scroller.scrollTop + scroller.clientHeight > scroller.scrollHeight - 2
      still = now > most || !isEnd ? 0 : still + 1
      most = now
      scroller.scrollTop += scroller.clientHeight / 2
    }
    return most
  }, rows)
}

test('who searches for a surname finds and takes all who bear it', async () => {
  const page = await as(manager)
  await page.goto('/subpkg/pages/notice/announce')
  await press(page, '选择发送范围')
  await seek(page, '陈')
  const bearers = await totalOf(page, 'address/book/list', { name: '陈' })
  expect(bearers).toBeGreaterThan(40)
  await everybody(page).click()
  expect(await reached(page, '.address-row')).toBe(bearers)
  await press(page, '确认选择')
  await top(page).getByText(`等${bearers}人`).waitFor()
})

test('a list of which ten rows have come is ticked whole', async () => {
  const page = await as(manager)
  await page.goto('/subpkg1/pages/inspection/pointManagement/index')
  const points = await totalOf(page, 'py/points/admin')
  expect(points).toBeGreaterThan(400)
  await top(page).getByRole('checkbox').first().click()
  await press(page, '全选')
  await top(page)
    .getByRole('button', { name: `下载点位码(${points})` })
    .waitFor()
  expect(await reached(page, '.point-row')).toBe(points)
})

test('members are the whole company, or somebody reads that they aren’t', async () => {
  const page = await as(manager)
  const all = await totalOf(page, 'employee/list', { enable: '1' })
  await page.goto('/subpkg1/pages/Partybuilding/establishTraining/addestablishTraining')
  await press(page, '选择培训人员')
  expect(await reached(page, '.member-row')).toBe(all)
  await page.goBack()
  await page.route(/employee\/list/, route => route.abort(), { times: 1 })
  await press(page, '选择培训人员')
  await top(page).getByText('其他成员未能加载').waitFor()
  await expect.poll(() => everybody(page).count()).toBe(0)
  await press(page, '重试')
  await everybody(page).click()
  await press(page, '提交')
  await top(page).getByText(`等${all}人`).waitFor()
})

test('whoever begins a group chooses among all colleagues', async () => {
  const page = await as(manager)
  const all = await totalOf(page, 'employee/list', { enable: '1' })
  await page.getByRole('button', { name: '更多操作' }).click()
  await page.getByRole('button', { name: '发起单位群聊' }).click()
  // Soon after a start names can be spelled, and the list has another order.
  await expect.poll(() => reached(page, '.user-row')).toBe(all - 1)
})

/** Where people, departments and companies are picked, and what each asks for. */
const pickers: [path: string, query: object, request: RegExp][] = [
  ['/subpkgApprove/pages/selectPeople/selectPeople', { picker: 'approver' }, /address\/book/],
  ['/subpkgApprove/pages/selectPeople/selectAll', { picker: 'selectSection' }, /address\/book/],
  ['/subpkgApprove/pages/selectPeople/seleceOrganization', { picker: 'approver' }, /organization/],
  ['/subpkg2/pages/directory/directory', { picker: 'dirselectPeople' }, /address\/book/],
  ['/subpkg2/pages/clock/clock', { picker: 'selectRulePeople' }, /address\/book/],
  ['/subpkgProject/pages/selectPeople/selectPeople', { picker: 'projectMember' }, /address\/book/],
  ['/subpkgProject/pages/selectPeople/selectAll', { picker: 'projectDepartment' }, /address\/book/],
]
test.each(pickers)('%s offers another try when its second request is lost', async (path, query, request) => {
  const page = await as(manager)
  const rows = top(page).locator('.address-row')
  await openAbove(page, path, query)
  await rows.first().waitFor()
  await page.goBack()
  await page.route(request, route => route.abort(), { times: 1 })
  await openAbove(page, path, query)
  await press(page, '加载失败，点击重试')
  await rows.first().waitFor()
})

test('a search that is lost says so', async () => {
  const page = await as(manager)
  await openAbove(page, '/subpkg2/pages/directory/directory', { picker: 'dirselectPeople' })
  await everybody(page).waitFor()
  await page.route(/address\/book\/list\?/, route => route.abort(), { times: 1 })
  await seek(page, '陈')
  await press(page, '加载失败，点击重试')
  await top(page).getByText('陈立远', { exact: true }).waitFor()
})
