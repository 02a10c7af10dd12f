/** Ranges of minutes, and what is left of them. */

export type Range = [from: number, to: number]
export const overlap = ([a, b]: Range, [c, d]: Range) => Math.max(0, Math.min(b, d) - Math.max(a, c))
/** What is left of these ranges without the others. */
export const minus = (ranges: Range[], taken: Range[]) =>
  taken.reduce<Range[]>(
    (left, [from, to]) =>
      left.flatMap(([a, b]): Range[] =>
        to <= a || from >= b
          ? [[a, b]]
          : [...(a < from ? [[a, from] as Range] : []), ...(to < b ? [[to, b] as Range] : [])],
      ),
    ranges,
  )
export const lengthOf = (ranges: Range[], within: Range = [-Infinity, Infinity]) =>
  ranges.reduce((sum, range) => sum + overlap(range, within), 0)
/** Where both lie over each other; the others may overlap among themselves, and count once. */
export const common = (ranges: Range[], others: Range[]) => minus(ranges, minus(ranges, others))
