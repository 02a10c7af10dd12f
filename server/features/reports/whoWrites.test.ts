import { unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { reportApi } from '~/model/api'
import { boss, brand, head, reportOffice, tech } from '~/tests/reportOffice'

const { office, at, idOf, templateOf, members, writeFor, totals, cycles } = reportOffice('2026-11-02T08:00')

test('each day is counted by whom it asked, whatever comes later', async () => {
  await members(1, [tech, head].map(idOf))
  at('2026-11-04T10:00')
  await members(1, [tech, head, brand].map(idOf))
  at('2026-11-05T10:00')
  await members(1, [tech, brand].map(idOf))
  at('2026-11-07T09:00')
  // Saturday: Friday's is late, and nobody owes another one.
  expect(await totals(1)).toEqual([0, 2])
  expect((await writeFor(tech, 1)).msg).toBe('提交成功')
  expect(await totals(1)).toEqual([1, 1])
  const { id: daily } = await templateOf(1)
  const offered = async (who = brand) =>
    (await office().ask(who, () => reportApi.getTemplate(daily))).data
      .periods!.map(({ reportDate, written }) => `${reportDate.slice(5)}${written ? ' written' : ''}`)
      .slice(0, 4)
  // Who works today writes for today, and Friday's stays as it is.
  const saturday = new Date('2026-11-07T00:00:00+08:00').getTime()
  expect(await offered(tech)).toEqual(['11-07', '11-06 written', '11-05', '11-04'])
  expect((await writeFor(tech, 1, saturday)).msg).toBe('提交成功')
  expect((await writeFor(brand, 1, saturday)).msg).toBe('提交成功')
  expect(await totals(1)).toEqual([1, 1])
  expect(await offered()).toEqual(['11-07 written', '11-06', '11-05', '11-04'])
  at('2026-11-08T10:00')
  expect(await offered()).toEqual(['11-08', '11-07 written', '11-06', '11-05'])
  at('2026-11-09T10:00')
  expect(await offered()).toEqual(['11-09', '11-06', '11-05', '11-04'])
  expect((await writeFor(brand, 1, '2026-11-05')).msg).toBe('提交成功')
  // A mistake in it can be put right until tomorrow.
  expect(await offered()).toEqual(['11-09', '11-06', '11-05 written', '11-04'])
  at('2026-11-10T12:00')
  const { staff } = office().office
  const { id: place, departmentId } = staff.memberships.first({ userId: idOf(brand) })!
  staff.memberships.remove(place)
  await office().office.scheduledJobs.tick()
  at('2026-11-11T15:00')
  await members(1, [idOf(tech)], { reportEndCurrent: '1', reportEndTime: '10:00' })
  at('2026-11-12T12:00')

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
  const inbox = (await office().ask(boss, () => reportApi.myReceive())).data.records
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
  const { records } = (await office().ask(boss, () => reportApi.myReceive({ most: 1, isRead: 0 }))).data
  expect(records.map(({ count, reports }) => [count, reports.length])).toEqual([
    [1, 1],
    [3, 1],
  ])
  expect((await office().ask(boss, () => reportApi.myReceive({ isRead: 1 }))).data.total).toBe(0)
  const span = (from: string, to = from) => ({ startDate: `${from} 00:00:00`, endDate: `${to} 23:59:59` })
  expect(
    (await office().ask(boss, () => reportApi.getLeavers({ reportType: 1, ...span('2026-11-01', '2026-11-12') }))).data,
  ).toEqual([{ userId: idOf(brand), name: '何雨桐' }])
  staff.memberships.change(staff.memberships.first({ userId: idOf(head) })!.id, { heads: [departmentId!] })
  const { id: templateId } = await templateOf(1)
  const [ofTheirs] = (await office().ask(head, () => reportApi.statisticsList({ templateId, ...span('2026-11-05') })))
    .data
  expect(
    ofTheirs.haveReportUsers.map(({ name }) => name),
    'heads count who wrote before leaving',
  ).toEqual(['何雨桐'])
  const archive = async (day: string, type = 1) => {
    const url = `/api/v1/report/export?reportType=${type}&reportUserIds=${idOf(tech)},${idOf(brand)}&startDate=${day}%2000:00:00&endDate=${day}%2023:59:59`
    const reply = await office().app.inject({ url, headers: { authorization: `Bearer ${office().token(boss)}` } })
    return reply.headers['content-type'] === 'application/json; charset=utf-8'
      ? reply.json().msg
      : Object.keys(unzipSync(new Uint8Array(reply.rawPayload)))
  }
  expect([await archive('2026-11-05'), await archive('2026-11-06'), await archive('2026-11-09')]).toEqual([
    ['何雨桐-日报.xlsx'],
    ['周子昂-日报.xlsx'],
    '所选时间内没有汇报',
  ])
  // Of the week that runs, and of its month, on any of their days.
  for (const type of [2, 3]) expect((await writeFor(tech, type)).msg).toBe('提交成功')
  const weekly = await Promise.all(['08', '09', '10', '11', '15', '16'].map(day => archive(`2026-11-${day}`, 2)))
  expect(weekly.map(found => typeof found)).toEqual(['string', 'object', 'object', 'object', 'object', 'string'])
  expect(await archive('2026-11-20', 3)).toEqual(['周子昂-月报.xlsx'])
})

test('who joins writes too where only some are spared; a kind can be switched off', async () => {
  const { staff } = office().office
  const { organizationId } = staff.membership(idOf(boss), staff.organizationsOf(idOf(boss))[0].id)!
  const all = staff.people(organizationId).map(({ userId }) => userId)
  const isMissed = async (type: number) => (await totals(type))[1] > 0
  expect([await isMissed(2), await isMissed(8)], 'who sells is chosen first').toEqual([true, false])
  await members(
    7,
    all.filter(id => id !== idOf(boss)),
  )
  expect(await isMissed(7), 'nobody has a visitor every day').toBe(false)
  await members(
    8,
    all.filter(id => id !== idOf(boss)),
  )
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
  expect(await totals(8)).toEqual([0, all.length])
  expect((await cycles(8, '2026-11-12', '2026-11-13')).map(([, , missing]) => missing.includes('新同事'))).toEqual([
    false,
    true,
  ])
  // Two managers had opened the rule before that: one spares a colleague, then the other saves what was shown.
  const template = await templateOf(8)
  const known = all.filter(id => id !== idOf(boss))
  for (const spared of [head, '']) {
    const wanted = known.filter(id => !spared || id !== idOf(spared)).map(objectId => ({ objectId }))
    expect(
      (
        await office().ask(boss, () =>
          reportApi.putReportRule(template.id, {
            reportTemplateRules: template.templateRules,
            members: wanted,
            known,
          }),
        )
      ).msg,
    ).toBe('修改成功')
  }
  expect(await totals(8)).toEqual([0, all.length - 1])
  const kinds = async (who: string) =>
    (await office().ask(who, () => reportApi.getReportList())).data.map(({ reportType }) => reportType)
  expect([await kinds(mobile), (await kinds(boss)).includes(8)]).toEqual([[2, 3, 4, 5, 6, 7, 8, 9], false])
})

test('takings that are due in the morning are owed by who was there in the evening and still is', async () => {
  at('2026-11-18T12:00')
  const { staff, scheduledJobs } = office().office
  const { id, ...place } = staff.memberships.first({ userId: idOf(head) })!
  const all = staff.people(place.organizationId).map(({ userId }) => userId)
  await members(
    10,
    all.filter(id => id !== idOf(boss)),
  )
  at('2026-11-20T00:00:30')
  staff.memberships.remove(id)
  await scheduledJobs.tick()
  at('2026-11-20T09:00')
  const { id: userId } = staff.addAccount({ mobile: '13700000098', name: '新售票员' })
  staff.memberships.add({ ...place, userId, roles: [], joined: Date.now() })
  at('2026-11-21T12:00')
  const missing = (await cycles(10, '2026-11-19', '2026-11-20')).map(([, , names]) => names.split(','))
  expect(missing.map(names => ['林晓雯', '周子昂', '新售票员'].filter(name => names.includes(name)))).toEqual([
    ['周子昂'],
    ['周子昂', '新售票员'],
  ])
})

test('who was let in for too early a day owes nothing of the days before the right one', async () => {
  at('2026-11-23T08:00')
  const { staff } = office().office
  const { id: userId, name } = staff.addAccount({ mobile: '13612340000', name: '吴敏' })
  const { organizationId } = staff.memberships.first({ userId: idOf(tech) })!
  const place = { userId, organizationId, departmentId: null, roles: [], employeeType: 1, status: 0 }
  const { id } = staff.memberships.add({ ...place, joined: Date.now(), firstDay: '2026-11-23' })
  await members(1, [userId], { reportEndCurrent: '0', reportEndTime: '23:59' })
  at('2026-11-26T09:00')
  const owed = async () =>
    (await cycles(1, '2026-11-23', '2026-11-25')).flatMap(([day, , missing]) => (missing === name ? day : []))
  expect(await owed()).toEqual(['11-23', '11-24', '11-25'])
  staff.memberships.change(id, { firstDay: '2026-11-25' })
  expect(await owed()).toEqual(['11-25'])
})

test('whose departure is taken back at once still writes of yesterday', async () => {
  const { staff, scheduledJobs } = office().office
  await members(5, [idOf(tech)], { reportEndCurrent: '1', reportEndTime: '18:00' })
  for (const [time, change] of [
    ['01T12:00', () => {}],
    ['02T09:00', () => staff.endPlace(staff.memberships.first({ userId: idOf(tech) })!, { heldUntil: '2026-12-02' })],
    ['02T09:05', () => staff.reopen(staff.held(idOf(tech))[0])],
  ] as const) {
    at(`2026-12-${time}`)
    change()
    await scheduledJobs.tick()
  }
  const { id } = await templateOf(5)
  const { periods } = (await office().ask(tech, () => reportApi.getTemplate(id))).data
  expect(periods!.map(({ reportDate }) => reportDate)).toContain('2026-12-01')
})
