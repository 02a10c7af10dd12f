import { computed, ref, shallowRef } from 'vue'
import type { Envelope, Page } from '~/model/api/service'

/** A list that arrives page by page; a reply that a newer question has overtaken is dropped. */
export const usePagedList = <T>(ask: (page: { pageNumber: number; pageSize: number }) => Promise<Envelope<Page<T>>>, pageSize = 20) => {
  const items = shallowRef<T[]>([])
  const total = ref<number>()
  const state = ref<'idle' | 'loading' | 'failed'>('idle')
  let turn = 0

  const load = async (from: number, size: number) => {
    const mine = ++turn
    state.value = 'loading'
    const reply = await ask({ pageNumber: from / size + 1, pageSize: size }).catch(() => undefined)
    if (mine !== turn) return
    if (reply?.code !== 0) {
      state.value = 'failed'
      return
    }
    items.value = [...items.value.slice(0, from), ...reply.data.records]
    total.value = reply.data.records.length < size ? items.value.length : reply.data.total
    state.value = 'idle'
  }

  const ended = computed(() => total.value !== undefined && items.value.length >= total.value)
  return {
    items,
    total,
    state,
    ended,
    /** From the top, for another question than before. */
    restart() {
      items.value = []
      total.value = undefined
      return load(0, pageSize)
    },
    /** The same rows anew, in one replacement: the user stays where they were. */
    reload: () => load(0, Math.max(1, Math.ceil(items.value.length / pageSize)) * pageSize),
    async more() {
      if (state.value === 'loading' || ended.value) return
      // A row that went meanwhile shifts the pages: the last begun page is read again.
      await load(Math.floor(items.value.length / pageSize) * pageSize, pageSize)
    },
  }
}
export type PagedListOf<T> = ReturnType<typeof usePagedList<T>>
