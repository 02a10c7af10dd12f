import { formatDate, readMoment } from '~/model/rules/dates'
import type { Store } from '../data/database'
import { openOutages } from './outages'
import { nowWorkingFor } from './blockedThread'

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
/** For so many ms the parts of a task share a transaction; then the others have a turn. */
const turn = 20
/** Minutes that a machine may take after its start to learn the time: before, nothing is taken back. */
const patience = 10

/**
 * Tells a clock that is suddenly ahead of the time that has really passed, as after a start with a wrong date: whoever
 * leaves in some days mustn't be gone by now. It is believed when it stays so for `patience` minutes.
 */
export const openLeaps = (begun: number, wall = Date.now, real = () => performance.now()) => {
  let trusted = { wall: begun, real: real() }
  let waited = 0
  const read = () => {
    const now = { wall: wall(), real: real() }
    const expected = trusted.wall + now.real - trusted.real
    return { now, expected, isAhead: now.wall - expected > 60 * minute }
  }
  return {
    /** Asked once a minute. */
    isLeap(): boolean {
      const { now, isAhead } = read()
      if (isAhead && ++waited <= patience) return true
      waited = 0
      trusted = now
      return false
    },
    /** As long as it isn't believed, the time that it was, with what has passed since. */
    now(): number {
      const { now, expected, isAhead } = read()
      return isAhead ? expected : now.wall
    },
  }
}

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
  let timer: NodeJS.Timeout | undefined
  let leaps: ReturnType<typeof openLeaps> | undefined
  /** For how many ticks the machine's clock has been behind what was done. */
  let behind = 0
  let wasUnsure = false
  const closures = openOutages(store)
  const closedAt = store.query<{ time: number | null }>('SELECT max(until) time FROM clock_task').get()!.time
  /** Since when it is open again, until the next task has heard of it: since its start, or since the time made a leap. */
  let reopened: number | undefined = Date.now()
  const keep = (name: string, time: number) =>
    store.query('UPDATE clock_task SET until = ? WHERE name = ?').run(time, name)

  /** False as long as it isn't clear which time is wrong, the one before or the one now. */
  const isRight = (to: number) => {
    const early = [...tasks].filter(([name]) => clock.doneUntil(name) > to + minute)
    behind = early.length && behind + 1
    if (!behind) return true
    // What was ahead for some minutes and never believed was the wrong one.
    if (!wasUnsure && behind % 60 !== patience) return false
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
    closedBetween: closures.between,

    /** How far a task has come. */
    doneUntil: (name: string) =>
      store.query<{ until: number }>('SELECT until FROM clock_task WHERE name = ?').get(name)?.until ?? 0,

    /** `isUnsure`: the machine may have a wrong hour. */
    async tick(now = Date.now(), isUnsure = false) {
      const to = Math.floor(now / minute) * minute
      const isClear = isRight(to)
      if (isUnsure && !wasUnsure) reopened ??= to
      wasUnsure = isUnsure
      if (!isClear) return
      const inOrder = [...tasks].sort(([, one], [, other]) => Number(!!other.isFirst) - Number(!!one.isFirst))
      for (const [name, { late = Infinity, ends, run }] of inOrder) {
        if (ends && isUnsure) continue
        let parts: Iterator<() => void> | undefined
        /** True as long as there is more to do. */
        const goOn = () => {
          nowWorkingFor(`the task "${name}"`)
          const until = clock.doneUntil(name)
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
    },

    /** Ticks at once, since a night may have passed, and at each full minute. */
    start() {
      reopened = Date.now()
      // Closed for a while, it can't tell a night from a wrong clock: what ends nothing has gone on all the same.
      const ending = [...tasks].filter(([, { ends }]) => ends)
      const { isLeap } = (leaps = openLeaps(Math.max(...ending.map(([name]) => clock.doneUntil(name)))))
      const next = (wait = minute - (Date.now() % minute) + 50) => {
        timer = setTimeout(() => void clock.tick(Date.now(), isLeap()).finally(() => next()), wait)
        timer.unref()
      }
      next(0)
    },
    stop: () => clearTimeout(timer),
  }
  clock.at('office is open', {
    // Whoever clocks in as soon as they can isn't late: this waits for nothing.
    isFirst: true,
    sinceClosing: true,
    run({ from, to }) {
      const until = Math.min(reopened ?? from, to)
      reopened = undefined
      // A start takes some seconds of two minutes.
      if (until - from > 2 * minute) closures.add({ from, to: until })
    },
    back: closures.endBy,
  })
  return clock
}
