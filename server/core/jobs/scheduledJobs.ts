import { formatDate, readMoment } from '~/model/rules/dates'
import type { Store } from '../data/database'
import { openLeaps, patience } from '../time'
import { nowWorkingFor } from './blockedThread'
import { turn } from './inTurns'
import { noteOutages } from './outages'

/** From after `from` up to and with `to`, in ms. */
export interface Span {
  from: number
  to: number
}

interface Task {
  /** Minutes after which it makes no sense any more, such as a reminder; else what was missed is made up for. */
  late?: number
  /** Before the others, which may change who is there. */
  isFirst?: boolean
  /** Ends something that can't be had back: it waits as long as the machine's hour may be wrong. */
  ends?: boolean
  /** An earlier version didn't know it: it begins when that one was closed, not with the first start of this one. */
  sinceClosing?: boolean
  /**
   * Does it at once, or names its parts, one for each person or company: as many as fit share a turn, so that nobody
   * waits for thousands. What fails for one holds up no other, and is tried again as long as the task names it.
   */
  run(span: Span): void | Iterable<() => void>
  /** The machine's clock was ahead: takes back what was done for times that are still to come. Throws where these have surely been. */
  back?(to: number): void
}

const minute = 60_000

/** The days on which this time of day has just passed. */
export const daysAt = (time: string, { from, to }: Span): string[] => {
  const days: string[] = []
  const first = new Date(from)
  for (
    let day = new Date(first.getFullYear(), first.getMonth(), first.getDate());
    day.getTime() <= to;
    day.setDate(day.getDate() + 1)
  ) {
    const at = readMoment(`${formatDate(day)} ${time}`).getTime()
    if (at > from && at <= to) days.push(formatDate(day))
  }
  return days
}

/** What happens by itself at a time. How far a task came is stored with what it did: nothing repeats, nothing is skipped. */
export const openScheduledJobs = (store: Store) => {
  const { atomic } = store
  store.steps([
    { name: 'clock', run: 'CREATE TABLE clock_task (name TEXT PRIMARY KEY, until INTEGER NOT NULL) WITHOUT ROWID' },
  ])
  const tasks = new Map<string, Task>()
  const doneUntil = (name: string) =>
    store.query<{ until: number }>('SELECT until FROM clock_task WHERE name = ?').get(name)?.until ?? 0
  const keep = (name: string, time: number) =>
    store.query('UPDATE clock_task SET until = ? WHERE name = ?').run(time, name)
  const closedAt = store.query<{ time: number | null }>('SELECT max(until) time FROM clock_task').get()!.time
  const outages = noteOutages(store)

  /** In turns, with the others' between them; what fails is tried again in the next minute. */
  const carryOut = async (name: string, { late = Infinity, run }: Task, to: number) => {
    let parts: Iterator<() => void> | undefined
    /** True as long as there is more to do. */
    const goOn = () => {
      nowWorkingFor(`the task "${name}"`)
      const until = doneUntil(name)
      if (until >= to) return false
      parts ??= (run({ from: Math.max(until, to - late * minute), to }) ?? [])[Symbol.iterator]()
      const begun = performance.now()
      do {
        const { done, value: part } = parts.next()
        if (done) {
          keep(name, to)
          return false
        }
        store.attempt(`one part of the task "${name}"`, part)
        // So long they share a transaction.
      } while (performance.now() - begun < turn)
      return true
    }
    try {
      // The office may close in between.
      while (store.sql.open && atomic(goOn)) await new Promise(resolve => setImmediate(resolve))
    } catch (error) {
      console.error(`the task "${name}" failed:`, error)
    }
  }

  /** The minutes in a row in which the clock has been behind what was done. */
  let behind = 0
  /** Some tasks are done for times that are still to come: the clock was ahead then, or is behind now. False until it is clear which. */
  const isRight = (to: number, wasAhead: boolean) => {
    const early = [...tasks].filter(([name]) => doneUntil(name) > to + minute)
    behind = early.length ? behind + 1 : 0
    if (!behind) return true
    // What was ahead for some minutes and never believed was the wrong one.
    if (!wasAhead && behind % 60 !== patience) return false
    try {
      atomic(() => {
        for (const [name, { back }] of early) {
          back?.(to)
          keep(name, to - patience * minute)
        }
      })
      behind = 0
      return true
    } catch (error) {
      console.error(
        'The clock of this machine is behind: reminders and other scheduled work pause until it is right again (check timedatectl):',
        error,
      )
      return false
    }
  }

  let timer: NodeJS.Timeout | undefined
  let leaps: ReturnType<typeof openLeaps> | undefined
  let wasUnsure = false

  const clock = {
    at(name: string, task: Task) {
      if (tasks.has(name)) throw new Error(`two tasks are called ${name}`)
      tasks.set(name, task)
      const begins = Math.min(Date.now(), (task.sinceClosing && closedAt) || Infinity)
      store.query('INSERT OR IGNORE INTO clock_task VALUES (?, ?)').run(name, begins)
    },

    /** For what ends with time and can't be had back. */
    now: () => leaps?.now() ?? Date.now(),

    /** When the office was closed between two moments, which its people may not suffer for. */
    closedBetween: outages.between,

    /** How far a task has come. */
    doneUntil,

    /** `isUnsure`: the machine may have a wrong hour. */
    async tick(now = Date.now(), isUnsure = false) {
      const to = Math.floor(now / minute) * minute
      const isClear = isRight(to, wasUnsure)
      if (isUnsure && !wasUnsure) outages.wakes(to)
      wasUnsure = isUnsure
      if (!isClear) return
      const inOrder = [...tasks].sort(([, one], [, other]) => Number(!!other.isFirst) - Number(!!one.isFirst))
      for (const [name, task] of inOrder) if (!(task.ends && isUnsure)) await carryOut(name, task, to)
    },

    /** Ticks at once, since a night may have passed, and at each full minute. */
    start() {
      outages.opens()
      // Closed for a while, it can't tell a night from a wrong clock: what ends nothing has gone on all the same.
      const ending = [...tasks].filter(([, { ends }]) => ends)
      const { isLeap } = (leaps = openLeaps(Math.max(...ending.map(([name]) => doneUntil(name)))))
      const next = (wait = minute - (Date.now() % minute) + 50) => {
        timer = setTimeout(() => void clock.tick(Date.now(), isLeap()).finally(() => next()), wait)
        timer.unref()
      }
      next(0)
    },
    stop: () => clearTimeout(timer),
  }
  clock.at('office is open', outages.task)
  return clock
}
