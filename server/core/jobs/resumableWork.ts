import type { UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import type { AccountLimits } from '../requests/accountLimits'
import { nowWorkingFor } from './blockedThread'
import { fitting } from './inTurns'

interface Order<About> {
  about: About
  items: unknown[]
}
interface Due {
  name: string
  subject: string
}
interface Work {
  size: number
  /** How many of them a turn has room for. */
  fits: number
  run(items: unknown[], about: never, isLast: boolean): void
}

/**
 * Work for thousands: the first are done at once, the others in turns of their own, so that nobody waits for all of them.
 * What is left is written down in the same transaction: a restart goes on with it.
 */
export const openResumableWork = (
  store: Store,
  { asker, orders }: Pick<AccountLimits, 'asker' | 'orders'> = { asker: () => undefined, orders() {} },
) => {
  store.steps([
    {
      name: 'work in portions',
      run: 'CREATE TABLE portion (name TEXT, subject TEXT, work TEXT NOT NULL, PRIMARY KEY (name, subject)) WITHOUT ROWID',
    },
  ])
  const works = new Map<string, Work>()

  const write = (name: string, subject: string, order: Order<unknown>) => {
    if (order.items.length)
      store.query('INSERT OR REPLACE INTO portion VALUES (?, ?, ?)').run(name, subject, JSON.stringify(order))
    else store.query('DELETE FROM portion WHERE name = ? AND subject = ?').run(name, subject)
  }
  const carry = ({ name, subject }: Due, { about, items }: Order<unknown>, many: number) => {
    const work = works.get(name)!
    const [some, left] = [items.slice(0, many), items.slice(many)]
    const begun = performance.now()
    work.run(some, about as never, !left.length)
    if (some.length) work.fits = fitting(some.length, performance.now() - begun, work.size)
    write(name, subject, { about, items: left })
    return left.length > 0
  }

  /** How much somebody had under way when they ordered it: it waits behind what others order, not they behind it. */
  const places = new Map<string, { by: UserId; place: number }>()
  const placeOf = ({ name, subject }: Due) => places.get(`${name} ${subject}`)?.place ?? 0

  /** What failed is tried again later, and holds up nothing else meanwhile. */
  const failed = new Set<string>()
  let goesOn = false
  const soon = () => {
    if (!goesOn) setImmediate(goOn)
    goesOn = true
  }
  const goOn = () => {
    goesOn = false
    if (!store.sql.open) return
    const all = store
      .query<Due>(
        `SELECT name, subject FROM portion WHERE name IN (SELECT value FROM json_each(?)) AND name || ' ' || subject NOT IN (SELECT value FROM json_each(?))`,
      )
      .all(JSON.stringify([...works.keys()]), JSON.stringify([...failed]))
    if (!all.length) return places.clear()
    const due = all.reduce((one, other) => (placeOf(other) < placeOf(one) ? other : one))
    nowWorkingFor(due.name)
    try {
      const order = store
        .query<string>('SELECT work FROM portion WHERE name = ? AND subject = ?')
        .pluck()
        .get(due.name, due.subject) as string
      if (!store.atomic(() => carry(due, JSON.parse(order), works.get(due.name)!.fits)))
        places.delete(`${due.name} ${due.subject}`)
    } catch (error) {
      console.error(`"${due.name}" failed, and is tried again in a minute:`, error)
      const key = `${due.name} ${due.subject}`
      failed.add(key)
      setTimeout(() => {
        failed.delete(key)
        soon()
      }, 60_000).unref()
    }
    soon()
  }

  /** Names work once; answers how it is ordered. Another order for the same subject takes the place of what is left of the last. */
  return <Item, About>(name: string, size: number, run: (items: Item[], about: About, isLast: boolean) => void) => {
    works.set(name, { size, fits: size, run: run as Work['run'] })
    soon()
    const left = (subjects: (string | number)[]) =>
      store
        .query<{ subject: string; work: string }>(
          'SELECT subject, work FROM portion WHERE name = ? AND subject IN (SELECT value FROM json_each(?))',
        )
        .all(name, JSON.stringify(subjects.map(String)))
        .map(({ subject, work }) => ({ subject, ...(JSON.parse(work) as { about: About; items: Item[] }) }))
    const order = (subject: string | number, items: Item[], about: About) => {
      const begun = performance.now()
      if (!store.atomic(() => carry({ name, subject: String(subject) }, { about, items }, size))) return
      const by = asker()
      if (by) {
        // The first portion tells how long the others will take.
        orders((performance.now() - begun) * (items.length / size - 1))
        places.set(`${name} ${subject}`, { by, place: [...places.values()].filter(other => other.by === by).length })
      }
      soon()
    }
    return Object.assign(order, {
      /** Whose turn is still to come. */
      waiting: (subjects: (string | number)[]) => left(subjects).flatMap(({ items }) => items),
      /** These drop out before their turn. */
      cancel(subjects: (string | number)[], gone: Set<Item>) {
        for (const { subject, about, items } of left(subjects)) {
          const rest = items.filter(item => !gone.has(item))
          if (rest.length < items.length) write(name, subject, { about, items: rest })
        }
      },
      /** What isn't finished. */
      due: () => store.query<string>('SELECT subject FROM portion WHERE name = ?').pluck().all(name) as string[],
    })
  }
}

export type ResumableWork = ReturnType<typeof openResumableWork>
