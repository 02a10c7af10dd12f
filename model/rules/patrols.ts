import { dayAfter, minutesOf, momentAt } from './attendance'
import { formatDate, timestampToDateTimeString } from './days'

/** Which round of a patrol task a check-in belongs to, and what the task asks at a moment. Times are in ms. */

type Id = number | string

/** As a task says it; of the route, how long it takes. */
export interface Plan {
  /** Runs wanted in the whole period, by all patrolmen together. */
  frequency: number
  timeInterval: number
  /** 1 minutes, 2 hours, 3 days, 4 months, 5 years */
  timeUnit: number
  /** yyyy-MM-dd and HH:mm; an end not after the start lies on the next day. */
  startDate: string
  endDate: string
  startTime: string
  endTime: string
  /** Minutes that somebody who began in time may still take. */
  duration?: number
}

/** The start counts, the end doesn't. */
export interface Round {
  from: number
  to: number
}
export interface Visit {
  userId: Id
  pointId: Id
  at: number
}
/** One walk along the route: it keeps the times and the points that held when it began. */
export interface Run extends Round {
  points: Id[]
  visits: Visit[]
  /** Its number, once it was reported. */
  count?: number
}

/** How a task stands: the runs that may still matter, how many were reported, and whether anybody ever came. */
export interface Patrol<R extends Run = Run> {
  plan: Plan
  runs: readonly R[]
  reported: number
  isVisited: boolean
}

const minute = 60_000
const wholeDay = 1440
const top = ({ duration }: Plan) => (duration || 60) * minute

const windowOf = ({ startTime, endTime }: Plan, day: string): Round => {
  const [start, end] = [minutesOf(startTime), minutesOf(endTime)]
  return { from: momentAt(day, start), to: momentAt(day, end > start ? end : end + wholeDay) }
}
/** From the first window's start to the last one's end. */
export const spanOf = (plan: Plan): Round => ({ from: windowOf(plan, plan.startDate).from, to: windowOf(plan, plan.endDate).to })

/** The day whose window holds this moment; windows over midnight began the day before. */
const dayAt = (plan: Plan, at: number, longer = 0) => {
  const today = formatDate(new Date(at))
  return [today, dayAfter(today, -1)].find(day => {
    const { from, to } = windowOf(plan, day)
    return day >= plan.startDate && day <= plan.endDate && at >= from && at < to + longer
  })
}

const minutesBetween = ({ timeInterval, timeUnit }: Plan) => (timeUnit === 1 ? timeInterval : timeUnit === 2 ? timeInterval * 60 : Infinity)
/** Parts of a window take a run each; 0: the window is one, and takes any number. */
const partOf = (plan: Plan) => {
  const length = minutesBetween(plan)
  return length > 0 && length < wholeDay && plan.frequency > 1 ? length * minute : 0
}
const isLong = (plan: Plan) => plan.timeInterval > 0 && minutesBetween(plan) >= wholeDay

/** Always counted from the first day: 31 January, 28 February, 31 March. */
const monthsAfter = (date: string, months: number) => {
  const [year, month, day] = date.split('-').map(Number)
  const last = new Date(year, month + months, 0).getDate()
  return formatDate(new Date(year, month - 1 + months, Math.min(day, last)))
}
const longStart = (plan: Plan, turn: number) => {
  const { startDate, timeInterval, timeUnit } = plan
  if (timeUnit > 3) return monthsAfter(startDate, turn * Math.ceil(timeInterval) * (timeUnit === 5 ? 12 : 1))
  return dayAfter(startDate, turn * Math.ceil(timeUnit === 3 ? timeInterval : minutesBetween(plan) / wholeDay))
}
const daysFrom = (one: string, other: string) => Math.round((momentAt(other, 0) - momentAt(one, 0)) / (wholeDay * minute))
/** Which long round a day belongs to. */
const turnOf = (plan: Plan, day: string) => {
  // Months differ: from 31 January the first one is the shortest.
  const longest = daysFrom(plan.startDate, longStart(plan, 1)) + (plan.timeUnit > 3 ? 3 : 0)
  let turn = Math.floor(Math.max(0, daysFrom(plan.startDate, day)) / longest)
  while (longStart(plan, turn + 1) <= day) turn++
  return turn
}

