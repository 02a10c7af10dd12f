import { computed, type Ref, watch } from 'vue'
import { useKept } from '~/app/frame/pageEvents'
import type { Whole } from './whole'

declare module '~/app/frame/pageWork' {
  interface PageWork {
    /** By their ids. */
    ticked: unknown[]
  }
}

interface Rows<T> {
  items: Readonly<Ref<T[]>>
  question?: Readonly<Ref<number>>
  /** All rows have come: what is missing now has gone. */
  ended: Readonly<Ref<boolean>>
  /** Reads the first so many, where `state` is idle. */
  readAll?: (most: number) => Promise<unknown>
  state?: Readonly<Ref<string>>
}

/** What is ticked in a list, in the order of choosing: by id, so that it survives reloads, of the list and of the app; without what has gone. */
export const useSelection = <T>(list: Rows<T>, id: (row: T) => unknown = row => (row as { id?: unknown }).id) => {
  const ids = useKept('ticked', [])
  const drop = (own: unknown) => void (ids.value = ids.value.filter(other => other !== own))
  const clear = () => void (ids.value = [])
  const byId = computed(() => new Map(list.items.value.map(row => [id(row), row])))
  const chosen = computed(() => new Set(ids.value))
  if (list.question) watch(list.question, clear, { flush: 'sync' })
  watch([byId, list.ended, () => list.state?.value], ([rows, ended]) => {
    if (ids.value.every(own => rows.has(own))) return
    if (ended) ids.value = ids.value.filter(own => rows.has(own))
    // Twice as far each time: what is ticked is near, or has gone from among thousands.
    else if (list.state?.value === 'idle') void list.readAll?.(2 * rows.size)
  })
  return {
    rows: computed(() => ids.value.flatMap(own => byId.value.get(own) ?? [])),
    has: (row: T) => chosen.value.has(id(row)),
    toggle(row: T) {
      const own = id(row)
      if (chosen.value.has(own)) drop(own)
      else ids.value = [...ids.value, own]
    },
    /** Ticks all of these, or none when they are. */
    all(rows: Whole<T>) {
      const wanted = rows.map(id)
      ids.value = wanted.every(own => chosen.value.has(own)) ? [] : wanted
    },
    drop,
    clear,
  }
}
