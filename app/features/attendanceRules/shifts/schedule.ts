import { shallowRef, triggerRef } from 'vue'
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

/** Who works which shift on which day; what was changed here stands until the office has it. */
export const useSchedule = () => {
  const people = shallowRef(new Map<string, Map<string, Entry>>())
  /** The days of each person that the office doesn't know yet. */
  const changed = new Map<string, Set<string>>()
  const note = (userId: Id, days: string[]) =>
    changed.set(String(userId), new Set([...(changed.get(String(userId)) ?? []), ...days]))
  const of = (userId: Id) => {
    const known = people.value.get(String(userId))
    if (known) return known
    const made = new Map<string, Entry>()
    people.value.set(String(userId), made)
    return made
  }
  return {
    at: (userId: Id, date: string) => people.value.get(String(userId))?.get(date),

    set(userId: Id, days: [date: string, entry: Entry | undefined][]) {
      const own = of(userId)
      for (const [date, entry] of days) {
        if (entry) own.set(date, { ...entry, isNew: true })
        else own.delete(date)
      }
      note(
        userId,
        days.map(([date]) => date),
      )
      triggerRef(people)
    },

    /** What the office knows of these days; what was changed here stands. */
    load(loaded: Loaded[], from: string, until: string) {
      for (const { userId, clockShiftSchedules } of loaded) {
        const own = of(userId)
        const isChanged = (date: string) => !!changed.get(String(userId))?.has(date)
        for (const date of own.keys()) if (from <= date && date <= until && !isChanged(date)) own.delete(date)
        for (const { shiftDate, shiftId, shiftName } of clockShiftSchedules)
          if (!isChanged(shiftDate)) own.set(shiftDate, { shiftId, shiftName })
      }
      triggerRef(people)
    },

    /** People with changes, each whole; `days` are those that count. What changes while they are on their way goes with the next ones. */
    take() {
      const taken = [...changed]
      changed.clear()
      return taken.map(([userId, days]) => ({
        userId,
        days: [...days],
        clockShiftSchedules: [...of(userId)].map(([shiftDate, { shiftId, shiftName }]) => ({
          shiftDate,
          shiftId,
          shiftName,
        })),
      }))
    },
    /** The office refused them. */
    giveBack: (sent: { userId: string; days: string[] }[]) => sent.forEach(({ userId, days }) => note(userId, days)),
  }
}
