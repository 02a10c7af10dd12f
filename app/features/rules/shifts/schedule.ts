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
  const changed = new Set<string>()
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
      changed.add(String(userId))
      triggerRef(people)
    },

    /** Replaces what is known of people without changes; with `fills`, only adds days that aren't known yet. */
    load(loaded: Loaded[], fills = false) {
      for (const { userId, clockShiftSchedules } of loaded) {
        if (!fills && changed.has(String(userId))) continue
        const own = of(userId)
        if (!fills) own.clear()
        for (const { shiftDate, shiftId, shiftName } of clockShiftSchedules) if (!fills || !own.has(shiftDate)) own.set(shiftDate, { shiftId, shiftName })
      }
      triggerRef(people)
    },

    /** People with changes, each whole. What changes while they are on their way belongs to the next turn. */
    take() {
      const ids = [...changed]
      changed.clear()
      return ids.map(userId => ({ userId, clockShiftSchedules: [...of(userId)].map(([shiftDate, { shiftId, shiftName }]) => ({ shiftDate, shiftId, shiftName })) }))
    },
    /** The office refused them. */
    giveBack: (sent: { userId: string }[]) => sent.forEach(({ userId }) => changed.add(userId)),
  }
}
