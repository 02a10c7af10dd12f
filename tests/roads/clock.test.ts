import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { AttendanceDay } from '~/model/records/attendance'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { dayAfter } from '~/model/rules/dayMinutes'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { getMonthStartAndEndDates, timestampToDateTimeString } from '~/model/rules/dates'
import { paramsOf } from '~/model/rules/templateFields'
import { alerts, askAs, openAbove, phones, says, top, turnWheel } from '../phone'

const { as } = phones()
const open = async (page: Page) => {
  await page.getByRole('button', { name: '工作台' }).click()
  await top(page).getByText('打卡', { exact: true }).first().click()
}
/** Somebody who begins at nine, by their number: people of the demo aren't late in each month. */
const whoWasLate = async (chief: Page, range: { startDate: string; endDate: string }) => {
  const list = async <T>(path: string, query: object) =>
    (await askAs(chief, 'GET', `${path}?${new URLSearchParams({ pageSize: '2000', ...query })}`)).data.records as T[]
  const people = await list<{ userId: number; mobile: string }>('employee/list', {})
  const userIds = people.map(({ userId }) => userId).join()
  const days = await list<AttendanceDay & { userId: number }>('attendance/list', { ...range, userIds })
  const late = days.find(
    ({ attendanceDetails: [first] }) => first?.standardClockInTime === '09:00' && first.clockInResult === punched.late,
  )!
  return people.find(({ userId }) => userId === late.userId)!.mobile
}
const disc = (page: Page) => top(page).locator('.clock-disc')

test('the clock follows the windows of a rule while it stays open, into the next day', async () => {
  const page = await as('13800000004')
  const interval = {
    id: 71,
    shiftId: 7,
    clockInTime: '09:00',
    clockOutTime: '18:00',
    clockInLimitStart: '04:00',
    clockInLimitEnd: '10:00',
    clockOutLimitStart: '16:00',
    clockOutLimitEnd: '23:59',
  }
  const rule = {
    id: 5,
    name: '坐班',
    clockType: 1,
    ruleCommutingParams: [],
    clockPositions: [],
    clockShifts: [{ id: 7, isWorkday: 1, week: '1,2,3,4,5', clockShiftTimeIntervals: [interval] }],
    nextShift: undefined as object | undefined,
  }
  let isWorkday = true
  // An office that tells of the rule and the calendar alone.
  const answers: [path: string, data: () => unknown][] = [
    ['clock/rule/match/me', () => [rule]],
    ['clock/check', () => isWorkday],
    ['calendar/range', () => []],
    ['attendance/area/me', () => ({ records: [] })],
  ]
  let ahead = 0
  // A page that begins anew meanwhile waits for no answer.
  const now = () => page.evaluate(() => Date.now()).catch(() => 0)
  const time = async () => ({ 'office-time': `${(await now()) + ahead} 480` })
  await page.route('**/api/v1/**', async route => {
    const response = await route.fetch()
    await route.fulfill({ response, headers: { ...response.headers(), ...(await time()) } })
  })
  for (const [path, data] of answers)
    await page.route(`**/api/v1/${path}**`, async route =>
      route.fulfill({ json: { code: 0, msg: '', data: data() }, headers: await time() }),
    )

  await page.clock.install({ time: new Date('2026-12-02T09:00:00+08:00') })
  await open(page)
  const says = async (time: string, text: string) => {
    await page.clock.setSystemTime(new Date(`${time}+08:00`))
    await page.clock.runFor(1100)
    await top(page).getByText(text, { exact: true }).waitFor()
  }
  await says('2026-12-02T09:00:00', '上班打卡')
  await says('2026-12-02T12:00:00', '未到打卡时间')
  await says('2026-12-02T12:00:00', '16:00起可打卡')
  await says('2026-12-02T17:00:00', '请18:00后打卡')
  // A phone that is a day and three hours slow: the office's time counts.
  ahead = 27 * 3_600_000
  await page.clock.setSystemTime(new Date('2026-12-01T15:05:30+08:00'))
  rule.nextShift = { date: '2026-12-03' }
  const place = await disc(page).boundingBox()
  await top(page).getByRole('tab', { name: '外出打卡' }).click()
  await top(page).getByRole('tab', { name: '上下班打卡' }).click()
  await says('2026-12-01T15:05:30', '请18:00后打卡')
  await top(page).getByText('明日班次').waitFor()
  // Whatever comes below it, the disc stays under the finger.
  expect(await disc(page).boundingBox()).toEqual(place)
  await expect.poll(() => disc(page).innerText()).toContain('18:05')
  isWorkday = false
  await says('2026-12-01T21:01:00', '今天好好休息无需打卡哟~')

  // By shifts they may stand in for a colleague.
  const byPlan = { ...rule, clockType: 3, specialDates: [], overtimes: [] }
  const today = dutyOf('2026-12-03', byPlan as never, { calendar: () => undefined, isExtra: true })
  Object.assign(rule, { clockType: 3, days: [today], nextShift: undefined })
  await top(page).getByRole('tab', { name: '外出打卡' }).click()
  await top(page).getByRole('tab', { name: '上下班打卡' }).click()
  await top(page).getByText('今天好好休息无需打卡哟~').waitFor()
  await top(page).getByRole('button', { name: '上班打卡' }).click()
  await top(page).getByText('休息无需打卡，上班请打卡').waitFor()
  await expect.poll(() => disc(page).innerText()).toContain('上班打卡')
})

