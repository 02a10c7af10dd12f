import { afterAll, beforeAll, expect, test } from 'vitest'
import * as apis from '~/model/api'
import { dataCenterApi, deviceApi, noticeApi, personnelApi, pmDailyRecordApi, reportApi } from '~/model/api'
import type { Line } from '~/model/api/service'
import type { OrganizationId } from '~/model/records/ids'
import { leave, outing, trip } from '~/model/rules/applicationTypes'
import { dayAfter, momentAt, minutesOf } from '~/model/rules/dayMinutes'
import { formatDate, nowText, readMoment } from '~/model/rules/dates'
import { accepted } from '~/server/features/meetings/storedBookings'
import { granted, openTestOffice } from '~/tests/office'

const [boss, sister] = ['13800000001', '13900000022']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

type Row = Record<string, unknown>
const rowsOf = async (address: string, who = boss): Promise<Row[]> => {
  const { data } = await office.as(who)('GET', address)
  return [data, data?.records].find(Array.isArray) ?? []
}

test('what the demo tells of has happened one after the other: few things share a second, and no answer comes before its question', () => {
  const { store } = office.office
  const crowded: string[] = []
  const early: string[] = []
  const tables = store.query<{ name: string }>(`SELECT name FROM sqlite_master WHERE name LIKE '% records'`).all()
  for (const { name } of tables) {
    const seconds = new Map<string, number>()
    for (const { data } of store.query<{ data: string }>(`SELECT data FROM "${name}"`).all()) {
      const { createTime, ...record } = JSON.parse(data) as Row & { createTime?: string }
      if (typeof createTime !== 'string') continue
      seconds.set(createTime, (seconds.get(createTime) ?? 0) + 1)
      // Steps of a decision, readers, repairs: whatever bears a moment of its own.
      const { steps = [], readTimes = {}, handleTime, reportTime, updateTime } = record as Record<string, never>
      const answers = [
        ...(steps as { time?: string }[]).map(({ time }) => time),
        ...Object.values(readTimes),
        handleTime,
        name.startsWith('patrol') ? reportTime : undefined,
        updateTime,
      ].filter(time => typeof time === 'string' && time)
      if (answers.some(time => time! < createTime) || [createTime, ...answers].some(time => time! > nowText()))
        early.push(`${name}: ${createTime}, ${answers.join()}`)
    }
    if (Math.max(0, ...seconds.values()) > 3) crowded.push(name)
  }
  expect({ crowded, early }).toEqual({ crowded: [], early: [] })
})

test('nobody reports, patrols, files, chats or claims while on leave, on a trip or off', () => {
  const { store, calendar } = office.office
  const tables = store.query<string>(`SELECT name FROM sqlite_master WHERE name LIKE '% records'`).pluck().all()
  /** Tickets are sold on days off, too. */
  const ofSales = 10
  const deeds = tables
    // There somebody else names them.
    .filter(name => name !== 'pm risk assignment records')
    .map(
      name =>
        `SELECT coalesce(data ->> 'userId', data ->> 'creatorId') who, coalesce(data ->> 'createTime', data ->> 'at') at, '${name}' what FROM "${name}"
         WHERE coalesce(data ->> 'reportType', 0) <> ${ofSales}
         UNION ALL SELECT value ->> 'userId', value ->> 'time', '${name}: answer' FROM "${name}", json_each(data, '$.steps')`,
    )
  deeds.push(
    `SELECT a.id who, time at, 'chat' what FROM im_message JOIN "account records" a ON data ->> 'imId' = sender`,
  )
  const found = deeds.flatMap(sql =>
    store
      .query<{ who: number; at: string | number; what: string }>(`SELECT * FROM (${sql}) WHERE who > 0 AND at > ''`)
      .all(),
  )
  expect(found.length).toBeGreaterThan(2000)

  const away = store
    .query<{ who: number; since: number; until: number }>(
      `SELECT userId who, since, until FROM excuse WHERE type IN (${leave}, ${trip})`,
    )
    .all()
  /** When a shift begins; null on a day of rest. */
  const plans = new Map(
    store
      .query<[string, string | null]>(
        `SELECT userId || ' ' || date, value ->> '$.clockShiftTimeIntervals[0].clockInTime'
         FROM shift_day JOIN "clockRule records" rule ON rule.id = ruleId, json_each(data, '$.clockShifts') WHERE value ->> 'id' = shiftId`,
      )
      .raw()
      .all(),
  )
  const isFree = (date: string) => !!(calendar(date)?.isHoliday ?? readMoment(date).getDay() % 6 === 0)
  const isOff = (who: number, time: number) => {
    const date = formatDate(new Date(time))
    if (!plans.has(`${who} ${date}`)) return isFree(date)
    return ![date, dayAfter(date, -1)].some(day => {
      const begins = plans.get(`${who} ${day}`)
      const minutes = begins ? (time - momentAt(day, minutesOf(begins))) / 60_000 : -1
      return minutes >= 0 && minutes < 13 * 60
    })
  }
  const wrong = found.filter(({ who, at }) => {
    const time = typeof at === 'number' ? at : readMoment(at).getTime()
    return isOff(who, time) || away.some(it => it.who === who && it.since <= time && time <= it.until)
  })
  expect(wrong).toEqual([])
})

