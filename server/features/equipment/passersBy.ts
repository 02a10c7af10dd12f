import type { Store } from '../../core/data/database'
import { figureIn } from './deviceReadings'

const slot = 10 * 60_000
const slotOf = (time: number) => Math.floor(time / slot) * slot
const count = (value: unknown) => {
  const figure = figureIn(value) ?? 0
  return figure > 0 && figure < 1000 ? Math.trunc(figure) : 0
}

/** Who has passed the cameras that count, by ten minutes; summed up here until the next minute. */
export const openPassersBy = (store: Store) => {
  store.steps([
    {
      name: 'passengers',
      run: 'CREATE TABLE passengers (deviceId INTEGER NOT NULL, at INTEGER NOT NULL, entered INTEGER NOT NULL, gone INTEGER NOT NULL, PRIMARY KEY (deviceId, at)) WITHOUT ROWID',
    },
  ])
  const waiting = new Map<string, { deviceId: number; at: number; entered: number; gone: number }>()
  const flush = () =>
    store.atomic(() => {
      for (const { deviceId, at, entered, gone } of waiting.values())
        store
          .query(
            'INSERT INTO passengers VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET entered = entered + excluded.entered, gone = gone + excluded.gone',
          )
          .run(deviceId, at, entered, gone)
      waiting.clear()
    })

  return {
    flush,
    pass(deviceId: number, enter: unknown, leave: unknown) {
      const [entered, gone] = [count(enter), count(leave)]
      if (!entered && !gone) return
      const at = slotOf(Date.now())
      const own = waiting.get(`${deviceId} ${at}`) ?? { deviceId, at, entered: 0, gone: 0 }
      waiting.set(`${deviceId} ${at}`, { ...own, entered: own.entered + entered, gone: own.gone + gone })
    },
    between(deviceIds: number[], from: number, to: number) {
      if (waiting.size) flush()
      const { entered, gone } = store
        .query<{ entered: number | null; gone: number | null }>(
          'SELECT sum(entered) entered, sum(gone) gone FROM passengers WHERE deviceId IN (SELECT value FROM json_each(?)) AND at BETWEEN ? AND ?',
        )
        .get(JSON.stringify(deviceIds), slotOf(from), to)!
      return { enterPeopleTotal: entered ?? 0, leavePeopleTotal: gone ?? 0 }
    },
  }
}
export type PassersBy = ReturnType<typeof openPassersBy>
