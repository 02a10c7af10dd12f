import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { holidays, workdays } from 'chinese-days/dist/chinese-days.json'
import { dayAfter } from './hours'
import type { Dice } from './life'
import type { World } from './world'

/** Days that the law names. */
const legal = [
  ...['2026-01-01', '2026-02-16', '2026-02-17', '2026-02-18', '2026-02-19', '2026-04-05', '2026-05-01', '2026-05-02'],
  ...['2032-01-01', '2032-02-10', '2032-02-11', '2032-02-12', '2032-02-13', '2032-04-04', '2032-05-01', '2032-05-02'],
  '2032-06-12',
]
const isWeekend = (date: string) => [0, 6].includes(new Date(date).getUTCDay())
const published = (date: string) => date < '2027'

/** Public holidays as the office was told of them: in the package, and in a file that comes late and has slips. */
export const openHolidays = (world: World) => {
  const own = new Map<string, 'free' | 'worked'>()
  const all = {
    said: (date: string) =>
      date in holidays || own.get(date) === 'free' || (legal.includes(date) && !published(date) && !own.has(date))
        ? 'free'
        : date in workdays || own.has(date)
          ? 'worked'
          : undefined,
    isLegal: (date: string) => legal.includes(date) && all.said(date) === 'free',
    /** A weekend that may yet be one that is worked for a holiday. */
    isOpen: (date: string) =>
      isWeekend(date) &&
      !all.said(date) &&
      !published(date) &&
      ![...own].some(([day, said]) => said === 'free' && !legal.includes(day) && day.slice(0, 4) === date.slice(0, 4)),

    /** Entries are added, taken back and mended; from the next start on they hold for all days. */
    async change(dice: Dice) {
      for (let times = 1 + dice.below(4); times; times--) {
        const [known] = own.size && dice.chance(50) ? dice.pick([...own]) : []
        if (known) own.delete(known)
        if (known) world.renamed.add(known)
        if (known && dice.chance(50)) continue
        const date = dayAfter(world.today(), dice.below(80) - 50)
        own.set(date, dice.chance(isWeekend(date) ? 80 : 10) ? 'worked' : 'free')
        world.renamed.add(date)
      }
      const named = (wanted: string) =>
        Object.fromEntries([...own].filter(([, said]) => said === wanted).map(([date]) => [date, '调休']))
      const lists = JSON.stringify({ holidays: named('free'), workdays: named('worked') })
      world.write(`  holidays.json: ${lists}`)
      writeFileSync(join(world.settings.data, 'holidays.json'), lists)
      await world.restart()
    },
  }
  return all
}
export type Holidays = ReturnType<typeof openHolidays>
