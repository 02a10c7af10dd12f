/*
 * Drives the report features through the API of one test office, with a clock that the tests set
 * themselves. The tests must run in order, since reports, rules and the time are carried over: the
 * first one's daily report is counted in the second and again in the statistics, and the members
 * chosen in the second are those missing on 3 November. Most go through write and templateOf;
 * where the API cannot produce a case, records are put into the store directly.
 */
import { unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { kind } from '~/server/core/data/records'
import { openTestOffice } from '~/tests/office'
import type { Report } from './storedReports'

/**
 * Mobile numbers, by which the office finds the account that a request is sent as.
 */
const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
/**
 * The offset is fixed, so 09:00 is the same instant, 01:00 UTC, on a machine in another time zone.
 */
const at = (text: string) => vi.setSystemTime(new Date(`${text}+08:00`))
beforeAll(async () => {
  // Date alone is faked: with timers standing still as well, requests that wait for one would
  // hang. It happens before the office opens, so that its first records are from 2 November too.
  vi.useFakeTimers({ toFake: ['Date'] })
  at('2026-11-02T09:00:00')
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})
const idOf = (mobile: string) => office.account(mobile).id
type Template = { id: number; reportType: number; templateRules: { code: string; value: string; name: string }[] }
/**
 * Asks the API anew at each call, so the rules are those of the moment and no id is written into
 * the tests.
 */
const templateOf = async (type: number): Promise<Template> =>
  (await office.as(boss)('GET', 'report/template/list?')).data.records.find(
    ({ reportType }: Template) => reportType === type,
  )
/**
 * Sends to head unless told otherwise: more is spread last, so it can replace the recipients or
 * add fields such as replaces. The whole reply is returned, as refusals are checked by msg and
 * successes by data.
 */
const write = async (who: string, type: number, values: Record<string, string>, more: object = {}) =>
  office.as(who)('POST', 'report/submit', {
    reportTemplateId: (await templateOf(type)).id,
    recipientUsers: [{ id: idOf(head) }],
    reportParams: Object.entries(values).map(([code, value]) => ({ code, value, name: code })),
    ...more,
  })

test('a report is written, read once, and closed to others', async () => {
  // Refusals come first. Had one of the reports addressed to head been kept in spite of its
  // message, the inbox total of 1 below would be higher.
  expect((await write(tech, 1, { doneWork: '装台', nextPlan: '' })).msg).toBe('明日工作计划不能为空')
  expect((await write(tech, 1, { doneWork: '装台', nextPlan: '彩排' }, { recipientUsers: [] })).msg).toBe(
    '汇报给不能为空',
  )
  // One more than the limit of 500. The ids run from 0 to 500 and need not belong to anybody, as
  // the size is what is refused.
  const crowd = Array.from({ length: 501 }, (_, id) => ({ id }))
  expect((await write(tech, 1, { doneWork: '装台', nextPlan: '彩排' }, { recipientUsers: crowd })).msg).toBe(
    '最多选择500人',
  )
  expect((await write(tech, 10, { newOrders: '许多', daySales: '1', summary: '-' })).msg).toBe('今日增加订单填写有误')
  expect(
    (
      await write(
        tech,
        9,
        {},
        { performDetails: [{ performName: '茶馆', rondaName: '', performTime: '2026-11-01 19:30:00' }] },
      )
    ).msg,
  ).toBe('汇报明细不能为空')
  // The form has no field called forged. The detail below must list two values, and toMatchObject
  // compares the length of arrays, so a third would fail.
  const { data } = await write(tech, 1, { doneWork: '装台', nextPlan: '彩排', forged: 'x' })
  const inbox = async (isRead: number) =>
    (await office.as(head)('GET', `report/recipient/list/me?isRead=${isRead}`)).data
  expect(await inbox(0)).toMatchObject({
    total: 1,
    records: [
      { reportDate: '2026-11-02', reports: [{ id: data.id, reportDateInterval: '2026-11-02', creatorName: '周子昂' }] },
    ],
  })
  // Brand did not receive the report, so this must leave head's unread count at 1.
  await office.as(brand)('PUT', `report/${data.id}/mark/read`, {})
  expect((await inbox(0)).total).toBe(1)
  await office.as(head)('PUT', `report/${data.id}/mark/read`, {})
  expect([(await inbox(0)).total, (await inbox(1)).total]).toEqual([0, 1])
  expect((await office.as(brand)('GET', `report/${data.id}/detail?`)).code).toBe(403)
  expect((await office.as(tech)('GET', `report/${data.id}/detail?`)).data).toMatchObject({
    reportParams: [{ code: 'doneWork' }, { code: 'nextPlan' }],
    reportRecipients: [{ isRead: 1, updateTime: '2026-11-02 09:00:00' }],
  })
})

test('rules: members, one report a period, a reminder and a summary, each once', async () => {
  const template = await templateOf(1)
  const value: Record<string, string> = { allowMutilpeSubmission: '0', reminderWrite: '1', reportEndTime: '18:00' }
  // The rules are sent as a whole: value replaces those that the template lists, and reminderTime
  // is added beside them.
  const reportTemplateRules = [
    ...template.templateRules.map(rule => ({ ...rule, value: value[rule.code] ?? rule.value })),
    { code: 'reminderTime', value: '17:00', name: '提醒时间' },
  ]
  const rules = { reportTemplateRules, members: [{ objectId: idOf(tech) }, { objectId: idOf(brand) }] }
  // The same body is refused for tech and accepted from boss, so it is the right that decides and
  // not the content.
  expect((await office.as(tech)('PUT', `report/template/${template.id}/rule`, rules)).code).toBe(403)
  expect((await office.as(boss)('PUT', `report/template/${template.id}/rule`, rules)).msg).toBe('修改成功')
  // The report from the test before already fills this period under the new rule of one.
  expect((await write(tech, 1, { doneWork: '又', nextPlan: '一份' })).msg).toBe('本周期已提交汇报')
  expect((await write(boss, 1, { doneWork: '我', nextPlan: '也' })).msg).toBe('您无需填写该汇报')

  const notices = async (who: string, type: number) =>
    (await office.as(who)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=50')).data.records.filter(
      ({ approvalType }: { approvalType: number }) => approvalType === type,
    )
  const { scheduledJobs, store } = office.office
  await scheduledJobs.tick()
  // Another one that can't be read keeps nobody from hearing of theirs.
  const templates = kind<object>(store, 'report template', ['organizationId reportType'])
  // It has neither plans nor lists, so working out its period fails, and -1 keeps it out of the
  // real organization.
  const broken = templates.add({ organizationId: -1, reportType: 1 })
  // Keeps the expected error out of the output and records it; without the check below, the broken
  // record might have been passed over unnoticed.
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Two ticks follow each of the two times, a minute apart, so a notice that is sent again would
  // be counted twice.
  for (const time of ['17:00:10', '17:01:10', '18:00:10', '18:01:10']) {
    at(`2026-11-02T${time}`)
    await scheduledJobs.tick()
  }
  expect(logged).toHaveBeenCalled()
  logged.mockRestore()
  // Removed so that the ticks of later tests do not stumble over it.
  templates.remove(broken.id)
  // Brand still owes a report and is reminded once; tech has written and hears nothing.
  expect([(await notices(brand, 38)).length, (await notices(tech, 38)).length]).toEqual([1, 0])
  expect((await notices(boss, 64)).map(({ name }: { name: string }) => name)).toEqual([
    '日报（2026-11-02）：已提交1人，未提交1人',
  ])
})

test('rules that no day can follow are refused; earlier reports count after a change of the rules', async () => {
  const { id, templateRules } = await templateOf(5)
  // A changed code is first taken out and then added, so it is sent once with its new value, and
  // the other rules stay valid.
  const save = (changes: Record<string, string>) =>
    office.as(boss)('PUT', `report/template/${id}/rule`, {
      reportTemplateRules: [
        ...templateRules.filter(({ code }) => !(code in changes)),
        ...Object.entries(changes).map(([code, value]) => ({ code, value, name: code })),
      ],
      members: [{ objectId: idOf(tech) }],
    })
  // Each set spoils otherwise valid rules, so the refusal is due to it. The repeatInterval of 2
  // fails alone, but passes further down together with a matching end.
  for (const broken of [
    { reportEndTime: '99:99' },
    { repeatInterval: '9' },
    { reminderTime: '' },
    { ROLE_REPORT_MANAGER: '' },
    { repeatInterval: '2' },
  ] as Record<string, string>[])
    expect((await save(broken)).msg).toBe('汇报规则填写有误')
  expect(
    (await office.as(boss)('PUT', `report/template/${id}/rule`, { reportTemplateRules: [], members: [] })).msg,
    'without a cycle nothing can be counted',
  ).toBe('汇报规则填写有误')
  const { data } = await write(tech, 5, { dayVolume: '3', daySales: '12.5' })
  const read = await office.as(tech)('GET', `report/${data.id}/detail?`)
  // Sent as dayVolume before daySales and named by their codes, the values come back in the order
  // of the form and with its names.
  expect(read.data.reportParams).toEqual([
    { code: 'daySales', value: '12.5', name: '今日销售额' },
    { code: 'dayVolume', value: '3', name: '今日销量' },
  ])
  expect((await save({ repeatInterval: '2', reportEndCurrent: '0', reportEndWeek: '5' })).code).toBe(0)
  const cycles = await office.as(boss)(
    'GET',
    `statistics/report/type/list?startDate=2026-11-02%2000:00:00&endDate=2026-11-02%2023:59:59&templateId=${id}`,
  )
  // One day is asked for, but the period it lies in is shown whole, from Monday to Friday. The
  // report written under the former rules counts in it.
  expect(cycles.data).toMatchObject([{ reportDate: '2026-11-02至2026-11-06', haveReport: 1, noReport: 0 }])
})

test('whoever writes a report needs no list of all who do', async () => {
  const asked = `report/template/${(await templateOf(4)).id}`
  // No test has set rules for this kind, so it still asks whom a new template asks.
  expect(
    (await office.as(boss)('GET', asked)).data.members.length,
    'who sets the rules sees whom they ask',
  ).toBeGreaterThan(3)
  expect((await office.as(boss)('GET', `${asked}?brief=1`)).data).toMatchObject({
    members: [],
    templateParams: [{}, {}],
  })
})

test('who works elsewhere finds what was written to them there', async () => {
  // The first works for two organizations, the second for another one than boss does.
  const [both, elsewhere] = ['13800000005', '13900000022']
  const { data } = await write(both, 4, { content: '联合演出' }, { recipientUsers: [{ id: idOf(elsewhere) }] })
  expect((await office.as(elsewhere)('GET', 'report/recipient/list/me?')).data.records).toMatchObject([
    { reports: [{ id: data.id }] },
  ])
  const company = office.office.staff.organizationsOf(idOf(both))[0].name
  const shown = async (mobile: string, path: string) =>
    (await office.as(mobile)('GET', path)).data.organizationName as string | undefined
  const form = `report/template/${(await templateOf(4)).id}`
  expect(await shown(elsewhere, `report/${data.id}/detail`)).toBe(company)
  // The name is sent to whoever could confuse two organizations; boss has one and gets none.
  expect([await shown(both, form), await shown(boss, form)], 'who works for one knows').toEqual([company, undefined])
  expect((await office.as(elsewhere)('GET', `report/template/${(await templateOf(4)).id}`)).data).toMatchObject({
    members: [],
    templateParams: [{ code: 'content' }, { code: 'pictures' }],
  })
  expect((await office.as(elsewhere)('GET', 'message/notice/list?typeCode=NOTICE')).data.records[0]).toMatchObject({
    approvalType: 40,
    linkId: data.id,
  })
})

test('cycles count who wrote; a plain member gets none of it', async () => {
  // Rests on the first two tests: tech's report, the members tech and brand, and a clock left at
  // 18:01:10.
  const { id } = await templateOf(1)
  const range = `startDate=2026-11-01%2000:00:00&endDate=2026-11-02%2023:59:59&templateId=${id}`
  const { data } = await office.as(boss)('GET', `statistics/report/type/list?${range}`)
  // Two days are asked for and one row must come back, as the length of the array is compared too.
  expect(data).toMatchObject([
    { reportDate: '2026-11-02', haveReport: 1, noReport: 1, noReportUsers: [{ name: '何雨桐' }], reports: [] },
  ])
  expect((await office.as(tech)('GET', `statistics/report/type/list?${range}`)).code).toBe(403)
  expect((await office.as(tech)('GET', 'statistics/report/type/total')).data).toEqual([])
  expect((await office.as(boss)('POST', 'report/remind', { reportTemplateId: id })).msg).toBe('暂无需要提醒的人员')

  const path = `/api/v1/report/export?reportType=1&reportUserIds=${idOf(tech)},${idOf(brand)}&${range}`
  const sheets = async () =>
    Object.keys(
      unzipSync(
        new Uint8Array(
          (await office.app.inject({ url: path, headers: { authorization: `Bearer ${office.token(boss)}` } }))
            .rawPayload,
        ),
      ),
    )
  // Brand was asked for as well, but wrote nothing and so has no sheet.
  expect(await sheets()).toEqual(['周子昂-日报.xlsx'])
  // Nobody could tell whose it is.
  const { accounts } = office.office.staff
  const rename = (name: string) => [accounts.change(idOf(brand), { name }), office.office.staff.changed(idOf(brand))]
  rename('周子昂')
  expect(await sheets()).toEqual(['周子昂（舞台技术组）-日报.xlsx'])
  // Gives the old name back, since the office is shared with the tests that follow.
  rename('何雨桐')
  expect(
    (await office.app.inject({ url: path, headers: { authorization: `Bearer ${office.token(tech)}` } })).json().code,
  ).toBe(403)
})

test('a mistyped report makes way for the next one, a second one counts beside it', async () => {
  const { id } = await templateOf(10)
  const sell = (daySales: string, more = {}) => write(tech, 10, { newOrders: '1', daySales, summary: '-' }, more)
  const sum = async () =>
    (await office.as(boss)('GET', 'data/center/report?startTime=2026-11-02%2000:00:00&endTime=2026-11-02%2023:59:59'))
      .data
  // The id of the latest report for the first period offered, which is what a correction has to
  // name in replaces.
  const written = async () => (await office.as(tech)('GET', `report/template/${id}`)).data.periods[0].written
  expect(await written()).toBeUndefined()
  const { data: first } = await sell('420,000')
  expect(await written()).toBe(first.id)
  expect((await sell('42,000', { replaces: first.id })).msg).toBe('提交成功')
  expect((await sell('500')).msg).toBe('提交成功')
  // 42,000 and 500 make 42,500 from two reports; if the replaced 420,000 still counted, it would
  // be 462,500 from three.
  expect(await sum()).toEqual({ orderTotal: 2, incomeTotal: 42_500, reportTotal: 2 })
  expect((await office.as(head)('GET', `report/${first.id}/detail?`)).data).toMatchObject({
    isReplaced: true,
    reportDateInterval: '2026-11-02',
  })
  // The first report has already been replaced, so it cannot make way a second time.
  expect((await sell('1', { replaces: first.id })).msg).toBe('上一份汇报已有变化，请再次点击提交')

  const toldOf = async (who: string, report: number) =>
    (await office.as(who)('GET', 'message/notice/list?typeCode=NOTICE')).data.records.some(
      ({ linkId }: { linkId: number }) => linkId === report,
    )
  const reads = async (who: string, report: number) => [
    (await office.as(who)('GET', `report/${report}/detail?`)).code,
    await toldOf(who, report),
  ]
  const both = [{ id: idOf(brand) }, { id: idOf(head) }]
  const { data: astray } = await sell('500', { recipientUsers: both, replaces: await written() })
  expect(await reads(brand, astray.id)).toEqual([0, true])
  await sell('500', { replaces: astray.id })
  // The correction went to head alone, so brand loses both the report and the notice of it, while
  // head keeps both.
  expect([await reads(brand, astray.id), await reads(head, astray.id)]).toEqual([
    [403, false],
    [0, true],
  ])

  // Seen on the next morning.
  const offered = async () =>
    (await office.as(tech)('GET', `report/template/${id}`)).data.periods.find(
      ({ reportDate }: { reportDate: string }) => reportDate === '2026-11-02',
    )
  at('2026-11-03T09:00:00')
  const { period, written: last } = await offered()
  // The period is sent along, as the clock is on 3 November and the correction belongs to the day
  // before.
  expect((await sell('50', { replaces: last, period })).msg).toBe('提交成功')
  // The 500 was replaced three times, at last by 50, so 42,000 and 50 remain.
  expect(await sum()).toEqual({ orderTotal: 2, incomeTotal: 42_050, reportTotal: 2 })
  // Turned back so that the next test writes and counts on 2 November again.
  at('2026-11-02T09:00:00')
})

test('who heads a department follows its people, and nobody else', async () => {
  const { staff } = office.office
  const own = staff.people(staff.organizationsOf(idOf(head))[0].id).find(({ account }) => account.name === '唐一鸣')!
    .account.mobile
  // Both write to boss, so head is no recipient and can read a report just by following its
  // author.
  const ids = await Promise.all(
    [own, tech].map(
      async who =>
        (await write(who, 4, { content: '见附件' }, { recipientUsers: [{ id: idOf(boss) }] })).data.id as number,
    ),
  )
  expect(await Promise.all(ids.map(async id => (await office.as(head)('GET', `report/${id}/detail?`)).code))).toEqual([
    0, 403,
  ])
  const counted = async (who: string) =>
    (await office.as(who)('GET', 'statistics/report/type/total')).data.find(
      (it: { reportTemplateVo: Template }) => it.reportTemplateVo.reportType === 4,
    )?.haveReport
  // Tech wrote this kind too, but is not among head's people, so the count is 1. For tech the list
  // is empty, hence undefined.
  expect([await counted(head), await counted(tech)]).toEqual([1, undefined])
  const { roles } = (await office.as(head)('POST', 'common/token/refresh')).data
  expect(roles).toContain('ROLE_DEPARTMENT_MANAGER')
})

test('a day on which nobody wrote is told, too, but of no kind that is seldom written', async () => {
  // The clock jumps here from the morning before, so no tick ran at 18:00 and the summary must
  // still come at this one.
  at('2026-11-03T23:59:10')
  await office.office.scheduledJobs.tick()
  const { records } = (await office.as(boss)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=50')).data
  const names = records
    .map(({ name }: { name: string }) => name)
    .filter((name: string) => name.includes('（2026-11-03）'))
  // The two are the members set for the daily report in the second test; the other kinds stay
  // silent.
  expect(names).toEqual(['日报（2026-11-03）：已提交0人，未提交2人'])
})

test('days come from the newest on, each with its first reports and how many it has', async () => {
  const { store, staff } = office.office
  const reports = kind<Report>(store, 'report')
  const [userId, other] = [idOf(brand), idOf(tech)]
  const [{ id: organizationId }] = staff.organizationsOf(userId)
  // The amounts lie around the limit of 50 reports shown for a day, and the 0 leaves 14 December
  // without any. The index gives the day, from 10 to 19.
  const written = [1, 2, 120, 50, 0, 51, 1, 1, 49, 3].map((amount, at) => {
    const reportDate = `2026-12-${String(at + 10)}`
    const add = (userId: number) =>
      reports.add({
        organizationId,
        userId,
        reportTemplateId: 1,
        reportType: 1,
        reportDate,
        createTime: `${reportDate} 10:00:00`,
        period: `${reportDate} 00:00:00`,
        reportDateInterval: reportDate,
        reportParams: [],
        performDetails: [],
        reportAttachments: [],
        receivers: [],
        unread: [],
        readTimes: {},
      }).id
    // The comma adds a report by the other person first and keeps the id of brand's own, so the
    // two alternate and the list has to tell them apart. Reversed, the newest come first.
    const ids = Array.from({ length: amount }, () => (add(other), add(userId))).reverse()
    // The count stays whole where the ids are cut: 120 reports give a count of 120 and 50 ids.
    return { reportDate, count: amount, ids: ids.slice(0, 50) }
  })
  const days = written.filter(({ count }) => count).reverse()
  const read = async (asked: string) =>
    (await office.as(brand)('GET', `report/list/me?startDate=2026-12-10%2000:00:00&${asked}`)).data.records.map(
      ({ reportDate, count, reports }: { reportDate: string; count: number; reports: { id: number }[] }) => ({
        reportDate,
        count,
        ids: reports.map(({ id }) => id),
      }),
    )
  expect(await read('pageSize=-1')).toEqual(days)
  // Pages count days and not reports: the nine days with reports come as 4, 4 and 1.
  expect([
    ...(await read('pageSize=4&pageNumber=1')),
    ...(await read('pageSize=4&pageNumber=2')),
    ...(await read('pageSize=4&pageNumber=3')),
  ]).toEqual(days)
  // The end day itself is included, which leaves six days, 10 to 16 December without the 14th.
  expect(await read('pageSize=20&endDate=2026-12-16%2023:59:59')).toEqual(
    days.filter(({ reportDate }) => reportDate <= '2026-12-16'),
  )
})
