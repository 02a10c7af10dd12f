import { computed, type Ref, ref, watch } from 'vue'

/** What is ticked in a list, in the order of choosing: by id, so that it survives reloads; without what has gone. */
export const useSelection = <T>(list: { items: Readonly<Ref<T[]>>; question?: Readonly<Ref<number>> }, id: (row: T) => unknown = row => (row as { id?: unknown }).id) => {
  const ids = ref<unknown[]>([])
  const clear = () => void (ids.value = [])
  const byId = computed(() => new Map(list.items.value.map(row => [id(row), row])))
  if (list.question) watch(list.question, clear, { flush: 'sync' })
  watch(byId, rows => (ids.value = ids.value.filter(chosen => rows.has(chosen))))
  return {
    rows: computed(() => ids.value.flatMap(chosen => byId.value.get(chosen) ?? [])),
    has: (row: T) => ids.value.includes(id(row)),
    toggle(row: T) {
      const own = id(row)
      ids.value = ids.value.includes(own) ? ids.value.filter(chosen => chosen !== own) : [...ids.value, own]
    },
    /** Ticks all rows that may be, or none when they are. */
    all(may: (row: T) => boolean = () => true) {
      const wanted = list.items.value.filter(may).map(id)
      ids.value = wanted.every(own => ids.value.includes(own)) ? [] : wanted
    },
    clear,
  }
}
