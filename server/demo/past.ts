import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate, readMoment } from '~/model/rules/dates'
import type { Office } from '../core/office'
import { kind } from '../core/data/records'
import { planShifts } from './shiftsAndAbsences'

interface Step {
  key: string
  at: number
  play(): unknown
}

/** As long as steps are missing. */
interface UnderWay {
  begun?: number
  /** By the names of their steps; an earlier version played whole scenes. */
  played: string[]
  said?: Record<string, unknown>
}
const underWay = ({ store }: Pick<Office, 'store'>) => kind<UnderWay>(store, 'demo under way')
const roomOfDemo = 50e6
/** So many share a transaction: a start that is cut short goes on with the first that wasn't played. */
const together = 200
const [awake, asleep] = ['10:30', '20:00']

export const isUnderWay = (office: Office) => !!underWay(office).count()
export const beginPast = (office: Office) => void underWay(office).add({ begun: Date.now(), played: [] })

/** Nobody is there yet: the clock of the whole office goes back to each step's moment. */
export const playScenes = async (office: Office, names = Object.keys(office.demo.scenes)) => {
  const { store, demo, files, calendar } = office
  await files.checkRoom(roomOfDemo, false)
  const records = underWay(office)
  const { id, begun: now = Date.now(), played, ...kept } = records.first({}) ?? records.add({ played: [] })
  const [done, said] = [new Set(played), { ...kept.said }]

  const today = formatDate(new Date(now))
  const at = (day: string, time: string) => readMoment(`${day} ${time}`).getTime()
  const isFree = (date: string) => !!(calendar(date)?.isHoliday ?? readMoment(date).getDay() % 6 === 0)
  const workday = (days: number) => {
    const step = Math.sign(days)
    // In the evening the day is over.
    let date = step < 0 && at(today, asleep) <= now ? dayAfter(today) : today
    if (step >= 0) while (isFree(date)) date = dayAfter(date)
    for (let left = Math.abs(days); left; left -= Number(!isFree(date))) date = dayAfter(date, step)
    return date
  }
  const lately = (minutes: number) => {
    let date = now < at(today, awake) ? dayAfter(today, -1) : today
    while (isFree(date)) date = dayAfter(date, -1)
    return Math.min(now, at(date, asleep)) - minutes * 60_000
  }
  const shiftOn = planShifts({ workday, isFree })

  const steps: Step[] = []
  for (const name of names) {
    if (done.has(name)) continue
    let number = 0
    demo.scenes[name]({
      now,
      day: days => dayAfter(today, days),
      workday,
      isFree,
      shiftOn,
      lately,
      step(when, play) {
        const key = `${name} ${++number}`
        steps.push({ key, at: readMoment(when).getTime(), play })
        return () => {
          if (!done.has(key)) throw new Error(`${key} comes later`)
          return said[key] as Awaited<ReturnType<typeof play>>
        }
      },
    })
  }
  let last = 0
  for (const [number, step] of steps.sort((one, other) => one.at - other.at).entries()) {
    // Nobody does things at the full minute, nor two at once.
    const second = step.at % 60_000 ? 0 : ((number * 17) % 50) * 1000
    step.at = last = Math.min(Math.max(step.at + second, last + 3000), now)
  }
  const left = steps.filter(({ key }) => !done.has(key))

  const clock = Date.now
  try {
    for (let from = 0; from < left.length; from += together)
      await store.whole(async () => {
        for (const { key, at, play } of left.slice(from, from + together)) {
          Date.now = () => at
          const answer = await play()
          if (answer !== undefined) said[key] = answer
          done.add(key)
        }
        records.change(id, { begun: now, played: [...done], said })
      })
  } finally {
    Date.now = clock
  }
  records.remove(id)
}
