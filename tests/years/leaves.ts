import { expect } from 'vitest'
import { applicationApi, attendanceApi, personnelProfileApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import type { Id } from '~/model/api/service'
import { clockRule, interval, shifts } from '~/tests/clocking'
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
  /** By shifts: what they always work, and what somebody has planned. */
  habit: Habit
  planned: Map<string, 'work' | 'rest'>
  /** Until then they had to clock on some days, and not on others. */
  isMixed?: string
  leaves: Taken[]
}
interface Habit {
  name: string
  weekdays: number[]
  from: number
  to: number
}
interface Taken {
  application?: Application
  hours: number[]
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
  begins: string
  workdays: (date: string) => boolean
  isHoliday: (date: string) => boolean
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
const full: Habit = { name: '早班', weekdays: [1, 2, 3, 4, 5], from: 8, to: 16 }
const evenings: Habit = { name: '晚班', weekdays: [2, 4], from: 18, to: 22 }
const weekOf = (date: string) => {
  const monday = dayAfter(date, -((new Date(date).getUTCDay() + 6) % 7))
  return between(0, 7).map(day => dayAfter(monday, day))
}
const worksOn = ({ isHoliday }: Book, { habit }: Worker, date: string) =>
  habit.weekdays.includes(new Date(date).getUTCDay()) && !isHoliday(date)
const agreedOn = ({ leaves }: Worker, date: string) =>
  leaves.find(({ application, hours }) => application?.state === 'agreed' && hours.some(hour => dateOf(hour) === date))
/** Leave takes what they always work, whatever the plan leaves out for it, if it leaves out nothing else and they have lived a whole week. */
const isAsAlways = (book: Book, worker: Worker, date: string) => {
  const leave = agreedOn(worker, date)
  if (worker.kind !== 'shifts' || !leave || worker.planned.has(date)) return true
  const isWhole = (week: string[], isAway: (date: string) => boolean) =>
    week.every(day => !worksOn(book, worker, day) || worker.planned.get(day) === 'work' || isAway(day))
  const isSaid = (day: string) => book.isHoliday(day) || book.workdays(day) !== new Date(day).getUTCDay() % 6 > 0
  const lived = between(1, 9)
    .map(weeks => weekOf(dayAfter(dateOf(leave.hours[0]), -7 * weeks)))
    .filter(week => week[0] > book.begins && !week.some(day => isSaid(day) || agreedOn(worker, day)))
    .filter(week => week.some(day => worker.planned.get(day) === 'work'))
  const isKnown = worker.isSpared || (lived.length > 0 && lived.every(week => isWhole(week, () => false)))
  return isKnown && date > (worker.isMixed ?? '') && isWhole(weekOf(date), day => !!agreedOn(worker, day))
}

/** Hours that a leave takes of a day, as everybody is told them. */
const hoursOn = (book: Book, worker: Worker, date: string) => {
  const { days, planned, leaves, place, habit } = worker
  const { kind, isSpared } = days.get(date)!
  if (place.lastDay && date > place.lastDay) return 0
  const agreed = leaves.flatMap(({ application, hours }) => (application?.state === 'agreed' ? [hours] : []))
  const away = agreed.flat()
  const within = (from: number, to: number) =>
    between(hourOf(date, from), hourOf(date, to)).filter(hour => away.includes(hour)).length
  if (kind === 'shifts' && planned.get(date) === 'rest') return 0
  if (kind === 'shifts' && !isSpared) return worksOn(book, worker, date) ? within(habit.from, habit.to) : 0
  if (!book.workdays(date)) return 0
  if (kind === 'free' && !isSpared) return freeLeaveOn(date, agreed)
  // Without set hours a day has the usual ones.
  return kind === 'office' && !isSpared ? within(9, 18) : within(9, 12) + within(13, 18)
}

const sheetOf = async ({ town, company }: Book, range: object) => {
  const query = { ...range, organizationId: company.id, result: 1 }
  return linesOf((await town.need(company.boss, () => sheets.team(query), company)) as Uint8Array)
}
/** In minutes, as nobody clocks here: a workday is leave or missed, and both make it up together. */
const workOn = ({ workdays }: Book, { planned, days, habit }: Worker, date: string) => {
  const { kind, isSpared } = days.get(date)!
  if (isSpared || kind === 'none') return undefined
  if (kind === 'shifts') return planned.get(date) === 'work' ? 60 * (habit.to - habit.from) : undefined
  return workdays(date) ? (kind === 'free' ? 480 : 540) : undefined
}
/** Away both as work begins and as it ends they read 无需打卡, twice: nobody misses them in between. */
const needsNoClock = ({ days, habit, leaves }: Worker, date: string) => {
  const { kind } = days.get(date)!
  const { from, to } = kind === 'shifts' ? habit : { from: 9, to: 18 }
  const away = leaves.flatMap(({ application, hours }) => (application?.state === 'agreed' ? hours : []))
  return kind !== 'free' && [from, to - 1].every(hour => away.includes(hourOf(date, hour)))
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
    const kinds: Kind[] = ['office', 'free', 'shifts', 'none', 'shifts', 'shifts']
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
        habit: at % 6 === 5 ? evenings : full,
        planned: new Map(),
        leaves: [],
      }))
    const add = async (kind: Kind, more: object) => {
      const own = workers.filter(it => it.kind === kind)
      const members = (list: Worker[]) => list.map(({ place }) => ({ objectType: 4, objectId: place.person.id }))
      const rule = clockRule(kind, members(own), { ruleWhiteList: members(own.filter(it => it.isSpared)), ...more })
      return (await town.need(company.boss, () => attendanceApi.addRule(rule as never), company)).id
    }
    const evening = {
      name: evenings.name,
      clockShiftTimeIntervals: [interval('18:00', '22:00', ['16:00', '20:00'], ['20:01', '23:59'])],
    }
    const free = { week: '1,2,3,4,5', isWorkday: 1, workDuration: 480, startNewDayClockTime: '05:00' }
    const book: Book = {
      town,
      company,
      begins: town.today(),
      isHoliday: date => said(date) === 'free',
      workdays: date => {
        const told = said(date)
        return told ? told === 'worked' : new Date(date).getUTCDay() % 6 > 0
      },
      rules: {
        office: await add('office', {}),
        free: await add('free', { clockType: 4, clockShifts: [free] }),
        shifts: await add('shifts', { clockType: 3, clockShifts: [shifts.day, evening] }),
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
        const own: Taken = { hours }
        const filed = await town.apply(who, company, leave, values, () => {
          // What had been planned when such a day began may have been another answer.
          for (const date of new Set(hours.map(dateOf)))
            if (worker.kind === 'shifts' && !worker.planned.has(date) && date <= town.today())
              worker.days.set(date, undefined)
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
        const worker = workers.find(it => it.place.person === who && it.place.company === company)!
        const taken = leaveNow(worker)!
        const by = dice.chance(50) ? who : company.boss
        await town.need(by, () => applicationApi.applicationRevoke(taken.application!.id, {}), company)
        // Nobody comes today any more; who needn't clock has ended it at this minute.
        taken.hours = taken.hours.filter(hour => dateOf(hour) <= town.today())
        taken.isEnded = true
        if (worker.isSpared || worker.kind !== 'office') worker.days.set(town.today(), undefined)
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
        worker.isMixed = dayAfter(book.town.today(), 70)
        worker.days.set(book.town.today(), undefined)
        book.town.world.write(`  ${worker.place.person.name}: ${worker.kind}${worker.isSpared ? ', spared' : ''}`)
        await bind(book, before)
        if (worker.kind !== before) await bind(book, worker.kind)
      },
    },
    // Most hear of it before they are away.
    'decides what waits': { ...lent('decides what waits'), often: 12 },
    'plans some shifts': { often: 8, by: boss, does: (_, book, dice) => planSome(book, dice) },
    'updates the office': { often: 1, by: boss, does: (_, { town }) => town.world.restart() },
  },

  async notes(book) {
    const today = book.town.today()
    // Each Thursday the next week is planned, as far as it isn't yet.
    const next = weekOf(dayAfter(today, 7))
    if (new Date(today).getUTCDay() === 4)
      for (const worker of teamOf(book))
        if (!next.some(date => worker.planned.has(date)))
          await plan(book, worker, next, { leavesOut: true, namesRests: false })
    for (const worker of book.workers) {
      const { days, kind, isSpared } = worker
      days.set(today, isAsAlways(book, worker, today) ? { kind, isSpared } : undefined)
    }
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
        const taken = 60 * told.get(date)!
        const owed = needsNoClock(worker, date) ? taken : work
        if (work) expect(taken + missed.get(date)!, `all that ${person.name} owed on ${date}`).toBe(owed)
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

const teamOf = (book: Book) => book.workers.filter(it => it.kind === 'shifts' && isThere(book, it))
/** Also while leave waits: often its days are left out. */
async function planSome(book: Book, dice: Dice) {
  const team = teamOf(book)
  const [first] = weekOf(dayAfter(book.town.today(), 7))
  const dates = between(0, 7 * (1 + dice.below(5))).map(days => dayAfter(first, days))
  const how = { leavesOut: dice.chance(60), namesRests: dice.chance(30) }
  if (team.length) await plan(book, dice.pick(team), dates, how)
}
async function plan(
  book: Book,
  worker: Worker,
  dates: string[],
  { leavesOut, namesRests }: { leavesOut: boolean; namesRests: boolean },
) {
  const { town, company, rules } = book
  const { planned, place, habit, leaves } = worker
  const { records } = await town.need(company.boss, () => attendanceApi.inquireTime({ ruleId: rules.shifts }), company)
  const isAway = (date: string) =>
    leaves.some(
      ({ application, hours }) =>
        ['waits', 'agreed'].includes(application!.state) && hours.some(hour => dateOf(hour) === date),
    )
  const clockShiftSchedules = dates.flatMap(shiftDate => {
    planned.delete(shiftDate)
    const isWorked = worksOn(book, worker, shiftDate)
    if (isWorked ? leavesOut && isAway(shiftDate) : !namesRests) return []
    planned.set(shiftDate, isWorked ? 'work' : 'rest')
    const name = isWorked ? habit.name : '休息'
    return [{ shiftDate, shiftId: records.find(it => it.name === name)!.id }]
  })
  const body = {
    ruleId: rules.shifts,
    startDate: `${dayAfter(town.today())} 00:00:00`,
    endDate: `${dayAfter(town.today(), 60)} 23:59:59`,
    userClockShiftSchedules: [{ userId: place.person.id, days: dates, clockShiftSchedules }],
  }
  await town.need(company.boss, () => attendanceApi.saveShiftSchedule(body as never), company)
  if (agreedOn(worker, town.today())) worker.days.set(town.today(), undefined)
}
