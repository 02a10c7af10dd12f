import { dayAfter, minutesOf, momentAt, wholeDay } from './dayMinutes'
import { formatDate } from './dates'
import { runStates, units } from './patrolCodes'

/** The rounds that a patrol task asks for, and how its walks stand. Times are in ms. */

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
  /** When the office heard of it, if that was later. */
  arrived?: number
}
/** One walk along the route: it keeps the times and the points that held when it began. */
export interface Run extends Round {
  /** On which it began, by the day whose hours it was. */
  day: string
  /** Who began in time may finish until then. */
  until: number
  /** Of a round that lasts for days. */
  hours?: Hours
  points: Id[]
  visits: Visit[]
  /** Its number, once it was reported. */
  count?: number
}

/** How a task stands at a moment. */
export interface Patrol<R extends Run = Run> {
  plan: Plan
  /** Where a walk leads that begins now. */
  points: readonly Id[]
  /** Those that may still matter. */
  runs: readonly R[]
  reported: number
  /** Finished ones that nobody has reported, besides those among `runs`. */
  owed?: number
}

const minute = 60_000
export const extraTime = ({ duration }: Plan) => (duration || 60) * minute

type Hours = Pick<Plan, 'startTime' | 'endTime'>
export const windowOf = ({ startTime, endTime }: Hours, day: string): Round => {
  const [start, end] = [minutesOf(startTime), minutesOf(endTime)]
  return { from: momentAt(day, start), to: momentAt(day, end > start ? end : end + wholeDay) }
}
/** From the first window's start to the last one's end. */
export const spanOf = (plan: Plan): Round => ({
  from: windowOf(plan, plan.startDate).from,
  to: windowOf(plan, plan.endDate).to,
})
/** A task that is given new days begins anew, one that is given new hours goes on. */
export const counts = ({ startDate }: Pick<Plan, 'startDate'>, { day }: Pick<Run, 'day'>) => day >= startDate

/** The day whose window holds this moment; windows over midnight began the day before. */
export const dayAt = ({ startDate = '', endDate = '9', ...hours }: Hours & Partial<Plan>, at: number, longer = 0) => {
  const today = formatDate(new Date(at))
  return [today, dayAfter(today, -1)].find(day => {
    const { from, to } = windowOf(hours, day)
    return day >= startDate && day <= endDate && at >= from && at < to + longer
  })
}

const minutesBetween = ({ timeInterval, timeUnit }: Plan) =>
  timeUnit === units.minute ? timeInterval : timeUnit === units.hour ? timeInterval * 60 : Infinity
/** Parts of a window take a run each; 0: the window is one, and takes any number. */
export const partOf = (plan: Plan) => {
  const length = minutesBetween(plan)
  return length > 0 && length < wholeDay && plan.frequency > 1 ? length * minute : 0
}
export const isLong = (plan: Plan) => plan.timeInterval > 0 && minutesBetween(plan) >= wholeDay

/** Always counted from the first day: 31 January, 28 February, 31 March. */
const monthsAfter = (date: string, months: number) => {
  const [year, month, day] = date.split('-').map(Number)
  const last = new Date(year, month + months, 0).getDate()
  return formatDate(new Date(year, month - 1 + months, Math.min(day, last)))
}
const longStart = (plan: Plan, round: number) => {
  const { startDate, timeInterval, timeUnit } = plan
  if (timeUnit > units.day)
    return monthsAfter(startDate, round * Math.ceil(timeInterval) * (timeUnit === units.year ? 12 : 1))
  return dayAfter(startDate, round * Math.ceil(timeUnit === units.day ? timeInterval : minutesBetween(plan) / wholeDay))
}
const daysFrom = (one: string, other: string) =>
  Math.round((momentAt(other, 0) - momentAt(one, 0)) / (wholeDay * minute))
/** Which long round a day belongs to. */
const longRoundAt = (plan: Plan, day: string) => {
  // Months differ: from 31 January the first one is the shortest.
  const longest = daysFrom(plan.startDate, longStart(plan, 1)) + (plan.timeUnit > units.day ? 3 : 0)
  let round = Math.floor(Math.max(0, daysFrom(plan.startDate, day)) / longest)
  while (longStart(plan, round + 1) <= day) round++
  return round
}

