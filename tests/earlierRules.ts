import { resolve } from 'node:path'
import { afterAll, vi } from 'vitest'
import type { Facts } from '~/model/rules/attendance/facts'
import type { Worked } from '~/model/rules/attendance/workOut'
import { dayAfter, momentAt, timeText } from '~/model/rules/dayMinutes'

/**
 * `npm run years -- --beside <commit>`: whatever the office works out of a day of attendance, the rules of that commit
 * are asked, too, on the same facts. Each day that they say otherwise is told.
 */

type Rules = typeof import('~/model/rules/attendance/workOut')
type Reader = typeof import('~/server/features/attendance/whatHappened')
const earlier = (await import(resolve('.cache/earlier/rules/dist.next/server/parts.js'))) as Rules

/** Whose they are. */
const names = new WeakMap<Facts, string>()
/** By day, so that what changes once more is known by its last state. */
const found = new Map<string, { line: string; isPast?: boolean }>()
let asked = 0

const faults = ['', '', '迟到', '早退', '缺卡', '旷工', '其他']
const asks = ({ duty }: Partial<Worked> = {}) =>
  [
    ...(duty?.spans.map(span => `${timeText(span.in)}-${timeText(span.out)}`) ?? []),
    duty?.workDuration !== undefined && `${duty.workDuration} minutes`,
    duty?.isOff && 'called off',
    duty?.isOpen && 'not planned',
  ]
    .filter(Boolean)
    .join(' ') || 'nothing'
const clock = (time = NaN) => (time ? new Date(time).toTimeString().slice(0, 5) : '')
const says = (worked: Worked) => {
  const { day, overtime } = worked
  const times = day?.details.map(it => `${clock(it.in.time)}-${clock(it.out.time)}`) ?? []
  const wrong = day?.detail.map(({ result, time, duration }) => `${faults[result]}${duration || time}`) ?? []
  const extra = overtime?.minutes ? [`加班${overtime.minutes}`] : []
  return `[${asks(worked)}] ${[...times, ...wrong, ...extra].join(' ')}`
}

vi.mock('~/server/features/attendance/whatHappened', async original => {
  const { openFacts } = await original<Reader>()
  const named: Reader['openFacts'] = (office, ...more) => {
    const factsOf = openFacts(office, ...more)
    return (userId, days) => {
      const facts = factsOf(userId, days)
      names.set(facts, office.staff.nameOf(userId))
      return facts
    }
  }
  return { openFacts: named }
})
vi.mock('~/model/rules/attendance/workOut', async original => {
  const { workOut } = await original<Rules>()
  const both: Rules['workOut'] = (facts, days, now) => {
    const [on, then] = [workOut, earlier.workOut].map(work => work(facts, days, now))
    const compare = (date: string) => {
      for (const [id, worked] of on(date)) {
        const key = `${date} ${names.get(facts)} ${id}`
        const [before, after] = [says(then(date).get(id)!), says(worked)]
        asked++
        if (before === after) {
          const known = found.get(key)
          if (known) known.isPast = true
          continue
        }
        const [yesterday, tomorrow] = [-1, 1].map(step => asks(on(dayAfter(date, step)).get(id)))
        const presses = facts.presses
          .filter(({ time }) => momentAt(date, -1440) <= time && time < momentAt(date, 2 * 1440))
          .map(it => `${new Date(it.time).getDate()}/${clock(it.time)}${it.organizationId === id ? '' : ' elsewhere'}`)
        found.set(key, {
          line: `${key}: ${before} → ${after}, between [${yesterday}] and [${tomorrow}], pressed ${presses.join(' ')}`,
        })
      }
    }
    return date => {
      // Of the days around them it knows too little.
      if (names.has(facts) && days.from <= date && date <= (days.to ?? days.from)) compare(date)
      return on(date)
    }
  }
  return { workOut: both }
})

afterAll(() => {
  const all = [...found.values()]
  const [last, past] = [all.filter(it => !it.isPast), all.filter(it => it.isPast)].map(some =>
    some.map(({ line }) => line).sort(),
  )
  console.log(
    [
      `\n${asked} answers of earlier rules and today's; days on which they differ: ${last.length}`,
      ...last,
      `and for a while: ${past.length}`,
      ...past,
    ].join('\n'),
  )
})