test('nobody has agreed to a meeting for hours in which they are away', () => {
  const agreed = `SELECT value ->> 'userId' who, data ->> 'meetingStartTime' since, data ->> 'meetingEndTime' until
     FROM "meeting room booking records", json_each(data, '$.participants') WHERE value ->> 'status' = ${accepted}
     UNION ALL SELECT value ->> 'userId', data ->> 'startTime', data ->> 'endTime'
     FROM "meeting invitation records", json_each(data, '$.invitees') WHERE value ->> 'status' = 1`
  const meetings = office.office.store.query<{ who: number; since: string; until: string }>(agreed).all()
  expect(meetings.length).toBeGreaterThan(20)
  const away = office.office.store
    .query<{ who: number; since: number; until: number }>(
      `SELECT userId who, since, until FROM excuse WHERE type IN (${leave}, ${trip}, ${outing})`,
    )
    .all()
  const time = (text: string) => readMoment(text).getTime()
  expect(
    meetings.filter(it =>
      away.some(({ who, since, until }) => who === it.who && since < time(it.until) && until > time(it.since)),
    ),
  ).toEqual([])
})

test('no two colleagues report the same', () => {
  const copied = `SELECT data ->> 'reportDate' day, data ->> '$.reportParams[0].value' text FROM "report records"
     WHERE data ->> 'reportType' IN (1, 2, 3) GROUP BY data ->> 'organizationId', data ->> 'reportType', day, text HAVING count(*) > 1`
  expect(office.office.store.query(copied).all()).toEqual([])
})

test('day reports tell of what comes again on any day, and are read in the morning', () => {
  const { query } = office.office.store
  const ofDays = `FROM "report records" WHERE data ->> 'reportType' = 1`
  const words = query<string>(`SELECT DISTINCT data ->> '$.reportParams' ${ofDays}`).pluck().all()
  expect(words.length).toBeGreaterThan(50)
  expect(words.filter(text => /周[一二三四五六日末内]|终稿|假期/.test(text))).toEqual([])
  const times = query<string>(
    `SELECT DISTINCT substr(value, 12, 2) FROM (SELECT data ${ofDays}), json_each(data, '$.readTimes')`,
  )
  expect(times.pluck().all().sort()).toEqual(['08', '09'])
})

test('work goes on after days off, and no three shows in a row went the same', () => {
  const { query } = office.office.store
  const again = query<number>(
    `SELECT avg(done = before) FROM (SELECT data ->> '$.reportParams[0].value' done, lag(data ->> '$.reportParams[0].value') OVER own before,
       julianday(data ->> 'reportDate') - julianday(lag(data ->> 'reportDate') OVER own) days FROM "report records" WHERE data ->> 'reportType' = 1
       WINDOW own AS (PARTITION BY data ->> 'userId', data ->> 'organizationId' ORDER BY data ->> 'reportDate')) WHERE days = 3`,
  )
  expect(again.pluck().get()).toBeLessThan(0.3)
  const logs = query<string>(
    `SELECT data ->> 'description' FROM "pm daily record records" ORDER BY data ->> 'createTime'`,
  )
  const told = logs.pluck().all()
  expect(told.filter((text, at) => at > 1 && text === told[at - 1] && text === told[at - 2])).toEqual([])
})

test('the companies wait for neither reports nor pay of the chairman, who only reads their figures', async () => {
  const chairman = '顾怀瑾'
  const [startDate, endDate] = [-1, 0].map(days => `${dayAfter(formatDate(new Date()), days)} 00:00:00`)
  for (const who of [boss, sister]) {
    for (const { reportTemplateVo } of await granted(office.ask(who, () => reportApi.statistics()))) {
      const asked = { templateId: reportTemplateVo.id, startDate, endDate }
      const missing = (await granted(office.ask(who, () => reportApi.statisticsList(asked)))).flatMap(
        it => it.noReportUsers,
      )
      expect(missing.filter(({ name }) => name === chairman)).toEqual([])
    }
    const payees = await granted(office.ask(who, () => personnelApi.queryuser({})))
    expect(payees.find(({ name }) => name === chairman)?.personWages).toBeTruthy()
  }
})

