type Scale = [bottom: number, middle: number, top: number]

/** Figures that lie close together would be a flat line above zero. */
const around = (low: number, high: number): Scale => {
  for (let power = 10 ** Math.floor(Math.log10((high - low) / 2 || high / 100)); ; power *= 10)
    for (const size of [1, 2, 5]) {
      const step = size * power
      const bottom = Math.floor(low / step + 1e-9) * step
      if (bottom + 2.000001 * step >= high)
        return [bottom, bottom + step, bottom + 2 * step].map(line => Number(line.toPrecision(6))) as Scale
    }
}

/** Three lines of a scale that holds all these values and zero, on numbers that can be read; with `cut` zero may be left out. */
export const scaleOf = (values: number[], cut = false): Scale => {
  const high = Math.max(0, ...values)
  const low = Math.min(0, ...values)
  const lowest = Math.min(...values)
  if (cut && values.length && lowest > 0 && high - lowest < high / 5) return around(lowest, high)
  const least = low ? Math.max(high, -low) : high / 2
  const power = 10 ** Math.floor(Math.log10(least || 1))
  const step = [1, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10].find(it => it * power >= least * 0.999999)! * power
  // Half a person is no line.
  const whole = values.every(Number.isInteger) ? Math.ceil(step) : Number(step.toPrecision(2))
  return low ? [-whole, 0, whole] : [0, whole, 2 * whole]
}
