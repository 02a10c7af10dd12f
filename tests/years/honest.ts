import { expect } from 'vitest'
import { attendanceApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import type { Id } from '~/model/api/service'
import { byPunches, restDay } from '~/model/rules/attendance/clockTypes'
import { withUsualWindows } from '~/model/rules/attendance/clockWindows'
import { dayAfter, minuteIn, minutesOf, momentAt } from '~/model/rules/dayMinutes'
import { clockRule, inside } from '~/tests/clocking'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { linesOf } from '~/tests/sheet'
import { fileEntry } from './firstMonths'
import { openHolidays } from './holidays'
import { leave, outing, reclock, trip } from './hours'
import type { Life } from './life'
import { overtimesBy, paidMinutes, type Pay, throwPay } from './paidMinutes'
import type { Application, Company, Town } from './town'
import type { Person } from './world'

/** What each shift asks, in hours. */
const shifts = {
  早班: ['06:30-14:30'],
  中班: ['14:30-22:30'],
  夜班: ['22:30-06:30'],
  厨房: ['10:00-14:00', '17:00-22:00'],
  休息: [],
} satisfies Record<string, string[]>
type Shift = keyof typeof shifts
/** Those of the office, by when it begins. */
const officeFrom = (hour: number) => [`${String(hour).padStart(2, '0')}:00-12:00`, `13:00-${hour + 9}:00`]
/** What people take off of a day that begins, has its middle and ends so. */
const parts: ((from: number, noon: number, to: number) => [number, number])[] = [
  (from, noon) => [from, noon],
  (_, noon, to) => [noon, to],
  (from, _, to) => [from, to],
  from => [from, from + 60],
  (_from, _noon, to) => [to - 90, to],
]
const rotation: Shift[] = ['早班', '早班', '中班', '中班', '夜班', '夜班', '休息', '休息', '厨房', '厨房']

const spansOf = (texts: string[]) =>
  texts.map(text => {
    const [from, to] = text.split('-')
    return [minutesOf(from), minutesOf(to) + (to < from ? 1440 : 0)]
  })
/** With the windows that their editor makes. */
const intervalsOf = (texts: string[]) =>
  withUsualWindows(
    texts.map(text => {
      const [clockInTime, clockOutTime] = text.split('-')
      return { clockInTime, clockOutTime }
    }),
  ).map(({ id: _, ...it }) =>
    it.clockOutTime > it.clockInTime
      ? it
      : {
          ...it,
          clockInLimitStart: '20:30',
          clockInLimitEnd: '23:59',
          clockOutLimitStart: '02:00',
          clockOutLimitEnd: '23:59',
          clockOutLimitStartNextDay: 1,
          clockOutLimitEndNextDay: 1,
        },
  )

/** Leave or a trip, for a part of a day or for several. */
interface Absence {
  part: (typeof parts)[number]
  until: string
  type: number
  /** How many minutes later it is agreed to. */
  after: number
  /** They come all the same. */
  isNeeded: boolean
  /** It was the wrong paper: HR takes it back some days later, and they file it anew. */
  isWrong: boolean
  /** In ms, once it has begun. */
  from?: number
  to?: number
}
interface Worker {
  person: Person
  /** Minutes before work, after it, and into the break. */
  comes: number
  goes: number
  lunch: number
  /** So many minutes later they press once more at the gate; and some when work ends, though they stay. */
  gate: number
  isCareful: boolean
  /** What they work by shifts, whatever HR knows of it; on all other days the hours of the office. */
  works: Map<string, Shift>
  /** In two companies: where they spend the morning and the afternoon. */
  halves?: [number, number]
  /** Days of which HR still has to hear; and those of them that were planned as days of rest. */
  unknown: Set<string>
  standsIn: Set<string>
  /** They are about to change between shifts and the office. */
  isMoving?: boolean
  /** By each of its days. */
  takes: Map<string, Absence>
  /** In minutes: when they go home late, and when they come on a day off. */
  stays: Map<string, number>
  extras: Map<string, number[]>
  /** Which presses of a day they forget. */
  forgets: Map<string, number[]>
  /** Days of which a paper still waits. */
  waits: Set<string>
  /** Days on which the clock was shut to them. */
  refused: Set<string>
  /** When they stood at the clock, whether it took them or not, what they had to work, and when they go home. */
  there: Map<string, { date: string; presses: number[]; set: number[][]; until: number }>
  /** Days of which nobody promises the overtime: another rule holds for them since, their hours moved while they ran, or nobody can tell. */
  unsure: Set<string>
}
interface Book {
  town: Town
  ruleId: Id
  shiftIds: Map<string, Id>
  /** Of the office in each company. */
  officeRules: Id[]
  office: string[]
  /** What each rule says of overtime, and whether days of rest have any. */
  pay: Pay
  isRestPaid: boolean
  workers: Worker[]
  /** Days on which everybody is sent home from the office at noon, and when HR types that, in minutes. */
  sentHome: Map<string, number>
  /** That of the office is about to be deleted and made anew. */
  isRuleAnew?: boolean
  newcomers: { person: Person; date: string }[]
}

const sheets = service()({ team: get('attendance/export', 'query') })
const boss = ({ town }: Book) => [town.companies[0].boss]
const here = ({ workers }: Book) => workers.map(({ person }) => person)
const one = ({ workers }: Book, who: Person) => workers.find(({ person }) => person === who)!
/** Whoever works for one company alone. */
const ofOne = ({ town, workers }: Book) =>
  workers.flatMap(({ person }) => (town.companiesOf(person).length < 2 ? person : []))
const byShifts = ({ town, workers }: Book) =>
  workers.filter(({ works, isMoving }) => !isMoving && [0, 1].every(days => works.has(dayAfter(town.today(), days))))
const isWeekend = (date: string) => new Date(date).getUTCDay() % 6 === 0

const plan = ({ town, ruleId, shiftIds }: Book, { person }: Worker, days: [date: string, shift?: Shift][]) => {
  const [company] = town.companies
  const userClockShiftSchedules = [
    {
      userId: person.id,
      days: days.map(([date]) => date),
      clockShiftSchedules: days.flatMap(([shiftDate, shift]) =>
        shift ? { shiftDate, shiftId: shiftIds.get(shift)! } : [],
      ),
    },
  ]
  const dates = days.map(([date]) => date)
  const body = { ruleId, startDate: dates[0], endDate: dates.at(-1)!, userClockShiftSchedules }
  return town.need(company.boss, () => attendanceApi.saveShiftSchedule(body as never), company)
}

/** Each under the rule by which they work from that day on. */
const bind = async ({ town, workers, ruleId, officeRules: [officeRule] }: Book, date: string) => {
  const [company] = town.companies
  const own = workers.filter(({ person }) => town.placeOf(person, company))
  const membersOf = (id: Id) =>
    own.filter(({ works }) => works.has(date) === (id === ruleId)).map(({ person }) => person)
  const put = (id: Id, people: Person[]) => {
    const ruleMembers = people.map(person => ({ objectType: 4, objectId: person.id }))
    return town.need(company.boss, () => attendanceApi.putClockAll(id, { ruleMembers } as never), company)
  }
  const before = await town.need(company.boss, () => attendanceApi.getClockMember(), company)
  const stay = (id: Id) =>
    membersOf(id).filter(person => before.some(it => it.ruleId === id && it.objectId === person.id))
  // Nobody has two rules.
  for (const id of [ruleId, officeRule]) await put(id, stay(id))
  for (const id of [ruleId, officeRule]) await put(id, membersOf(id))
}

const press = async (
  town: Town,
  { person, there, refused, unsure }: Worker,
  company: Company,
  date: string,
  isKnown: boolean,
) => {
  const { msg } = await town.ask(
    person,
    () => attendanceApi.clockIn({ ...inside, organizationId: company.id } as never),
    company,
  )
  if (isKnown && !town.world.isEarlier) expect(msg, `${person.name} presses the clock`).toBe('打卡成功')
  if (msg !== '打卡成功') refused.add(date)
  const [{ presses }, minute] = [there.get(date)!, minuteIn(date, Date.now())]
  // Without power from before lunch until after it, they can only say that they are back: when they went nobody knows.
  if (presses.at(-1) === minute) unsure.add(date)
  // Back so soon, nobody can tell whether they had been home.
  const before = dayAfter(date, -1)
  const left = there.get(before)?.presses.at(-1)
  if (!presses.length && left !== undefined && minute + 1440 - left < 180)
    for (const day of [before, date]) unsure.add(day)
  presses.push(minute)
}
/** Whoever presses once more has been there until then. */
const pressAgain = async (town: Town, { person, there }: Worker, company: Company, date: string, isGoing: boolean) => {
  const clock = () => attendanceApi.clockIn({ ...inside, organizationId: company.id } as never)
  const { msg } = await town.ask(person, clock, company)
  const { presses } = there.get(date)!
  if (isGoing && msg === '打卡成功') presses.splice(-1, 1, minuteIn(date, Date.now()))
}
interface Paper extends Pick<Absence, 'type' | 'after'> {
  values: Record<string, string>
  more?: object
  isWrong?: boolean
}
/** Files it wherever they work, and has it agreed to some time later. */
const file = async (
  { town }: Book,
  { person, waits }: Worker,
  dates: string[],
  paper: Paper,
  companies = town.companiesOf(person),
) => {
  const { type, values, after, more } = paper
  const fileAt = async (company: Company, isWrong = false) => {
    for (const date of dates) waits.add(date)
    const filed = await town.apply(person, company, type, { reason: '-', ...values }, undefined, undefined, more)
    expect(filed, `${person.name} files a paper`).toBeTypeOf('object')
    const application = filed as Application
    town.world.later.push({
      at: Date.now() + after * 60_000,
      async does() {
        expect(await town.decide(application, company.boss, true)).toBe('')
        if (!isWrong) for (const date of dates) waits.delete(date)
      },
    })
    if (!isWrong) return
    town.world.later.push({
      at: Date.now() + (after + 3 * 1440) * 60_000,
      async does() {
        await town.takeBack(company.boss, application)
        await fileAt(company)
      },
    })
  }
  for (const company of companies) await fileAt(company, paper.isWrong)
}
const datesBetween = (from: string, to: string) => {
  const dates = [from]
  while (dates.at(-1)! < to) dates.push(dayAfter(dates.at(-1)!))
  return dates
}
const begin = (book: Book, worker: Worker, date: string, absence: Absence) => {
  const { part, until, type, after, isWrong } = absence
  const [from, to] = [date, until].map((day, at) => momentAt(day, part(...edgesOf(book, worker, day))[at]))
  Object.assign(absence, { from, to })
  const [startDate, endDate] = [from, to].map(time => timestampToDateTimeString(time))
  const values = { startDate, endDate, duration: '0.1', leaveType: '3', location: '-', description: '-' }
  const dates = datesBetween(date, until)
  for (const day of dates) worker.waits.add(day)
  const does = () => file(book, worker, dates, { type, values, after, isWrong })
  book.town.world.later.push({ at: from - 3_600_000, does })
}
/** A press may count for the day before or after the one that HR has still to hear of. */
const isTold = ({ unknown }: Worker, date: string) => ![-1, 0, 1].some(days => unknown.has(dayAfter(date, days)))
/** Reads some days later what is missing, and says when they came or went, one after the other. */
const mend = (book: Book, worker: Worker, date: string) => {
  const { town } = book
  const { person, waits } = worker
  waits.add(date)
  const does = async (): Promise<void> => {
    const again = (minutes: number) => void town.world.later.push({ at: Date.now() + minutes * 60_000, does })
    // Nothing is missing yet of a day that HR has still to plan.
    if (!isTold(worker, date)) return again(1440)
    const range = { startDate: `${date} 00:00:00`, endDate: `${date} 23:59:59` }
    for (const company of town.companiesOf(person)) {
      const rows = await town.need(person, () => attendanceApi.getStatisticStaff(range as never), company)
      const row = rows.find(({ detail }) => detail.length)
      if (!row) continue
      const { clockTimeIntervalId, standardClockInTime, standardClockOutTime, curClockInTime } = row
      const isIn = row.detail[0].result === 2 || !curClockInTime
      const clockAgainDate = `${date} ${isIn ? standardClockInTime : standardClockOutTime}:00`
      const values = { repairType: isIn ? '1' : '0', clockAgainDate }
      await file(book, worker, [date], { type: reclock, values, after: 300, more: { clockTimeIntervalId } }, [company])
      return again(301)
    }
    waits.delete(date)
  }
  town.world.later.push({ at: momentAt(date, 2 * 1440 + 600), does })
}

const isOff = ({ works }: Pick<Worker, 'works'>, date: string) =>
  works.has(date) ? works.get(date) === '休息' : isWeekend(date)
const spansOn = ({ office, sentHome }: Book, { works, extras }: Worker, date: string) => {
  const shift = works.get(date)
  if (isOff({ works }, date)) return [extras.get(date) ?? []].filter(span => span.length)
  return spansOf(shift ? shifts[shift] : sentHome.has(date) ? office.slice(0, 1) : office)
}
/** When a day begins, has its middle and ends. */
const edgesOf = (book: Book, worker: Worker, date: string): [number, number, number] => {
  const spans = spansOn(book, worker, date)
  if (!spans.length) return [540, 720, 1080]
  const [[first, noon], [, last]] = [spans[0], spans.at(-1)!]
  return [first, spans.length > 1 ? noon : (first + noon) / 2, last]
}

const sendHome = ({ town, officeRules, office }: Book, date: string, minute: number) => {
  const [clockInTime, clockOutTime] = office[0].split('-')
  const special = { isNeedClock: 1, isTimeInterval: 0, specialDate: date, reason: '台风', isRepeat: 0 }
  const body = { ...special, specialDateClockTimes: [{ clockInTime, clockOutTime }] }
  town.world.later.push({
    at: momentAt(date, minute),
    async does() {
      for (const [at, ruleId] of officeRules.entries()) {
        const company = town.companies[at]
        await town.need(company.boss, () => attendanceApi.addSpecialDates(ruleId, body as never), company)
      }
    },
  })
}

const paidOn = (book: Book, worker: Worker, date: string) => {
  const { town, pay, isRestPaid } = book
  const { isLegal } = openHolidays(town.world)
  if (isOff(worker, date) && !isLegal(date) && !isRestPaid) return 0
  const days = [dayAfter(date, -1), date].flatMap(day => worker.there.get(day) ?? [])
  const stayed = days.map(({ presses, ...day }) => ({
    ...day,
    stays: presses.flatMap((minute, at) => (at % 2 ? [[presses[at - 1], minute]] : [])),
  }))
  return paidMinutes(date, stayed, isLegal, pay)
}

/** They press the clock when they come and when they go. */
const liveThrough = (book: Book, date: string) => {
  const { town, workers, sentHome } = book
  if (sentHome.has(date)) sendHome(book, date, sentHome.get(date)!)
  for (const worker of workers) {
    const { comes, goes, lunch, halves = [0, 0], unknown, takes, forgets, extras, there } = worker
    const absence = takes.get(date)
    if (absence && !absence.from) begin(book, worker, date, absence)
    const off = absence && !absence.isNeeded && [absence.from!, absence.to!].map(time => minuteIn(date, time))
    const spans = spansOn(book, worker, date)
    // Until HR hears of it, and on a day off, the clock may be shut; but by shifts anybody may stand in for a colleague.
    const isKnown = (!unknown.has(date) || worker.standsIn.has(date)) && !(isOff(worker, date) && extras.has(date))
    const presses = spans.flatMap(([from, to], at) => {
      const [start, end] = off
        ? [from < off[0] ? from : Math.max(from, off[1]), to > off[1] ? to : Math.min(to, off[0])]
        : [from, to]
      if (start >= end) return []
      const isLast = at === spans.length - 1
      return [
        { at, minute: start - Math.min(comes, at ? 12 : 25) },
        { at, minute: isLast ? Math.max(end + goes, (end === to && worker.stays.get(date)) || 0) : end + lunch },
      ]
    })
    const day = { date, presses: [], set: isOff(worker, date) ? [] : spans, until: 0 }
    there.set(date, day)
    // What an earlier server has counted stays.
    if (town.world.isEarlier) worker.unsure.add(date)
    for (const [index, { at, minute }] of presses.entries()) {
      if (forgets.get(date)?.includes(index)) continue
      day.until = momentAt(date, minute)
      // After midnight the clock is shut to who seems to have gone home at noon.
      const isThere = minute < 1440 || !forgets.has(date)
      const does = () => press(town, worker, town.companies[halves[at]], date, isKnown && isThere)
      town.world.later.push({ at: day.until, does })
    }
    if (forgets.get(date)?.some(index => index < presses.length)) mend(book, worker, date)
    if (!presses.length || forgets.has(date)) continue
    const [{ at, minute: goesAt }, ends] = [presses.at(-1)!, spans.at(-1)![1]]
    const more = [
      ...(worker.isCareful && ends + 1 < goesAt ? [ends + 1] : []),
      ...(worker.gate ? [goesAt + worker.gate] : []),
    ]
    for (const minute of more) {
      const does = () => pressAgain(town, worker, town.companies[halves[at]], date, minute > goesAt)
      town.world.later.push({ at: momentAt(date, minute), does })
    }
  }
}

interface Said extends Pick<Book, 'town' | 'pay' | 'isRestPaid'> {}
type Members = Pick<Worker, 'person'>[]
const addRule = async ({ town, pay, isRestPaid }: Said, company: Company, workers: Members, more: object) => {
  const members = workers.map(({ person }) => ({ objectType: 4, objectId: person.id }))
  const rule = clockRule('打卡', members, more, {
    FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH: '1',
    ALLOW_SPULLY_CLOCK_IN: '1',
  })
  const overtimes = overtimesBy(rule.overtimes, pay, byPunches).map(it => ({
    ...it,
    allowOvertime: Number(it.dateType !== restDay || isRestPaid),
  }))
  return (await town.need(company.boss, () => attendanceApi.addRule({ ...rule, overtimes } as never), company)).id
}
const addOfficeRule = (book: Said & Pick<Book, 'office'>, company: Company, workers: Members) =>
  addRule(book, company, workers, {
    clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: intervalsOf(book.office) }],
  })