const roundAt = (plan: Plan, at: number): Round | undefined => {
  const day = dayAt(plan, at)
  if (!day) return
  const window = windowOf(plan, day)
  if (isLong(plan)) {
    const turn = turnOf(plan, day)
    const last = dayAfter(longStart(plan, turn + 1), -1)
    return { from: windowOf(plan, longStart(plan, turn)).from, to: windowOf(plan, last < plan.endDate ? last : plan.endDate).to }
  }
  const part = partOf(plan)
  if (!part) return window
  const from = window.from + Math.floor((at - window.from) / part) * part
  return { from, to: Math.min(from + part, window.to) }
}

/** What ended before this can't matter to a check-in of now. */
export const nearFrom = (plan: Plan, at: number) => Math.min(at - top(plan), roundAt(plan, at)?.from ?? at)

/** How many runs fit into the period. */
export const roundsOf = (plan: Plan) => {
  const days = daysFrom(plan.startDate, plan.endDate) + 1
  if (days < 1) return 0
  if (isLong(plan)) return turnOf(plan, plan.endDate) + 1
  if (!plan.timeInterval) return Infinity
  const { from, to } = windowOf(plan, plan.startDate)
  const part = partOf(plan)
  return part ? days * Math.ceil((to - from) / part) : days
}

const isComplete = ({ points, visits }: Run) => points.every(id => visits.some(({ pointId }) => String(pointId) === String(id)))
/** Unfinished, a run lapses; complete, it waits for its report. */
const isOpen = (plan: Plan, run: Run, at: number) => run.count === undefined && (isComplete(run) || at < run.to + top(plan))
/** Between the windows of a long round nobody walks. */
const takes = (plan: Plan, run: Run, at: number) => run.count === undefined && at >= run.from && at < run.to + top(plan) && !!dayAt(plan, at, top(plan))
const meets = (one: Round, other: Round) => one.from < other.to && other.from < one.to

const lastVisited = <R extends Run>(runs: readonly R[], userId: Id, until: number) => {
  let found: { run: R; at: number } | undefined
  for (const run of runs) for (const visit of run.visits) if (String(visit.userId) === String(userId) && visit.at <= until && visit.at >= (found?.at ?? 0)) found = { run, at: visit.at }
  return found?.run
}

/** The task has other days by now: what was walked before them counts for nothing that it still asks. */
const isOfNow = (plan: Plan, run: Run) => run.to > spanOf(plan).from

/** A round that still wants a run, unless enough of them are on their way. */
const freeRound = ({ plan, runs, reported }: Patrol, at: number) => {
  const round = roundAt(plan, at)
  const isTaken = !!round && runs.some(run => meets(run, round) && (run.count === undefined ? isOpen(plan, run, at) : plan.timeInterval > 0))
  const underWay = runs.filter(run => run.from <= at && isOfNow(plan, run) && isOpen(plan, run, at)).length
  return isTaken || reported + underWay >= plan.frequency ? undefined : round
}

/** When the next check-in will be welcome: at the start of a round, or of a day within a long one. */
const nextOpening = (patrol: Patrol, at: number) => {
  const { plan, runs } = patrol
  const { from, to } = spanOf(plan)
  const part = partOf(plan)
  let next = Math.max(at, from - 1)
  while (next < to) {
    const today = formatDate(new Date(next))
    const starts = [dayAfter(today, -1), today, dayAfter(today), plan.startDate].flatMap(day => {
      const window = windowOf(plan, day)
      if (day < plan.startDate || day > plan.endDate) return []
      const following = part && next >= window.from ? window.from + (Math.floor((next - window.from) / part) + 1) * part : window.from
      return following > next && following < window.to ? [following] : []
    })
    next = Math.min(...starts)
    if (next < to && (runs.some(run => takes(plan, run, next)) || freeRound(patrol, next))) return next
  }
}

