import type { Interval } from '~/model/rules/attendance/workTimesEditor'
import { pageWork } from '~/app/frame/pageWork'

declare module '~/app/frame/pageWork' {
  interface PageWork {
    shfitFrame: Interval[]
    timeFrame: Interval[]
  }
}

/** The windows that were set, on their way back to the form of the times. */
export const windowsOf = (isShift: boolean, form: number) => pageWork(isShift ? 'shfitFrame' : 'timeFrame', form)
