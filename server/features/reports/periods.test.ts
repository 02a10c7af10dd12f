/*
 * Checks through the API who owes a report for which period, who has written, and what statistics,
 * inboxes, reminders and exports make of it. The tests share one office and a faked clock, and
 * their order matters: members, rules, reports and names left by one are the ground for the next.
 * A usual test chooses people with `members`, moves the clock, lets them `write`, and reads the
 * outcome through `cycles` or `totals`.
 */
import { unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, noticeApi, reportApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { formatDate } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'

const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
/**
 * The offset is spelled out, so the moment doesn't depend on the time zone of the machine.
 */
const at = (text: string) => vi.setSystemTime(new Date(`${text}:00+08:00`))
beforeAll(async () => {
  // Only Date is faked; real timers go on, so awaited work can finish. It comes before the office
  // is opened, which then starts at the faked time.
  vi.useFakeTimers({ toFake: ['Date'] })
  at('2026-11-02T08:00')
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})
const idOf = (mobile: string) => office.account(mobile).id
/**
 * Asks anew on each call, so the rules it returns include whatever was saved before.
 */
const templateOf = async (type: number) =>
  (await office.ask(boss, () => reportApi.getReportListAll())).data.records.find(
    ({ reportType }) => reportType === type,
  )!
/**
 * The whole list of rules is sent each time: those named in `changes` replace the current ones of
 * the same code, and the others go back as they were just read.
 */
const members = async (type: number, ids: number[], changes: Record<string, string> = {}) => {
  const { id, templateRules } = await templateOf(type)
  const reportTemplateRules = [
    ...templateRules.filter(({ code }) => !(code in changes)),
    ...Object.entries(changes).map(([code, value]) => ({ code, value, name: code })),
  ]
  // A refused save stops the test here, not later at a puzzling count.
  expect(
    (
      await office.ask(boss, () =>
        reportApi.putReportRule(id, {
          reportTemplateRules,
          members: ids.map(objectId => ({ objectId })),
        }),
      )
    ).msg,
  ).toBe('修改成功')
}
/**
 * A date such as '2026-11-05' is sent as noon of that day at +08:00, and a number is sent as it
 * is. Without a period the office chooses, which on a Saturday can be Friday's.
 */
const write = async (who: string, type: number, period?: string | number) => {
  const { id: reportTemplateId } = await templateOf(type)
  return office.ask(who, () =>
    reportApi.reportSumbit({
      reportTemplateId,
      recipientUsers: [{ id: idOf(boss) }],
      period: typeof period === 'string' ? new Date(`${period}T12:00:00+08:00`).getTime() : period,
      reportParams: ['doneWork', 'nextPlan', 'progress', 'daySales', 'monthSales'].map(code => ({
        code,
        value: code.endsWith('Sales') || code === 'progress' ? '1' : '装台',
        name: code,
      })),
    }),
  )
}
type Cycle = {
  reportDate: string
  period: number
  haveReportUsers: { name: string }[]
  noReportUsers: { name: string }[]
}
/**
 * Asks in two steps: a brief list gives the periods, then each is asked for on its own day to get
 * its people. The reversal puts the oldest first, and slice(5) shortens '2026-11-02' to '11-02'.
 * Each entry is the day, who wrote and who is missing.
 */
const cycles = async (type: number, from: string, to: string) => {
  const { id } = await templateOf(type)
  const between = async (from: string, to: string, more: { brief?: 1 } = {}): Promise<Cycle[]> =>
    (
      await office.ask(boss, () =>
        reportApi.statisticsList({ templateId: id, startDate: `${from} 00:00:00`, endDate: `${to} 23:59:59`, ...more }),
      )
    ).data
  const names = (people: { name: string }[]) => people.map(({ name }) => name).join()
  const found: string[][] = []
  // Its people come with the one that is opened.
  for (const { period } of (await between(from, to, { brief: 1 })).reverse()) {
    const day = formatDate(new Date(period))
    const it = (await between(day, day)).find(cycle => cycle.period === period)!
    found.push([it.reportDate.slice(5), names(it.haveReportUsers), names(it.noReportUsers)])
  }
  return found
}
const totals = async (type: number) => {
  const { data } = await office.ask(boss, () => reportApi.statistics())
  const { haveReport, noReport } = data.find(it => it.reportTemplateVo.reportType === type)!
  return [haveReport, noReport]
}

test('each day is counted by whom it asked, whatever comes later', async () => {
  // The lists saved on the 2nd, the 4th and the 5th each hold from the day of saving. In the table
  // below brand is therefore asked from the 4th, and head no longer from the 5th.
  await members(1, [tech, head].map(idOf))
  at('2026-11-04T10:00')
  await members(1, [tech, head, brand].map(idOf))
  at('2026-11-05T10:00')
  await members(1, [tech, brand].map(idOf))
  at('2026-11-07T09:00')
  // Saturday: Friday's is late, and nobody owes another one.
  expect(await totals(1)).toEqual([0, 2])
  // No period is given, and the report lands on Friday the 6th.
  expect((await write(tech, 1)).msg).toBe('提交成功')
  expect(await totals(1)).toEqual([1, 1])
  const { id: daily } = await templateOf(1)
  const offered = async (who = brand) =>
    (await office.ask(who, () => reportApi.getTemplate(daily))).data
      .periods!.map(({ reportDate, written }) => `${reportDate.slice(5)}${written ? ' written' : ''}`)
      .slice(0, 4)
  // Who works today writes for today, and Friday's stays as it is.
  const saturday = new Date('2026-11-07T00:00:00+08:00').getTime()
  expect(await offered(tech)).toEqual(['11-07', '11-06 written', '11-05', '11-04'])
  expect((await write(tech, 1, saturday)).msg).toBe('提交成功')
  expect((await write(brand, 1, saturday)).msg).toBe('提交成功')
  // The two reports of Saturday change nothing: the count is still of Friday, which tech has
  // written and brand has not.
  expect(await totals(1)).toEqual([1, 1])
  expect(await offered()).toEqual(['11-07 written', '11-06', '11-05', '11-04'])
  at('2026-11-08T10:00')
  expect(await offered()).toEqual(['11-08', '11-07 written', '11-06', '11-05'])
  at('2026-11-09T10:00')
  // On Monday the weekend is gone from the offer, even the Saturday that brand wrote of, and the
  // earlier working days move up.
  expect(await offered()).toEqual(['11-09', '11-06', '11-05', '11-04'])
  expect((await write(brand, 1, '2026-11-05')).msg).toBe('提交成功')
  // A mistake in it can be put right until tomorrow.
  expect(await offered()).toEqual(['11-09', '11-06', '11-05 written', '11-04'])
  at('2026-11-10T12:00')
  const { staff } = office.office
  // The department is kept before the membership goes, because head is put in charge of it further
  // down.
  const { id: place, departmentId } = staff.memberships.first({ userId: idOf(brand) })!
  staff.memberships.remove(place)
  // Runs the scheduled jobs at the faked time. Brand left on the 10th, so the table asks brand for
  // the 9th but not for the 10th.
  await office.office.scheduledJobs.tick()
  at('2026-11-11T15:00')
  await members(1, [idOf(tech)], { reportEndCurrent: '1', reportEndTime: '10:00' })
  at('2026-11-12T12:00')

  // The 7th and 8th are a weekend and have no line, although two reports were written for the 7th.
  // Brand still stands under the 5th, having left since.
  expect(await cycles(1, '2026-11-01', '2026-11-12')).toEqual([
    ['11-02', '', '林晓雯,周子昂'],
    ['11-03', '', '林晓雯,周子昂'],
    ['11-04', '', '林晓雯,周子昂,何雨桐'],
    ['11-05', '何雨桐', '周子昂'],
    ['11-06', '周子昂', '何雨桐'],
    ['11-09', '', '周子昂,何雨桐'],
    ['11-10', '', '周子昂'],
    ['11-11', '', '周子昂'],
    ['11-12', '', '周子昂'],
  ])
  // The inbox is grouped by the day of writing, not by period: what brand wrote on the 9th was of
  // the 5th.
  const inbox = (await office.ask(boss, () => reportApi.myReceive())).data.records
  expect(
    inbox.map(
      ({
        reportDate,
        reports: [{ reportDateInterval }],
      }: {
        reportDate: string
        reports: { reportDateInterval: string }[]
      }) => [reportDate, reportDateInterval],
    ),
  ).toEqual([
    ['2026-11-09', '2026-11-05'],
    ['2026-11-07', '2026-11-07'],
  ])
  // `most` shortens the list in each group but leaves its count: three reports were written on the
  // 7th, two by tech and one by brand.
  const { records } = (await office.ask(boss, () => reportApi.myReceive({ most: 1, isRead: 0 }))).data
  expect(records.map(({ count, reports }) => [count, reports.length])).toEqual([
    [1, 1],
    [3, 1],
  ])
  // Listing the inbox has not marked anything as read.
  expect((await office.ask(boss, () => reportApi.myReceive({ isRead: 1 }))).data.total).toBe(0)
  const span = (from: string, to = from) => ({ startDate: `${from} 00:00:00`, endDate: `${to} 23:59:59` })
  expect(
    (await office.ask(boss, () => reportApi.getLeavers({ reportType: 1, ...span('2026-11-01', '2026-11-12') }))).data,
  ).toEqual([{ userId: idOf(brand), name: '何雨桐' }])
  // Brand's membership no longer exists, so the report of the 5th has to be found through the
  // department that brand had belonged to.
  staff.memberships.change(staff.memberships.first({ userId: idOf(head) })!.id, { heads: [departmentId!] })
  const { id: templateId } = await templateOf(1)
  const [ofTheirs] = (await office.ask(head, () => reportApi.statisticsList({ templateId, ...span('2026-11-05') })))
    .data
  expect(
    ofTheirs.haveReportUsers.map(({ name }) => name),
    'heads count who wrote before leaving',
  ).toEqual(['何雨桐'])
  // Gives the file names in the zip, or the message if the reply is JSON, so a refusal is a string
  // and an archive an array.
  const archive = async (day: string, type = 1) => {
    const url = `/api/v1/report/export?reportType=${type}&reportUserIds=${idOf(tech)},${idOf(brand)}&startDate=${day}%2000:00:00&endDate=${day}%2023:59:59`
    const reply = await office.app.inject({ url, headers: { authorization: `Bearer ${office.token(boss)}` } })
    return reply.headers['content-type'] === 'application/json; charset=utf-8'
      ? reply.json().msg
      : Object.keys(unzipSync(new Uint8Array(reply.rawPayload)))
  }
  // The export goes by period: brand wrote on the 9th, but of the 5th, so the 9th has nothing to
  // export.
  expect([await archive('2026-11-05'), await archive('2026-11-06'), await archive('2026-11-09')]).toEqual([
    ['何雨桐-日报.xlsx'],
    ['周子昂-日报.xlsx'],
    '所选时间内没有汇报',
  ])
  // Of the week that runs, and of its month, on any of their days.
  for (const type of [2, 3]) expect((await write(tech, type)).msg).toBe('提交成功')
  // It is Thursday the 12th, so the week runs from Monday the 9th to Sunday the 15th. A span of
  // one day finds the report on the 9th, 10th, 11th and 15th, while the 8th and 16th get the
  // message.
  const weekly = await Promise.all(['08', '09', '10', '11', '15', '16'].map(day => archive(`2026-11-${day}`, 2)))
  expect(weekly.map(found => typeof found)).toEqual(['string', 'object', 'object', 'object', 'object', 'string'])
  expect(await archive('2026-11-20', 3)).toEqual(['周子昂-月报.xlsx'])
})

test('who joins writes too where only some are spared; a kind can be switched off', async () => {
  const { staff } = office.office
  const { organizationId } = staff.membership(idOf(boss), staff.organizationsOf(idOf(boss))[0].id)!
  const all = staff.people(organizationId).map(({ userId }) => userId)
  const isMissed = async (type: number) => (await totals(type))[1] > 0
  expect([await isMissed(2), await isMissed(8)], 'who sells is chosen first').toEqual([true, false])
  await members(
    7,
    all.filter(id => id !== idOf(boss)),
  )
  expect(await isMissed(7), 'nobody has a visitor every day').toBe(false)
  // Naming everybody but one amounts to sparing that one, so whoever joins later is asked too.
  await members(
    8,
    all.filter(id => id !== idOf(boss)),
  )
  // With nobody named, this kind is switched off.
  await members(10, [])
  at('2026-11-13T09:00')
  const { id: userId, mobile } = staff.addAccount({ mobile: '13700000099', name: '新同事' })
  staff.memberships.add({
    userId,
    organizationId,
    departmentId: null,
    roles: [],
    employeeType: 1,
    status: 0,
    joined: Date.now(),
  })
  // One fewer than `all` were named, and the newcomer makes up the difference without having been
  // named.
  expect(await totals(8)).toEqual([0, all.length])
  // The newcomer joined on the 13th and is not missed on the 12th.
  expect((await cycles(8, '2026-11-12', '2026-11-13')).map(([, , missing]) => missing.includes('新同事'))).toEqual([
    false,
    true,
  ])
  // Two managers had opened the rule before that: one spares a colleague, then the other saves what was shown.
  const template = await templateOf(8)
  // Tells the office whom the page had shown, so that a person left out on purpose differs from
  // one the manager never saw. The newcomer is not in it.
  const known = all.filter(id => id !== idOf(boss))
  // The first round leaves out head; the second sends everybody in `known`, as a page opened
  // before the first save would.
  for (const spared of [head, '']) {
    const wanted = known.filter(id => !spared || id !== idOf(spared)).map(objectId => ({ objectId }))
    expect(
      (
        await office.ask(boss, () =>
          reportApi.putReportRule(template.id, {
            reportTemplateRules: template.templateRules,
            members: wanted,
            known,
          }),
        )
      ).msg,
    ).toBe('修改成功')
  }
  // Head stays spared, because the second save differs in nothing from what it had known, and the
  // newcomer stays asked. One fewer than before is left.
  expect(await totals(8)).toEqual([0, all.length - 1])
  const kinds = async (who: string) =>
    (await office.ask(who, () => reportApi.getReportList())).data.map(({ reportType }) => reportType)
  // The newcomer lacks 1, which asks tech alone, and 10, which was emptied above. The boss is the
  // one spared from 8.
  expect([await kinds(mobile), (await kinds(boss)).includes(8)]).toEqual([[2, 3, 4, 5, 6, 7, 8, 9], false])
})

test('a late report needs leave; a reminder names its period', async () => {
  const { id } = await templateOf(8)
  const period = new Date('2026-11-12T00:00:00+08:00').getTime()
  const remind = () =>
    office.ask(boss, () => reportApi.remindReport({ reportTemplateId: id, remindUserIds: [idOf(tech)], period }))
  expect((await remind()).msg).toBe('提醒成功')
  const [notice] = (await office.ask(tech, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records
  expect([notice.name, JSON.parse(notice.paramsJSON)]).toEqual([
    '请填写销售业绩（2026-11-12）',
    expect.objectContaining({ reportTemplateId: id, period }),
  ])
  const everybody = office.office.staff
    .people((await office.ask(boss, () => reportApi.getTemplate(id))).data.organizationId!)
    .map(({ userId }) => userId)
  // From here on late reports are not allowed, so the reminder that worked a moment ago is
  // refused, as is a report of the 12th, while one of today passes.
  await members(8, everybody, { allowRepairResult: '0' })
  expect([(await remind()).msg, (await write(tech, 8, '2026-11-12')).msg, (await write(tech, 8)).msg]).toEqual([
    '已超过汇报截止时间',
    '已超过汇报截止时间',
    '提交成功',
  ])
  // Without a period the reminder is about the current one, which tech has just written.
  const now = await office.ask(boss, () =>
    reportApi.remindReport({ reportTemplateId: id, remindUserIds: [idOf(tech)] }),
  )
  expect(now.msg, 'written since the page was opened').toBe('暂无需要提醒的人员')
})

test('the archive has everybody, also two of one name, and figures that can be summed', async () => {
  const { id } = await templateOf(5)
  const { staff } = office.office
  staff.accounts.change(idOf(head), { name: staff.accounts.get(idOf(tech))!.name })
  for (const who of [tech, head])
    await office.ask(who, () =>
      reportApi.reportSumbit({
        reportTemplateId: id,
        recipientUsers: [{ id: idOf(boss) }],
        reportParams: [
          { code: 'daySales', value: '42,000', name: '' },
          { code: 'dayVolume', value: '3', name: '' },
        ],
      }),
    )
  // The dates hold only while the clock still stands on the 13th, where an earlier test left it.
  const url = `/api/v1/report/export?reportType=5&reportUserIds=${idOf(tech)},${idOf(head)}&startDate=2026-11-13%2000:00:00&endDate=2026-11-13%2023:59:59`
  const files = unzipSync(
    new Uint8Array(
      (await office.app.inject({ url, headers: { authorization: `Bearer ${office.token(boss)}` } })).rawPayload,
    ),
  )
  expect(Object.keys(files)).toEqual(['周子昂（舞台技术组）-营业报告.xlsx', '周子昂（人力资源部）-营业报告.xlsx'])
  const sheet = unzipSync(files['周子昂（舞台技术组）-营业报告.xlsx'])
  expect(new TextDecoder().decode(sheet['xl/worksheets/sheet1.xml'])).toContain('<v>42000</v>')
  expect(new TextDecoder().decode(sheet['xl/sharedStrings.xml'])).toContain('今日销售额(元)')
})

test('two managers change a rule at once: the way of one, the switch of the other', async () => {
  // Read once and used for both saves, like two pages opened at the same time.
  const { id, templateRules: knownRules } = await templateOf(6)
  // Sends every rule as it was first read, with the changes laid over, and knownRules beside them
  // as the state to compare with.
  const save = (changes: Record<string, string>) =>
    office.ask(boss, () =>
      reportApi.putReportRule(id, {
        reportTemplateRules: knownRules.map(rule => ({ ...rule, value: changes[rule.code] ?? rule.value })),
        members: [],
        known: [],
        knownRules,
      }),
    )
  await save({ reportEndTime: '18:00', reminderWrite: '1' })
  // This save still carries the old reportEndTime and reminderWrite. They equal knownRules, so
  // they count as untouched and must not undo the first save.
  await save({ allowMutilpeSubmission: '0' })
  const { templateRules } = await templateOf(6)
  const values = Object.fromEntries(templateRules.map(({ code, value }) => [code, value]))
  // The equal length shows that a changed rule replaces its old value and isn't added beside it.
  expect([templateRules.length, values]).toEqual([
    knownRules.length,
    expect.objectContaining({ reportEndTime: '18:00', reminderWrite: '1', allowMutilpeSubmission: '0' }),
  ])
})

test('nobody owes a report of a period that they are on leave for', async () => {
  // A Monday.
  at('2026-11-16T08:00')
  // The archive test gave head the name of tech, and the lists of names below need them apart.
  office.office.staff.accounts.change(idOf(head), { name: '林晓雯' })
  await members(1, [idOf(tech), idOf(head)], { reportEndCurrent: '0', reportEndTime: '23:59' })
  await members(2, [idOf(tech)])
  // The first leave covers three whole working days of tech, the second one afternoon of head, the
  // third a full working week of tech.
  for (const [who, startDate, endDate] of [
    [tech, '2026-11-16 09:00:00', '2026-11-18 18:00:00'],
    [head, '2026-11-17 14:00:00', '2026-11-17 18:00:00'],
    [tech, '2026-12-07 00:00:00', '2026-12-11 23:59:00'],
  ]) {
    const values = { leaveType: '1', startDate, endDate, duration: '4', reason: '休息' }
    const params = paramsOf(fieldsOf(kindOf(11)!), values)
    await office.ask(who, () => applicationApi.submit({ applicationType: 11, params, auditUser: [{ id: idOf(boss) }] }))
    // Takes the first record, so for the second leave of tech the newest application has to come
    // first.
    const [{ id }] = (await office.ask(who, () => applicationApi.myApplication())).data.records
    expect((await office.ask(boss, () => applicationApi.auditPass({ applicationId: id, auditOpinion: '' }))).code).toBe(
      0,
    )
  }
  at('2026-11-20T12:00')
  const missing = async (type: number) => (await cycles(type, '2026-11-16', '2026-11-19')).map(([, , names]) => names)
  const [one, other] = [head, tech].map(who => office.account(who).name)
  // Tech is free from the 16th to the 18th and missing on the 19th. An afternoon off doesn't free
  // head of the 17th, so head is missing on all four days.
  expect(await missing(1)).toEqual([one, one, one, `${one},${other}`])
  expect(await missing(2), 'two days of the week were worked').toEqual([other])

  const { id } = await templateOf(2)
  const begunFor = async () =>
    (await office.ask(tech, () => reportApi.getTemplate(id))).data.periods!.find(({ isFirst }) => isFirst)?.period
  at('2026-12-07T08:00')
  // On Monday the week before is proposed, and the leave that begins that day doesn't touch it.
  expect(await begunFor()).toBe(new Date('2026-11-30T00:00:00+08:00').getTime())
  at('2026-12-14T08:00')
  // The leave ran from Monday the 7th to Friday the 11th, so no working day was left to write of.
  expect(await begunFor(), 'back from a week of leave').toBeUndefined()
})

test('on its first day people write of the last week, but not of yesterday where days have just become weeks', async () => {
  const { id } = await templateOf(1)
  const first = async () =>
    (await office.ask(tech, () => reportApi.getTemplate(id))).data.periods!.find(({ isFirst }) => isFirst)?.reportDate
  // The clock goes back from December here; the members and rules saved before stay as they are.
  at('2026-11-25T10:00')
  // On a Wednesday the daily template turns weekly, and the day before is not proposed as
  // something still to write.
  await members(1, [idOf(tech)], { repeatInterval: '2', reportEndCurrent: '0', reportEndWeek: '0' })
  expect(await first()).toBeUndefined()
  at('2026-11-30T10:00')
  // Monday the 30th opens a new week, and the one in which the change was made is proposed whole.
  expect(await first()).toBe('2026-11-23至2026-11-29')
})
