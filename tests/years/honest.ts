import { expect } from 'vitest'
import { attendanceApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import type { Id } from '~/model/api/service'
import { withUsualWindows } from '~/model/rules/attendance/clockWindows'
import { dayAfter, minutesOf, momentAt } from '~/model/rules/dayMinutes'
import { clockRule, inside } from '~/tests/clocking'
import { linesOf } from '~/tests/sheet'
import { fileEntry } from './firstMonths'
import type { Life } from './life'
import type { Company, Town } from './town'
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

interface Worker {
  person: Person
  /** Minutes before work, after it, and into the break. */
  comes: number
  goes: number
  lunch: number
  /** By shifts: what they work, whatever HR knows of it. */
  works?: Map<string, Shift>
  /** In two companies: where they spend the morning and the afternoon. */
  halves?: [number, number]
  /** Days of which HR still has to hear. */
  unknown: Set<string>
  /** When they go home. */
  until: number
}
interface Book {
  town: Town
  ruleId: Id
  shiftIds: Map<string, Id>
  /** Of the office in each company. */
  officeRules: Id[]
  office: string[]
  workers: Worker[]
}

const sheets = service()({ team: get('attendance/export', 'query') })
const boss = ({ town }: Book) => [town.companies[0].boss]
const here = ({ workers }: Book) => workers.map(({ person }) => person)
const one = ({ workers }: Book, who: Person) => workers.find(({ person }) => person === who)!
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

const press = async (town: Town, person: Person, company: Company, isKnown: boolean) => {
  const { msg } = await town.ask(
    person,
    () => attendanceApi.clockIn({ ...inside, organizationId: company.id } as never),
    company,
  )
  if (isKnown) expect(msg, `${person.name} presses the clock`).toBe('打卡成功')
}
/** They press the clock when they come and when they go. */
const liveThrough = (book: Book, date: string) => {
  const { town, workers, office } = book
  for (const worker of workers) {
    const { person, comes, goes, lunch, works, halves = [0, 0], unknown } = worker
    const spans = spansOf(works ? shifts[works.get(date)!] : isWeekend(date) ? [] : office)
    // Until HR hears of it, the clock may be shut.
    const isKnown = !unknown.has(date)
    for (const [at, [from, to]] of spans.entries())
      for (const minute of [from - Math.min(comes, at ? 12 : 25), to + (at < spans.length - 1 ? lunch : goes)]) {
        worker.until = momentAt(date, minute)
        const does = () => press(town, person, town.companies[halves[at]], isKnown)
        town.world.later.push({ at: worker.until, does })
      }
  }
}

/** Whoever presses the clock when they come and when they go has no fault, whatever else happens. */
export const honest: Life<Book> = {
  settings: { demo: false, adminMobile: '13711112222', adminName: '陈伟', companies: ['北辰集团', '北辰酒店'] },
  async begins(town) {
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
        unknown: new Set(),
        until: 0,
        ...(at < 4 ? { works: new Map() } : {}),
      })
    }
    const ruleFor = async (place: Company, all: Worker[], more: object) => {
      const members = all.map(({ person }) => ({ objectType: 4, objectId: person.id }))
      const rule = clockRule('打卡', members, more, { FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH: '1' })
      return (await town.need(place.boss, () => attendanceApi.addRule(rule as never), place)).id
    }
    const office = officeFrom(9)
    const usual = { clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: intervalsOf(office) }] }
    const officeRules = [
      await ruleFor(company, workers.slice(4), usual),
      await ruleFor(town.companies[1], workers.slice(5), usual),
    ]
    const clockShifts = Object.entries(shifts).flatMap(([name, texts]) =>
      texts.length ? { name, clockShiftTimeIntervals: intervalsOf(texts) } : [],
    )
    const ruleId = await ruleFor(company, workers.slice(0, 4), { clockType: 3, clockShifts })
    const { records } = await town.need(company.boss, () => attendanceApi.inquireTime({ ruleId }), company)
    const shiftIds = new Map(records.map(({ name, id }) => [name!, id]))
    const book: Book = { town, ruleId, shiftIds, officeRules, office, workers }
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
        worker.goes = dice.chance(70) ? dice.below(20) : dice.below(111)
        worker.lunch = dice.below(41)
        if (book.town.companiesOf(who).length > 1) worker.halves = [dice.below(2), dice.below(2)]
        const { comes, goes, lunch, halves } = worker
        book.town.world.write(`  ${JSON.stringify({ comes, goes, lunch, halves })}`)
        return Promise.resolve()
      },
    },
    'swaps the shift of tomorrow': {
      often: 6,
      by: ({ workers }) => workers.flatMap(({ works, person }) => (works ? person : [])),
      does(who, book, dice) {
        const { town, workers } = book
        const date = dayAfter(town.today())
        const pair = [one(book, who), dice.pick(workers.filter(({ works, person }) => works && person !== who))]
        const [own, other] = pair.map(({ works }) => works!.get(date)!)
        const around = pair.map(({ works }) => [-1, 1].map(days => works!.get(dayAfter(date, days))!))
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
          worker.works!.set(date, [other, own][at])
          worker.unknown.add(date)
        }
        const at = momentAt(date, dice.pick([-60, 720, 1440 + 600]))
        town.world.write(`  ${own} for ${other} of ${pair[1].person.name}`)
        town.world.later.push({
          at,
          async does() {
            for (const worker of pair) {
              await plan(book, worker, [[date, worker.works!.get(date)]])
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
            // That day they come and go by the former ones.
            book.office = office
            for (const [at, ruleId] of officeRules.entries()) await put(ruleId, town.companies[at])
          },
        })
        return Promise.resolve()
      },
    },
    'deletes the plan of a day, and mends it some days later': {
      often: 2,
      by: boss,
      async does(_, book, dice) {
        const { town, workers } = book
        const worker = dice.pick(workers.filter(({ works }) => works))
        const date = dayAfter(town.today(), 1 + dice.below(3))
        if (worker.unknown.has(date)) return
        await plan(book, worker, [[date]])
        worker.unknown.add(date)
        town.world.later.push({
          at: momentAt(date, 600 + 1440 * dice.below(5)),
          async does() {
            await plan(book, worker, [[date, worker.works!.get(date)]])
            worker.unknown.delete(date)
          },
        })
      },
    },
  },

  async holds(book) {
    const { town, workers } = book
    const today = town.today()
    const ids = (company: Company) =>
      workers.flatMap(({ person }) => (town.placeOf(person, company) ? person.id : [])).join()
    for (const company of town.companies) {
      const query = {
        startDate: dayAfter(today, -9),
        endDate: dayAfter(today, -1),
        organizationId: company.id,
        userIds: ids(company),
        result: 3,
      }
      const lines = linesOf((await town.need(company.boss, () => sheets.team(query), company)) as Uint8Array)
      const isOver = (line: Record<string, string>) => {
        const { unknown, until } = workers.find(({ person }) => person.name === line.姓名)!
        return !unknown.has(line.日期) && (line.日期 < dayAfter(today, -1) || until < Date.now())
      }
      expect(lines.filter(isOver), 'who was there has no fault').toEqual([])
    }
    liveThrough(book, today)
  },
}
