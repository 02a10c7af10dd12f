import { shallowRef } from 'vue'
import { formatDate, officeClock } from '~/model/rules/dates'
import { lasting } from '~/app/frame/storage'

type Difference = [ahead: number, minutes?: number, zone?: string]
declare module '~/app/frame/storage' {
  interface LastingKeys {
    officeClock: Difference
  }
}
const name = 'officeClock'
/** From the phone's clock to the office's, in ms, and the office's zone: after a start as they were last, until the first reply. */
let known: Difference = (globalThis.localStorage && lasting.get(name)) ?? [0]
let ahead = known[0]

type Offset = (moment: number) => number
const phone: Offset = moment => -new Date(moment).getTimezoneOffset() * 60_000
/** By its name, since clocks are changed in spring and autumn; a browser that doesn't know it goes by today's minutes. */
const offsetIn = (minutes?: number, zone?: string): Offset => {
  if (minutes === undefined || zone === Intl.DateTimeFormat().resolvedOptions().timeZone) return phone
  try {
    const clock = new Intl.DateTimeFormat('sv-SE', { timeZone: zone ?? '', dateStyle: 'short', timeStyle: 'medium' })
    return moment => Date.parse(`${clock.format(moment).replace(' ', 'T')}Z`) - Math.floor(moment / 1000) * 1000
  } catch {
    return () => minutes * 60_000
  }
}
let offset: Offset | undefined
/** The phone's own when `offset` was looked up: it may travel while the app stays open. */
let minutesHere = 0
/** Browsers take long to open their book of time zones: a start does without it until a time is asked for. */
const office = () => {
  const minutes = new Date().getTimezoneOffset()
  if (minutes !== minutesHere) offset = undefined
  minutesHere = minutes
  return (offset ??= offsetIn(known[1], known[2]))
}
/** The moment at which one clock shows what the other shows at this one. */
const across = (moment: number, from: Offset, to: Offset) => {
  if (from === to) return moment
  const shown = moment + from(moment)
  return shown - to(shown - to(shown))
}

/** Phones keep pages open for days: those that show the day, or go by it, follow with the first reply of the next one. */
const daysBegun = shallowRef(0)
let shownDay: string | undefined
const dayNow = () => formatDate(new Date(officeTime.now()))

/**
 * The office decides by its own clock, whatever a phone's says. `now` is a moment whose local date and time of day on this
 * phone are those of the office.
 */
export const officeTime = {
  /** Each reply tells the office's time somewhere between sending and receiving. */
  hear(told: string | null | undefined, sent: number, received = Date.now()) {
    const [at, east, zone] = (told ?? '').split(' ')
    const [moment, minutes] = [Number(at), Number(east)]
    if (!moment) return
    ahead = Math.min(Math.max(ahead, moment - received), moment - sent)
    const isZoneKnown = minutes === known[1] && zone === (known[2] ?? undefined)
    if (!isZoneKnown) offset = undefined
    if (!isZoneKnown || Math.abs(ahead - known[0]) >= 1000) {
      known = [ahead, minutes, zone]
      if (globalThis.localStorage) lasting.set(name, known)
    }
    if (!shownDay || shownDay === dayNow()) return
    shownDay = dayNow()
    daysBegun.value++
  },
  moment: () => Date.now() + ahead,
  /** As the office's clock shows this moment. */
  shown: (moment: number) => across(moment, office(), phone),
  now: () => officeTime.shown(officeTime.moment()),
  /** When it really is as late as that there. */
  momentOf: (now: number) => across(now, phone, office()),
  today() {
    void daysBegun.value
    const day = dayNow()
    shownDay ??= day
    return day
  },
}
Object.assign(officeClock, { now: officeTime.now, shown: officeTime.shown, momentOf: officeTime.momentOf })