/** HR lets a new rule hold for days gone by, too. */
const holdBefore = async (book: Book, company: Company, ruleId: Id, workers: Worker[]) => {
  const { town } = book
  const found = await town.need(company.boss, () => attendanceApi.getMendable(ruleId), company)
  if (found.days) await town.need(company.boss, () => attendanceApi.mendDays(ruleId), company)
  for (const worker of workers) {
    for (const day of worker.there.keys()) worker.unsure.add(day)
    // What they forgot may show only now: they look again.
    for (const day of worker.forgets.keys())
      if (worker.there.has(day) && !worker.waits.has(day)) mend(book, worker, day)
  }
}

/** Whoever presses the clock when they come and when they go has no fault, whatever else happens. */
export const honest: Life<Book> = {
  settings: { demo: false, adminMobile: '13711112222', adminName: '陈伟', companies: ['北辰集团', '北辰酒店'] },
  async begins(town, dice) {
    const [company] = town.companies
    const today = town.today()
    const workers: Worker[] = []
    for (let at = 0; at < 7; at++) {
      const [mobile, name] = [`1370000000${at}`, `工人${at}`]
      await fileEntry({ town, company }, mobile, name, { id: -1, name: '无' }, '2016-03-01')
      const { staff } = town.world.office
      const person = { id: staff.accounts.first({ mobile })!.id, mobile, name }
      const { id: _, ...place } = staff.memberships.first({ userId: person.id })!
      const isForBoth = at > 4
      if (isForBoth) staff.memberships.add({ ...place, organizationId: town.companies[1].id })
      for (const where of isForBoth ? town.companies : [company])
        town.places.push({ person, company: where, departments: [{ from: '', id: null }] })
      workers.push({
        person,
        comes: 0,
        goes: 0,
        lunch: 0,
        gate: 0,
        isCareful: false,
        unknown: new Set(),
        standsIn: new Set(),
        takes: new Map(),
        forgets: new Map(),
        waits: new Set(),
        refused: new Set(),
        there: new Map(),
        unsure: new Set(),
        stays: new Map(),
        extras: new Map(),
        works: new Map(),
      })
    }
    const office = officeFrom(9)
    const said = { town, office, pay: throwPay(dice), isRestPaid: dice.chance(50) }
    town.world.write(`overtime ${JSON.stringify(said.pay)}${said.isRestPaid ? ', also on days of rest' : ''}`)
    const officeRules = [
      await addOfficeRule(said, company, workers.slice(4)),
      await addOfficeRule(said, town.companies[1], workers.slice(5)),
    ]
    const clockShifts = Object.entries(shifts).flatMap(([name, texts]) =>
      texts.length ? { name, clockShiftTimeIntervals: intervalsOf(texts) } : [],
    )
    const ruleId = await addRule(said, company, workers.slice(0, 4), { clockType: 3, clockShifts })
    const { records } = await town.need(company.boss, () => attendanceApi.inquireTime({ ruleId }), company)
    const shiftIds = new Map(records.map(({ name, id }) => [name!, id]))
    const book: Book = { ...said, ruleId, shiftIds, officeRules, workers, sentHome: new Map(), newcomers: [] }
    for (const [at, worker] of workers.slice(0, 4).entries()) {
      const days = Array.from({ length: 200 }, (_, day): [string, Shift] => [
        dayAfter(today, day + 1),
        rotation[(day + 3 * at) % rotation.length],
      ])
      worker.works = new Map([[today, '休息'], ...days])
      await plan(book, worker, days)
    }
    return book
  },

  acts: {
    'has other habits': {
      often: 9,
      by: here,
      does(who, book, dice) {
        const worker = one(book, who)
        worker.comes = dice.below(26)
        worker.goes = dice.chance(50) ? dice.below(20) : dice.below(111)
        worker.lunch = dice.below(41)
        worker.gate = dice.pick([0, 2, 7, 14])
        worker.isCareful = dice.chance(60)
        if (book.town.companiesOf(who).length > 1) worker.halves = [dice.below(2), dice.below(2)]
        const { comes, goes, lunch, gate, isCareful, halves } = worker
        book.town.world.write(`  ${JSON.stringify({ comes, goes, lunch, gate, isCareful, halves })}`)
        return Promise.resolve()
      },
    },
    'takes a part of a day off, or is away for some days': {
      often: 9,
      by: here,
      does(who, book, dice) {
        const { takes, forgets, isMoving } = one(book, who)
        const date = dayAfter(book.town.today(), 1 + dice.below(4))
        const until = dayAfter(date, isMoving || dice.chance(70) ? 0 : 1 + dice.below(4))
        const dates = datesBetween(date, until)
        if (dates.some(day => forgets.has(day) || takes.has(day))) return Promise.resolve()
        const absence: Absence = {
          part: dice.pick(parts),
          until,
          type: dice.pick([leave, leave, trip, outing]),
          after: dice.pick([30, 300, 2000, 6000]),
          isNeeded: dice.chance(20),
          isWrong: !isMoving && dice.chance(20),
        }
        for (const day of dates) takes.set(day, absence)
        return Promise.resolve()
      },
    },
    'stays until late in the night': {
      by: here,
      does(who, book, dice) {
        const { works, stays, isMoving } = one(book, who)
        const date = dayAfter(book.town.today())
        if (!works.has(date) && !isMoving) stays.set(date, 1380 + dice.below(180))
        return Promise.resolve()
      },
    },
    'comes for some hours on a day off': {
      by: here,
      does(who, book, dice) {
        const start = 600 + dice.below(300)
        one(book, who).extras.set(dayAfter(book.town.today(), 1 + dice.below(7)), [start, start + 60 + dice.below(300)])
        return Promise.resolve()
      },
    },
    'sends everybody home from the office': {
      by: boss,
      does(_, book, dice) {
        const date = dayAfter(book.town.today())
        if (!isWeekend(date) && !book.isRuleAnew) book.sentHome.set(date, 660 + dice.below(600))
        return Promise.resolve()
      },
    },
    'is without power for a while': {
      by: boss,
      does: (_, { town }, dice) => town.world.restart(10 + dice.below(150)),
    },
    'forgets the clock, and says so later': {
      by: here,
      does(who, book, dice) {
        const { takes, forgets, isMoving } = one(book, who)
        const date = dayAfter(book.town.today(), 1 + dice.below(4))
        if (!isMoving && !takes.has(date)) forgets.set(date, dice.chance(20) ? [0, 1, 2, 3] : [dice.below(4)])
        return Promise.resolve()
      },
    },
    'swaps the shift of tomorrow': {
      often: 6,
      by: book => byShifts(book).map(({ person }) => person),
      does(who, book, dice) {
        const { town } = book
        const date = dayAfter(town.today())
        const pair = [one(book, who), dice.pick(byShifts(book).filter(({ person }) => person !== who))]
        const [own, other] = pair.map(({ works }) => works.get(date)!)
        const around = pair.map(({ works }) => [-1, 1].map(days => works.get(dayAfter(date, days))!))
        // Nobody begins before they have ended, and had some sleep.
        const isPossible = [other, own].every((shift, at) => {
          const [before, after] = around[at]
          return [
            [before, shift],
            [shift, after],
          ].every(([one, next]) => !(one === '夜班' && ['早班', '厨房'].includes(next)))
        })
        if (own === other || !isPossible || pair.some(({ unknown }) => unknown.has(date))) return Promise.resolve()
        for (const [at, worker] of pair.entries()) {
          worker.works.set(date, [other, own][at])
          worker.unknown.add(date)
          if ([own, other][at] === '休息') worker.standsIn.add(date)
        }
        const at = momentAt(date, dice.pick([-60, 720, 1440 + 600, 5 * 1440 + 600]))
        town.world.write(`  ${own} for ${other} of ${pair[1].person.name}`)
        town.world.later.push({
          at,
          async does() {
            for (const worker of pair) {
              await plan(book, worker, [[date, worker.works.get(date)]])
              worker.unknown.delete(date)
            }
          },
        })
        return Promise.resolve()
      },
    },
    'moves the hours of the office in the middle of a day': {
      by: boss,
      does(_, book, dice) {
        const { town, officeRules } = book
        const office = officeFrom(8 + dice.below(3))
        const put = async (ruleId: Id, company: Company) => {
          const { records } = await town.need(company.boss, () => attendanceApi.inquireTime({ ruleId }), company)
          const [{ clockShiftTimeIntervals: known, ...set }] = records
          const clockShiftTimeIntervals = intervalsOf(office).map((it, at) => ({ ...known![at], ...it }))
          const body = { ...set, clockShiftTimeIntervals }
          await town.need(company.boss, () => attendanceApi.putTime(set.id, body as never), company)
        }
        town.world.later.push({
          at: momentAt(dayAfter(town.today()), dice.pick([11, 15, 20]) * 60),
          async does() {
            if (book.isRuleAnew) return
            // That day they come and go by the former ones.
            book.office = office
            for (const { unsure } of book.workers) unsure.add(town.today())
            for (const [at, ruleId] of officeRules.entries()) await put(ruleId, town.companies[at])
          },
        })
        return Promise.resolve()
      },
    },
    'goes over to the shifts, or to the office': {
      by: ofOne,
      does(who, book, dice) {
        const { town, workers, ruleId, officeRules } = book
        const [company] = town.companies
        const worker = one(book, who)
        const { works, unknown } = worker
        const from = dayAfter(town.today(), 2 + dice.below(3))
        const hadShifts = works.has(from)
        // Two are left who can swap, and nobody comes to the office from a night.
        if ((hadShifts && byShifts(book).length < 3) || works.get(dayAfter(from, -1)) === '夜班')
          return Promise.resolve()
        if (unknown.size || workers.some(({ isMoving }) => isMoving)) return Promise.resolve()
        worker.isMoving = true
        const days = Array.from({ length: 200 }, (_, day): [string, Shift] => [
          dayAfter(from, day),
          rotation[day % rotation.length],
        ])
        for (const [date, shift] of days) {
          if (hadShifts) works.delete(date)
          else works.set(date, shift)
        }
        // Told in the evening, it shuts the clock after midnight to who is still there.
        for (const days of [-1, 0, 1]) unknown.add(dayAfter(from, days))
        town.world.write(`  from ${from} on ${hadShifts ? 'in the office' : 'by shifts'}`)
        town.world.later.push({
          at: momentAt(from, dice.pick([-300, 600, 1440 + 600])),
          async does() {
            await bind(book, dayAfter(from))
            // Their shifts of earlier still stand there.
            if (!hadShifts) await plan(book, worker, [[dayAfter(from, -1)], ...days])
            const id = hadShifts ? officeRules[0] : ruleId
            await holdBefore(book, company, id, [worker])
            unknown.clear()
            worker.isMoving = false
          },
        })
        return Promise.resolve()
      },
    },
    'makes the rule of the office anew': {
      by: boss,
      async does(_, book, dice) {
        const { town, officeRules, workers, sentHome } = book
        const [date, at] = [dayAfter(town.today()), dice.below(2)]
        const [company, next] = [town.companies[at], dayAfter(date)]
        const own = workers.filter(
          ({ person, works }) => !works.has(date) && town.companiesOf(person).includes(company),
        )
        if (
          workers.some(({ isMoving, unknown }) => isMoving || unknown.size) ||
          [date, next].some(day => sentHome.has(day))
        )
          return
        book.isRuleAnew = true
        for (const worker of own) {
          worker.isMoving = true
          for (const day of [date, next]) worker.unknown.add(day)
        }
        const minute = 420 + dice.below(900)
        town.world.later.push({
          at: momentAt(date, minute),
          does: () => town.need(company.boss, () => attendanceApi.delRule(officeRules[at]), company),
        })
        town.world.later.push({
          at: momentAt(date, minute + dice.pick([10, 1000])),
          async does() {
            officeRules[at] = await addOfficeRule(book, company, own)
            await holdBefore(book, company, officeRules[at], own)
            book.isRuleAnew = false
            for (const worker of own) {
              worker.isMoving = false
              worker.unknown.clear()
              for (const day of [date, next]) worker.unsure.add(day)
            }
          },
        })
      },
    },
    'lets somebody in while the day runs, who presses the clock at once': {
      often: 1,
      by: boss,
      async does(_, book, dice) {
        const { town, newcomers } = book
        const [company] = town.companies
        const [mobile, name, date] = [
          String(13_800_100_000 + newcomers.length),
          `新人${newcomers.length}`,
          town.today(),
        ]
        await fileEntry({ town, company }, mobile, name, { id: -1, name: '无' }, date)
        const person = { id: town.world.office.staff.accounts.first({ mobile })!.id, mobile, name }
        newcomers.push({ person, date })
        await addOfficeRule(book, company, [{ person }])
        const left = momentAt(date, 1440) - Date.now()
        for (const part of [0, dice.below(100), dice.below(100)])
          town.world.later.push({
            at: Date.now() + (left * part) / 100,
            does: () => town.ask(person, () => attendanceApi.clockIn(inside as never), company),
          })
      },
    },
    'leaves, and is let in again the next week': {
      by: ofOne,
      async does(who, book, dice) {
        const { town } = book
        const [company] = town.companies
        const worker = one(book, who)
        const { works, unknown, waits, forgets, takes, stays } = worker
        const [lastDay, isByShifts] = [dayAfter(town.today(), 1 + dice.below(2)), works.has(town.today())]
        const back = dayAfter(lastDay, 5 + dice.below(4))
        if (isByShifts && byShifts(book).length < 3) return
        // They say first what they have forgotten, and file the right papers.
        const isToCome = (date: string) => date >= town.today()
        if (waits.size || [...forgets.keys()].some(isToCome)) return
        if ([...takes].some(([date, { isWrong }]) => isWrong && isToCome(date))) return
        if (unknown.size || book.workers.some(({ isMoving }) => isMoving)) return
        // On their last day nobody is there until after midnight.
        stays.delete(lastDay)
        if (['中班', '夜班'].includes(works.get(lastDay)!)) return
        worker.isMoving = true
        for (let date = dayAfter(lastDay); date < back; date = dayAfter(date)) {
          works.set(date, '休息')
          unknown.add(date)
        }
        unknown.add(back)
        const place = town.placeOf(who, company)!
        const values = { department: [{ name: '无' }], leaveOfficeDate: lastDay, leaveOfficeReason: '1', handover: '-' }
        const filed = await town.apply(who, company, 44, values)
        expect(filed).toBeTypeOf('object')
        town.world.later.push({
          at: momentAt(lastDay, dice.pick([0, 600, 1440 + 600])),
          async does() {
            expect(await town.decide(filed as Application, company.boss, true)).toBe('')
            Object.assign(place, { lastDay, until: [lastDay, town.today()].sort()[1] })
          },
        })
        town.world.later.push({
          at: momentAt(back, dice.pick([10, 360])),
          async does() {
            await fileEntry({ town, company }, who.mobile, who.name, { id: -1, name: '无' }, back)
            town.places.push({ person: who, company, departments: [{ from: '', id: null }] })
            await bind(book, back)
            const days = [...works].filter(([date]) => date >= back)
            if (isByShifts) await plan(book, worker, days)
            unknown.clear()
            worker.isMoving = false
          },
        })
      },
    },
    'deletes the plan of a day, or plans it wrongly, and mends it some days later': {
      often: 2,
      by: boss,
      async does(_, book, dice) {
        const { town } = book
        const worker = dice.pick(byShifts(book))
        const date = dayAfter(town.today(), 1 + dice.below(3))
        if (worker.unknown.has(date)) return
        await plan(book, worker, [[date, dice.pick([undefined, ...rotation])]])
        worker.unknown.add(date)
        town.world.later.push({
          at: momentAt(date, 600 + 1440 * dice.below(5)),
          async does() {
            await plan(book, worker, [[date, worker.works.get(date)]])
            worker.unknown.delete(date)
          },
        })
      },
    },
  },

  notes: book => liveThrough(book, book.town.today()),
  async holds(book) {
    const { town, workers, newcomers } = book
    const today = town.today()
    for (const { person, date } of newcomers.filter(it => it.date === dayAfter(today, -1))) {
      const range = { startDate: `${date} 00:00:00`, endDate: `${date} 23:59:59`, userId: person.id }
      const ask = () => attendanceApi.getStatisticStaff(range as never)
      const faults = (await town.need(town.companies[0].boss, ask, town.companies[0])).flatMap(({ detail }) => detail)
      expect(faults, 'on their first day who presses is as well off as who doesn’t').toEqual([])
    }
    const ids = (company: Company) =>
      workers.flatMap(({ person }) => (town.placeOf(person, company) ? person.id : [])).join()
    for (const company of town.companies) {
      const query = {
        startDate: dayAfter(today, -9),
        endDate: dayAfter(today, -1),
        organizationId: company.id,
        userIds: ids(company),
      }
      const read = async (result: number) =>
        linesOf((await town.need(company.boss, () => sheets.team({ ...query, result }), company)) as Uint8Array)
      const isOver = (worker: Worker, date: string) => {
        const { person, waits, refused, stays, there } = worker
        // What one company refused the other one can't know, nor anybody that they were there for hours after work.
        if (refused.has(date) && (town.companiesOf(person).length > 1 || stays.has(date))) return false
        return isTold(worker, date) && !waits.has(date) && (there.get(date)?.until ?? 0) < Date.now()
      }
      const isOfOver = (line: Record<string, string>) =>
        isOver(
          workers.find(({ person }) => person.name === line.姓名)!,
          line.日期,
        )
      expect((await read(3)).filter(isOfOver), 'who was there has no fault').toEqual([])
      if (company !== town.companies[0]) continue

      const lines = await read(1)
      const shown = new Set(lines.flatMap(line => (line.上班时间 || line.上班打卡 ? line.姓名 + line.日期 : [])))
      const worked = workers.flatMap(worker =>
        [...worker.works.keys()].flatMap(date =>
          query.startDate <= date &&
          date <= query.endDate &&
          !isOff(worker, date) &&
          !worker.takes.has(date) &&
          !worker.forgets.has(date) &&
          // Refused by the clock, and asked by another rule since, it is as if they hadn't come.
          !(worker.refused.has(date) && worker.unsure.has(date)) &&
          town.placeOf(worker.person, company) &&
          isOver(worker, date)
            ? worker.person.name + date
            : [],
        ),
      )
      expect(
        worked.filter(day => !shown.has(day)),
        'who was there has a line, once it is planned',
      ).toEqual([])

      // A day with a break has two lines.
      const paid = new Map(
        lines.flatMap(line => (line['加班（小时）'] ? [[line.姓名 + line.日期, Number(line['加班（小时）'])]] : [])),
      )
      const wrong = workers
        .filter(({ person }) => town.companiesOf(person).length < 2 && town.placeOf(person, company))
        .flatMap(worker =>
          datesBetween(query.startDate, query.endDate).flatMap(date => {
            const around = [-1, 0, 1].map(days => dayAfter(date, days))
            const isSure = (day: string) =>
              isOver(worker, day) &&
              worker.there.has(day) &&
              ![worker.takes, worker.forgets, worker.refused, worker.unsure, book.sentHome].some(it => it.has(day))
            if (!around.slice(0, 2).every(isSure)) return []
            const hours = Math.round((paidOn(book, worker, date) / 60) * 100) / 100
            const said = paid.get(worker.person.name + date) ?? 0
            return hours === said ? [] : [`${worker.person.name} ${date}: ${said} for ${hours}`]
          }),
        )
      expect(wrong, 'overtime is what they were there for').toEqual([])
    }
  },
}