test('who opened the page on the way, or whose phone knows only roughly where it is, clocks in at the door', async () => {
  const page = await as('13800000004')
  const interval = {
    id: 71,
    shiftId: 7,
    clockInTime: '00:00',
    clockOutTime: '23:59',
    clockInLimitStart: '00:00',
    clockInLimitEnd: '23:59',
    clockOutLimitStart: '23:59',
    clockOutLimitEnd: '23:59',
  }
  const rule = {
    id: 5,
    name: '坐班',
    clockType: 1,
    ruleCommutingParams: [{ code: 'OUT_CIRCLE_AREA_CLOCK_RESULT', value: '3' }],
    clockPositions: [{ lat: 31.2345, lon: 121.4823, rangeLimit: 500 }],
    clockShifts: [{ id: 7, isWorkday: 1, week: '0,1,2,3,4,5,6', clockShiftTimeIntervals: [interval] }],
  }
  const punch = {
    id: 1,
    result: 1,
    clockDirection: 1,
    inScopeResult: 3,
    outScopeResult: 3,
    createTime: '2026-12-02 08:59:00',
    address: '海澜大剧院',
  }
  for (const [path, data] of [
    ['clock/rule/match/me', [rule]],
    ['clock/check', true],
    ['calendar/range', []],
    ['attendance/area/me', { records: [] }],
    ['clock/in', punch],
  ] as const)
    await page.route(`**/api/v1/${path}**`, route => route.fulfill({ json: { code: 0, msg: '', data } }))
  await page.context().setGeolocation({ latitude: 31.3, longitude: 121.5 })
  await open(page)
  await top(page).getByText('你未到打卡范围').waitFor()
  await disc(page).click()
  await says(page, '未到打卡范围')
  const question = page.getByRole('alertdialog')
  await page.context().setGeolocation({ latitude: 31.245, longitude: 121.4737, accuracy: 2500 })
  // The place that the phone knows holds for some seconds; on a busy machine the question opens late, and lies above the disc.
  await expect
    .poll(async () => (await question.isVisible()) || (await disc(page).click({ timeout: 1000 })), { interval: 1000 })
    .toBe(true)
  await question.getByText('定位不精确（约2.5公里），请在手机设置中打开“精确位置”').waitFor()
  await question.getByRole('button', { name: '继续' }).click()
  await says(page, '未到打卡范围')
  await disc(page).click()
  await question.getByRole('button', { name: '重试' }).waitFor()
  await page.context().setGeolocation({ latitude: 31.2304, longitude: 121.4737 })
  await question.getByRole('button', { name: '重试' }).click()
  await top(page).getByText('上班打卡成功').waitFor()
})

