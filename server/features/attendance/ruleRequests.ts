import { attendanceApi } from '~/model/api'
import { attendanceBodies, type ShiftBody } from '~/model/bodies/attendance'
import type { SpecialDate } from '~/model/records/attendance'
import type { GivenId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { byShifts, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { isCalledOff, specialRefusal } from '~/model/rules/attendance/specialDates'
import { firstOfLastMonth, getFormattedDate } from '~/model/rules/dates'
import { editedShift, shiftFrom } from '~/model/rules/attendance/workTimesEditor'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { nextId, pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Employee, type Staff, superAdmin } from '../../core/people/staff'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { datesOf } from './attendanceRecords'
import type { Days } from './workedDays'
import { openShiftNotices } from './shiftNotices'
import { type ExcuseRow, hasPartIn } from './storedDays'
import { type Body, type KeptRule, type Rules, withoutPeople } from './storedRules'
import type { Plans } from './unplannedDays'

const personnel = ['ROLE_PERSONNEL_MANAGER', superAdmin]
const dayOf = (moment: string | undefined) => moment?.slice(0, 10) ?? getFormattedDate()

/** The first names of many. */
export const someOf = ({ nameOf }: Pick<Staff, 'nameOf'>, people: { userId: UserId }[]) => {
  const names = people.slice(0, 3).map(({ userId }) => nameOf(userId))
  return `${names.join('、')}${people.length > 3 ? `等${people.length}人` : ''}`
}

/** How managers make the rules. */
export const serveRules = ({ office, serve }: FeatureContext, rules: Rules, days: Days, plans: Plans) => {
  const managed = ({ here }: Pick<Asked, 'here'>, id: GivenId) => rules.rule(here(), id)
  /** One's own rule may be read by everybody. */
  const readable = (asked: Pick<Asked, 'needs' | 'here' | 'user'>, id: GivenId) => {
    const found = rules.rule(asked.here(), id)
    const own = rules.forPerson(asked.user.id, found.organizationId)
    if (own.commute?.id !== found.id && own.outside?.id !== found.id) asked.needs(...personnel)
    return found
  }
  /** Days that have begun and may still be planned otherwise. */
  const openDays = (rule: Stored<KeptRule>, from: string, to: string) => {
    const today = getFormattedDate()
    const yesterday = dayAfter(today, -1)
    const [first, last] = [[from, firstOfLastMonth(today)].sort()[1], [to, dayAfter(today, -2)].sort()[0]]
    const lived = first <= last ? rules.schedule.lived(rule, { from: first, to: last }) : []
    const open = new Set(lived.map(({ userId, date }) => `${userId} ${date}`))
    return (userId: UserId, date: string) => (yesterday <= date && date <= today) || open.has(`${userId} ${date}`)
  }
  const withAlone = (said: string, alone: Employee[]) =>
    alone.length ? `${said}，${someOf(office.staff, alone)}现在没有打卡规则` : said
  const all = <T>(records: T[], query: Parameters<typeof pageOf>[1]) =>
    pageOf(records, query.pageSize ? query : { pageSize: -1 })

  const partOf = <Name extends 'clockPositions' | 'specialDates'>(known: Stored<KeptRule>, name: Name, id: GivenId) =>
    (known[name] as KeptRule[Name][number][]).find(entry => String(entry.id) === String(id)) ??
    refuse('记录不存在', codes.notFound)
  const part = (known: Stored<KeptRule>, name: 'clockPositions' | 'specialDates', id: GivenId, made?: object) => {
    const before = partOf(known, name, id)
    const list: object[] = known[name]
    rules.rules.change(known.id, {
      [name]: made
        ? list.map(entry => (entry === before ? { ...before, ...made, id: before.id } : entry))
        : list.filter(entry => entry !== before),
    })
  }
  const addPart = (known: Stored<KeptRule>, name: 'clockPositions' | 'specialDates', made: object) =>
    void rules.rules.change(known.id, {
      [name]: [...known[name], { ...made, id: nextId(office.store), ruleCommutingId: known.id }],
    })

  /** No two single dates share a day, and a new range covers none. */
  const checkDate = (
    known: KeptRule,
    date: Pick<SpecialDate, 'specialDate' | 'isTimeInterval' | 'isRepeat' | 'isNeedClock'>,
    own?: SpecialDate,
  ) => {
    const tooLate = specialRefusal(date, getFormattedDate(), own)
    if (tooLate) refuse(tooLate)
    const [first, last = first] = date.specialDate.split(',')
    const taken = known.specialDates.find(
      other =>
        !other.specialDate.includes(',') &&
        other.specialDate !== own?.specialDate &&
        first <= other.specialDate &&
        other.specialDate <= last,
    )
    if (taken) refuse(`${taken.specialDate}已被占用`)
  }

  const changeRule = (asked: Asked<Body<'putClockAll'>>) => {
    const rule = managed(asked, asked.params.id)
    const { ruleMembers, ruleWhiteList, changed } = asked.body
    return done(
      withAlone('修改成功', rules.update(rule, { ...asked.changes(rule), ruleMembers, ruleWhiteList, changed })),
    )
  }

  const shiftNotices = openShiftNotices(office, rules, days)

  serve(attendanceApi, attendanceBodies, {
    getClockList(asked) {
      const { query, here, roles, user } = asked
      const organizationId = here()
      const isManager = personnel.some(role => roles.includes(role))
      const shown = isManager ? rules.current : withoutPeople
      if (query.ruleId) return all([shown(readable(asked, query.ruleId))], query)
      if (isManager) office.atomic(() => rules.outsideRule(organizationId))
      const own = rules.forPerson(user.id, organizationId)
      const found = isManager
        ? rules
            .of(organizationId)
            .map(rule => ({ ...rule, ruleMembers: rules.there(rule.ruleMembers, organizationId) }))
        : [own.commute, own.outside].flatMap(rule => (rule ? withoutPeople(rule) : []))
      return all(query.clockType ? found.filter(({ clockType }) => clockType === query.clockType) : found, query)
    },
    getClockMember: {
      role: personnel,
      run({ here }) {
        const bound = rules.of(here()).filter(({ clockType }) => clockType !== outOfOffice)
        return bound.flatMap(({ id, ruleMembers }) =>
          ruleMembers.filter(({ isHeir }) => !isHeir).map(member => ({ ...member, ruleId: id })),
        )
      },
    },
    getUnruled: {
      role: personnel,
      run({ here }) {
        const named = (people: Employee[]) => {
          const placeOf = office.staff.placeNames(people)
          return {
            records: people
              .slice(0, 500)
              .map(person => ({ userId: person.userId, name: person.account.name, place: placeOf(person) })),
            total: people.length,
          }
        }
        const unplanned = named(plans.unplanned(here(), getFormattedDate()))
        return { ...named(rules.alone(here()) ?? []), unplanned }
      },
    },
    addRule: {
      role: personnel,
      run({ body, here }) {
        return done('添加成功', { id: rules.create(body, here()).id })
      },
    },
    putClockAll: { role: personnel, run: changeRule },
    putLeaveClock: { role: personnel, run: changeRule },
    delRule: {
      role: personnel,
      run: asked => done(withAlone('删除成功', rules.remove(managed(asked, asked.params.id)))),
    },
    /** On how many days since last month something else was asked than what its last change says. */
    getMendable: {
      role: personnel,
      run: asked => days.changedBy(managed(asked, asked.params.id), firstOfLastMonth(getFormattedDate())),
    },
    mendDays: {
      role: personnel,
      run(asked) {
        days.holdFrom(managed(asked, asked.params.id), firstOfLastMonth(getFormattedDate()))
        return done('已重新计算')
      },
    },
    putHolidays: {
      role: personnel,
      run(asked) {
        const { isHolidayNoClock } = asked.query as { isHolidayNoClock?: string }
        rules.setHolidays(managed(asked, asked.params.ruleId), isHolidayNoClock === '1')
        return done('修改成功')
      },
    },

    inquireLocation: asked => all(readable(asked, asked.query.ruleId).clockPositions, asked.query),
    addLocation: {
      role: personnel,
      run(asked) {
        const rule = managed(asked, asked.params.ruleId)
        addPart(rule, 'clockPositions', asked.body)
        return done('添加成功')
      },
    },
    putLocation: {
      role: personnel,
      run(asked) {
        const rule = managed(asked, asked.params.ruleId)
        const { positionId } = asked.params
        part(rule, 'clockPositions', positionId, asked.changes(partOf(rule, 'clockPositions', positionId)))
        return done('修改成功')
      },
    },
    deLocation: {
      role: personnel,
      run: asked => (
        part(managed(asked, asked.params.ruleId), 'clockPositions', asked.params.positionId),
        done('删除成功')
      ),
    },

    inquireSpecialDates: asked => all(readable(asked, asked.query.ruleId).specialDates, asked.query),
    addSpecialDates: {
      role: personnel,
      run(asked) {
        const rule = managed(asked, asked.params.ruleId)
        checkDate(rule, asked.body)
        addPart(rule, 'specialDates', asked.body)
        return done('添加成功')
      },
    },
    putSpecialDates: {
      role: personnel,
      run(asked) {
        const rule = managed(asked, asked.params.ruleId)
        const before = partOf(rule, 'specialDates', asked.params.dateId)
        const changes = asked.changes(before)
        checkDate(rule, { ...before, ...changes }, before)
        part(rule, 'specialDates', before.id, changes)
        return done('修改成功')
      },
    },
    delSpecialDates: {
      role: personnel,
      run: asked => (part(managed(asked, asked.params.ruleId), 'specialDates', asked.params.dateId), done('删除成功')),
    },

    getOvertimeRule: asked => readable(asked, asked.params.ruleId).overtimes,
    putOverTime: {
      role: personnel,
      run(asked) {
        const { id, overtimes } = managed(asked, asked.params.ruleId)
        rules.rules.change(id, asked.changes({ overtimes }))
        return done('修改成功')
      },
    },

    inquireTime(asked) {
      const { clockShifts } = readable(asked, asked.query.ruleId)
      return all(
        asked.query.isWorkday === undefined
          ? clockShifts
          : clockShifts.filter(({ isWorkday }) => isWorkday === asked.query.isWorkday),
        asked.query,
      )
    },
    addTime: {
      role: personnel,
      run: asked => (rules.shifts.save(managed(asked, asked.body.ruleId), asked.body), done('添加成功')),
    },
    putTime: {
      role: personnel,
      run(asked) {
        const { rule, shift } = rules.shifts.of(asked.here(), asked.params.id)
        const byName = rule.clockType === byShifts
        // As its editor holds it: with what a shift leaves unsaid.
        const stands = shiftFrom(editedShift(shift, byName), byName, shift.id)
        rules.shifts.save(rule, { ...(shift as ShiftBody), ...asked.changes(stands) }, shift)
        return done('修改成功')
      },
    },
    delTime: {
      role: personnel,
      run(asked) {
        const { rule, shift } = rules.shifts.of(asked.here(), asked.params.id)
        rules.shifts.remove(rule, shift)
        return done('删除成功')
      },
    },

    shiftCycleList: asked => all(readable(asked, asked.query.ruleId).clockShiftCycles, asked.query),
    addshiftCycle: {
      role: personnel,
      run: asked => (rules.shifts.saveCycle(managed(asked, asked.body.ruleId), asked.body), done('添加成功')),
    },
    putshiftCycle: {
      role: personnel,
      run(asked) {
        const rule = rules.shifts.ofCycle(asked.here(), asked.params.id)
        const cycle = rule.clockShiftCycles.find(({ id }) => String(id) === asked.params.id)!
        rules.shifts.saveCycle(
          rule,
          { ...asked.body, ...cycle, ...asked.changes(cycle) } as typeof asked.body,
          Number(cycle.id),
        )
        return done('修改成功')
      },
    },
    delshiftCycle: {
      role: personnel,
      run(asked) {
        const rule = rules.shifts.ofCycle(asked.here(), asked.params.id)
        rules.rules.change(rule.id, {
          clockShiftCycles: rule.clockShiftCycles.filter(({ id }) => String(id) !== asked.params.id),
        })
        return done('删除成功')
      },
    },

    getShiftSchedule: {
      role: personnel,
      run(asked) {
        const { ruleId, startDate, endDate } = asked.query
        const rule = managed(asked, ruleId)
        // From the last month that is open to the last week that shows.
        if (dayOf(endDate) > dayAfter(dayOf(startDate), 130)) refuse('日期范围过大，请减少天数')
        const names = new Map(rule.clockShifts.map(({ id, name }) => [Number(id), name ?? '']))
        const covered = rules.covered(rule)
        const bound = new Set(covered.map(({ userId }) => userId))
        const coming = rules
          .coming(rule)
          .filter(({ userId }) => !bound.has(userId))
          .map(it => ({ ...it, account: office.staff.accounts.get(it.userId)! }))
        const people = [...covered, ...coming]
        const placeOf = office.staff.placeNames(people)
        const planned = new Map(people.map(({ userId }) => [userId, [] as object[]]))
        for (const { userId, date, shiftId } of rules.schedule.between(rule.id, dayOf(startDate), dayOf(endDate)))
          planned.get(userId)?.push({ userId, shiftDate: date, shiftId, shiftName: names.get(shiftId) ?? '' })
        const [first, last] = [dayOf(startDate), dayOf(endDate)]
        const isOpen = openDays(rule, first, last)
        const today = getFormattedDate()
        const dates = datesOf({ startDate: first, endDate: last })
        const begun = dates.filter(date => date <= today)
        const leaves = new Map<UserId, ExcuseRow[]>()
        for (const it of days.excusesIn(rule.organizationId, { from: first, to: last }))
          if (it.type === leave) leaves.set(it.userId, [...(leaves.get(it.userId) ?? []), it])
        return {
          userClockShiftChedules: people.map(person => {
            const { userId, account } = person
            const openDays = bound.has(userId) ? begun.filter(date => isOpen(userId, date)) : []
            return {
              userId,
              name: account.name,
              departmentName: placeOf(person),
              clockShiftSchedules: planned.get(userId),
              isOpenToday: openDays.includes(today),
              openDays,
              leaveDays: dates.filter(date => leaves.get(userId)?.some(it => hasPartIn(it, date))),
            }
          }),
          coming: coming.map(({ userId, account }) => ({ userId, name: account.name })),
          offDays: dates.filter(date => isCalledOff(date, rule.specialDates)),
        }
      },
    },
    /** Whoever is sent has no other shifts in these days afterwards; days that have begun stay, and what another manager planned beside the `days` named. */
    saveShiftSchedule: {
      role: personnel,
      run(asked) {
        const { ruleId, startDate, endDate, userClockShiftSchedules } = asked.body
        const rule = managed(asked, ruleId)
        const tomorrow = dayAfter(getFormattedDate())
        const from = dayOf(startDate) > tomorrow ? dayOf(startDate) : tomorrow
        const to = dayOf(endDate)
        const shifts = new Set(rule.clockShifts.map(({ id }) => Number(id)))
        const coming = new Set(rules.coming(rule).map(({ userId }) => userId))
        const bound = new Set([...rules.covered(rule).map(({ userId }) => userId), ...coming])
        const { here: staff } = peopleAt(office.staff, rule.organizationId)
        const others = userClockShiftSchedules.filter(({ userId }) => !bound.has(userId) && staff.has(userId))
        if (others.length) refuse(`${someOf(office.staff, others)}不在此规则的打卡人员中，请返回核对并保存规则`)
        const begun = userClockShiftSchedules
          .flatMap(({ days = [] }) => days.flatMap(date => (date && date < tomorrow ? date : [])))
          .sort()
        const hasBegun = begun.length ? openDays(rule, begun[0], begun.at(-1)!) : () => false
        for (const { userId, days: changed, clockShiftSchedules } of userClockShiftSchedules) {
          // Whoever has left meanwhile doesn't stop the others' shifts.
          if (!office.staff.membership(userId, rule.organizationId) && !coming.has(userId)) continue
          shiftNotices.plans(userId, rule)
          const isOpen = (date: string) => (from <= date && date <= to) || hasBegun(userId, date)
          const named = changed && new Set(changed.flatMap(date => (date && isOpen(date) ? date : [])))
          const late = [...(named ?? [])].filter(date => date < tomorrow).sort()
          const planOf = late.length
            ? rules.schedule.planOf(userId, rule.id, { from: late[0], to: tomorrow })
            : undefined
          const begunWithout = new Set(late.filter(date => !planOf!(date).shiftId || planOf!(date).plannedAt))
          for (const [first, last] of named ? [...named].map(date => [date, date]) : [[from, to]])
            rules.schedule.clear(userId, rule.id, { from: first!, to: last! })
          for (const { shiftDate, shiftId } of clockShiftSchedules) {
            if (!shiftDate || (named ? !named.has(shiftDate) : shiftDate < from || shiftDate > to)) continue
            if (!shifts.has(shiftId)) refuse('所选班次已删除，请返回重试')
            rules.schedule.plan(userId, rule.id, shiftDate, { shiftId, isLate: begunWithout.has(shiftDate) })
          }
          days.planned(userId, named ? [...named] : [from, to], late)
        }
        return done('保存成功')
      },
    },
  })
}
