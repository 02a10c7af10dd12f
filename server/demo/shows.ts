import { dayAfter } from '~/model/rules/dayMinutes'
import { readMoment } from '~/model/rules/dates'
import type { Past } from '../core/demoPast'

/** They are the same each week: what is announced and what logs tell of it comes from here. */
const shows = [
  { weekday: 2, name: '四季序曲', round: '周二场', begins: '19:30', guests: 742, type: 3 },
  { weekday: 3, name: '小号与星空', round: '亲子场', begins: '14:30', guests: 590, type: 4 },
  { weekday: 5, name: '四季序曲', round: '周五场', begins: '19:30', guests: 764, type: 3 },
  { weekday: 6, name: '江南夜话', round: '周末场', begins: '19:30', guests: 801, type: 5 },
  { weekday: 0, name: '小号与星空', round: '加演场', begins: '10:30', guests: 688, type: 4 },
]
/** The season is some weeks old. */
export const seasonBegins = ({ workday }: Pick<Past, 'workday'>) => workday(-24)
export const showsOn = (date: string) =>
  shows
    .filter(({ weekday }) => weekday === readMoment(date).getDay())
    .map(show => ({ ...show, guests: show.guests - Number(date.slice(8)) }))
export const showsBetween = (from: string, to: string) => {
  const found: { date: string; name: string; round: string; begins: string; guests: number }[] = []
  for (let date = from; date <= to; date = dayAfter(date)) found.push(...showsOn(date).map(show => ({ date, ...show })))
  return found
}
