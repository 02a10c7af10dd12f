/*
 * Keeps an organization's clock-in rules as records, with their shifts, cycles, places and dates
 * nested inside, and the day-by-day schedule in a table of its own, shift_day. Who falls under
 * which rule is not stored: ruleFor works it out from the rules, the person and their departments,
 * and one cached map per organization holds the answers. Changing a rule's members therefore goes
 * in a set order: check, note whom it covers, write, then see where those people ended up. The
 * start of a rule for a person is likewise derived, from the dates on member entries, arrivals and
 * memberships.
 */
import type { output } from 'zod'
import type { attendanceBodies, MemberBody, ShiftBody } from '~/model/bodies/attendance'
import type { ClockInterval, ClockRule, ClockShift, ClockShiftCycle, SpecialDate } from '~/model/records/attendance'
import { beginsBefore } from '~/model/rules/attendance/spans'
import { type Employed, isSpared, ruleFor } from '~/model/rules/attendance/ruleMembers'
import { minutesOf } from '~/model/rules/dayMinutes'
import { outsideParams } from '~/model/rules/attendance/clockRules'
import { getFormattedDate } from '~/model/rules/dates'
import { areInOrder, daysOf } from '~/model/rules/attendance/workTimes'
import type { Office } from '../../core/office'
import { derivedCache } from '../../core/data/derivedCache'
import { kind, nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Employee, Membership } from '../../core/people/staff'
import { type Bound, byPlace, entriesOf, keyOf, type Member, openMembers } from './members'

/**
 * Shifts and cycles have no records of their own; they live inside the rule. Finding one by its id
 * means finding the rule first, and changing one means writing the whole list back.
 */
export interface KeptRule extends ClockRule, Bound {
  id: number
  organizationId: number
  ruleMembers: Member[]
  ruleWhiteList: Member[]
}
/** Who else is bound by it or spared is for managers. */
export const withoutPeople = <Rule extends object>(rule: Rule) => ({
  ...rule,
  ruleMembers: [],
  ruleWhiteList: [],
  leftOut: undefined,
  arrived: undefined,
})

type Body<Name extends keyof typeof attendanceBodies> = output<(typeof attendanceBodies)[Name]>

/**
 * The clockType of the rule for punches elsewhere. It stands beside a person's ordinary rule, so
 * it takes no part in the check for doubles, doesn't count as having a rule, and can't be removed.
 */
const outside = 2
const holidaySwitch = 'FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH'

/** Times that end at midnight or pass it, whatever flags came with them. */
const intervalOf = (
  given: ShiftBody['clockShiftTimeIntervals'][number],
  id: number,
  shiftId: number,
): ClockInterval => {
  // Clocking out at or before the clock-in time means the next day: 22:00 to 06:00 gives 1, 09:00
  // to 18:00 gives 0. Equal times also give 1, so 08:00 to 08:00 is a full day and not an empty
  // one.
  const next = Number(minutesOf(given.clockOutTime) <= minutesOf(given.clockInTime))
  // Only a window that ends at exactly 00:00 is corrected: 18:00 to 00:00 ends the next day even
  // if its flag says 0. If the start is itself on the next day, or the end is another time, the
  // given flag stands. Comparing the times as text needs two-digit hours.
  const until = (start: string, end: string, startNext = 0, endNext = 0) =>
    end === '00:00' && start > end && !startNext ? 1 : endNext
  // The given fields come first so that the flags worked out here win over those sent along.
  // Clocking in belongs to the day of the shift itself, hence the fixed zeros.
  return {
    ...given,
    id,
    shiftId,
    clockInNextDay: 0,
    clockInTimeNextDay: 0,
    clockOutNextDay: next,
    clockOutTimeNextDay: next,
    clockInLimitEndNextDay: beginsBefore(given)
      ? 0
      : until(
          given.clockInLimitStart,
          given.clockInLimitEnd,
          given.clockInLimitStartNextDay,
          given.clockInLimitEndNextDay,
        ),
    clockOutLimitEndNextDay: until(
      given.clockOutLimitStart,
      given.clockOutLimitEnd,
      given.clockOutLimitStartNextDay,
      given.clockOutLimitEndNextDay,
    ),
  } as ClockInterval
}
/** Cycles say their shifts by the names of now. */
const named = (cycle: Omit<ClockShiftCycle, 'clockShiftCycleDaysName'>, shifts: ClockShift[]): ClockShiftCycle => {
  // Ids are compared as numbers on both sides. A shift without a name yields an empty text, which
  // still replaces the old name; only a shift missing from the list leaves the day with the name
  // it had.
  const names = new Map(shifts.map(({ id, name }) => [Number(id), name ?? '']))
  const days = cycle.clockShiftCycleDays.map(day => ({
    ...day,
    shiftName: names.get(Number(day.shiftId)) ?? day.shiftName,
  }))
  return {
    ...cycle,
    clockShiftCycleDays: days,
    clockShiftCycleDaysName: days.map(({ shiftName }) => shiftName).join('、'),
  }
}
/**
 * Reads clockOutNextDay, so the intervals must have gone through intervalOf before. 09:00 to 12:00
 * and 22:00 to 06:00 become "09:00-12:00、22:00-次日06:00".
 */