const said = (at: number) => timestampToDateTimeString(at).slice(0, 16)
const over = '当前任务已结束'

/** By the clock alone: what a phone says without a network. */
export const refusalAt = (plan: Plan, at: number): string | undefined => {
  if (dayAt(plan, at, top(plan))) return
  const next = nextOpening({ plan, runs: [], reported: 0, isVisited: false }, at)
  return next ? `下次巡检从${said(next)}开始` : over
}

/** After a pause that is longer than the whole way somebody walks the next round. */
export const isOneWalk = (plan: Plan, one: number, other: number) => Math.abs(one - other) < top(plan)

/** Whether what was seen then says nothing about the walk of now. One that is finished, or was left, takes nothing more once its round is over. */
export const isPast = (plan: Plan, then: number, now: number, isLeft = false) => {
  const day = dayAt(plan, then, top(plan))
  // After a window it still was the walk of its last round.
  const round = day && roundAt(plan, Math.min(then, windowOf(plan, day).to - 1))
  return !round || now >= round.to + (isLeft ? 0 : top(plan))
}

/** `isOver`: it is written down there, and changes nothing. */
type Place<R> = { run: R; isOver?: true } | { begins: Round } | { refused: string }
/** Where a check-in belongs, judged by its own moment; `isLate`: it has waited for a network. */
export const placeOf = <R extends Run>(patrol: Patrol<R>, { userId, pointId, at }: Visit, isLate = false): Place<R> => {
  const { plan, runs, reported } = patrol
  const lacks = (run: Run) => !run.visits.some(visit => String(visit.pointId) === String(pointId))
  const isNear = (visit: Visit) => isOneWalk(plan, visit.at, at)
  const own = lastVisited(runs, userId, at)
  const isWalking = own?.visits.some(visit => String(visit.userId) === String(userId) && isNear(visit) && visit.at <= at)
  if (own && isWalking && takes(plan, own, at) && lacks(own)) return { run: own }
  const round = roundAt(plan, at)
  const present = round && runs.findLast(run => meets(run, round) && takes(plan, run, at))
  if (present) return { run: present }
  // Others went on without these, and have reported the walk meanwhile.
  const passed = isLate && round && runs.find(run => run.count !== undefined && meets(run, round) && run.visits.some(visit => isNear(visit) && visit.at <= at) && run.visits.some(visit => isNear(visit) && visit.at > at))
  if (passed) return { run: passed, isOver: true }
  const begins = freeRound(patrol, at)
  if (begins) return { begins }
  const further = runs.findLast(run => takes(plan, run, at))
  if (further) return { run: further }
  const before = isLate && runs.findLast(run => run.from <= at)
  if (before) return { run: before, isOver: true }

  if (reported >= plan.frequency) return { refused: '当前任务已执行完成' }
  if (at >= spanOf(plan).to) return { refused: over }
  if (reported + runs.filter(run => run.count === undefined && isOfNow(plan, run) && isComplete(run)).length >= plan.frequency) return { refused: '请先汇报已完成的巡检' }
  const next = nextOpening(patrol, at)
  return { refused: next ? `下次巡检从${said(next)}开始` : over }
}

/** The run whose points somebody sees, and which they report. */
export const runFor = <R extends Run>({ plan, runs }: Patrol<R>, userId: Id, at: number): R | undefined => {
  const own = lastVisited(runs, userId, at)
  return own && isOpen(plan, own, at) ? own : runs.findLast(run => isOpen(plan, run, at))
}

export const missingIn = ({ points, visits }: Run) => points.filter(id => !visits.some(({ pointId }) => String(pointId) === String(id))).length

/** 0 not begun, 1 some reported, 2 under way, 3 all reported, 4 over without a visit, 5 over and unfinished. */
export const statusOf = ({ plan, runs, reported, isVisited }: Patrol, at: number) => {
  if (reported >= plan.frequency) return 3
  if (runs.some(run => isOpen(plan, run, at))) return 2
  if (at < spanOf(plan).to) return reported ? 1 : 0
  return isVisited ? 5 : 4
}