test('where outings need an approval, an agreed one opens the clock', async () => {
  const [boss, staff] = await Promise.all(['13800000001', '13800000002'].map(mobile => as(mobile)))
  const stored = (page: Page, key: string) =>
    page.evaluate(key => JSON.parse(localStorage.getItem(`office.${key}`)!), key)
  const ask = async (page: Page, method: string, path: string, body?: object) => {
    const headers = {
      'content-type': 'application/json',
      authorization: `Bearer ${await stored(page, 'token')}`,
      id: String(await stored(page, 'OrganizingId')),
    }
    const reply = await page.evaluate(async ([path, request]) => (await fetch(`/api/v1/${path}`, request)).json(), [
      path,
      { method, headers, body: body && JSON.stringify(body) },
    ] as const)
    expect(reply.code, `${path}: ${reply.msg}`).toBe(0)
    return reply.data
  }
  const [rule] = (await ask(boss, 'GET', 'clock/rule/list?clockType=2')).records
  const params = (value: string) => ({ ruleCommutingParams: [{ code: 'OUT_CLOCK_NEED_APPROVAL', value }] })
  await ask(boss, 'PUT', `clock/rule/${rule.id}`, params('1'))
  await open(staff)
  await top(staff).getByRole('tab', { name: '外出打卡' }).click()
  await top(staff).getByText('外出打卡需要提交审批').waitFor()
  const [startDate, endDate] = [-1, 1].map(hours => timestampToDateTimeString(Date.now() + hours * 3_600_000))
  const outing = paramsOf(fieldsOf(kindOf(13)!), {
    location: '苏州',
    startDate,
    endDate,
    duration: 2,
    description: '勘查',
  })
  await ask(staff, 'POST', 'application/submit', {
    applicationType: 13,
    params: outing,
    auditUser: [{ id: await stored(boss, 'userId') }],
  })
  const { records } = await ask(boss, 'GET', 'application/audit/list/me?result=0,3&pageSize=500')
  const { id: applicationId } = records.at(-1)
  await ask(boss, 'PUT', 'audit/pass', { applicationId })
  await top(staff).getByText('外出打卡需要提交审批').waitFor({ state: 'detached' })
  await top(staff).getByText('上海市').waitFor()
  await disc(staff).click()
  await top(staff).getByText('外出打卡成功').waitFor()
  await ask(boss, 'PUT', `clock/rule/${rule.id}`, params('0'))
})

