import { dayAfter } from './dayMinutes'
import { formatDate, timestampToDateTimeString } from './dates'
import {
  counts,
  dayAt,
  isLong,
  isOpen,
  isSame,
  lastVisited,
  meets,
  missingIn,
  partOf,
  type Patrol,
  type Round,
  roundAt,
  type Run,
  runFor,
  spanOf,
  takes,
  extraTime,
  extraTimeOf,
  type Visit,
  windowOf,
} from './patrolRounds'

/** Which check-ins on a patrol count, and for which round; others hear why not. */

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
  dayAt(plan, at, extraTime(plan)) || runs.some(run => takes(plan, run, at))
    ? undefined
    : opensNext({ plan, points, runs: [], reported: 0 }, at)

const begun = ({ plan, points }: Patrol, round: Round, visit: Visit): Run => {
  const { startTime, endTime } = plan
  return {
    day: dayAt(plan, visit.at)!,
    ...round,
    until: round.to + extraTime(plan),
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
  const leadsHere = (way: Pick<Patrol, 'points'>) => way.points.some(id => isSame(id, pointId))
  const join = (run: R): Place<R> =>
    leadsHere(run) ? { run } : isLate ? { isOver: true } : { refused: '路线已调整，本次巡检仍按原路线打卡' }
  const isNear = (run: Run, other: Visit) => Math.abs(other.at - at) < extraTimeOf(run)

  const own = lastVisited(runs, userId, at)
  // After a pause that is longer than the whole way somebody walks the next round, unless they were late in this one.
  const isWalking = own?.visits.some(
    other =>
      isSame(other.userId, userId) && other.at <= at && (isNear(own, other) || other.at >= own.to - extraTimeOf(own)),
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

/** Why a check-in would be refused now, or that this walk is an earlier one. */
export const hintFor = (patrol: Patrol, userId: Visit['userId'], at: number): string | undefined => {
  const run = runFor(patrol, userId, at)
  const [next] = run ? missingIn(run) : patrol.points
  if (next !== undefined) {
    const place = placeOf(patrol, { userId, pointId: next, at })
    return 'refused' in place ? place.refused : undefined
  }
  // All its ticks would tell the next patrolman that nothing is left to do.
  return run && run.to <= at ? `${said(run.visits[0].at)}开始的巡检尚未汇报` : undefined
}
