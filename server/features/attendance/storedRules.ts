import type { output } from 'zod'
import type { attendanceBodies, MemberBody } from '~/model/bodies/attendance'
import type { ClockRule, SpecialDate } from '~/model/records/attendance'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { byShifts, freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { type Employed, isSpared, ruleFor } from '~/model/rules/attendance/ruleMembers'
import { outsideParams } from '~/model/rules/attendance/clockRuleSettings'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { formatDate, getFormattedDate } from '~/model/rules/dates'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Office } from '../../core/office'
import { derivedCache } from '../../core/data/derivedCache'
import { kind, nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Employee } from '../../core/people/staff'
import type { Membership } from '../../core/people/membership'
import { type Bound, byPlace, entriesOf, keyOf, type Member, openMembers } from './ruleMembers'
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

export type Body<Name extends keyof typeof attendanceBodies> = output<(typeof attendanceBodies)[Name]>

/** Who was taken out of a rule, or spared by it, on a day, and since when it had asked them. */
interface Released {
  organizationId: OrganizationId
  ruleId: number
  day: string
  since: Record<UserId, number>
}

const holidaySwitch = 'FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH'

/** The rules by which people clock in, with all their parts. */
export const openRules = ({ store, staff }: Pick<Office, 'store' | 'staff'>) => {
  const rules = kind<KeptRule>(store, 'clockRule', ['organizationId', 'clockShifts[].id', 'clockShiftCycles[].id'])
  const released = kind<Released>(store, 'people out of a rule', ['organizationId day'])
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
  ): (Employed & Pick<Membership, 'joined' | 'before' | 'departmentId' | 'lastDay' | 'leavesOn'>) | undefined => {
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
  const everybody = (organizationId: OrganizationId) =>
    keep(`${organizationId}`, () => {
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

  const noteReleased = (people: UserId[], known: Stored<KeptRule>) => {
    const { id: ruleId, organizationId } = known
    const since = people.flatMap(userId => {
      const person = employed(userId, organizationId)
      return person ? [[userId, it.since(person, known)]] : []
    })
    if (!since.length) return
    const day = getFormattedDate()
    for (const old of released.ids({ organizationId, day: { to: dayAfter(day, -3) } })) released.remove(old)
    released.add({ organizationId, ruleId, day, since: Object.fromEntries(since) })
  }
  /** Whomever this rule doesn't mean any more comes under another one now; answers who has none. */
  const release = (people: Employee[], known: Stored<KeptRule>) => {
    const { id, organizationId } = known
    const now = people.length ? everybody(organizationId) : undefined
    noteReleased(
      people.flatMap(({ userId }) => (now?.get(userId)?.commute?.id === id ? [] : userId)),
      known,
    )
    const came = new Map<Stored<KeptRule>, number[]>()
    const alone: Employee[] = []
    for (const person of people) {
      const commute = now?.get(person.userId)?.commute
      if (!commute) alone.push(person)
      else if (commute.id !== id) came.set(commute, [...(came.get(commute) ?? []), person.userId])
    }
    for (const [rule, ids] of came)
      rules.change(rule.id, {
        arrived: { ...rule.arrived, ...Object.fromEntries(ids.map(userId => [userId, Date.now()])) },
      })
    return alone
  }

  /** Taken out by mistake and back on the same day, also by a rule that was made anew: it counts as if they had always been there. */
  const backSince = (
    userId: UserId,
    { ruleId, organizationId }: { ruleId: number; organizationId: OrganizationId },
    since: number,
  ) => {
    // Only of a day that isn't closed yet anybody asks.
    if (since < Date.now() - 2 * 86_400_000) return since
    const before = released
      .find({ organizationId, day: formatDate(new Date(since)) })
      .filter(it => it.ruleId === ruleId || (it.id < ruleId && !rules.get(it.ruleId)))
    return Math.min(since, ...before.flatMap(it => it.since[userId] ?? []))
  }

  const it = {
    rules,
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
          : members.bound(ruleMembers, organizationId, members.whole(known, organizationId))
      if (bound && !bound.ruleMembers.length) refuse(isOutside ? '可见范围不能为空' : '请选择打卡人员')
      if (bound && !isOutside) refuseDoubles(bound, organizationId, known.id)
      const people = bound && !isOutside ? it.covered(known) : []
      const [workdays] = known.clockType === freeHours ? (body.clockShifts ?? []) : []
      if (workdays) shifts.check(workdays, 4)
      const given = new Map(body.ruleCommutingParams?.map(param => [param.code, param]))
      noteReleased(Object.keys(members.unspared(whiteList, known.ruleWhiteList, organizationId)).map(Number), known)
      rules.change(known.id, {
        name: body.name || known.name,
        selfChooseShift: body.selfChooseShift ?? known.selfChooseShift,
        ...bound,
        ruleWhiteList: whiteList,
        arrived: { ...(bound ?? known).arrived, ...members.unspared(known.ruleWhiteList, whiteList, organizationId) },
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
      return release(people, known)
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
      return release(people, known)
    },

    // ——— Whom a rule concerns

    /** The rules that hold for somebody now, and from when on. */
    forPerson(userId: UserId, organizationId: OrganizationId) {
      const person = employed(userId, organizationId)
      if (!person) return {}
      const { commute, outside: elsewhere } = ruleFor(person, of(organizationId))
      return {
        commute,
        outside: elsewhere,
        since: commute && it.since(person, commute),
        isSpared: !!commute && isSpared(commute, person),
        departmentId: person.departmentId,
        lastDay: person.leavesOn ?? person.lastDay,
      }
    },
    since(
      { id, departments, joined, before }: NonNullable<ReturnType<typeof employed>>,
      { id: ruleId, organizationId, ruleMembers, arrived }: KeptRule,
    ) {
      const entries = entriesOf(ruleMembers)
      const near = [`4:${id}`, ...departments.map(department => `3:${department}`)]
        .map(key => entries.get(key))
        .find(member => member)
      const since = Math.max(near?.since ?? 0, arrived?.[Number(id)] ?? 0, joined)
      const isNew =
        before &&
        before.until > since &&
        ruleFor({ id, departments: departmentsOf(organizationId, before.departmentId) }, of(organizationId)).commute
          ?.id !== ruleId
      return backSince(Number(id), { ruleId, organizationId }, isNew ? before.until : since)
    },
    /** Without those who have left: they find their place again when they come back. */
    there: (list: Member[], organizationId: OrganizationId): Member[] =>
      members.from(list as MemberBody[], organizationId, list).map(it => {
        const departmentName =
          it.objectType === nodeTypes.person && staff.placeOfNamesake(Number(it.objectId), organizationId)
        return departmentName ? { ...it, departmentName } : it
      }),
    /** With the people of now: also with those who joined a listed department since. */
    current(known: Stored<KeptRule>): Stored<KeptRule> {
      const { organizationId, ruleMembers, ruleWhiteList } = known
      const listed = new Set(ruleMembers.map(keyOf))
      const joined =
        known.clockType === outOfOffice
          ? []
          : it.covered(known).flatMap((person): Member[] => {
              const member = { objectType: nodeTypes.person, objectId: person.userId }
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
      return {
        ...known,
        ruleMembers: it.there([...ruleMembers, ...joined], organizationId),
        ruleWhiteList: it.there(members.whole({ ruleMembers: ruleWhiteList }, organizationId), organizationId),
      }
    },
    /** Whom it will ask once their agreed entry or transfer takes effect. */
    coming(known: Stored<KeptRule>) {
      const all = of(known.organizationId)
      return staff
        .coming(known.organizationId)
        .filter(
          ({ userId, departmentId }) =>
            ruleFor({ id: userId, departments: departmentsOf(known.organizationId, departmentId) }, all).commute?.id ===
            known.id,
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