const summaryOf = (intervals: ClockInterval[]) =>
  intervals.map(it => `${it.clockInTime}-${it.clockOutNextDay ? '次日' : ''}${it.clockOutTime}`).join('、')

/** The rules by which people clock in, with all their parts, and who works which shift when. */
export const openRules = ({ store, staff }: Pick<Office, 'store' | 'staff'>) => {
  // The nested paths are what ofShift and ofCycle search by when they look for the rule that holds
  // a given shift or cycle.
  const rules = kind<KeptRule>(store, 'clockRule', ['organizationId', 'clockShifts[].id', 'clockShiftCycles[].id'])
  // One row for each rule, person and day; the primary key is what lets setShift overwrite a day.
  // Rows from before isOwn was added hold NULL there and so don't count as chosen by the person.
  // Dates are compared as text, so their format must sort in the order of the days.
  store.steps([
    {
      name: 'scheduled shifts',
      run: 'CREATE TABLE shift_day (ruleId INTEGER, userId INTEGER, date TEXT, shiftId INTEGER, PRIMARY KEY (ruleId, userId, date)) WITHOUT ROWID',
    },
    { name: 'shifts that people chose', run: 'ALTER TABLE shift_day ADD COLUMN isOwn INTEGER' },
    { name: 'shifts by their day', run: 'CREATE INDEX shift_day_date ON shift_day (ruleId, date, userId, shiftId)' },
  ])
  const { query } = store
  const members = openMembers(staff)
  const { departmentsOf } = members
  // A separate call because this step works through members, which has to be opened first.
  store.steps([
    {
      name: 'people of a rule by their departments',
      run() {
        for (const { id, organizationId, ruleMembers, ruleWhiteList } of rules.find()) {
          // The leftOut that settling yields is dropped here, so the step writes the member fields
          // without touching the rule's stored leftOut.
          const { leftOut: _, ...own } = members.settled(ruleMembers, organizationId)
          rules.change(id, { ...own, ruleWhiteList: members.settled(ruleWhiteList, organizationId).ruleMembers })
        }
      },
    },
  ])

  // Gives ruleFor and since what they need to know of a person. Without a membership here, or with
  // an inactive account, there is no answer, and callers treat the person as having no rule. The
  // id is set after the spread so that it is the user's.
  const employed = (
    userId: number,
    organizationId: number,
  ): (Employed & Pick<Membership, 'joined' | 'before' | 'departmentId' | 'lastDay'>) | undefined => {
    const place = staff.membership(userId, organizationId)
    return place && staff.isActive(userId)
      ? { ...place, id: userId, departments: departmentsOf(organizationId, place.departmentId) }
      : undefined
  }

  const of = (organizationId: number) => rules.find({ organizationId })
  const rule = (id: unknown, organizationId: number) => {
    const found = rules.get(id)
    // A rule of another organization is refused just like one that doesn't exist, so ids can come
    // straight from a request.
    return found?.organizationId === organizationId ? found : refuse('打卡规则不存在', codes.notFound)
  }

  /** What holds for everybody here: worked out once, until a rule, a person or a department changes. */
  const keep = derivedCache(rules, staff.accounts, staff.memberships, staff.departments)
  // Maps each user id to their ordinary rule and their outside rule. The answer belongs to the
  // moment of the call: a map fetched before a change to the rules still tells the old state,
  // which release and its callers build on.
  const everybody = (organizationId: number) =>
    keep(`${organizationId}`, () => {
      const all = of(organizationId)
      // People whom a rule names or leaves out need an answer of their own; the others share that
      // of their department. Ids of listed departments get in here too, but a person with the same
      // number is merely worked out singly, with no other outcome.
      const named = new Set(
        all.flatMap(({ ruleMembers, leftOut = [] }) => [
          ...ruleMembers.map(({ objectId }) => Number(objectId)),
          ...leftOut,
        ]),
      )
      const departments = byPlace(departmentId => departmentsOf(organizationId, departmentId))
      // Id 0 stands for nobody in particular, so only the departments decide. With 200 people in
      // one department and 3 of them named, this one answer serves the other 197.
      const others = byPlace(departmentId => ruleFor({ id: 0, departments: departments(departmentId) }, all))
      return new Map(
        staff
          .people(organizationId)
          .map(({ userId, departmentId }) => [
            userId,
            named.has(userId)
              ? ruleFor({ id: userId, departments: departments(departmentId) }, all)
              : others(departmentId),
          ]),
      )
    })

  // Only equal entries clash: the same person or the same department listed twice. A person in one
  // rule and their department in another is allowed. On update, own keeps the rule from clashing
  // with itself. Entries inherited from a dissolved department don't block anybody, so those
  // people can be given a new rule.
  const refuseDoubles = ({ ruleMembers }: Bound, organizationId: number, own?: number) => {
    const wanted = new Set(ruleMembers.map(keyOf))
    const double = of(organizationId)
      .filter(({ id, clockType }) => id !== own && clockType !== outside)
      .flatMap(({ ruleMembers }) => ruleMembers.filter(({ isHeir }) => !isHeir))
      .find(member => wanted.has(keyOf(member)))
    if (double) refuse(`${double.objectName}等人已有打卡规则`)
  }

  // An edited shift keeps its id, because cycles and the rows of shift_day refer to it by that id.
  const shiftFrom = (given: ShiftBody, ruleId: number, before?: ClockShift): ClockShift => {
    const id = Number(before?.id ?? nextId(store))
    // An interval id from the body is kept only if this shift had it already; any other is
    // replaced by a fresh one. Saying an id thus can't take over an interval of another shift.
    const known = new Set(before?.clockShiftTimeIntervals?.map(it => Number(it.id)))
    const intervals = given.clockShiftTimeIntervals.map(it =>
      intervalOf(it, it.id && known.has(it.id) ? it.id : nextId(store), id),
    )
    return {
      ...given,
      id,
      ruleId,
      clockShiftTimeIntervals: intervals,
      ...(intervals.length ? { clockTime: summaryOf(intervals) } : {}),
    } as ClockShift
  }
  // The fresh id overrides one that an entry may bring along. The rule must have been added
  // already, since the entries carry its id.
  const withIds = <T extends object>(list: T[], ruleId: number) =>
    list.map(entry => ({ ...entry, id: nextId(store), ruleCommutingId: ruleId }))

  const checkShift = (shift: ShiftBody, clockType: number, others: Pick<ClockShift, 'week'>[] = []) => {
    // Type 4 needs its weekdays and nothing else here. For the other types a workday needs at
    // least one interval, while a day off passes without.
    if (clockType === 4 ? !shift.week : shift.isWorkday && !shift.clockShiftTimeIntervals.length)
      refuse(clockType === 4 ? '请设置工作日' : '请设置打卡时间')
    if (clockType === 3 && !shift.name) refuse('请输入班次名称')
    // Only type 1 divides the week among its shifts. From here on no weekday may occur in two of
    // them: if one shift has Monday, another with Monday and Tuesday is refused.
    if (clockType !== 1) return
    if (!shift.week) refuse('请设置星期')
    const taken = new Set(others.flatMap(({ week }) => daysOf(week)))
    if (daysOf(shift.week).some(day => taken.has(day))) refuse('当前日期已被占用')
    if (!areInOrder(shift.clockShiftTimeIntervals)) refuse('请设置合理的时间段')
  }

  /** Whomever this rule doesn't mean any more comes under another one now; answers who has none. */
  const release = (people: Employee[], { id, organizationId }: Stored<KeptRule>) => {
    // Must run after the rule was written or removed, while the people must have been gathered
    // before. With nobody to place, the map isn't asked for at all.
    const now = people.length ? everybody(organizationId) : undefined
    // Grouped by the rule they come under, so that each such rule is written once however many
    // people arrive. The rule objects can serve as keys because they come from one and the same
    // map.
    const came = new Map<Stored<KeptRule>, number[]>()
    const alone: string[] = []
    for (const { userId, account } of people) {
      const commute = now?.get(userId)?.commute
      if (!commute) alone.push(account.name)
      else if (commute.id !== id) came.set(commute, [...(came.get(commute) ?? []), userId])
    }
    // The moment of arrival is noted because since takes the latest date. Otherwise a person
    // coming under a department's old rule would seem to have been bound by it from long ago.
    for (const [rule, ids] of came)
      rules.change(rule.id, {
        arrived: { ...rule.arrived, ...Object.fromEntries(ids.map(userId => [userId, Date.now()])) },
      })
    return alone
  }

  /** Their department's rules stay theirs, until another one has a rule for them. */
  staff.onDissolve(({ id, organizationId }) => {
    // Counts on being called while the people still belong to the department, since they are found
    // by its id.
    const all = of(organizationId)
    const departments = departmentsOf(organizationId, id)
    const heirs = new Map<number, { bound: Member[]; spared: Member[] }>()
    for (const { userId, account } of staff.people(organizationId).filter(({ departmentId }) => departmentId === id)) {
      const person = employed(userId, organizationId)!
      // An entry for the single person, type 4, in place of the department's entry, type 3. The
      // mark isHeir is what refuseDoubles looks for.
      const heir = (since: number): Member => ({
        objectType: 4,
        objectId: userId,
        objectName: account.name,
        since,
        isHeir: true,
      })
      // The same person is matched twice: by the departments they have had, and as if placed
      // directly under the organization.
      const [then, now] = [departments, [organizationId]].map(places =>
        ruleFor({ id: userId, departments: places }, all),
      )
      for (const name of ['commute', 'outside'] as const) {
        const rule = then[name]
        if (!rule) continue
        // Within this loop "of" is the pair of lists for one rule and hides the function of that
        // name, which is why the rules were read beforehand.
        const of = heirs.get(rule.id) ?? { bound: [], spared: [] }
        heirs.set(rule.id, of)
        // An entry is needed only where the person would otherwise lose the rule. It carries over
        // the date from which the rule held for them, so the dissolution doesn't move their start.
        if (now[name]?.id !== rule.id) of.bound.push(heir(it.since(person, rule)))
        if (isSpared(rule, person) && !isSpared(rule, { ...person, departments: [organizationId] }))
          of.spared.push(heir(0))
      }
    }
    // Written only after everybody has been matched, with one change for each rule, so that the
    // matching sees the same rules throughout.
    for (const [ruleId, { bound, spared }] of heirs) {
      const { ruleMembers, ruleWhiteList } = rules.get(ruleId)!
      if (bound.length || spared.length)
        rules.change(ruleId, { ruleMembers: [...ruleMembers, ...bound], ruleWhiteList: [...ruleWhiteList, ...spared] })
    }
  })

  const it = {
    rules,
    of,
    rule,
    employed,

    /** The office's one rule for punches elsewhere; it is there from the beginning. */
    outsideRule: (organizationId: number): Stored<KeptRule> =>
      of(organizationId).find(({ clockType }) => clockType === outside) ??
      rules.add({
        id: 0,
        organizationId,
        projectId: 1,
        name: '外出打卡规则',
        description: '',
        clockType: outside,
        selfChooseShift: 0,
        ruleCommutingParams: outsideParams,
        ruleMembers: [],
        ruleWhiteList: [],
        leftOut: [],
        clockPositions: [],
        clockShifts: [],
        clockShiftCycles: [],
        specialDates: [],
        overtimes: [],
      }),

    create(body: Body<'addRule'>, organizationId: number) {
      const { clockType } = body
      // Everything that can be refused on the members and shifts is checked before the rule is
      // added, so a refusal there leaves no half-made rule behind.
      const bound = members.bound(body.ruleMembers, organizationId)
      if (!bound.ruleMembers.length) refuse('请选择打卡人员')
      refuseDoubles(bound, organizationId)
      // Each shift is compared with those before it only, which covers every pair once. With three
      // shifts, the third is held against the first two.
      body.clockShifts.forEach((shift, at) => checkShift(shift, clockType, body.clockShifts.slice(0, at)))
      // The stored field has the opposite sense of the switch: '1' becomes festivalHolidayNoClock
      // 0, and a missing switch counts as 1, no clocking in on holidays.
      const needsClock = body.ruleCommutingParams.find(({ code }) => code === holidaySwitch)?.value === '1'
      const made = rules.add({
        id: 0,
        organizationId,
        projectId: 1,
        name: body.name,
        description: body.description,
        clockType,
        selfChooseShift: body.selfChooseShift,
        festivalHolidayNoClock: needsClock ? 0 : 1,
        ruleCommutingParams: body.ruleCommutingParams,
        ...bound,
        ruleWhiteList: members.spared([], { came: body.ruleWhiteList }, organizationId),
        clockPositions: [],
        clockShifts: [],
        clockShiftCycles: [],
        specialDates: [],
        overtimes: body.overtimes,
      })
      // The rule was added with empty lists because shifts, places and dates need its id; the
      // second write puts them in.
      const shifts = body.clockShifts.map(shift => shiftFrom(shift, made.id))
      return rules.change(made.id, {
        // Cycles and the schedule need a shift for the days off.
        clockShifts:
          clockType === 3
            ? [
                ...shifts,
                { id: nextId(store), ruleId: made.id, name: '休息', isWorkday: 0, clockShiftTimeIntervals: [] },
              ]
            : shifts,
        clockPositions: withIds(body.clockPositions, made.id),
        specialDates: withIds(body.specialDates ?? [], made.id) as SpecialDate[],
      })
    },

    /** Answers who is left without any. Only what is named changes; places, shifts, dates and overtime have doors of their own. */
    update(known: Stored<KeptRule>, body: Partial<Body<'putClockAll'>>) {
      const { organizationId } = known
      const isOutside = known.clockType === outside
      const { ruleMembers, changed } = body
      // Three ways to say the spared people: a list of changes goes before a full list, and with
      // neither the stored one stays. The members below follow the same order.
      const whiteList = changed?.ruleWhiteList
        ? members.spared(known.ruleWhiteList, changed.ruleWhiteList, organizationId)
        : body.ruleWhiteList === undefined
          ? known.ruleWhiteList
          : members.spared([], { came: body.ruleWhiteList }, organizationId)
      // Stays undefined when the body doesn't mention members. Then the checks are skipped, nobody
      // is released, and the spread below leaves the stored members as they are.
      const bound = changed?.ruleMembers
        ? members.rebound(known, changed.ruleMembers, organizationId)
        : ruleMembers === undefined
          ? undefined
          : members.bound(ruleMembers, organizationId, members.whole(known, organizationId))
      if (bound && !bound.ruleMembers.length) refuse(isOutside ? '可见范围不能为空' : '请选择打卡人员')
      if (bound && !isOutside) refuseDoubles(bound, organizationId, known.id)
      // Has to be read before the change: afterwards the people dropped from the rule could no
      // longer be found through it. The outside rule passes nobody on, so its update answers an
      // empty list.
      const people = bound && !isOutside ? it.covered(known) : []
      // Only type 4 takes its shift from here, and only the first one sent. Sent shifts of other
      // types are ignored.
      const [workdays] = known.clockType === 4 ? (body.clockShifts ?? []) : []
      if (workdays) checkShift(workdays, 4)
      // Sent parameters replace stored ones with the same code. The stored list sets which codes
      // exist and their order, so an unknown code has no effect.
      const given = new Map(body.ruleCommutingParams?.map(param => [param.code, param]))
      // An empty name keeps the old one, whereas a selfChooseShift of 0 is a real value and is
      // taken over.
      const made = rules.change(known.id, {
        name: body.name || known.name,
        selfChooseShift: body.selfChooseShift ?? known.selfChooseShift,
        ...bound,
        ruleWhiteList: whiteList,
        arrived: { ...(bound ?? known).arrived, ...members.unspared(known.ruleWhiteList, whiteList, organizationId) },
        ruleCommutingParams: known.ruleCommutingParams.map(param => given.get(param.code) ?? param),
        ...(workdays
          ? {
              clockShifts: [
                shiftFrom(
                  workdays,
                  known.id,
                  known.clockShifts.find(({ isWorkday }) => isWorkday),
                ),
              ],
            }
          : {}),
      })
      return release(people, made)
    },

    setHolidays: (known: Stored<KeptRule>, isFree: boolean) =>
      rules.change(known.id, { festivalHolidayNoClock: isFree ? 1 : 0 }),

    /** Answers who is left without any. */
    remove(known: Stored<KeptRule>) {
      const { id, clockType } = known
      if (clockType === outside) refuse('外出打卡规则不能删除')
      const people = it.covered(known)
      // Nobody asks for its shifts any more.
      rules.remove(id)
      // The removed rule is handed in for its id and organization only. No one can be matched to
      // that id any more, so each person either arrives at another rule or is answered as left
      // without.
      return release(people, known)
    },

    // ——— Shifts, cycles, schedule

    ofShift: (shiftId: unknown, organizationId: number) => {
      const found =
        rules.first({ organizationId, clockShifts: { has: Number(shiftId) } }) ?? refuse('班次不存在', codes.notFound)
      // The search above found the rule by this very shift id, so the shift is there.
      return { rule: found, shift: found.clockShifts.find(({ id }) => Number(id) === Number(shiftId))! }
    },
    // When editing, before must be the very object held in known.clockShifts, as returned by
    // ofShift for the same rule. It is found by identity, and a copy would match nothing, so the
    // edit would be lost.
    saveShift(known: Stored<KeptRule>, given: ShiftBody, before?: ClockShift) {
      const { clockShifts, clockShiftCycles } = known
      checkShift(
        given,
        known.clockType,
        clockShifts.filter(other => other !== before),
      )
      // An edit can't turn a day off into a workday or the reverse: the old kind goes over the one
      // sent.
      const shift = shiftFrom(
        { ...given, isWorkday: before ? (before.isWorkday ? 1 : 0) : given.isWorkday },
        known.id,
        before,
      )
      const shifts = before ? clockShifts.map(other => (other === before ? shift : other)) : [...clockShifts, shift]
      // Cycles hold copies of the shift names, so they are written together with the shifts to
      // follow a renaming.
      rules.change(known.id, {
        clockShifts: shifts,
        clockShiftCycles: clockShiftCycles.map(cycle => named(cycle, shifts)),
      })
    },
    removeShift(known: Stored<KeptRule>, shift: ClockShift) {
      // Use in any cycle blocks removal, and so does a scheduled day from today on. Past days
      // don't, so shift_day may still hold ids of shifts that are gone.
      const isUsed =
        known.clockShiftCycles.some(cycle =>
          cycle.clockShiftCycleDays.some(({ shiftId }) => Number(shiftId) === Number(shift.id)),
        ) ||
        !!query('SELECT 1 FROM shift_day WHERE ruleId = ? AND shiftId = ? AND date >= ? LIMIT 1').get(
          known.id,
          shift.id,
          getFormattedDate(),
        )
      if (isUsed) refuse('该班次已用于排班或排班周期，不能删除')
      // Type 3 keeps the shift for days off that create gave it; the other types must keep at
      // least one shift.
      if (known.clockType === 3 && !shift.isWorkday) refuse('休息班次不能删除')
      if (known.clockType !== 3 && known.clockShifts.length === 1) refuse('至少需要一个班次')
      rules.change(known.id, { clockShifts: known.clockShifts.filter(other => other !== shift) })
    },

    ofCycle: (cycleId: unknown, organizationId: number) =>
      rules.first({ organizationId, clockShiftCycles: { has: Number(cycleId) } }) ??
      refuse('排班周期不存在', codes.notFound),
    saveCycle(known: Stored<KeptRule>, body: Body<'addshiftCycle'>, id?: number) {
      const shifts = new Set(known.clockShifts.map(shift => Number(shift.id)))
      if (body.clockShiftCycleDays.some(({ shiftId }) => !shifts.has(shiftId))) refuse('班次不存在')
      // Names and numbers follow from the position: the first day is "第1天" with serialNumber 0.
      // The empty shiftName is filled in by named, which finds each shift because the check above
      // has passed.
      const days = body.clockShiftCycleDays.map(({ shiftId }, at) => ({
        name: `第${at + 1}天`,
        shiftId,
        shiftName: '',
        serialNumber: at,
      }))
      const cycle = named(
        { id: id ?? nextId(store), ruleId: known.id, name: body.name, clockShiftCycleDays: days },
        known.clockShifts,
      )
      const others = known.clockShiftCycles
      // With an id, the cycle takes the place of the one that has it; if none has, the list stays
      // as it was.
      rules.change(known.id, {
        clockShiftCycles: id ? others.map(other => (Number(other.id) === id ? cycle : other)) : [...others, cycle],
      })
    },

    scheduled: (ruleId: number, userId: number, date: string) =>
      query<{ shiftId: number }>('SELECT shiftId FROM shift_day WHERE ruleId = ? AND userId = ? AND date = ?').get(
        ruleId,
        userId,
        date,
      )?.shiftId,
    // Both ends are included. Without a userId the days of everybody under the rule come back, and
    // the index by date already holds the columns needed for that.
    schedule: (ruleId: number, from: string, to: string, userId?: number) =>
      query<{ userId: number; date: string; shiftId: number }>(
        userId
          ? 'SELECT userId, date, shiftId FROM shift_day WHERE ruleId = ? AND date >= ? AND date <= ? AND userId = ?'
          : 'SELECT userId, date, shiftId FROM shift_day WHERE ruleId = ? AND date >= ? AND date <= ?',
      ).all(...[ruleId, from, to, ...(userId ? [userId] : [])]),
    // Replaces whatever the day held, its isOwn mark included: planning a day that somebody had
    // chosen makes it a planned one unless isOwn is passed again.
    setShift: (ruleId: number, userId: number, date: string, shiftId: number, isOwn = false) =>
      void query('INSERT OR REPLACE INTO shift_day (ruleId, userId, date, shiftId, isOwn) VALUES (?, ?, ?, ?, ?)').run(
        ruleId,
        userId,
        date,
        shiftId,
        Number(isOwn),
      ),
    /** Chosen by themselves, where nobody had planned one. */
    chosenShift: (ruleId: number, userId: number, date: string) =>
      query<{ shiftId: number }>(
        'SELECT shiftId FROM shift_day WHERE ruleId = ? AND userId = ? AND date = ? AND isOwn = 1',
      ).get(ruleId, userId, date)?.shiftId,
    // Both ends are included, and days people chose themselves go along with the planned ones.
    clearShifts: (ruleId: number, userId: number, from: string, to: string) =>
      void query('DELETE FROM shift_day WHERE ruleId = ? AND userId = ? AND date >= ? AND date <= ?').run(
        ruleId,
        userId,
        from,
        to,
      ),

    // ——— Whom a rule concerns

    /** The rules that hold for somebody now, and from when on. */
    forPerson(userId: number, organizationId: number) {
      const person = employed(userId, organizationId)
      if (!person) return {}
      const { commute, outside: elsewhere } = ruleFor(person, of(organizationId))
      return {
        commute,
        outside: elsewhere,
        since: commute && it.since(person, commute),
        isSpared: !!commute && isSpared(commute, person),
        departmentId: person.departmentId,
        lastDay: person.lastDay,
      }
    },
    since(
      { id, departments, joined, before }: NonNullable<ReturnType<typeof employed>>,
      { id: ruleId, organizationId, ruleMembers, arrived }: KeptRule,
    ) {
      const entries = entriesOf(ruleMembers)
      // The person's own entry goes before those of their departments, which are tried in the
      // order given; the first one found counts.
      const near = [`4:${id}`, ...departments.map(department => `3:${department}`)]
        .map(key => entries.get(key))
        .find(member => member)
      // The latest date wins: listed since the 1st, joined on the 5th and arrived on the 10th
      // gives the 10th. Missing dates count as 0.
      const since = Math.max(near?.since ?? 0, arrived?.[Number(id)] ?? 0, joined)
      // After a transfer, the rule starts when the former department ended, if that department led
      // to another rule. With since on the 3rd and until on the 8th that gives the 8th; if the
      // former department led to this same rule, it stays the 3rd.
      const isNew =
        before &&
        before.until > since &&
        ruleFor({ id, departments: departmentsOf(organizationId, before.departmentId) }, of(organizationId)).commute
          ?.id !== ruleId
      return isNew ? before.until : since
    },
    /** With the people of now: without those who have left, with those who joined a listed department since. */
    current(known: Stored<KeptRule>): Stored<KeptRule> {
      const { organizationId, ruleMembers, ruleWhiteList } = known
      const listed = new Set(ruleMembers.map(keyOf))
      // People covered through a department get entries of their own, each with the date the rule
      // began for them. The result is a copy to show; the stored rule isn't changed.
      const joined =
        known.clockType === outside
          ? []
          : it.covered(known).flatMap((person): Member[] => {
              const member = { objectType: 4, objectId: person.userId }
              return listed.has(keyOf(member))
                ? []
                : [
                    {
                      ...member,
                      since: it.since(
                        {
                          ...person,
                          id: person.userId,
                          departments: departmentsOf(organizationId, person.departmentId),
                        },
                        known,
                      ),
                    },
                  ]
            })
      const there = (list: Member[]) => members.from(list as MemberBody[], organizationId, list)
      return {
        ...known,
        ruleMembers: there([...ruleMembers, ...joined]),
        ruleWhiteList: there(members.whole({ ruleMembers: ruleWhiteList }, organizationId)),
      }
    },
    /** Whom it will ask once their agreed entry or transfer takes effect. */
    coming(known: Stored<KeptRule>) {
      // Matched afresh with the departments people are going to have, since the cached map knows
      // only where they are now.
      const all = of(known.organizationId)
      const people = staff.coming(known.organizationId)
      return people
        .filter(
          ({ userId, departmentId }) =>
            ruleFor({ id: userId, departments: departmentsOf(known.organizationId, departmentId) }, all).commute?.id ===
            known.id,
        )
        .map(({ userId }) => userId)
    },
    /** Who works here and has no rule; undefined where nobody has one. */
    alone(organizationId: number) {
      // Undefined tells that there is no ordinary rule yet, while an empty list tells that
      // everybody has one.
      if (!of(organizationId).some(({ clockType }) => clockType !== outside)) return
      const now = everybody(organizationId)
      return staff.people(organizationId).filter(({ userId }) => !now.get(userId)?.commute)
    },
    /** Whoever was unticked in a department's rule and has moved away may come back to it. */
    forgetMoved(organizationId: number) {
      for (const rule of of(organizationId)) {
        const leftOut = members.leftOf(rule, organizationId)
        // Written only if somebody drops out of the list, because each write makes the cached map
        // start over.
        if (leftOut.length < (rule.leftOut ?? []).length) rules.change(rule.id, { leftOut })
      }
    },
    /** Everybody whom this rule asks to clock in. */
    covered: (known: Stored<KeptRule>) => {
      // Looks at both kinds, so it serves the outside rule as well as an ordinary one.
      const now = everybody(known.organizationId)
      return staff
        .people(known.organizationId)
        .filter(({ userId }) => now.get(userId)?.commute?.id === known.id || now.get(userId)?.outside?.id === known.id)
    },
  }
  return it
}
export type Rules = ReturnType<typeof openRules>
