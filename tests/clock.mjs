/** How far the clock of this process is ahead, in ms: that of a test, and of each office that it starts. */
const ahead = Number(process.env.CLOCK_AHEAD ?? 0)
const RealDate = Date

if (ahead && !('isAhead' in RealDate))
  globalThis.Date = class extends RealDate {
    static isAhead = true
    constructor(...given) {
      if (given.length) super(...given)
      else super(RealDate.now() + ahead)
    }
    static now = () => RealDate.now() + ahead
    static [Symbol.hasInstance] = it => it instanceof RealDate
  }
