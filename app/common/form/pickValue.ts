import type { Code, Option } from '~/model/rules/formFields'
import { loadSheet as open } from '~/app/frame/openSheet'
import type { Wheeled } from './sheets/wheels'

// Promises of a choice: undefined when it was given up.

type How = Omit<Wheeled, 'kind' | 'now'> & { title?: string }
const wheels =
  (kind: Wheeled['kind']) =>
  (now?: string, how: How = {}) =>
    open<string>(() => import('./sheets/WheelSheet.vue'), { kind, now, ...how })

/** yyyy-MM-dd */
export const pickDay = wheels('day')
/** yyyy-MM */
export const pickMonth = wheels('month')
/** HH:mm */
export const pickTime = wheels('time')
/** yyyy-MM-dd HH:mm:00 */
export const pickMoment = wheels('moment')
/** The first and the last one. */
export const pickDays = (now?: string[], how: Pick<How, 'title' | 'from' | 'until'> = {}) =>
  open<string[]>(() => import('./sheets/DaysSheet.vue'), { now, ...how })

interface Choosing {
  title?: string
  /** The chosen one can be taken back. */
  clears?: boolean
  /** Of several one stays marked: why. */
  least?: string
  /** Of several: one more takes the place of the first. */
  most?: number
}
/** A long scale turns on a wheel. */
const choice = (options: Option[], now: Code[], several: boolean, how: Choosing) =>
  open<Code[]>(
    () => (options.length > 60 && !several ? import('./sheets/ScaleSheet.vue') : import('./sheets/ChoiceSheet.vue')),
    { options, now, several, ...how },
  )
/** The code; "" when it was taken back. */
export const pickOne = async (options: Option[], now?: Code, how: Choosing = {}): Promise<Code | undefined> => {
  const chosen = await choice(options, now === undefined || now === '' ? [] : [now], false, how)
  return chosen && (chosen[0] ?? '')
}
export const pickSeveral = (options: Option[], now: Code[] = [], how: Choosing = {}) => choice(options, now, true, how)

/** Names of province, city and district, joined by "-". */
export const pickRegion = (now?: string, title = '选择地区') =>
  open<string>(() => import('./sheets/RegionSheet.vue'), { now, title })
export const pickPlace = (now?: string, title?: string) =>
  open<string>(() => import('./sheets/PlaceSheet.vue'), { now, title })
/** A name, a title: one line. */
export const askText = (
  title: string,
  how: {
    now?: string
    hint?: string
    /** What to know before it is confirmed. */ note?: string
    max?: number
    need?: string
    confirm?: string
  } = {},
) => open<string>(() => import('./sheets/TextSheet.vue'), { title, ...how })