test('the face before the camera is found and taken', async () => {
  const page = await as('13800000004')
  await page.goto('/subpkg1/pages/faceCheck/index')
  const photo = readFileSync('node_modules/@vladmandic/face-api/demo/sample3.jpg', 'base64')
  await page.evaluate(async photo => {
    const picture = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${photo}`)).blob())
    const canvas = Object.assign(document.createElement('canvas'), { width: 480, height: 480 })
    const pen = canvas.getContext('2d')!
    setInterval(() => pen.drawImage(picture, 975, 100, 420, 420, 0, 0, 480, 480), 100)
    navigator.mediaDevices.getUserMedia = () => Promise.resolve(canvas.captureStream())
  }, photo)
  await top(page).getByRole('button', { name: '采集人脸', exact: true }).click()
  await page.getByText('请正对镜头，保持光线充足').waitFor()
  await page.getByRole('button', { name: '拍照' }).click()
  // What finds it takes all of a core, which a busy machine doesn't have.
  await top(page).getByRole('img', { name: '采集的人脸' }).waitFor({ timeout: 150_000 })
})

test('a phone that is days slow offers the day of the office', async () => {
  const page = await as('13800000002')
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  await page.clock.setFixedTime(Date.now() - 3 * 86_400_000)
  await page.reload()
  await page.getByRole('button', { name: '工作台' }).click()
  for (const text of ['审批', '外出', '开始时间']) await top(page).getByText(text, { exact: true }).first().click()
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(page)
    .getByRole('button', { name: /^开始时间/ })
    .getByText(today)
    .waitFor()
})

test.each([
  ['2027-01-04', '2026-12-31', '请假'],
  ['2026-12-28', '2027-01-04', '请假'],
  ['2026-12-28', '2027-01-04', '出差'],
])('on %s, whoever turns month and day files for %s, and a %s begins with their work', async (today, day, kind) => {
  const page = await as('13800000002')
  const now = new Date(`${today}T10:20:00`).getTime()
  await page.route('**/api/v1/**', async route => {
    const response = await route.fetch()
    const headers = response.headers()
    await route.fulfill({
      response,
      headers: { ...headers, 'office-time': headers['office-time'].replace(/^\d+/, `${now}`) },
    })
  })
  await page.clock.setFixedTime(now)
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  let tell = () => {}
  const told = new Promise<void>(resolve => (tell = resolve))
  await page.route('**/api/v1/clock/rule/match/me*', route => told.then(() => route.fallback()))
  await top(page).getByText(kind, { exact: true }).click()
  // Whoever is quick opens it before the office has told of their shift.
  await top(page).getByText('开始时间', { exact: true }).dispatchEvent('click')
  const hour = page.getByRole('dialog').getByRole('spinbutton').nth(3)
  await expect.poll(() => hour.evaluate(wheel => wheel.ariaValueText)).toBe('10时')
  tell()
  await expect.poll(() => hour.evaluate(wheel => wheel.ariaValueText)).toBe('09时')
  const [, month, date] = day.split('-')
  await turnWheel(page, 1, month)
  await turnWheel(page, 2, date)
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(page)
    .getByRole('button', { name: /^开始时间/ })
    .getByText(new RegExp(`${day} 周. 09:00`))
    .waitFor()
})

test('a punch whose answer was lost is made once', async () => {
  const page = await as('13800000003')
  await open(page)
  await top(page).getByRole('tab', { name: '外出打卡' }).click()
  await page.route(
    '**/api/v1/clock/in',
    async route => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await top(page).getByText('上海市').waitFor()
  await disc(page).click()
  await says(page, '网络错误，请稍后重试！')
  await disc(page).click()
  await top(page).getByText('外出打卡成功').waitFor()
  await top(page).getByRole('button', { name: '重新打卡' }).click()
  await expect.poll(() => disc(page).innerText()).toContain('第2次外出')
})

test('a fault of the last month is re-clocked from its list, once, and gone from all pages as soon as that is agreed to; leave for it begins with its day', async () => {
  const chief = await as('13800000001')
  const today = await chief.evaluate(() => new Date().toLocaleDateString('sv'))
  const { startDate, endDate } = getMonthStartAndEndDates(dayAfter(`${today.slice(0, 7)}-01`, -1))
  const page = await as(await whoWasLate(chief, { startDate, endDate }))
  await open(page)
  // The clock's page knows the rule that says who may re-clock.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('office.currentRule'))).toBeTruthy()
  await page.goto(
    `/subpkg1/pages/monthlyReport/monthlyReport?type=2&timeStr=${startDate.slice(0, 4)}年${startDate.slice(5, 7)}月`,
  )
  const lateDays = () => top(page).locator('.figures > span', { hasText: '迟到' }).locator('b').innerText()
  await expect.poll(lateDays).toMatch(/\d/)
  const before = await lateDays()
  await top(page).getByText('查看明细').click()
  const fault = top(page).locator('.statistic-line', { hasText: '迟到' }).first()
  const mend = async (way = '补卡') => {
    await fault.getByRole('button', { name: '处理' }).click()
    await page.getByRole('dialog').getByText(way, { exact: true }).click()
  }
  const [, month, day] = /(\d\d)月(\d\d)日/.exec(await fault.innerText())!
  await mend('请假')
  await top(page)
    .getByRole('button', { name: /^开始时间/ })
    .getByText(new RegExp(`-${month}-${day} 周. 09:00`))
    .waitFor()
  await top(page).getByRole('button', { name: '返回' }).click()
  await mend()
  await top(page)
    .getByText(/^上班补卡\(迟到 \d\d:\d\d\)$/)
    .waitFor()
  await top(page).getByLabel('补卡事由').fill('地铁故障')
  await top(page).getByRole('button', { name: '选择审批人' }).click()
  await top(page).getByText('陈立远').click()
  await top(page).getByRole('button', { name: '提交', exact: true }).click()
  await says(page, '提交成功')
  await top(page).getByText('校准状态').waitFor()
  await mend()
  await says(page, '补卡申请审批中，请勿重复提交')

  const { data } = await askAs(chief, 'GET', 'application/audit/list/me?status=0&result=0,3&jobCategory=5&pageSize=500')
  const { id: applicationId, auditProcess } = data.records.at(-1)
  expect(await askAs(chief, 'PUT', 'audit/pass', { applicationId, auditId: auditProcess.id })).toMatchObject({
    code: 0,
  })
  await top(page)
    .locator('.statistic-line', { hasText: `${month}月${day}日` })
    .filter({ hasText: '迟到' })
    .waitFor({ state: 'detached' })
  await top(page).getByRole('button', { name: '返回' }).click()
  await expect.poll(lateDays).not.toBe(before)
})

test('the report is that of the month in the calendar', async () => {
  const page = await as('13800000004')
  await open(page)
  await top(page).getByRole('tab', { name: '统计' }).click()
  for (const step of ['上个月', '上个月', '下个月']) await top(page).getByRole('button', { name: step }).click()
  const [year, month] = (await top(page).locator('.month-calendar h2').innerText()).split(/\D/)
  // Turning the month picks no day: the figures name theirs.
  await top(page).locator('.month-calendar').getByRole('button', { name: '1', exact: true }).click()
  await top(page).getByText(`${month}月01日`).waitFor()
  await top(page).getByRole('button', { name: '我的月报' }).click()
  await page.getByText(`我的月报 · ${year}-${month}`).waitFor()
})

test('whoever left the app open over night clocks anew, and finds the new day in the statistics', async () => {
  const page = await as('13800000004')
  let ahead = 0
  await page.route('**/api/v1/**', async route => {
    const response = await route.fetch()
    const headers = response.headers()
    const [moment, ...zone] = headers['office-time'].split(' ')
    await route.fulfill({
      response,
      headers: { ...headers, 'office-time': [Number(moment) + ahead, ...zone].join(' ') },
    })
  })
  const sleep = async () => {
    ahead += 86_400_000
    await openAbove(page, '/subpkg/pages/setup/setup', {})
    await top(page).getByRole('button', { name: '返回' }).click()
  }
  await open(page)
  await top(page).getByRole('tab', { name: '外出打卡' }).click()
  await disc(page).click()
  await top(page).getByText('外出打卡成功').waitFor()
  await sleep()
  await expect.poll(() => disc(page).innerText()).toContain('第1次外出')

  await top(page).getByRole('tab', { name: '统计' }).click()
  const marked = top(page).locator('.month-calendar [aria-current]')
  const before = await marked.innerText()
  await sleep()
  await expect.poll(() => marked.innerText()).not.toBe(before)
  await expect.poll(() => marked.getAttribute('aria-pressed')).toBe('true')
  await marked.click()
  expect(await alerts(page)).toEqual([])
})
