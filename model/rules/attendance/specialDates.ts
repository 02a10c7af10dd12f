import type { SpecialDate } from '~/model/records/attendance'
import { firstOfLastMonth, formatDate, readMoment } from '../dates'
import { momentAt } from '../dayMinutes'

/** Days of which a rule says something of its own. */

const specialDays = ({ specialDate }: Pick<SpecialDate, 'specialDate'>) => {
  const [first, last = first] = specialDate.split(',').map(text => formatDate(readMoment(text)))
  return [first, last]
}
const covers = (it: SpecialDate, date: string) => {
  const [first, last] = specialDays(it)
  return first <= date && date <= last
}
// Later entries go before earlier ones.
export const singleDateOn = (date: string, specials: SpecialDate[] = []) =>
  specials.findLast(it => !it.isTimeInterval && covers(it, date))
export const dateRangeOn = (date: string, specials: SpecialDate[] = []) =>
  specials.findLast(it => !!it.isTimeInterval && covers(it, date))
/** A single date comes again every two weeks. */
export const repeatedDateOn = (date: string, specials: SpecialDate[] = []) =>
  specials.findLast(it => {
    const distance = Math.round((momentAt(date, 0) - momentAt(specialDays(it)[0], 0)) / 86_400_000)
    return !it.isTimeInterval && !!it.isRepeat && distance > 0 && distance % 14 === 0
  })
/** Nobody is to come, whatever was planned. */
export const isCalledOff = (date: string, specials?: SpecialDate[]) =>
  [singleDateOn, dateRangeOn, repeatedDateOn].map(on => on(date, specials)).find(Boolean)?.isNeedClock === 0

type SpecialDays = Pick<SpecialDate, 'specialDate' | 'isTimeInterval' | 'isRepeat' | 'isNeedClock'>
/** Nobody has to have come on a day gone by; that it was free may be said late, and what still goes on may end. */
export const specialRefusal = (it: SpecialDays, today: string, before?: SpecialDays) => {
  const isOver = (of: SpecialDays) => specialDays(of)[1] < today && (!!of.isTimeInterval || !of.isRepeat)
  const ends = before && !isOver(before) && specialDays(before)[0] <= specialDays(it)[0]
  const isFree = !it.isNeedClock && specialDays(it)[0] >= firstOfLastMonth(today)
  return isOver(it) && !ends && !isFree ? '已过去的日期不能修改，考勤异常请由员工补卡或请假' : undefined
}
