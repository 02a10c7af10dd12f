import type { SpecialDate } from '~/model/records/attendance'
import { formatDate, readMoment } from '../dates'
import { momentAt } from '../dayMinutes'

/** Days of which a rule says something of its own. */

const specialDays = ({ specialDate }: Pick<SpecialDate, 'specialDate'>) => {
  const [first, last = first] = specialDate.split(',').map(text => formatDate(readMoment(text)))
  return [first, last]
}
/** Single dates go before ranges, later entries before earlier ones. */
export const specialOn = (date: string, specials: SpecialDate[] = []) => {
  const found = specials.filter(it => {
    const [first, last] = specialDays(it)
    return first <= date && date <= last
  })
  return found.findLast(it => !it.isTimeInterval) ?? found.at(-1)
}
/** A single date comes again every two weeks: nobody picked that day itself, so whatever says something of it goes before. */
export const repeatedOn = (date: string, specials: SpecialDate[] = []) =>
  specials.findLast(it => {
    const distance = Math.round((momentAt(date, 0) - momentAt(specialDays(it)[0], 0)) / 86_400_000)
    return !it.isTimeInterval && !!it.isRepeat && distance > 0 && distance % 14 === 0
  })
type SpecialDays = Pick<SpecialDate, 'specialDate' | 'isTimeInterval' | 'isRepeat'>
/** Days gone by stay as they were: none is added or changed any more; what still goes on may end. */
export const specialRefusal = (it: SpecialDays, today: string, before?: SpecialDays) => {
  const isOver = (of: SpecialDays) => specialDays(of)[1] < today && (!!of.isTimeInterval || !of.isRepeat)
  const ends = before && !isOver(before) && specialDays(before)[0] <= specialDays(it)[0]
  return isOver(it) && !ends ? '已过去的日期不再变化，请员工补卡或请假' : undefined
}
