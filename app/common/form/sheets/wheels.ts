import { formatDate, readMoment } from '~/model/rules/dates'

/** What the wheels of a day, a month, a time, or a day with its time stand on. */
export interface Wheeled {
  kind: 'day' | 'month' | 'time' | 'moment'
  now?: string
  /** Where the wheels of an empty field begin; it may become known while they are open. */
  begins?: string | (() => string | undefined)
  /** It ends what begins there. */
  isEnd?: boolean
  from?: string
  until?: string
  /** Minutes in steps of this. */
  step?: number
}

/** Year, month, day, hour, minute; an empty field has no year until somebody turns it. */
type Parts = number[]
export type Wished = [year: number | undefined, ...others: Parts]

const units = ['年', '月', '日', '时', '分']
const two = (value: number) => String(value).padStart(2, '0')
const partsOf = (text: string) => text.split(/\D/).map(Number)
export const weekdayOf = (day: string) => `周${'日一二三四五六'[readMoment(day).getDay()]}`

/** So many months away, the nearest December is meant; further away most mean this year's. */
const near = 3

export const wheelsOf = ({ kind, now, begins, isEnd, from, until, step = 1 }: Wheeled, present: Date) => {
  const today = formatDate(present)
  const read = (text = '') => {
    const at = readMoment(kind === 'time' ? `${today} ${text}` : text)
    return !text || isNaN(at.getTime()) ? '' : `${formatDate(at)} ${at.toTimeString().slice(0, 5)}`
  }
  const year = present.getFullYear()
  const least = read(from) || `${year - 60}-01-01 00:00`
  // A day alone counts to its end.
  const most = (until?.length === 10 ? `${until} 23:59` : read(until)) || `${year + 10}-12-31 23:59`
  const [first, last] = [least, most].map(partsOf)

  const wished =
    read(now || (typeof begins === 'function' ? begins() : begins)) || `${today} ${two(present.getHours())}:00`
  const start = partsOf(wished < least ? least : wished > most ? most : wished)

  /** In January, December is the last one; but what began in January ends in the next. */
  const yearOf = (month: number) => {
    const away = (year: number) => (year - start[0]) * 12 + month - start[1]
    const years = [start[0], start[0] - 1, start[0] + 1].filter(year => {
      const text = `${year}-${two(month)}`
      return text >= least.slice(0, 7) && text <= most.slice(0, 7) && !(isEnd && away(year) < 0)
    })
    return years.find(year => Math.abs(away(year)) <= near) ?? years[0]
  }

  /** What the next wheel offers where those before it stand like this. */
  const offered = (before: Parts) => {
    const isAt = (bound: Parts) => before.every((value, at) => value === bound[at])
    const [part, [year, month]] = [before.length, before]
    const from = isAt(first) ? first[part] : [0, 1, 1, 0, 0][part]
    const until = isAt(last) ? last[part] : [0, 12, new Date(year, month, 0).getDate(), 23, 59][part]
    return Array.from({ length: until - from + 1 }, (_, at) => from + at).filter(value => part < 4 || !(value % step))
  }
  const months = Array.from({ length: 12 }, (_, at) => at + 1).filter(yearOf)
  const [shownFrom, shownUntil] = { month: [0, 2], day: [0, 3], time: [3, 5], moment: [0, 5] }[kind]

  return {
    start: [now ? start[0] : undefined, ...start.slice(1)] as Wished,
    /** The column of a wheel counts from the first that is shown. */
    turn: (wished: Wished, column: number, value: number) =>
      wished.map((wish, part) => (part === column + shownFrom ? value : wish)) as Wished,
    /** Where they stand when this is wished: the 31st is the last day of a shorter month. */
    stand([year, ...others]: Wished) {
      const stands = [year ?? yearOf(others[0])]
      const wheels = [offered([])]
      for (const wish of others) {
        const values = offered(stands)
        wheels.push(values)
        stands.push(values.findLast(value => value <= wish) ?? values[0])
      }
      if (year === undefined) wheels[1] = months
      const dayOf = (day: number) => [stands[0], two(stands[1]), two(day)].join('-')
      const [day, time] = [dayOf(stands[2]), stands.slice(3).map(two).join(':')]
      return {
        columns: wheels
          .map((values, part) => ({
            name: units[part],
            value: stands[part],
            options: values.map(code => ({
              code,
              name: `${two(code)}${units[part]}${part === 2 ? ` ${weekdayOf(dayOf(code))}` : ''}`,
            })),
          }))
          .slice(shownFrom, shownUntil),
        says: { month: day.slice(0, 7), day, time, moment: `${day} ${time}:00` }[kind],
      }
    },
  }
}
