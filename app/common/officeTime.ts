import { formatDate } from '~/model/rules/days'
import { lasting } from '~/app/frame/storage'

type Difference = [ahead: number, zone?: number]
const name = 'officeClock'
/** From the phone's clock to the office's, in ms, and the office's minutes before UTC: after a start as they were last, until the first reply. */
let known: Difference = (globalThis.localStorage && lasting.get<Difference>(name)) ?? [0]
let [ahead, zone] = known
const apart = (moment: number) => (zone === undefined ? 0 : (zone + new Date(moment).getTimezoneOffset()) * 60_000)

/**
 * The office decides by its own clock, whatever a phone's says. `now` is a moment whose local date and time of day on this
 * phone are those of the office.
 */
export const officeTime = {
  /** Each reply tells the office's time somewhere between sending and receiving. */
  hear(told: string | null | undefined, sent: number, received = Date.now()) {
    const [moment, minutes] = (told ?? '').split(' ').map(Number)
    if (!moment) return
    ahead = Math.min(Math.max(ahead, moment - received), moment - sent)
    zone = minutes
    if (!globalThis.localStorage || (zone === known[1] && Math.abs(ahead - known[0]) < 1000)) return
    known = [ahead, zone]
    lasting.set(name, known)
  },
  moment: () => Date.now() + ahead,
  /** As the office's clock shows this moment. */
  shown: (moment: number) => moment + apart(moment),
  now: () => officeTime.shown(officeTime.moment()),
  /** When it really is as late as that there. */
  momentOf: (now: number) => now - apart(now),
  today: () => formatDate(new Date(officeTime.now())),
}
