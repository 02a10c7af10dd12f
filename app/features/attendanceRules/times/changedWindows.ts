import type { Interval } from '~/model/rules/attendance/workTimesEditor'
import { storage } from '~/app/frame/storage'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    shfitFrame: Interval[]
    timeFrame: Interval[]
  }
}

/** The windows that were set, on their way back to the editor of the times: they count once. */
const keyOf = (isShift: boolean) => (isShift ? 'shfitFrame' : 'timeFrame')
export const windows = {
  hand: (isShift: boolean, intervals: Interval[]) => storage.set(keyOf(isShift), intervals),
  take(isShift: boolean) {
    const found = storage.get(keyOf(isShift))
    storage.remove(keyOf(isShift))
    return found
  },
}
