import { dayAfter, minutesOf, momentAt, wholeDay } from './dayMinutes'
import { formatDate, timestampToDateTimeString } from './dates'
import { runStates, units } from './patrolCodes'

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
const top = ({ duration }: Plan) => (duration || 60) * minute

type Hours = Pick<Plan, 'startTime' | 'endTime'>
const windowOf = ({ startTime, endTime }: Hours, day: string): Round => {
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
const dayAt = ({ startDate = '', endDate = '9', ...hours }: Hours & Partial<Plan>, at: number, longer = 0) => {
  const today = formatDate(new Date(at))
  return [today, dayAfter(today, -1)].find(day => {
    const { from, to } = windowOf(hours, day)
    return day >= startDate && day <= endDate && at >= from && at < to + longer
  })
}

const minutesBetween = ({ timeInterval, timeUnit }: Plan) =>
  timeUnit === units.minute ? timeInterval : timeUnit === units.hour ? timeInterval * 60 : Infinity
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

const roundAt = (plan: Plan, at: number): Round | undefined => {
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

const isSame = (one: Id, other: Id) => String(one) === String(other)
export const missingIn = ({ points, visits }: Run) => {
  const seen = new Set(visits.map(({ pointId }) => String(pointId)))
  return points.filter(id => !seen.has(String(id)))
}
/** Unfinished, a run lapses; complete, it waits for its report. */
const isOpen = (run: Run, at: number) => run.count === undefined && (at < run.until || !missingIn(run).length)
const topOf = ({ to, until }: Run) => until - to
/** Days of a long round have hours: those of its beginning, and those that hold by now. */
const takes = (plan: Plan, run: Run, at: number) =>
  run.count === undefined &&
  at >= run.from &&
  at < run.until &&
  (!run.hours || !!dayAt(run.hours, at, topOf(run)) || !!dayAt(plan, at, topOf(run)))
/** What a round is as long as: a part of a window, so many days, or a window. */
const paceOf = (plan: Plan) => partOf(plan) || (isLong(plan) ? -daysFrom(plan.startDate, longStart(plan, 1)) : 0)
/** What a change of the plan at this moment leaves of a round: new days and another interval count from then on, and who is on the way may finish. */
export const changedBy = (before: Plan, plan: Plan, run: Run, at: number): Partial<Pick<Run, 'to' | 'until'>> => {
  if (counts(plan, run) && paceOf(plan) === paceOf(before)) return {}
  const end = counts(plan, run) ? at : spanOf(plan).from
  return { to: Math.min(run.to, end), until: Math.min(run.until, Math.max(at, end) + topOf(run)) }
}
const holds = ({ from, to }: Round, other: Round) => other.from + other.to >= 2 * from && other.from + other.to < 2 * to
/** One has the middle of the other: after a change of hours two that follow each other may touch. */
const meets = (one: Round, other: Round) => holds(one, other) || holds(other, one)

const lastVisited = <R extends Run>(runs: readonly R[], userId: Id, until: number) => {
  let found: { run: R; at: number } | undefined
  for (const run of runs)
    for (const visit of run.visits)
      if (isSame(visit.userId, userId) && visit.at <= until && visit.at >= (found?.at ?? 0))
        found = { run, at: visit.at }
  return found?.run
}

/** A round that still wants a run, unless enough of them are on their way. */
const freeRound = ({ plan, runs, reported, owed = 0 }: Patrol, at: number) => {
  const round = roundAt(plan, at)
  const isTaken =
    !!round &&
    runs.some(run => meets(run, round) && (run.count === undefined ? isOpen(run, at) : plan.timeInterval > 0))
  const underWay = runs.filter(run => run.from <= at && counts(plan, run) && isOpen(run, at)).length
  return isTaken || reported + owed + underWay >= plan.frequency ? undefined : round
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
      const following =
        part && next >= window.from ? window.from + (Math.floor((next - window.from) / part) + 1) * part : window.from
      return following > next && following < window.to ? [following] : []
    })
    next = Math.min(...starts)
    if (next < to && (runs.some(run => takes(plan, run, next)) || freeRound(patrol, next))) return next
  }
}

const said = (at: number) => timestampToDateTimeString(at).slice(0, 16)
const over = '当前任务已结束'
const opensNext = (patrol: Patrol, at: number) => {
  const next = nextOpening(patrol, at)
  return next ? `下次巡检从${said(next)}开始` : over
}

/** By the clock alone: what a phone says without a network. */
export const refusalAt = ({ plan, runs, points }: Patrol, at: number): string | undefined =>
  dayAt(plan, at, top(plan)) || runs.some(run => takes(plan, run, at))
    ? undefined
    : opensNext({ plan, points, runs: [], reported: 0 }, at)

