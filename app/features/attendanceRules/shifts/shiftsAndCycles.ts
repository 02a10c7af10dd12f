import { computed, ref, type Ref, shallowRef, watch } from 'vue'
import { attendanceApi } from '~/model/api'
import type { Envelope, Id, Page } from '~/model/api/service'
import type { ClockShift, ClockShiftCycle } from '~/model/records/attendance'
import { firstOfLastMonth } from '~/model/rules/dates'
import { drafts } from '~/app/common/form/drafts'
import { showReply } from '~/app/common/showReply'
import { isOwnOffice } from '~/app/common/request'
import { answerOf, whyOf } from '~/app/common/useRetry'
import { onPageShow } from '~/app/frame/pageEvents'
import { usePage } from '~/app/frame/pages'
import { askedOf, draftOf, type Edited } from '../ruleDraft'
import { type Node, peopleOf } from '../pickedMembers'
import { type Change, useSchedule } from './schedule'
import { nextDay, planned, type Week } from './weeks'

/** The shifts and cycles of a rule, and who works them: read from the office, and sent there. */
export const usePlan = (rule: Edited, today: Ref<string>, week: Readonly<Ref<Week>>) => {
  const range = computed(() => planned(today.value))
  const schedule = useSchedule()
  const shifts = shallowRef<ClockShift[]>([])
  const cycles = shallowRef<ClockShiftCycle[]>([])

  const asked = shallowRef<Node[]>([])
  const picked = peopleOf(draftOf(rule.workOf).get().members)
  /** Whom the rule asks by now or from a day to come, and who was picked in its editor since. */
  const members = computed(() => [
    ...new Map([...picked, ...asked.value].map(person => [String(person.id), person])).values(),
  ])
  const hasBegun = (date: string) => date <= today.value
  /** Days that have begun and may still be planned: whose, by their weeks. */
  const open = shallowRef(new Map<string, Set<string>>())
  const isLocked = (userId: Id, date: string) =>
    hasBegun(date) && ![...open.value.values()].some(days => days.has(`${userId} ${date}`))

  /** Agreed leave, in the same way. */
  const leaves = shallowRef(new Map<string, Set<string>>())
  /** Whatever was planned, a special date has called them off. */
  const off = shallowRef(new Map<string, string[]>())
  const isOff = (date: string) => [...off.value.values()].some(days => days.includes(date))
  const isOnLeave = (userId: Id, date: string) => [...leaves.value.values()].some(days => days.has(`${userId} ${date}`))

  /** Of an earlier page, until the office has told how it stands there. */
  let left: Change[] = []
  const draft = drafts(usePage(), () => {
    const changes = [...left, ...schedule.changes.value]
    return changes.length ? { changes } : undefined
  })
  // Earlier days are closed, and would make what is read endless.
  left = (draft.takeUp()?.changes ?? []).filter(({ date }) => date >= firstOfLastMonth(today.value))
  watch(schedule.changes, draft.changed)
  const isTakenUp = ref(false)
  const takeUp = () => {
    const isMember = new Set(members.value.map(({ id }) => String(id)))
    schedule.restore(left.filter(({ userId, date }) => isMember.has(userId) && !isLocked(userId, date)))
    left = []
    isTakenUp.value = schedule.changes.value.length > 0
  }

  let isSaving = false
  const load = async ({ from, until } = range.value) => {
    const data = answerOf(
      await attendanceApi.getShiftSchedule({
        ruleId: rule.id!,
        pageSize: -1,
        endDate: `${until} 23:59:59`,
        startDate: `${from} 00:00:00`,
      }),
    )
    // It knows nothing of what is being saved: the plan is read again right after.
    if (isSaving) return false
    schedule.load(data.userClockShiftChedules, from, until)
    asked.value = data.userClockShiftChedules.flatMap(({ userId: id, name, departmentName }) =>
      name ? [{ id, name, departmentName }] : [],
    )
    const daysOf = (name: 'openDays' | 'leaveDays') =>
      new Set(data.userClockShiftChedules.flatMap(it => (it[name] ?? []).map(date => `${it.userId} ${date}`)))
    open.value = new Map([...open.value, [from, daysOf('openDays')]])
    leaves.value = new Map([...leaves.value, [from, daysOf('leaveDays')]])
    off.value = new Map([...off.value, [from, data.offDays ?? []]])
    if (left.length) takeUp()
    return true
  }
  const take = async <T>(into: Ref<T[]>, asked: Promise<Envelope<Page<T>>>) => {
    into.value = answerOf(await asked).records
  }
  /** Thousands have a shift each day: a week is enough, except for servers that take all days of a person as one. */
  const isByWeek = isOwnOffice()
  const partOf = ({ days }: Week) => (isByWeek || days[6].isLocked ? days[0].date : 'all')
  /** What the office has told: over anything else nobody plans. */
  const known = shallowRef(new Set<string>())
  const isKnown = computed(() => known.value.has(partOf(week.value)))
  const failed = ref<boolean | string>(false)
  const read = async () => {
    const part = partOf(week.value)
    const days = [...week.value.days, ...left].map(({ date }) => date).sort()
    const lists = () =>
      Promise.all([
        take(shifts, attendanceApi.inquireTime(askedOf(rule))),
        take(cycles, attendanceApi.shiftCycleList({ ...askedOf(rule), isWorkday: 1 })),
      ])
    let why: boolean | string = false
    const isTaken = await Promise.all([
      part === 'all' ? load() : load({ from: days[0], until: days.at(-1)! }),
      shifts.value.length || lists(),
    ]).then(
      ([isTaken]) => isTaken,
      error => void (why = whyOf(error)),
    )
    if (isTaken) known.value = new Set([...known.value, part])
    if (part === partOf(week.value)) failed.value = why
  }
  onPageShow(read)
  watch(week, () => {
    failed.value = false
    void read()
  })

  return {
    range,
    schedule,
    shifts,
    cycles,
    members,
    isKnown,
    failed,
    read,
    hasBegun,
    isLocked,
    isOnLeave,
    isOff,
    isTakenUp,
    giveUp() {
      isTakenUp.value = false
      schedule.forget()
      known.value = new Set()
      void read()
    },
    resting: computed(() => new Set(shifts.value.filter(({ isWorkday }) => !isWorkday).map(({ id }) => id))),

    async save() {
      const isMember = new Set(members.value.map(({ id }) => String(id)))
      const sent = schedule.unsaved().filter(({ userId }) => isMember.has(userId))
      isSaving = true
      const reply = await attendanceApi
        .saveShiftSchedule({
          ruleId: rule.id!,
          endDate: `${range.value.until} 23:59:59`,
          startDate: `${nextDay(today.value)} 00:00:00`,
          userClockShiftSchedules: sent,
        })
        .finally(() => {
          isSaving = false
          setTimeout(read, 1000)
        })
      if (!showReply(reply, '保存成功')) return
      schedule.settle(sent)
      draft.keep()
      isTakenUp.value = false
    },
  }
}
export type Plan = ReturnType<typeof usePlan>
