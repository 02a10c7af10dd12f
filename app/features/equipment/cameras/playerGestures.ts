/** What a finger does on a film, step by step: sideways it seeks, up and down it changes light (left half) or sound. */
export type Kind = 'seek' | 'light' | 'sound'
interface Point {
  x: number
  y: number
}
const least = 10

export const openGesture = (width: () => number, step: (kind: Kind, isUp: boolean) => void) => {
  let from: Point | undefined
  let kind: Kind | undefined
  return {
    start: (point: Point) => void (from = point),
    move(point: Point) {
      if (!from) return
      if (kind) {
        step(kind, kind === 'seek' ? point.x > from.x : point.y < from.y)
        from = point
      } else if (Math.abs(point.x - from.x) > least) {
        kind = 'seek'
        from = { ...from, x: point.x }
      } else if (Math.abs(point.y - from.y) > least) {
        kind = from.x > width() / 2 ? 'sound' : 'light'
        from = { ...from, y: point.y }
      }
    },
    /** Whether it was one, and no tap. */
    end() {
      const was = !!kind
      from = kind = undefined
      return was
    },
  }
}

/** A level from 0 to 1, by a fiftieth. */
export const stepped = (level: number, isUp: boolean) =>
  Math.min(1, Math.max(0, Math.round((level + (isUp ? 0.02 : -0.02)) * 100) / 100))

/** HH:MM:SS */
export const clockText = (ms: number) => {
  const seconds = Math.floor((ms % 86_400_000) / 1000)
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60]
    .map(part => String(Math.floor(part)).padStart(2, '0'))
    .join(':')
}