const begun = ({ plan, points }: Patrol, round: Round, visit: Visit): Run => {
  const { startTime, endTime } = plan
  return {
    day: dayAt(plan, visit.at)!,
    ...round,
    until: round.to + top(plan),
    ...(isLong(plan) ? { hours: { startTime, endTime } } : {}),
    points: [...points],
    visits: [visit],
  }
}

/** `isOver`: it is written down, and changes no walk. */
type Place<R> = { run: R } | { begins: Run } | { isOver: true } | { refused: string }
/** Where a check-in belongs, judged by its own moment; `isLate`: it has waited for a network. */
export const placeOf = <R extends Run>(patrol: Patrol<R>, visit: Visit, isLate = false): Place<R> => {
  const { plan, runs, reported } = patrol
  const { userId, pointId, at } = visit
  const leadsHere = (way: { points: readonly Id[] }) => way.points.some(id => isSame(id, pointId))
  const join = (run: R): Place<R> =>
    leadsHere(run) ? { run } : isLate ? { isOver: true } : { refused: '路线已调整，本次巡检仍按原路线打卡' }
  const isNear = (run: Run, other: Visit) => Math.abs(other.at - at) < topOf(run)

  const own = lastVisited(runs, userId, at)
  // After a pause that is longer than the whole way somebody walks the next round, unless they were late in this one.
  const isWalking = own?.visits.some(
    other => isSame(other.userId, userId) && other.at <= at && (isNear(own, other) || other.at >= own.to - topOf(own)),
  )
  if (own && isWalking && takes(plan, own, at) && !own.visits.some(other => isSame(other.pointId, pointId)))
    return join(own)
  const round = roundAt(plan, at)
  const present = round && runs.findLast(run => meets(run, round) && takes(plan, run, at))
  if (present) return join(present)
  // Others went on without these, and have reported the walk meanwhile.
  const hasPassed = (run: Run) => {
    const near = run.visits.filter(other => isNear(run, other))
    return run.count !== undefined && near.some(other => other.at <= at) && near.some(other => other.at > at)
  }
  if (isLate && runs.some(hasPassed)) return { isOver: true }
  const free = leadsHere(patrol) ? freeRound(patrol, at) : undefined
  if (free) return { begins: begun(patrol, free, visit) }
  const taking = runs.filter(run => takes(plan, run, at))
  const further = taking.findLast(leadsHere) ?? taking.at(-1)
  if (further) return join(further)
  if (isLate && (round || runs.some(run => at >= run.from && at < run.until))) return { isOver: true }

  if (reported >= plan.frequency) return { refused: '当前任务已执行完成' }
  if (at >= spanOf(plan).to) return { refused: over }
  const finished = runs.filter(run => run.count === undefined && counts(plan, run) && !missingIn(run).length).length
  return {
    refused:
      reported + (patrol.owed ?? 0) + finished >= plan.frequency ? '请先汇报已完成的巡检' : opensNext(patrol, at),
  }
}

/** What waited for a network comes after what others saw later. */
export const withVisit = ({ visits }: Run, visit: Visit) => [...visits, visit].sort((one, other) => one.at - other.at)
/** The patrol once this has arrived. */
export const after = (patrol: Patrol, visit: Visit): Patrol => {
  const place = placeOf(patrol, visit, true)
  if ('begins' in place) return { ...patrol, runs: [...patrol.runs, place.begins] }
  return 'run' in place
    ? { ...patrol, runs: patrol.runs.map(run => (run === place.run ? { ...run, visits: withVisit(run, visit) } : run)) }
    : patrol
}

/** The run whose points somebody sees, and which they report. */
export const runFor = <R extends Run>({ runs }: Pick<Patrol<R>, 'runs'>, userId: Id, at: number): R | undefined => {
  const own = lastVisited(runs, userId, at)
  return own && isOpen(own, at) ? own : runs.findLast(run => isOpen(run, at))
}

/** Why a check-in would be refused now, or that this walk is an earlier one. */
export const hintFor = (patrol: Patrol, userId: Id, at: number): string | undefined => {
  const run = runFor(patrol, userId, at)
  const [next] = run ? missingIn(run) : patrol.points
  if (next !== undefined) {
    const place = placeOf(patrol, { userId, pointId: next, at })
    return 'refused' in place ? place.refused : undefined
  }
  // All its ticks would tell the next patrolman that nothing is left to do.
  return run && run.to <= at ? `${said(run.visits[0].at)}开始的巡检尚未汇报` : undefined
}

/** 0 not begun, 1 some reported, 2 under way, 3 all reported, 4 over without a visit, 5 over and unfinished. */
export const statusOf = ({ plan, runs, reported }: Patrol, at: number, isVisited: boolean) => {
  if (reported >= plan.frequency) return runStates.done
  if (runs.some(run => isOpen(run, at))) return runStates.open
  if (at < spanOf(plan).to) return reported ? runStates.reported : runStates.coming
  return isVisited ? runStates.unfinished : runStates.missed
}