test('no notice was read by more people than it went to, its visitor among them', async () => {
  const chairman = '13900000001'
  const { records } = await granted(office.ask(chairman, () => noticeApi.querybulletin({})))
  expect(records.length).toBeGreaterThan(0)
  for (const { id } of records) await granted(office.ask(chairman, () => noticeApi.querybulletinlist(id)))
  const readers = `(SELECT count(*) FROM "membership records" place WHERE place.data ->> 'organizationId' = notice.data ->> 'organizationId')`
  const found = office.office.store.query(
    `SELECT times, ${readers} FROM bulletin_read JOIN "bulletin records" notice ON id = bulletin WHERE times > ${readers}`,
  )
  expect(found.all()).toEqual([])
})

test('the shows that were announced for a week are those that its logs tell of', async () => {
  const monday = dayAfter(formatDate(new Date()), -7 - ((new Date().getDay() + 6) % 7))
  const [from, to] = [`${monday} 00:00:00`, `${dayAfter(monday, 6)} 23:59:59`]
  const { performDetails = [] } = await granted(
    office.ask(boss, () => dataCenterApi.queryperform({ startTime: from, endTime: to })),
  )
  const analysis = await granted(
    office.ask(boss, () => pmDailyRecordApi.getPerformAnalysis({ startDate: from, endDate: to })),
  )
  expect(performDetails.length).toBeGreaterThan(3)
  expect(analysis).toContain(`、${performDetails.length}场，`)
  const [{ enterPeopleTotal }] = (
    await granted(office.ask(boss, () => deviceApi.getpassengerflow({ startTime: from, endTime: to })))
  ).records
  expect(analysis, 'who came was seen at the entrance').toContain(`观众${enterPeopleTotal}人次，`)
})

test('whoever heads the group reads what it has sold itself, and with its companies', async () => {
  const span = { startTime: '2026-11-02 00:00:00', endTime: '2026-11-08 23:59:59' }
  const figures = async (who: string, organizationId?: OrganizationId) =>
    (await granted(office.ask(who, () => dataCenterApi.queryreport({ ...span, organizationId })))).incomeTotal
  const chairman = '13900000001'
  const { organizationId } = office.office.staff.memberships.first({ userId: office.account(chairman).id })!
  const parts = [await figures(chairman, organizationId), await figures(boss), await figures(sister)]
  expect(parts.every(income => income > 0)).toBe(true)
  expect(await figures(chairman)).toBe(parts.reduce((sum, income) => sum + income))
})

test('each list of the boss is in the order of the times that it shows', async () => {
  const lines = (Object.values(apis) as Record<string, { line?: Line }>[])
    .flatMap(requests => Object.values(requests))
    .flatMap(({ line }) => (line?.method === 'GET' && !line.ids.length ? [line] : []))
  const mixed: string[] = []
  let seen = 0
  for (const { path, fixed } of lines) {
    const address = `${path.replace('api/v1/', '')}${fixed ? `${fixed}&` : '?'}pageNumber=1&pageSize=100`
    const times = (await rowsOf(address).catch(() => [])).flatMap(({ createTime }) =>
      typeof createTime === 'string' ? createTime : [],
    )
    if (times.length > 1) seen++
    const sorted = times.toSorted()
    if (![sorted, sorted.toReversed()].some(order => order.join() === times.join())) mixed.push(address)
  }
  expect(seen).toBeGreaterThan(10)
  expect(mixed).toEqual([])
})

test.each([
  'application/audit/list/me?status=0&result=0,3',
  'application/copy/list/me',
  'cloud/disk/file/share/list/me',
  'cloud/disk/file/share/list/member/me',
  'custom/own/list',
  'person/wages/own/list',
  'py/inspect-faults',
  'py/inspect-tasks/user/my-tasks',
  'release/bulletin/list',
])('the boss finds something at %s', async address => expect(await rowsOf(address)).not.toEqual([]))

test.each([
  'application/audit/list/me?status=0&result=0,3',
  'custom/own/list',
  'meeting/invitation/list',
  'meeting/room/schedule/list',
  'person/wages/own/list',
  'pm/project/list',
  'py/inspect-faults',
  'release/bulletin/list',
  'report/list/me',
])('so does the manager of the second company at %s', async address =>
  expect(await rowsOf(address, sister)).not.toEqual([]),
)

test('everybody who tries the demo has chats, some of them still to be read', () => {
  const { staff, store } = office.office
  for (const mobile of [boss, '13800000002', '13800000003', '13800000004', '13800000005', '13900000001']) {
    const { imId } = staff.accounts.first({ mobile })!
    const chats = store
      .query<{ isUnread: number }>(
        `SELECT p.readTime < max(m.time) isUnread FROM im_place p JOIN im_message m ON m.talk = p.talk WHERE p.person = ? GROUP BY p.talk`,
      )
      .all(imId)
    expect(chats.length, mobile).toBeGreaterThan(1)
    expect(new Set(chats.map(({ isUnread }) => isUnread)), mobile).toEqual(new Set([0, 1]))
  }
})
