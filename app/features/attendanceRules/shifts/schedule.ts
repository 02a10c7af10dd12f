import { computed, shallowRef, triggerRef } from 'vue'
import type { Id } from '~/model/api/service'

export interface Entry {
  shiftId: Id
  shiftName: string
  /** Not at the office yet. */
  isNew?: boolean
}
interface Loaded {
  userId: Id
  clockShiftSchedules: { shiftDate: string; shiftId: Id; shiftName: string }[]
}
/** A day that the office doesn't know yet. */
export interface Change {
  userId: string
  date: string
  now?: Entry
  /** The shift that stood there. */
  before?: Id
}

/** Who works which shift on which day; what was changed here stands until the office has it. */
export const useSchedule = () => {
  const people = shallowRef(new Map<string, Map<string, Entry>>())
  /** The changed days of each person, with the shift that stood there. */
  const changed = shallowRef(new Map<string, Map<string, Id | undefined>>())
  const ownOf = <T>(all: Map<string, Map<string, T>>, userId: Id) => {
    const own = all.get(String(userId)) ?? new Map<string, T>()
    all.set(String(userId), own)
    return own
  }
  const at = (userId: Id, date: string) => people.value.get(String(userId))?.get(date)
  const set = (userId: Id, days: [date: string, entry: Entry | undefined][]) => {
    const [own, before] = [ownOf(people.value, userId), ownOf(changed.value, userId)]
    for (const [date, entry] of days) {
      if (!before.has(date)) before.set(date, own.get(date)?.shiftId)
      if (entry) own.set(date, { ...entry, isNew: entry.shiftId !== before.get(date) })
      else own.delete(date)
    }
    triggerRef(people)
    triggerRef(changed)
  }

  return {
    at,
    set,
    changes: computed(() =>
      [...changed.value].flatMap(([userId, days]) =>
        [...days].flatMap(([date, before]): Change[] => {
          const now = at(userId, date)
          return now?.shiftId === before ? [] : [{ userId, date, before, now }]
        }),
      ),
    ),
    /** Changes of an earlier page: where the office has another shift by now, that one stands. */
    restore(changes: Change[]) {
      for (const { userId, date, before, now } of changes)
        if (String(at(userId, date)?.shiftId) === String(before)) set(userId, [[date, now]])
    },
    forget: () => void (changed.value = new Map()),

    /** What the office knows of these days; what was changed here stands. */
    load(loaded: Loaded[], from: string, until: string) {
      for (const { userId, clockShiftSchedules } of loaded) {
        const own = ownOf(people.value, userId)
        const isChanged = (date: string) => !!changed.value.get(String(userId))?.has(date)
        for (const date of own.keys()) if (from <= date && date <= until && !isChanged(date)) own.delete(date)
        for (const { shiftDate, shiftId, shiftName } of clockShiftSchedules)
          if (!isChanged(shiftDate)) own.set(shiftDate, { shiftId, shiftName })
      }
      triggerRef(people)
    },

    /** People with changes, each whole; `days` are those that count. */
    unsaved: () =>
      [...changed.value].map(([userId, days]) => ({
        userId,
        days: [...days.keys()],
        clockShiftSchedules: [...ownOf(people.value, userId)].map(([shiftDate, { shiftId, shiftName }]) => ({
          shiftDate,
          shiftId,
          shiftName,
        })),
      })),
    /** The office has them; what has changed again meanwhile goes with the next ones. */
    settle(sent: (Loaded & { days: string[] })[]) {
      for (const { userId, days, clockShiftSchedules } of sent) {
        const known = new Map(clockShiftSchedules.map(({ shiftDate, shiftId }) => [shiftDate, shiftId]))
        const before = ownOf(changed.value, userId)
        for (const date of days) {
          if (at(userId, date)?.shiftId === known.get(date)) before.delete(date)
          else before.set(date, known.get(date))
        }
        if (!before.size) changed.value.delete(String(userId))
      }
      triggerRef(changed)
    },
  }
}
