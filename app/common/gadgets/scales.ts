/** Three lines of a scale that holds all these values and zero, on numbers that can be read. */
export const scaleOf = (values: number[]): [bottom: number, middle: number, top: number] => {
  const high = Math.max(0, ...values)
  const low = Math.min(0, ...values)
  const least = low ? Math.max(high, -low) : high / 2
  const power = 10 ** Math.floor(Math.log10(least || 1))
  const step = [1, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10].find(it => it * power >= least * 0.999999)! * power
  // Half a person is no line.
  const whole = values.every(Number.isInteger) ? Math.ceil(step) : Number(step.toPrecision(2))
  return low ? [-whole, 0, whole] : [0, whole, 2 * whole]
}
