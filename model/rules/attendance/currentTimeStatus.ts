import { present } from '../dates'

/** One work interval of a shift; a next-day flag of 1 puts a time on the day after. */
export interface ClockShiftTimeInterval {
  clockInLimitStart: string
  clockInLimitEnd: string
  clockOutLimitStart: string
  clockOutLimitEnd: string
  clockInLimitStartNextDay: number
  clockInLimitEndNextDay: number
  clockOutLimitStartNextDay: number
  clockOutLimitEndNextDay: number
}

const minutes = (time: string) => {
  const [hours, rest] = time.split(':').map(Number)
  return hours * 60 + rest
}

/** 1 in the clock-in window, 2 in the clock-out window, 3 outside; with `flag` 4 before both and 5 after. */
export const checkCurrentTimeStatus = (interval: ClockShiftTimeInterval, flag = false): 1 | 2 | 3 | 4 | 5 => {
  const date = present()
  const now = date.getHours() * 60 + date.getMinutes()
  const inStart = minutes(interval.clockInLimitStart)
  const inEnd = minutes(interval.clockInLimitEnd)
  const outStart = minutes(interval.clockOutLimitStart)
  const outEnd = minutes(interval.clockOutLimitEnd)
  const inStartNext = interval.clockInLimitStartNextDay === 1
  const inEndNext = interval.clockInLimitEndNextDay === 1
  const outStartNext = interval.clockOutLimitStartNextDay === 1
  const outEndNext = interval.clockOutLimitEndNextDay === 1

  const within = (start: number, end: number, overMidnight: boolean) =>
    overMidnight ? now >= start || now <= end : start <= now && now <= end

  if (within(inStart, inEnd, inEndNext && !inStartNext)) return 1
  if (within(outStart, outEnd, outStartNext !== outEndNext)) return 2
  if (!flag) return 3
  if (inStartNext ? now <= inEnd : now < inStart) return 4
  return (outEndNext ? now >= outStart : now > outEnd) ? 5 : 3
}