export const roundAt = (plan: Plan, at: number): Round | undefined => {
  const day = dayAt(plan, at)
  if (!day) return
  const window = windowOf(plan, day)
  if (isLong(plan)) {
    const round = longRoundAt(plan, day)
    const last = dayAfter(longStart(plan, round + 1), -1)
    return {
      from: windowOf(plan, longStart(plan, round)).from,
      to: windowOf(plan, last < plan.endDate ? last : plan.endDate).to,
    }
  }
  const part = partOf(plan)
  if (!part) return window
  const from = window.from + Math.floor((at - window.from) / part) * part
  return { from, to: Math.min(from + part, window.to) }
}

/** Walks apart from this say nothing about a check-in of that moment. */
export const nearOf = (plan: Plan, at: number): Round => {
  const { from, to } = roundAt(plan, at) ?? { from: at, to: at }
  return { from: Math.min(at, from), to: Math.max(at, to) }
}

/** How many runs fit into the period. */
export const roundsOf = (plan: Plan) => {
  const days = daysFrom(plan.startDate, plan.endDate) + 1
  if (days < 1) return 0
  if (isLong(plan)) return longRoundAt(plan, plan.endDate) + 1
  if (!plan.timeInterval) return Infinity
  const { from, to } = windowOf(plan, plan.startDate)
  const part = partOf(plan)
  return part ? days * Math.ceil((to - from) / part) : days
}

export const isSame = (one: Id, other: Id) => String(one) === String(other)
export const missingIn = ({ points, visits }: Run) => {
  const seen = new Set(visits.map(({ pointId }) => String(pointId)))
  return points.filter(id => !seen.has(String(id)))
}
/** Unfinished, a run lapses; complete, it waits for its report. */
export const isOpen = (run: Run, at: number) => run.count === undefined && (at < run.until || !missingIn(run).length)
export const extraTimeOf = ({ to, until }: Run) => until - to
/** Days of a long round have hours: those of its beginning, and those that hold by now. */
export const takes = (plan: Plan, run: Run, at: number) =>
  run.count === undefined &&
  at >= run.from &&
  at < run.until &&
  (!run.hours || !!dayAt(run.hours, at, extraTimeOf(run)) || !!dayAt(plan, at, extraTimeOf(run)))
/** What a round is as long as: a part of a window, so many days, or a window. */
const paceOf = (plan: Plan) => partOf(plan) || (isLong(plan) ? -daysFrom(plan.startDate, longStart(plan, 1)) : 0)
/** What a change of the plan at this moment leaves of a round: new days and another interval count from then on, and who is on the way may finish. */
export const changedBy = (before: Plan, plan: Plan, run: Run, at: number): Partial<Pick<Run, 'to' | 'until'>> => {
  if (counts(plan, run) && paceOf(plan) === paceOf(before)) return {}
  const end = counts(plan, run) ? at : spanOf(plan).from
  return { to: Math.min(run.to, end), until: Math.min(run.until, Math.max(at, end) + extraTimeOf(run)) }
}
const holds = ({ from, to }: Round, other: Round) => other.from + other.to >= 2 * from && other.from + other.to < 2 * to
/** One has the middle of the other: after a change of hours two that follow each other may touch. */
export const meets = (one: Round, other: Round) => holds(one, other) || holds(other, one)

export const lastVisited = <R extends Run>(runs: readonly R[], userId: Id, until: number) => {
  let found: { run: R; at: number } | undefined
  for (const run of runs)
    for (const visit of run.visits)
      if (isSame(visit.userId, userId) && visit.at <= until && visit.at >= (found?.at ?? 0))
        found = { run, at: visit.at }
  return found?.run
}

/** The run whose points somebody sees, and which they report. */
export const runFor = <R extends Run>({ runs }: Pick<Patrol<R>, 'runs'>, userId: Id, at: number): R | undefined => {
  const own = lastVisited(runs, userId, at)
  return own && isOpen(own, at) ? own : runs.findLast(run => isOpen(run, at))
}

/** 0 not begun, 1 some reported, 2 under way, 3 all reported, 4 over without a visit, 5 over and unfinished. */
export const statusOf = ({ plan, runs, reported }: Patrol, at: number, isVisited: boolean) => {
  if (reported >= plan.frequency) return runStates.done
  if (runs.some(run => isOpen(run, at))) return runStates.open
  if (at < spanOf(plan).to) return reported ? runStates.reported : runStates.coming
  return isVisited ? runStates.unfinished : runStates.missed
}
