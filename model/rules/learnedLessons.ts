import { readMoment } from './dates'

/** Kinds of learning resources, by `type`. */
export const resourceTypes: Record<number, string> = { 1: '视频', 2: '图文' }

export const trainingStates: Record<number, { text: string; look?: 'wait' | 'late' }> = {
  0: { text: '未开始' },
  1: { text: '进行中', look: 'wait' },
  2: { text: '已结束', look: 'late' },
}

/** Who still learns at the end of a training may finish. */
const grace = 86_400_000
/** Why what is learned at this moment counts for nothing. */
export const closedAt = ({ startTime, endTime }: { startTime: string; endTime: string }, at: number) =>
  at < readMoment(startTime).getTime()
    ? '培训未开始'
    : at > readMoment(endTime).getTime() + grace
      ? '培训已结束'
      : undefined

/** Seconds of a film from one moment to another. */
export type Span = [from: number, to: number]

/** More jumps nobody makes in a film. */
export const mostSpans = 500
/** s by which players miss the moment where they are told to go on. */
const blur = 0.5
/** In order, and each second once. */
export const joined = (spans: readonly Span[]): Span[] => {
  const found: Span[] = []
  for (const [from, to] of spans.filter(([from, to]) => to > from).sort(([one], [other]) => one - other)) {
    const last = found.at(-1)
    if (last && from <= last[1] + blur) last[1] = Math.max(last[1], to)
    else found.push([from, to])
  }
  return found
}

/** Where one goes on: at the first moment not yet seen, at the start again after the last. */
export const unseenOf = (seen: readonly Span[], duration: number) => {
  const [first] = joined(seen)
  return first && first[0] < 1 && Number.isFinite(duration) && first[1] < duration - 1 ? first[1] : 0
}

/** So much of a film must really have been played. */
const enough = 0.7
export const isLearned = (seen: readonly Span[], duration: number) =>
  Number.isFinite(duration) &&
  duration > 0 &&
  joined(seen).reduce((sum, [from, to]) => sum + to - from, 0) >= enough * duration
