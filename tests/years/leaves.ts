import { expect } from 'vitest'
import { applicationApi, attendanceApi, personnelProfileApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import type { Id } from '~/model/api/service'
import { clockRule, shifts } from '~/tests/clocking'
import { linesOf } from '~/tests/sheet'
import { openHolidays } from './holidays'
import { between, dateOf, dayAfter, freeLeaveOn, hourOf, leave } from './hours'
import type { Dice, Life } from './life'
import { people } from './people'
import type { Application, Company, Place, Town } from './town'
import type { Person } from './world'

/** By which rule somebody clocks, if any. */
type Kind = 'office' | 'free' | 'shifts' | 'none'
interface Worker {
  place: Place
  kind: Kind
  isSpared: boolean
  /** What each day was like from its beginning to its end; one that changed on the way nobody promises. */
  days: Map<string, Pick<Worker, 'kind' | 'isSpared'> | undefined>
  /** By shifts: what somebody has planned. */
  planned: Map<string, 'early' | 'rest'>
  leaves: Taken[]
}
interface Taken {
  application?: Application
  hours: number[]
  /** Days that no plan named when it was agreed: between planned ones, and outside. */
  free: Set<string>
  open: string[]
  isEnded?: boolean
}
/** What somebody reads of a month in its last hours. */
interface Photo {
  by: Person
  range: { startDate: string; endDate: string }
  last: string
  shows: string
  /** Where this may change afterwards: whom they head, and who turns out to have left before. */
  grounds: string
}
interface Book {
  town: Town
  company: Company
  workdays: (date: string) => boolean
  rules: Record<Exclude<Kind, 'none'>, Id>
  workers: Worker[]
  photos: Photo[]
}

const sheets = service()({ team: get('attendance/export', 'query') })
const boss = ({ company }: Book) => [company.boss]
const isThere = ({ town }: Book, { place }: Worker) => town.placeOf(place.person, place.company) === place
const rangeOf = (first: string, last: string) => ({ startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` })

/** Its people and those who needn't clock, as the editor of a rule sends them. */
const bind = async (book: Book, ...kinds: Kind[]) => {
  const { town, company, rules, workers } = book
  for (const kind of kinds) {
    if (kind === 'none') continue
    const own = workers.filter(it => it.kind === kind && isThere(book, it))
    const members = (list: Worker[]) => list.map(({ place }) => ({ objectType: 4, objectId: place.person.id }))
    await town.need(company.boss, () =>
      attendanceApi.putClockAll(rules[kind], {
        ruleMembers: members(own),
        ruleWhiteList: members(own.filter(({ isSpared }) => isSpared)),
      } as never),
    )
  }
}

const leaveNow = ({ leaves }: Worker) =>
  leaves.find(({ application, hours, isEnded }) => {
    const [from, to] = [hours[0], hours.at(-1)! + 1].map(hour => hour * 3_600_000)
    return application!.state === 'agreed' && !isEnded && from < Date.now() && Date.now() < to
  })
/** Between planned days one without a shift is free. */
const isBetween = ({ planned }: Worker, date: string) =>
  [...planned.keys()].some(day => day < date) && [...planned.keys()].some(day => day > date)
const usualHours = (date: string, away: number[]) =>
  [...between(hourOf(date, 9), hourOf(date, 12)), ...between(hourOf(date, 13), hourOf(date, 18))].filter(hour =>
    away.includes(hour),
  ).length

/** Hours that a leave takes of a day, as everybody is told them. */
const hoursOn = ({ workdays }: Book, worker: Worker, date: string) => {
  const { days, planned, leaves, place } = worker
  const { kind, isSpared } = days.get(date)!
  if (place.lastDay && date > place.lastDay) return 0
  const passed = leaves.filter(({ application }) => application?.state === 'agreed')
  const agreed = passed.map(({ hours }) => hours)
  const shift = kind === 'shifts' ? planned.get(date) : undefined
  const isFree = ({ free }: Taken) => kind === 'shifts' && !shift && free.has(date)
  const away = passed.flatMap(it => (isFree(it) ? [] : it.hours))
  const within = (from: number, to: number) =>
    between(hourOf(date, from), hourOf(date, to)).filter(hour => away.includes(hour)).length
  if (shift === 'rest') return 0
  if (shift && !isSpared) return within(8, 16)
  if (!workdays(date)) return 0
  if (kind === 'free' && !isSpared) return freeLeaveOn(date, agreed)
  // Without set hours a day has the usual ones.
  return kind === 'office' && !isSpared ? within(9, 18) : within(9, 12) + within(13, 18)
}

const sheetOf = async ({ town, company }: Book, range: object) => {
  const query = { ...range, organizationId: company.id, result: 1 }
  return linesOf((await town.need(company.boss, () => sheets.team(query), company)) as Uint8Array)
}
/** In minutes, as nobody clocks here: a workday is leave or missed, and both make it up together. */
const workOn = ({ workdays }: Book, { planned, days }: Worker, date: string) => {
  const { kind, isSpared } = days.get(date)!
  if (isSpared || kind === 'none') return undefined
  if (kind === 'shifts') return planned.get(date) === 'early' ? 480 : undefined
  return workdays(date) ? (kind === 'free' ? 480 : 540) : undefined
}

const photograph = async (book: Book, by: Person, { startDate, endDate }: Photo['range']) => {
  const { town, company, workers } = book
  const range = { startDate, endDate }
  const shown = []
  for (const ask of [
    attendanceApi.getAbnormalAll,
    attendanceApi.getStatisticStaffAll,
    attendanceApi.getAttendanceListAll,
    attendanceApi.getAttendanceAll,
  ])
    shown.push(await town.need(by, () => ask(range as never) as never, company))
  // What everybody is paid by.
  if (by === company.boss) {
    const lines = await sheetOf(book, { ...range, userIds: workers.map(({ place }) => place.person.id).join() })
    // Later a name may say that they have left.
    shown.push(lines.map(({ 部门: _, 姓名: name, ...line }) => `${name.split('（')[0]} ${JSON.stringify(line)}`).sort())
  }
  // Names are told apart by where people are now.
  return JSON.stringify(shown, (key, value: unknown) => (key === 'departmentName' ? undefined : value), 1)
}
const groundsOf = ({ town, company }: Book, by: Person, last: string) => {
  const { staff } = town.world.office
  const heads = staff.membership(by.id, company.id)?.heads ?? []
  // Who works free hours goes when their last day has ended, in the morning after it.
  const gone = town.places.flatMap(({ person, lastDay }) =>
    lastDay && lastDay <= last && !staff.membership(person.id, company.id) ? `${person.id} ${lastDay}` : [],
  )
  return JSON.stringify([heads, gone])
}

const lent = (name: string): Life<Book>['acts'][string] => {
  const { by, does, ...act } = people.acts[name]
  return { ...act, by: ({ town }) => by(town), does: (who, { town }, dice) => does(who, town, dice) }
}

/** Leave counts the same wherever it is told, by whatever rule people clock; and a month that is over stays as its readers saw it. */
export const leaves: Life<Book> = {
  from: ['2025-10-13', '2026-01-05'],
  // Other lives change what is past.
  settings: {},
  async begins(town) {
    const company = town.companies.find(({ name }) => name === '海澜演艺有限公司')!
    const { said } = openHolidays(town.world)
    const kinds: Kind[] = ['office', 'free', 'shifts', 'none', 'office', 'shifts']
    const workers = town
      .staff()
      .filter(place => place.company === company && town.companiesOf(place.person).length === 1)
      .filter(({ person }) => !town.clocking.has(person))
      .slice(0, 18)
      .map((place, at): Worker => ({
        place,
        kind: kinds[at % kinds.length],
        isSpared: at % 4 === 0,
        days: new Map(),
        planned: new Map(),
        leaves: [],
      }))
    const add = async (kind: Kind, more: object) => {
      const own = workers.filter(it => it.kind === kind)
      const members = (list: Worker[]) => list.map(({ place }) => ({ objectType: 4, objectId: place.person.id }))
      const rule = clockRule(kind, members(own), { ruleWhiteList: members(own.filter(it => it.isSpared)), ...more })
      return (await town.need(company.boss, () => attendanceApi.addRule(rule as never), company)).id
    }
    const free = { week: '1,2,3,4,5', isWorkday: 1, workDuration: 480, startNewDayClockTime: '05:00' }
    const book: Book = {
      town,
      company,
      workdays: date => {
        const told = said(date)
        return told ? told === 'worked' : new Date(date).getUTCDay() % 6 > 0
      },
      rules: {
        office: await add('office', {}),
        free: await add('free', { clockType: 4, clockShifts: [free] }),
        shifts: await add('shifts', { clockType: 3, clockShifts: [shifts.day] }),
      },
      workers,
      photos: [],
    }
    const year = Number(town.today().slice(0, 4))
    // Nobody reaches it, but it counts.
    const members = workers.map(({ place }) => ({
      ...{ userId: place.person.id, year, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: 9000, seen: '' },
    }))
    await town.need(company.boss, () => personnelProfileApi.setLeaveMemberList({ members }), company)
    return book
  },

  acts: {
    ...Object.fromEntries(
      [
        'wants to leave',
        'moves to another department',
        'decides what waits',
        'takes back what they have filed',
        'makes a department',
        'deletes a department',
      ].map(name => [name, lent(name)]),
    ),
    'is on leave': {
      often: 12,
      by: book => book.workers.filter(it => isThere(book, it)).map(({ place }) => place.person),
      async does(who, book, dice) {
        const { town, company, workers } = book
        const worker = workers.find(it => it.place.person === who && isThere(book, it))!
        const start = hourOf(dayAfter(town.today(), 1 + dice.below(12)), dice.below(24))
        const hours = between(start, start + 1 + dice.below(dice.chance(50) ? 110 : 12))
        const moment = (hour: number) => `${dateOf(hour)} ${String((hour + 8) % 24).padStart(2, '0')}:00:00`
        const values = {
          startDate: moment(start),
          endDate: moment(hours.at(-1)! + 1),
          duration: '0.1',
          leaveType: '1',
          reason: '-',
        }
        const own: Taken = { hours, free: new Set(), open: [] }
        const filed = await town.apply(who, company, leave, values, () => {
          const { kind, planned, days } = worker
          for (const date of new Set(hours.map(dateOf)))
            if (kind === 'shifts' && !planned.has(date)) {
              if (isBetween(worker, date)) own.free.add(date)
              else if (book.workdays(date) && usualHours(date, hours)) own.open.push(date)
              // What had been planned when it began may have been another answer.
              if (date <= town.today()) days.set(date, undefined)
            }
          // Agreed to when the month was over.
          book.photos = book.photos.filter(({ last }) => last < dateOf(start))
        })
        if (typeof filed === 'string') expect(filed).toContain('时间重叠')
        else worker.leaves.push(Object.assign(own, { application: filed }))
      },
    },
    'is back early': {
      often: 4,
      by: book => book.workers.flatMap(it => (leaveNow(it) && isThere(book, it) ? [it.place.person] : [])),
      async does(who, { town, company, workers }, dice) {
        const taken = leaveNow(workers.find(it => it.place.person === who && it.place.company === company)!)!
        const by = dice.chance(50) ? who : company.boss
        await town.need(by, () => applicationApi.applicationRevoke(taken.application!.id, {}), company)
        // Nobody comes today any more.
        taken.hours = taken.hours.filter(hour => dateOf(hour) <= town.today())
        taken.isEnded = true
      },
    },
    'comes under another rule, or need not clock': {
      often: 4,
      by: boss,
      async does(_, book, dice) {
        const worker = dice.pick(book.workers.filter(it => isThere(book, it)))
        const before = worker.kind
        // No rule is left without people.
        const isLast = !book.workers.some(it => it !== worker && it.kind === before && isThere(book, it))
        if (worker.kind === 'shifts' || isLast || dice.chance(50)) worker.isSpared = !worker.isSpared
        else worker.kind = dice.pick(['office', 'free', 'none'])
        if (worker.kind === 'none') worker.isSpared = false
        worker.days.set(book.town.today(), undefined)
        book.town.world.write(`  ${worker.place.person.name}: ${worker.kind}${worker.isSpared ? ', spared' : ''}`)
        await bind(book, before)
        if (worker.kind !== before) await bind(book, worker.kind)
      },
    },
    'plans some shifts': { often: 4, by: boss, does: (who, book, dice) => plan(book, who, dice) },
    'updates the office': { often: 1, by: boss, does: (_, { town }) => town.world.restart() },
  },

  notes({ town, workers }) {
    for (const { days, kind, isSpared } of workers) days.set(town.today(), { kind, isSpared })
  },
  async holds(book) {
    const { town, company, workers } = book
    const [today, last] = [town.today(), dayAfter(town.today(), -2)]

    const worker = town.todays(workers)
    const { place, days, leaves } = worker
    const [first] = days.keys()
    const isAway = leaves.some(
      ({ application, hours }) =>
        application!.state === 'agreed' && dateOf(hours[0]) <= last && dateOf(hours.at(-1)!) >= first,
    )
    // Of those who aren't there, a sheet tells only if they had been.
    if (first <= last && (isThere(book, worker) || isAway)) {
      const { person } = place
      const range = rangeOf(first, last)
      const lines = await sheetOf(book, { ...range, userIds: person.id })
      const [told, missed] = [new Map<string, number>(), new Map<string, number>()]
      for (const line of lines) {
        told.set(line.日期, (told.get(line.日期) ?? 0) + Number(line['请假（小时）'] ?? 0))
        missed.set(line.日期, (missed.get(line.日期) ?? 0) + Number(line['旷工（分钟）'] ?? 0))
      }
      for (const [date, day] of days) {
        if (!day || date > last) continue
        expect(told.get(date) ?? 0, `leave of ${person.name} on ${date}`).toBe(hoursOn(book, worker, date))
        const work = date > first && isThere(book, worker) && workOn(book, worker, date)
        if (work) expect(60 * told.get(date)! + missed.get(date)!, `all that ${person.name} owed on ${date}`).toBe(work)
      }
      const sum = (year = '') =>
        [...told].reduce((all, [date, hours]) => (date.startsWith(year) ? all + hours : all), 0)
      const listed = await town.need(
        company.boss,
        () => attendanceApi.getAttendance({ ...range, userIds: person.id, attendanceType: leave } as never),
        company,
      )
      expect(
        listed.reduce((all, { duration = 0 }) => all + duration, 0),
        `leave of ${person.name} in the statistics`,
      ).toBe(sum())
      if (isThere(book, worker)) {
        const asked = { ...range, userId: person.id } as never
        const { abnormal } = await town.need(company.boss, () => attendanceApi.getAbnormal(asked), company)
        const days = await town.need(company.boss, () => attendanceApi.getStatisticStaff(asked), company)
        const wrong = new Set(days.flatMap(it => (it.isNormal ? [] : it.clockDate)))
        expect(wrong.size, `wrong days of ${person.name}, listed and counted`).toBe(abnormal)
      }
      const isOver = leaves.every(
        ({ application, hours }) =>
          !['waits', 'agreed'].includes(application!.state) ||
          (application!.state === 'agreed' && dateOf(hours.at(-1)! + 1) <= last),
      )
      if (isOver && isThere(book, worker))
        for (const year of new Set([first, last].map(date => date.slice(0, 4)))) {
          const year1 = { startDate: `${year}-01-01 00:00:00`, endDate: `${year}-12-31 23:59:59` }
          const [{ taken }] = await town.need(
            person,
            () => personnelProfileApi.getLeaveMemberMe(year1 as never),
            company,
          )
          expect(taken, `leave of ${person.name} that counts for the limit of ${year}`).toBe(sum(year))
        }
    }

    const { staff } = town.world.office
    const heads = staff
      .people(company.id)
      .filter(it => it.heads?.length)
      .flatMap(({ userId }) => town.people.find(({ id }) => id === userId) ?? [])
    if (dayAfter(today).endsWith('-01'))
      for (const by of [company.boss, ...heads]) {
        const range = rangeOf(`${today.slice(0, 7)}-01`, last)
        const shows = await photograph(book, by, range)
        book.photos.push({ by, range, last, shows, grounds: groundsOf(book, by, last) })
      }
    if (!book.photos.length) return
    const photo = town.todays(book.photos)
    if (!town.placeOf(photo.by, company) || groundsOf(book, photo.by, photo.last) !== photo.grounds)
      return void (book.photos = book.photos.filter(it => it !== photo))
    expect(
      await photograph(book, photo.by, photo.range),
      `what ${photo.by.name} reads of ${photo.last.slice(0, 7)}`,
    ).toBe(photo.shows)
  },
}

async function plan(book: Book, who: Person, dice: Dice) {
  const { town, company, rules, workers } = book
  const team = workers.filter(({ kind, place }) => kind === 'shifts' && town.placeOf(place.person, company) === place)
  if (!team.length) return
  const worker = dice.pick(team)
  const { planned, place } = worker
  const { records } = await town.need(who, () => attendanceApi.inquireTime({ ruleId: rules.shifts }), company)
  const start = 1 + dice.below(9)
  const dates = between(start, start + 1 + dice.below(6)).map(days => dayAfter(town.today(), days))
  const clockShiftSchedules = dates.map(shiftDate => {
    const shift = dice.chance(70) ? 'early' : 'rest'
    planned.set(shiftDate, shift)
    return { shiftDate, shiftId: records.find(({ name }) => name === (shift === 'rest' ? '休息' : '早班'))!.id }
  })
  const body = {
    ruleId: rules.shifts,
    startDate: `${dayAfter(town.today())} 00:00:00`,
    endDate: `${dayAfter(town.today(), 60)} 23:59:59`,
    userClockShiftSchedules: [{ userId: place.person.id, days: dates, clockShiftSchedules }],
  }
  await town.need(who, () => attendanceApi.saveShiftSchedule(body as never), company)
  // Who plans most of a leave has planned it whole.
  for (const { application, free, open } of worker.leaves) {
    const blank = open.filter(date => !planned.has(date))
    if (application?.state === 'agreed' && 2 * blank.length < open.length)
      for (const date of blank) if (date > town.today() && isBetween(worker, date)) free.add(date)
  }
}
