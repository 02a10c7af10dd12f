import type { output } from 'zod'
import type { attendanceBodies, MemberBody } from '~/model/bodies/attendance'
import type { ClockRule, SpecialDate } from '~/model/records/attendance'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { byShifts, fixedHours, freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { dateRangeOn, singleDateOn } from '~/model/rules/attendance/specialDates'
import { type Employed, isSpared, ruleFor } from '~/model/rules/attendance/ruleOfPerson'
import { outsideParams } from '~/model/rules/attendance/clockRuleSettings'
import { momentAt } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Office } from '../../core/office'
import { derivedCache } from '../../core/data/derivedCache'
import { kind, nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Employee } from '../../core/people/staff'
import type { Membership } from '../../core/people/membership'
import { type Bound, byPlace, keyOf, type Member, openMembers } from './boundPeople'
import { openSchedule } from './shiftSchedule'
import { openShifts } from './shifts'

export interface KeptRule extends ClockRule, Bound {
  id: number
  organizationId: OrganizationId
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
/** What decides who is bound by a rule. */
const aboutPeople = ['ruleMembers', 'ruleWhiteList', 'leftOut', 'clockType']

interface Arrived {
  arrived?: Record<UserId, number>
}

export type Body<Name extends keyof typeof attendanceBodies> = output<(typeof attendanceBodies)[Name]>

const holidaySwitch = 'FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH'

/** The rules by which people clock in, with all their parts. */
export const openRules = ({ store, staff }: Pick<Office, 'store' | 'staff'>) => {
  const kept = kind<KeptRule>(store, 'clockRule', ['organizationId', 'clockShifts[].id', 'clockShiftCycles[].id'])
  const followers: ((rule: Stored<KeptRule>, isAboutPeople: boolean) => void)[] = []
  const followed = (rule: Stored<KeptRule>, isAboutPeople = true) => {
    for (const follow of followers) follow(rule, isAboutPeople)
    return rule
  }
  const rules = {
    ...kept,
    add: (rule: KeptRule) => followed(kept.add(rule)),
    change: (id: GivenId, fields: Partial<KeptRule>) =>
      followed(
        kept.change(id, fields),
        aboutPeople.some(name => name in fields),
      ),
    remove(id: GivenId) {
      const gone = kept.get(id)
      kept.remove(id)
      if (gone) followed(gone)
    },
  }
  const schedule = openSchedule(store)
  const shifts = openShifts(store, rules, schedule)
  const members = openMembers(staff)
  const { departmentsOf } = members
  store.steps([
    {
      name: 'people of a rule by their departments',
      run() {
        for (const { id, organizationId, ruleMembers, ruleWhiteList } of rules.find()) {
          const { leftOut: _, ...own } = members.settled(ruleMembers, organizationId)
          rules.change(id, { ...own, ruleWhiteList: members.settled(ruleWhiteList, organizationId).ruleMembers })
        }
      },
    },
  ])

  const employed = (
    userId: UserId,
    organizationId: OrganizationId,
  ): (Employed & Pick<Membership, 'joined' | 'before' | 'departmentId' | 'lastDay'>) | undefined => {
    const place = staff.membership(userId, organizationId)
    return place && staff.isActive(userId)
      ? { ...place, id: userId, departments: departmentsOf(organizationId, place.departmentId) }
      : undefined
  }
  /** Whether they were there on a day, also before they left and came back: a leave may go on beyond their last one. */
  const worksOn = (userId: UserId, organizationId: OrganizationId) => {
    const left = staff.left
      .find({ userId, organizationId })
      .map(({ lastDay, time, joined }) => ({ joined, lastDay: lastDay ?? formatDate(new Date(time)) }))
    const places = [...left, staff.membership(userId, organizationId) ?? []].flat()
    return (date: string) => {
      const place = places.findLast(({ joined }) => joined < momentAt(date, 1440)) ?? places[0]
      return !!place && date <= (place.lastDay ?? date)
    }
  }

  const of = (organizationId: OrganizationId) => rules.find({ organizationId })
  const rule = (organizationId: OrganizationId, id: GivenId) => {
    const found = rules.get(id)
    return found?.organizationId === organizationId ? found : refuse('打卡规则不存在', codes.notFound)
  }

  /** What holds for everybody here: worked out once, until a rule, a person or a department changes. */
  const keep = derivedCache(rules, staff.accounts, staff.memberships, staff.departments)
  const everybody = keep((organizationId: OrganizationId) => {
    const all = of(organizationId)
    const named = new Set(
      all.flatMap(({ ruleMembers, leftOut = [] }) => [
        ...ruleMembers.map(({ objectId }) => Number(objectId)),
        ...leftOut,
      ]),
    )
    const departments = byPlace(departmentId => departmentsOf(organizationId, departmentId))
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

  const refuseDoubles = ({ ruleMembers }: Bound, organizationId: OrganizationId, own?: number) => {
    const wanted = new Set(ruleMembers.map(keyOf))
    const double = of(organizationId)
      .filter(({ id, clockType }) => id !== own && clockType !== outOfOffice)
      .flatMap(({ ruleMembers }) => ruleMembers.filter(({ isHeir }) => !isHeir))
      .find(member => wanted.has(keyOf(member)))
    if (double) refuse(`${double.objectName}等人已有打卡规则`)
  }

  const withIds = <T extends object>(list: T[], ruleId: number) =>
    list.map(entry => ({ ...entry, id: nextId(store), ruleCommutingId: ruleId }))

  /** Whom this rule doesn't mean any more, nor any other one. */
  const alone = (people: Employee[], { organizationId }: Stored<KeptRule>) => {
    const now = people.length ? everybody(organizationId) : undefined
    return people.filter(({ userId }) => !now?.get(userId)?.commute)
  }

  const it = {
    rules,
    /** Hears in the same transaction of each rule that is made, changed or gone, and whether others may be bound by it now. */
    onChange: (follow: (typeof followers)[number]) => void followers.push(follow),
    shifts,
    schedule,
    of,
    rule,
    employed,
    worksOn,
    departmentsOf,

    /** The office's one rule for punches elsewhere; it is there from the beginning. */
    outsideRule: (organizationId: OrganizationId): Stored<KeptRule> =>
      of(organizationId).find(({ clockType }) => clockType === outOfOffice) ??
      rules.add({
        id: 0,
        organizationId,
        projectId: 1,
        name: '外出打卡规则',
        description: '',
        clockType: outOfOffice,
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

    create(body: Body<'addRule'>, organizationId: OrganizationId) {
      const { clockType } = body
      const bound = members.bound(body.ruleMembers, organizationId)
      if (!bound.ruleMembers.length) refuse('请选择打卡人员')
      refuseDoubles(bound, organizationId)
      body.clockShifts.forEach((shift, at) => shifts.check(shift, clockType, body.clockShifts.slice(0, at)))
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
      const clockShifts = body.clockShifts.map(shift => shifts.from(shift, made.id))
      return rules.change(made.id, {
        // Cycles and the schedule need a shift for the days off.
        clockShifts:
          clockType === byShifts
            ? [
                ...clockShifts,
                { id: nextId(store), ruleId: made.id, name: '休息', isWorkday: 0, clockShiftTimeIntervals: [] },
              ]
            : clockShifts,
        clockPositions: withIds(body.clockPositions, made.id),
        specialDates: withIds(body.specialDates ?? [], made.id) as SpecialDate[],
      })
    },

    /** Answers who is left without any. Only what is named changes; places, shifts, dates and overtime have doors of their own. */
    update(known: Stored<KeptRule>, body: Partial<Body<'putClockAll'>>) {
      const { organizationId } = known
      const isOutside = known.clockType === outOfOffice
      const { ruleMembers, changed } = body
      const whiteList = changed?.ruleWhiteList
        ? members.spared(known.ruleWhiteList, changed.ruleWhiteList, organizationId)
        : body.ruleWhiteList === undefined
          ? known.ruleWhiteList
          : members.spared([], { came: body.ruleWhiteList }, organizationId)
      const bound = changed?.ruleMembers
        ? members.rebound(known, changed.ruleMembers, organizationId)
        : ruleMembers === undefined
          ? undefined
          : members.bound(ruleMembers, organizationId)
      if (bound && !bound.ruleMembers.length) refuse(isOutside ? '可见范围不能为空' : '请选择打卡人员')
      if (bound && !isOutside) refuseDoubles(bound, organizationId, known.id)
      const people = bound && !isOutside ? it.covered(known) : []
      const [workdays] = known.clockType === freeHours ? (body.clockShifts ?? []) : []
      if (workdays) shifts.check(workdays, 4)
      const given = new Map(body.ruleCommutingParams?.map(param => [param.code, param]))
      rules.change(known.id, {
        name: body.name || known.name,
        selfChooseShift: body.selfChooseShift ?? known.selfChooseShift,
        ...bound,
        ruleWhiteList: whiteList,
        ruleCommutingParams: known.ruleCommutingParams.map(param => given.get(param.code) ?? param),
        ...(workdays
          ? {
              clockShifts: [
                shifts.from(
                  workdays,
                  known.id,
                  known.clockShifts.find(({ isWorkday }) => isWorkday),
                ),
              ],
            }
          : {}),
      })
      return alone(people, known)
    },

    setHolidays: (known: Stored<KeptRule>, isFree: boolean) =>
      rules.change(known.id, { festivalHolidayNoClock: isFree ? 1 : 0 }),

    /** Answers who is left without any. */
    remove(known: Stored<KeptRule>) {
      const { id, clockType } = known
      if (clockType === outOfOffice) refuse('外出打卡规则不能删除')
      const people = it.covered(known)
      // Nobody asks for its shifts any more.
      rules.remove(id)
      return alone(people, known)
    },

    // ——— Whom a rule concerns

    /** The rules that hold for somebody now. */
    forPerson(userId: UserId, organizationId: OrganizationId) {
      const person = employed(userId, organizationId)
      if (!person) return {}
      const { commute, outside: elsewhere } = ruleFor(person, of(organizationId))
      return {
        commute,
        outside: elsewhere,
        isSpared: !!commute && isSpared(commute, person),
        departmentId: person.departmentId,
      }
    },
    /** How everybody here stands: asked one by one, thousands would read all rules again and again. */
    standings(organizationId: OrganizationId) {
      const now = everybody(organizationId)
      const departments = byPlace(departmentId => departmentsOf(organizationId, departmentId))
      return new Map(
        staff.people(organizationId).map(({ userId, departmentId }) => {
          const commute = now.get(userId)?.commute
          const person = { id: userId, departments: departments(departmentId) }
          return [userId, { commute, isSpared: !!commute && isSpared(commute, person), departmentId }]
        }),
      )
    },
    /** Since when each has been under their rule, as earlier versions kept it. */
    arrivals(organizationId: OrganizationId) {
      const [all, now] = [of(organizationId), everybody(organizationId)]
      const departments = byPlace(departmentId => departmentsOf(organizationId, departmentId))
      const entries = new Map(
        all.map(({ id, ruleMembers }) => [
          id,
          new Map((ruleMembers as (Member & { since?: number })[]).map(member => [keyOf(member), member.since ?? 0])),
        ]),
      )
      return new Map(
        staff.people(organizationId).map(({ userId: id, departmentId, joined, before }) => {
          const rule = now.get(id)?.commute as (Stored<KeptRule> & Arrived) | undefined
          if (!rule) return [id, 0]
          const near = [`4:${id}`, ...departments(departmentId).map(department => `3:${department}`)]
          const since = near.map(key => entries.get(rule.id)?.get(key)).find(found => found !== undefined)
          const hasMoved =
            before && ruleFor({ id, departments: departments(before.departmentId) }, all).commute?.id !== rule.id
          return [id, Math.max(since ?? 0, rule.arrived?.[id] ?? 0, joined, hasMoved ? before.until : 0)]
        }),
      )
    },
    /** Without those who have left: they find their place again when they come back. */
    there(list: Member[], organizationId: OrganizationId): Member[] {
      const places = staff.placesOfNamesakes(organizationId)
      return members.from(list as MemberBody[], organizationId).map(it => {
        const departmentName = it.objectType === nodeTypes.person && places.get(Number(it.objectId))
        return departmentName ? { ...it, departmentName } : it
      })
    },
    /** With the people of now: also with those who joined a listed department since. */
    current(known: Stored<KeptRule>): Stored<KeptRule> {
      const { organizationId, ruleMembers, ruleWhiteList } = known
      const listed = new Set(ruleMembers.map(keyOf))
      const joined =
        known.clockType === outOfOffice
          ? []
          : it.covered(known).flatMap((person): Member[] => {
              const member = { objectType: nodeTypes.person, objectId: person.userId }
              return listed.has(keyOf(member)) ? [] : [member]
            })
      return {
        ...known,
        ruleMembers: it.there([...ruleMembers, ...joined], organizationId),
        ruleWhiteList: it.there(members.whole({ ruleMembers: ruleWhiteList }, organizationId), organizationId),
      }
    },
    /** Whom it will ask once their agreed entry or transfer takes effect. */
    coming(known: Stored<KeptRule>) {
      const all = of(known.organizationId)
      const found = staff
        .coming(known.organizationId)
        .filter(
          ({ userId, departmentId }) =>
            ruleFor({ id: userId, departments: departmentsOf(known.organizationId, departmentId) }, all).commute?.id ===
            known.id,
        )
      // A second paper may put the first right.
      return [...new Map(found.map(person => [person.userId, person])).values()]
    },
    /** Whoever has hours here needn't come on this day, though they usually would. */
    isDayOff(organizationId: OrganizationId, date: string) {
      const asks = (rule: KeptRule) => !!dutyOf(date, { ...rule, specialDates: [] }, { calendar: () => undefined })
      const usual = of(organizationId).filter(
        ({ clockType, ...rule }) => [fixedHours, freeHours].includes(clockType) && asks({ clockType, ...rule }),
      )
      return (
        usual.length > 0 &&
        usual.every(({ specialDates }) => {
          const special = singleDateOn(date, specialDates) ?? dateRangeOn(date, specialDates)
          return special?.isNeedClock === 0
        })
      )
    },
    /** Who works here and has no rule; undefined where nobody has one. Guests of a sister company, who come for its rooms, clock there. */
    alone(organizationId: OrganizationId) {
      if (!of(organizationId).some(({ clockType }) => clockType !== outOfOffice)) return
      const others = staff.organizations.find({ id: { but: [organizationId] } })
      const clocksAt = (id: OrganizationId, userId: UserId) => !!everybody(id).get(userId)?.commute
      return staff
        .people(organizationId)
        .filter(
          ({ userId, departmentId }) =>
            !clocksAt(organizationId, userId) && (!!departmentId || !others.some(({ id }) => clocksAt(id, userId))),
        )
    },
    /** Whoever was unticked in a department's rule and has moved away may come back to it. */
    forgetMoved(organizationId: OrganizationId) {
      for (const rule of of(organizationId)) {
        const leftOut = members.leftOf(rule, organizationId)
        if (leftOut.length < (rule.leftOut ?? []).length) rules.change(rule.id, { leftOut })
      }
    },
    /** Everybody whom this rule asks to clock in. */
    covered: (known: Stored<KeptRule>) => {
      const now = everybody(known.organizationId)
      return staff
        .people(known.organizationId)
        .filter(({ userId }) => now.get(userId)?.commute?.id === known.id || now.get(userId)?.outside?.id === known.id)
    },
  }
  return it
}
export type Rules = ReturnType<typeof openRules>
