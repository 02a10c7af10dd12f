import { expect } from 'vitest'
import { attendanceApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import type { ClockShift, CommutingDayRecord } from '~/model/records/attendance'
import { clockRule, inside } from '~/tests/clocking'
import { absences } from '~/model/rules/applicationTypes'
import { readMoment, spokenDay } from '~/model/rules/dates'
import { linesOf } from '~/tests/sheet'
import {
  away,
  beginningOf,
  between,
  both,
  type Clocker,
  dateOf,
  type Day,
  dayAfter,
  hourOf,
  isUnsaid,
  leave,
  leaveOf,
  outcomeOf,
  outing,
  overtime,
  overtimeOf,
  reclock,
  revise,
  type Shift,
  trip,
} from './hours'
import { type Holidays, openHolidays } from './holidays'
import type { Life } from './life'
import { overtimesBy, throwPay, usualPay } from './paidMinutes'
import { lastTold, toldSince } from './told'
import type { Application, Town } from './town'
import type { Person } from './world'

const office: Shift = { from: 9, to: 18, opens: 6, shuts: 13, reopens: 13, closes: 24, hasBreak: true }
const bakery: Shift = { from: 4, to: 12, opens: 4, shuts: 8, reopens: 8, closes: 24 }
const free: Shift = { from: 5, to: 29, opens: 5, shuts: 29, reopens: 5, closes: 29, isFree: true }
const early: Shift = { name: '早班', from: 8, to: 16, opens: 6, shuts: 12, reopens: 12, closes: 20 }
const night: Shift = { name: '夜班', from: 22, to: 30, opens: 21, shuts: 24, reopens: 27, closes: 34 }
const midnight: Shift = { name: '零点班', from: 0, to: 8, opens: -1, shuts: 3, reopens: 5, closes: 12 }

const time = (hour: number, minute = 0) =>
  `${String((hour + 24) % 24).padStart(2, '0')}:${String(minute).padStart(2, '0')}`
const moment = (hour: number) => `${dateOf(hour)} ${time((hour + 8) % 24)}:00`
const intervalOf = ({ from, to, opens, shuts, reopens, closes }: Shift) => ({
  clockInTime: time(from),
  clockOutTime: time(to),
  clockInLimitStart: time(opens),
  clockInLimitEnd: time(shuts - 1, 59),
  clockOutLimitStart: time(reopens),
  clockOutLimitEnd: time(closes - 1, 59),
  clockOutLimitStartNextDay: Number(reopens >= 24),
  clockOutLimitEndNextDay: Number(closes > 24),
})
const week = { week: '1,2,3,4,5', isWorkday: 1 }
const lunch = { enableRestTime: 1, restLimitStart: '12:00', restLimitEnd: '13:00' }
const anHour = {
  ELASTIC_CLOCK_TYPE: '1',
  ELASTIC_CLOCK_ERALY_ARRIVAL_DEPARTURE_LIMIT: '60',
  ELASTIC_CLOCK_LATE_ARRIVAL_DEPARTURE_LIMIT: '60',
}

/** Each with what it asks from Sunday to Saturday, or one day after the other. */
const weekly = (shift: Shift) => [undefined, shift, shift, shift, shift, shift, undefined]
const rules: { clockType: number; shifts: Clocker['shifts']; clockShifts: object[] }[] = [
  {
    clockType: 1,
    shifts: weekly(office),
    clockShifts: [{ ...week, ...lunch, clockShiftTimeIntervals: [intervalOf(office)] }],
  },
  {
    clockType: 1,
    shifts: weekly({ ...office, isFlexible: true }),
    clockShifts: [
      {
        ...week,
        ...lunch,
        enableElastic: 1,
        mapClockShiftElastic: anHour,
        clockShiftTimeIntervals: [intervalOf(office)],
      },
    ],
  },
  {
    clockType: 3,
    shifts: [early, early, night, night, undefined, midnight, midnight, undefined, undefined],
    clockShifts: [early, night, midnight].map(shift => ({
      name: shift.name,
      clockShiftTimeIntervals: [intervalOf(shift)],
    })),
  },
  { clockType: 4, shifts: weekly(free), clockShifts: [{ ...week, workDuration: 480, startNewDayClockTime: '05:00' }] },
  {
    clockType: 1,
    shifts: weekly(bakery),
    clockShifts: [{ ...week, clockShiftTimeIntervals: [intervalOf(bakery)] }],
  },
]
const isPlanned = ({ shifts }: Clocker) => shifts.length !== 7

interface Book {
  town: Town
  holidays: Holidays
  begun: string
  clockers: Clocker[]
  filed: { clocker: Clocker; application: Application; hours: number[] }[]
  /** When each day began, as it was known last night. */
  known: Map<Clocker, Map<string, string | undefined>>
}

const isThere = ({ town }: Book, { place }: Clocker) =>
  town.isHere(place.person) && town.placeOf(place.person, place.company) === place
const clocking = (book: Book) => book.clockers.filter(it => isThere(book, it)).map(({ place }) => place.person)
const one = (book: Book, who: Person) => book.clockers.find(({ place }) => place.person === who)!
const bosses = ({ clockers }: Book) => [clockers[0].place.company.boss]

const isOffAgain = ({ offAgain }: Clocker, date: string) =>
  offAgain.some(first => date > first && ((hourOf(date) - hourOf(first)) / 24) % 14 === 0)

/** What the days ask is known some weeks ahead; managers plan shifts from tomorrow on. */
const plan = async ({ town, begun, clockers }: Book) => {
  const today = town.today()
  const last = dayAfter(today, 30)
  for (const clocker of clockers) {
    const { days, shifts, ruleId, place, overtime, pay } = clocker
    const added = between(0, (hourOf(last) - hourOf(begun)) / 24 + 1)
      .map(at => dayAfter(begun, at))
      .filter(date => !days.has(date))
    const shiftAt = (date: string) =>
      shifts[isPlanned(clocker) ? ((hourOf(date) - hourOf(begun)) / 24) % shifts.length : new Date(date).getUTCDay()]
    for (const date of added)
      revise(clocker, date, {
        overtime,
        pay,
        usual: (isPlanned(clocker) && date <= today) || isOffAgain(clocker, date) ? undefined : shiftAt(date),
        work: shifts[1],
      })
    if (!isPlanned(clocker) || !added.length || town.placeOf(place.person, place.company) !== place) continue
    const { boss } = place.company
    const { records } = await town.need(boss, () => attendanceApi.inquireTime({ ruleId }), place.company)
    const shiftOf = (date: string) => records.find(({ name }) => name === (days.get(date)!.shift?.name ?? '休息'))!.id
    const clockShiftSchedules = added
      .filter(date => date > today)
      .map(shiftDate => ({ shiftDate, shiftId: shiftOf(shiftDate) }))
    const userClockShiftSchedules = [
      { userId: place.person.id, days: clockShiftSchedules.map(({ shiftDate }) => shiftDate), clockShiftSchedules },
    ]
    await town.need(
      boss,
      () =>
        attendanceApi.saveShiftSchedule({
          ruleId,
          startDate: `${dayAfter(today)} 00:00:00`,
          endDate: `${last} 23:59:59`,
          userClockShiftSchedules,
        } as never),
      place.company,
    )
  }
}

/** Nobody is late by hours of which they haven't heard. */
const hear = (book: Book) => {
  const { town, clockers, known } = book
  const [yesterday, today] = [dayAfter(town.today(), -1), town.today()]
  for (const clocker of clockers) {
    const { days, place } = clocker
    const last = known.get(clocker)
    const now = new Map(
      [...days].flatMap(([date, { shift }]) =>
        date > today ? [[date, shift && (shift.isFree ? '自由工时' : `${time(shift.from)}-`)]] : [],
      ),
    )
    known.delete(clocker)
    if (!isThere(book, clocker)) continue
    known.set(clocker, now)
    for (const [date, begins] of now)
      if (last && begins && date <= (place.lastDay ?? place.until ?? date) && last.get(date) !== begins)
        if (last.has(date) || isPlanned(clocker))
          expect(
            toldSince(town.world.office, place.person, yesterday, begins),
            `${place.person.name} knows when ${date} begins: ${begins}`,
          ).toBe(true)
  }
}

/** On a day off they come for the overtime that was agreed, where punches count for it and no shift takes them. */
const extraOf = (clocker: Clocker, date: string) => {
  const next = clocker.days.get(dayAfter(date))?.shift
  const end = next ? hourOf(dayAfter(date), next.opens) : Infinity
  return clocker.agreed.find(
    ({ type, hours }) =>
      type === overtime &&
      dateOf(hours[0]) === date &&
      hours[0] >= beginningOf(clocker, date) &&
      hours.at(-1)! + 1 < end,
  )?.hours
}

/** At each hour, whoever is expected stands at the clock, unless they are away. */
const clock = async (book: Book) => {
  const { town } = book
  const now = Math.floor(Date.now() / 3_600_000)
  const around = [-1, 0, 1].map(days => dayAfter(dateOf(now), days))
  for (const clocker of book.clockers) {
    const { place, days, comes, goes, comesOnWeekends, hasHolidays } = clocker
    // Without a phone nobody clocks.
    if (!town.isHere(place.person))
      for (const date of around.slice(0, 2)) days.set(date, { ...days.get(date)!, isOpen: true })
    if (!isThere(book, clocker) || away(clocker).some(hour => hour === now || hour === now - 1)) continue
    for (const date of around) {
      const day = days.get(date)
      if (!day || (place.until && date > place.until)) continue
      const { came, went } = day
      const isOpen = comesOnWeekends && hasHolidays && !day.isOff && book.holidays.isOpen(date)
      const shift = day.shift ?? (isOpen ? day.work : undefined)
      const extra = shift || day.isOpen || day.overtime === 1 ? undefined : extraOf(clocker, date)
      const [start, end] = shift?.isFree
        ? [10, 19].map(hour => hourOf(date, hour))
        : shift
          ? [hourOf(date, shift.from), hourOf(date, shift.to)]
          : extra
            ? [extra[0], extra.at(-1)! + 1]
            : []
      const isDue = (hour: number | undefined, moved: number | undefined) =>
        hour !== undefined && moved !== undefined && now === hour + (shift ? moved : 0)
      const opens = shift ? hourOf(date, shift.opens) : -Infinity
      const isShut = now < opens
      // Who comes before the clock opens is told so, and presses again.
      const isBack = now === opens && start !== undefined && comes !== undefined && start + comes < opens
      const comesNow = came === undefined && (isDue(start, comes) || isBack)
      // A single press on a day that may be free would be read as the beginning of a night.
      if (!comesNow && !(went === undefined && isDue(end, goes) && (day.shift || came !== undefined))) continue
      // Before that nobody can tell a weekend that is worked from the end of a night.
      if (isShut && !day.shift) continue
      const { msg } = await town.ask(
        place.person,
        () => attendanceApi.clockIn({ ...inside, organizationId: place.company.id } as never),
        place.company,
      )
      if (isShut && town.world.isEarlier) continue
      expect(msg, `${place.person.name} clocks for ${date}`).toBe(isShut ? '未到打卡时间' : '打卡成功')
      if (isShut) continue
      revise(clocker, date, { clocked: [...(day.clocked ?? []), now] })
    }
  }
}

const hasBegun = ([first]: number[]) => first * 3_600_000 <= Date.now()

/** Nobody is away twice, nor works overtime twice or on leave. */
const against: Record<number, number[]> = {
  [leave]: [leave, trip, outing, overtime],
  [trip]: [leave, trip, outing],
  [outing]: [leave, trip, outing],
  [overtime]: [leave, overtime],
}
const file = async (book: Book, clocker: Clocker, type: number, hours: number[]) => {
  const { person, company } = clocker.place
  const values = {
    startDate: moment(hours[0]),
    endDate: moment(hours.at(-1)! + 1),
    duration: '0.1',
    leaveType: '3',
    reason: '-',
    location: '-',
    description: '-',
  }
  const isDouble = book.filed.some(
    it =>
      it.clocker === clocker &&
      ['waits', 'agreed'].includes(it.application.state) &&
      against[type].includes(it.application.type) &&
      it.hours.some(hour => hours.includes(hour)),
  )
  const own = { type, hours }
  const application = await book.town.apply(person, company, type, values, () => clocker.agreed.push(own))
  expect(typeof application === 'string', `${person.name} asks twice for the same hours: ${String(application)}`).toBe(
    isDouble,
  )
  if (typeof application === 'string') return
  application.undone = () => void clocker.agreed.splice(clocker.agreed.indexOf(own), 1)
  application.mayUndo = () => !hasBegun(hours)
  // What another leave takes of a day that the plan leaves out by now nobody promises.
  for (const date of new Set(hours.flatMap(hour => [dateOf(hour), dateOf(hour - 24)])))
    if (clocker.days.get(date)?.leftOut) revise(clocker, date, { isOpen: true })
  book.filed.push({ clocker, application, hours })
}

/** Days to come change with the rule; what one comes to that has begun, maybe at 23:00 before it, nobody promises. */
const changeDays = ({ town }: Book, clocker: Clocker, change: (day: Day) => Partial<Day>) => {
  for (const [date, day] of clocker.days)
    if (date >= town.today())
      revise(clocker, date, date === town.today() || day.came !== undefined ? { isOpen: true } : change(day))
}

/** What payroll works with. */
export const sheets = service()({ team: get('attendance/export', 'query') })
const faults: Record<number, string> = { 2: 'late', 3: 'early', 4: 'missing', 5: 'absent' }
const say = (detail: { result: number; time: number; duration: number }[]) =>
  detail.map(({ result, time, duration }) => `${faults[result]} ${duration || time}`).join(', ')
/** The same from a line of payroll's sheet. */
const read = (line: Record<string, string>) => {
  const [late, soon, absent] = ['迟到（分钟）', '早退（分钟）', '旷工（分钟）'].map(name => Number(line[name] || 0))
  const missing = absent ? 0 : ['上班结果', '下班结果'].filter(name => line[name] === '未打卡').length
  return [
    late && `late ${late}`,
    soon && `early ${soon}`,
    missing && `missing ${missing}`,
    absent && `absent ${absent}`,
  ]
    .filter(Boolean)
    .join(', ')
}

/** People clock in by four kinds of rules, are away, work longer, and mend what they forgot; rules change. */
export const attendance: Life<Book> = {
  from: ['2025-10-13', '2031-12-20', '2032-01-25'],
  async begins(town) {
    const holidays = openHolidays(town.world)
    const book: Book = { town, holidays, begun: town.today(), clockers: [], filed: [], known: new Map() }
    const company = town.companies.find(({ name }) => name === '海澜演艺有限公司')!
    const people = town
      .staff()
      .filter(place => place.company === company)
      .slice(0, 15)
    for (const [at, place] of people.entries()) {
      town.clocking.add(place.person)
      const { shifts, ...kind } = rules[at % rules.length]
      const way = (kind.clockType === 4 ? 1 : (Math.floor(at / rules.length) % 3) + 1) as Day['overtime']
      const hasHolidays = kind.clockType !== 3 && at % 3 > 0
      const rule = clockRule(`规则${at}`, [{ objectType: 4, objectId: place.person.id }], kind, {
        FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH: hasHolidays ? '0' : '1',
        ALLOW_SPULLY_CLOCK_IN: '1',
      })
      const overtimes = overtimesBy(rule.overtimes, usualPay, way)
      const { id } = (await town.need(
        company.boss,
        () => attendanceApi.addRule({ ...rule, overtimes } as never),
        company,
      )) as unknown as { id: number }
      book.clockers.push({
        place,
        ruleId: id,
        shifts,
        overtime: way,
        pay: usualPay,
        comes: 0,
        goes: 0,
        days: new Map(),
        agreed: [],
        offAgain: [],
        holidays,
        hasHolidays,
        closures: [],
      })
    }
    // Some work elsewhere, too, and are asked to come there at the usual hours; but here they were asked first.
    await town.world.wait(1)
    for (const other of town.companies.filter(it => it !== company)) {
      const guests = people.filter(({ person }) => town.placeOf(person, other))
      const rule = clockRule(
        '两边跑',
        guests.map(({ person }) => ({ objectType: 4, objectId: person.id })),
      )
      await town.need(other.boss, () => attendanceApi.addRule(rule as never), other)
    }
    town.world.hourly.push(() => clock(book))
    town.hasOwnDaysOff = ({ id }) => book.clockers.some(({ place }) => place.person.id === id)
    town.isOnNightShift = place => {
      const yesterday = dayAfter(town.today(), -1)
      // To whoever had their last day before it, that night was closed.
      if (place.lastDay && place.lastDay < yesterday) return false
      // Who comes back is planned for as before.
      const day = book.clockers
        .find(it => it.place.person === place.person && it.place.company === place.company)
        ?.days.get(yesterday)
      if (!day) return false
      const { from, to, closes } = day.shift ?? { from: 0, to: 24, closes: 24 }
      // Who has pressed the clock only once may still be there, and can say when they go: by day until four, after a night for longer.
      const isStillThere = (day.clocked ?? []).length % 2 > 0
      const end = isStillThere ? Math.max(closes, from + 18, to + 4, from && 28) : closes
      return Date.now() < hourOf(yesterday, end) * 3_600_000
    }
    await plan(book)
    return book
  },

  acts: {
    'has other habits': {
      often: 9,
      by: clocking,
      async does(who, book, dice) {
        const clocker = one(book, who)
        clocker.comes = dice.chance(15)
          ? undefined
          : dice.pick(clocker.shifts[1]?.isFlexible ? [-2, -1, 0, 1, 2] : [-1, 0, 0, 1])
        clocker.goes = dice.chance(15) ? undefined : dice.pick([-1, 0, 0, 1, 2, 3])
        if (dice.chance(10)) clocker.comes = clocker.goes = undefined
        clocker.comesOnWeekends = dice.chance(50)
        book.town.world.write(`  comes ${clocker.comes ?? 'never'}, goes ${clocker.goes ?? 'never'}`)
      },
    },
    'is away': {
      often: 9,
      by: clocking,
      async does(who, book, dice) {
        const start = hourOf(dayAfter(book.town.today(), dice.below(16) - 8), dice.below(24))
        await file(
          book,
          one(book, who),
          dice.pick([leave, leave, trip, outing]),
          between(start, start + 1 + dice.below(dice.chance(20) ? 80 : 12)),
        )
      },
    },
    'works longer': {
      often: 12,
      by: clocking,
      async does(who, book, dice) {
        const clocker = one(book, who)
        const date = dayAfter(book.town.today(), dice.below(14) - 5)
        const { shift } = clocker.days.get(date) ?? {}
        const start = hourOf(date, (shift && !shift.isFree ? shift.to : 9 + dice.below(12)) - dice.below(3))
        await file(book, clocker, overtime, between(start, start + 1 + dice.below(8)))
      },
    },
    'mends a day': {
      often: 6,
      by: clocking,
      async does(who, book, dice) {
        const { town, filed } = book
        const clocker = one(book, who)
        const range = {
          startDate: `${dayAfter(town.today(), -20)} 00:00:00`,
          endDate: `${dayAfter(town.today(), -2)} 23:59:59`,
        }
        const rows = await town.need(who, () => attendanceApi.getStatisticStaff(range as never), clocker.place.company)
        const wrong = rows.filter(
          ({ clockDate, detail }) =>
            detail.length &&
            clockDate > book.begun &&
            !clocker.days.get(clockDate)!.isOpen &&
            clocker.days.get(clockDate)!.shift?.isFree === undefined,
        )
        if (!wrong.length) return
        const {
          clockDate,
          clockTimeIntervalId,
          detail: [{ result }],
          curClockInTime,
        } = dice.pick(wrong)
        const day = clocker.days.get(clockDate)!
        const isIn = result === 2 || (result !== 3 && !curClockInTime)
        const hour = hourOf(clockDate, isIn ? day.shift!.from : day.shift!.to)
        const isDouble = filed.some(
          it =>
            it.clocker === clocker &&
            it.application.type === reclock &&
            it.application.state === 'waits' &&
            it.hours[0] === hour,
        )
        const values = { repairType: isIn ? '1' : '0', clockAgainDate: moment(hour), reason: '-' }
        const side = isIn ? 'came' : 'went'
        const mended = () =>
          revise(clocker, clockDate, { mended: { ...clocker.days.get(clockDate)!.mended, [side]: hour } })
        const application = await town.apply(who, clocker.place.company, reclock, values, mended, undefined, {
          clockTimeIntervalId,
        })
        expect(typeof application === 'string' ? application : '').toBe(isDouble ? '补卡申请审批中，请勿重复提交' : '')
        if (typeof application === 'string') return
        application.undone = () => {
          const { [side]: _, ...rest } = clocker.days.get(clockDate)!.mended!
          revise(clocker, clockDate, { mended: rest })
        }
        application.mayUndo = () => false
        filed.push({ clocker, application, hours: [hour] })
      },
    },
    'empties the desk': {
      often: 9,
      by: bosses,
      async does(who, { town, filed }, dice) {
        for (const { application, decider } of town.waiting())
          if (decider === who && filed.some(it => it.application === application))
            expect(await town.decide(application, who, dice.chance(90))).toBe('')
      },
    },
    'takes back for somebody what was agreed of days gone by': {
      often: 3,
      by: bosses,
      async does(who, { town, filed }, dice) {
        const gone = filed.filter(
          ({ application: { state, company }, hours }) =>
            state === 'agreed' && company.boss === who && hasBegun(hours) && dateOf(hours[0]) < town.today(),
        )
        if (!gone.length) return
        const { application } = dice.pick(gone)
        await town.takeBack(who, application)
        application.undone!()
      },
    },
    'moves the hours of work': {
      by: bosses,
      async does(who, book, dice) {
        const clocker = dice.pick(book.clockers.filter(({ shifts }) => shifts[1]?.hasBreak))
        const { ruleId, place, shifts } = clocker
        const from = dice.pick([8, 9, 10])
        const {
          records: [set],
        } = await book.town.need(who, () => attendanceApi.inquireTime({ ruleId }), place.company)
        const moved = { ...shifts[1]!, from, to: from + 9 }
        const [interval] = (set as ClockShift).clockShiftTimeIntervals!
        await book.town.need(
          who,
          () =>
            attendanceApi.putTime(set.id, {
              ...set,
              clockShiftTimeIntervals: [{ ...interval, ...intervalOf(moved) }],
            } as never),
          place.company,
        )
        clocker.shifts = weekly(moved)
        changeDays(book, clocker, ({ usual }) => ({ usual: usual && moved, work: moved }))
        // What was asked for by the old hours goes on by them, where it began or ended with work.
        const asked = book.filed.filter(it => it.clocker === clocker && absences.includes(it.application.type))
        for (const date of new Set(asked.flatMap(({ hours }) => hours.map(dateOf))))
          if (date > book.town.today()) revise(clocker, date, { isOpen: true })
      },
    },
    'lets somebody rest on a day of their shifts': {
      by: bosses,
      async does(who, { town, clockers }, dice) {
        const clocker = dice.pick(clockers.filter(isPlanned))
        const { ruleId, place, days } = clocker
        const date = dayAfter(town.today(), 1 + dice.below(5))
        if (!days.get(date)?.shift || town.placeOf(place.person, place.company) !== place) return
        const { records } = await town.need(who, () => attendanceApi.inquireTime({ ruleId }), place.company)
        const shiftId = records.find(({ name }) => name === '休息')!.id
        const clockShiftSchedules = [{ shiftDate: date, shiftId }]
        const userClockShiftSchedules = [{ userId: place.person.id, days: [date], clockShiftSchedules }]
        const body = { ruleId, startDate: date, endDate: date, userClockShiftSchedules }
        await town.need(who, () => attendanceApi.saveShiftSchedule(body as never), place.company)
        const day = `${spokenDay(readMoment(date))} 休息`
        expect(lastTold(town.world.office, place.person, day), `${place.person.name} knows of their rest`).toBeTruthy()
        revise(clocker, date, { usual: undefined })
      },
    },
    'takes a shift off that somebody else gets': {
      often: 9,
      by: book => book.clockers.filter(it => isPlanned(it) && isThere(book, it)).map(({ place }) => place.person),
      async does(who, book, dice) {
        const { town, filed } = book
        const clocker = one(book, who)
        const { ruleId, place, days } = clocker
        const date = dayAfter(town.today(), 1 + dice.below(12))
        const { shift } = days.get(date) ?? {}
        const before = filed.length
        if (shift) await file(book, clocker, leave, between(hourOf(date, shift.from), hourOf(date, shift.to)))
        if (filed.length === before) return
        const { application } = filed.at(-1)!
        const own = town.waiting().find(it => it.application === application)
        if (!own) return
        expect(await town.decide(application, own.decider, true)).toBe('')
        if (application.state !== 'agreed') return
        const userClockShiftSchedules = [{ userId: who.id, days: [date], clockShiftSchedules: [] }]
        const body = { ruleId, startDate: date, endDate: date, userClockShiftSchedules }
        await town.need(place.company.boss, () => attendanceApi.saveShiftSchedule(body as never), place.company)
        revise(clocker, date, { usual: undefined, leftOut: shift })
      },
    },
    'gives a day off': {
      by: bosses,
      async does(who, book, dice) {
        const clocker = dice.pick(book.clockers)
        const { ruleId, place, days } = clocker
        const date = dayAfter(book.town.today(), 1 + dice.below(dice.chance(30) ? 28 : 9))
        const { shift } = days.get(date) ?? {}
        if (!shift) return
        const body = {
          isNeedClock: 0,
          isTimeInterval: 0,
          specialDate: date,
          specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
          reason: '-',
          isRepeat: Number(dice.chance(30)),
        }
        await book.town.need(who, () => attendanceApi.addSpecialDates(ruleId, body as never), place.company)
        if (isPlanned(clocker) && isThere(book, clocker)) {
          const day = spokenDay(readMoment(date))
          const last = lastTold(book.town.world.office, place.person, day)
          expect(last, `${place.person.name} isn't told to come`).not.toContain(`${day} ${shift.name}`)
        }
        if (body.isRepeat) clocker.offAgain.push(date)
        revise(clocker, date, { isOff: true })
        for (const other of days.keys())
          if (isOffAgain(clocker, other)) revise(clocker, other, { usual: undefined, leftOut: undefined })
      },
    },
    'names other public holidays': {
      by: bosses,
      async does(_, { clockers, holidays, known }, dice) {
        await holidays.change(dice)
        known.clear()
        for (const clocker of clockers)
          for (const date of clocker.days.keys()) {
            revise(clocker, date)
            const { shift, clocked } = clocker.days.get(date)!
            // On a day that was free after all a single press may have begun a night.
            if (!shift && clocked?.length === 1)
              for (const open of [date, dayAfter(date)]) revise(clocker, open, { isOpen: true })
          }
      },
    },
    'is without power for some hours': {
      often: 1,
      by: bosses,
      async does(_, { town, clockers }, dice) {
        const today = town.today()
        // Nobody clocks in within its first seconds.
        const from = Math.floor(Date.now() / 60_000) * 60_000
        const hours = Math.min(1 + dice.below(12), hourOf(dayAfter(today)) - Math.ceil(from / 3_600_000) - 1)
        if (hours < 1) return
        await town.world.restart(60 * hours)
        for (const clocker of clockers) {
          clocker.closures.push({ from, to: Date.now() })
          // Flexible hours take what is left of the morning in their own way.
          if (clocker.shifts[1]?.isFlexible) revise(clocker, today, { isOpen: true })
        }
      },
    },
    'counts overtime in another way': {
      by: bosses,
      async does(who, book, dice) {
        const clocker = dice.pick(book.clockers.filter(({ shifts }) => !shifts[1]?.isFree))
        const { ruleId, place } = clocker
        const [way, pay] = [dice.pick([1, 2, 3] as const), throwPay(dice)]
        const known = await book.town.need(who, () => attendanceApi.getOvertimeRule(ruleId as never), place.company)
        await book.town.need(
          who,
          () => attendanceApi.putOverTime(ruleId, overtimesBy(known, pay, way) as never),
          place.company,
        )
        Object.assign(clocker, { overtime: way, pay })
        changeDays(book, clocker, () => ({ overtime: way, pay }))
        book.town.world.write(`  ${way} ${JSON.stringify(pay)}`)
      },
    },
  },

  async notes(book) {
    await plan(book)
    if (!book.town.world.isEarlier) hear(book)
  },
  /** Each day the life of one of them so far is read, in all places that tell of it. */
  async holds(book) {
    const { town, clockers, begun } = book
    const clocker = clockers[((hourOf(town.today()) - hourOf(begun)) / 24) % clockers.length]
    const {
      days,
      place: { person, company, until = '9', lastDay = until },
    } = clocker
    // Nights are over by noon. Of who was let go late, nobody promises what the day comes to on which it was agreed.
    const last = [dayAfter(town.today(), -2), lastDay < until ? dayAfter(until, -1) : until].sort()[0]
    if (last <= begun) return
    const range = { startDate: `${dayAfter(begun)} 00:00:00`, endDate: `${last} 23:59:59` }
    const promised = (of: (clocker: Clocker, date: string, day: Day) => string | number) =>
      [...days]
        // After their last day nobody misses them, nor pays them unless they came.
        .filter(([date, { clocked = [] }]) => date <= lastDay || clocked.length)
        .sort(([one], [other]) => one.localeCompare(other))
        .flatMap(([date, day]) =>
          date > begun && date <= last && !isUnsaid(clocker, date) && of(clocker, date, day)
            ? [`${date} ${of(clocker, date, day)}`]
            : [],
        )
    const told = <T>(rows: T[], of: (row: T) => [date: string | undefined, said: string | number | undefined]) =>
      rows.flatMap(row => {
        const [date, said] = of(row)
        return said && !isUnsaid(clocker, date!) ? [`${date} ${said}`] : []
      })
    const [outcomes, overtimes] = [promised(outcomeOf), promised(overtimeOf)]
    // Of those who aren't there, a sheet tells only if they had something to do.
    if (!isThere(book, clocker) && !overtimes.length && !promised((_, __, { shift }) => Number(!!shift)).length) return

    const sheet = linesOf(
      (await town.need(
        company.boss,
        () => sheets.team({ ...range, organizationId: company.id, userIds: person.id, result: 1 }),
        company,
      )) as Uint8Array,
    )
    expect(
      told(sheet, line => [line.日期, read(line)]),
      `the sheet of ${person.name}`,
    ).toEqual(outcomes)
    expect(
      told(sheet, line => [line.日期, line['加班（小时）']]),
      `overtime in the sheet of ${person.name}`,
    ).toEqual(overtimes)
    expect(
      told(sheet, line => [line.日期, line['请假（小时）']]),
      `leave in the sheet of ${person.name}`,
    ).toEqual(promised(leaveOf))
    if (!isThere(book, clocker)) return

    // There they are asked to come from nine to six: what this company asks of these hours, and misses, nobody misses again.
    const isAskedHere = (date: string) => {
      const { shift, isOpen } = days.get(date)!
      return !isOpen && !!shift && (shift.isFree || both(between(shift.from, shift.to), between(9, 18)).length > 4)
    }
    for (const other of town.companiesOf(person).filter(it => it !== company)) {
      const asked = { ...range, userId: person.id }
      const rows = await town.need(other.boss, () => attendanceApi.getStatisticStaff(asked as never), other)
      expect(
        rows.filter(({ clockDate, detail }) => isAskedHere(clockDate) && say(detail).includes('absent')),
        `${person.name}, asked to work for ${company.name}, isn't missed in ${other.name}`,
      ).toEqual([])
    }

    const ask = <T>(request: () => unknown) => town.need(company.boss, request as never, company) as Promise<T>
    const rows = await ask<CommutingDayRecord[]>(() =>
      attendanceApi.getStatisticStaff({ ...range, userId: person.id } as never),
    )
    expect(
      told(rows, row => [row.clockDate, say(row.detail)]),
      `statistics of ${person.name}`,
    ).toEqual(outcomes)
    const { records } = await ask<{ records: { attendanceDate: string; detail: CommutingDayRecord['detail'] }[] }>(() =>
      attendanceApi.getAttendanceRecord({ ...range, userIds: person.id } as never),
    )
    expect(
      told(records, row => [row.attendanceDate, say(row.detail)]),
      `calendar of ${person.name}`,
    ).toEqual(outcomes)
    const more = await ask<{ attandanceDate: string; duration: number }[]>(() =>
      attendanceApi.getOvertimeDetail({ ...range, userIds: person.id } as never),
    )
    expect(
      told(more, row => [row.attandanceDate, row.duration]),
      `overtime of ${person.name}`,
    ).toEqual(overtimes)
  },
}
