import { computed, ref, watch } from 'vue'
import type { Envelope, Page } from '~/model/api/service'
import { onPageShow } from '~/app/frame/pageEvents'
import { usePage } from '~/app/frame/pages'
import { tabStorage } from '~/app/frame/storage'
import { type PageAsked, type PagedListOf, usePagedList } from './pagedList'

declare module '~/app/frame/storage' {
  interface TabKeys {
    /** Which was chosen, by the id of its page. */
    [each: `tab.${number}` | `foot.${number}`]: number
  }
}

type Options = Parameters<typeof usePagedList>[1]
type Ask<T> = (page: PageAsked) => Promise<Envelope<Page<T>>>

/**
 * Lists behind tabs: each keeps its rows and its place, the shown one reads again on show and on a tap. The first tab
 * may come from the page's query, as a text.
 */
export const useListTabs = <const Tabs extends Record<number, readonly [label: string, ask: Ask<unknown>]>>(
  first: number | string,
  options: Options,
  tabs: Tabs,
) => {
  type Row = Tabs[keyof Tabs] extends readonly [string, Ask<infer T>] ? T : never
  const key = `tab.${usePage().id}` as const
  const chosen = Number(tabStorage.get(key) ?? first)
  const at = ref(chosen in tabs ? chosen : Number(Object.keys(tabs)[0]))
  watch(at, code => tabStorage.set(key, code))
  const lists = Object.fromEntries(
    Object.entries(tabs).map(([code, [, ask]]) => [code, usePagedList(ask, options)]),
  ) as Record<number, PagedListOf<Row>>
  const list = computed(() => lists[at.value])
  onPageShow(() => list.value.reload())
  return {
    at,
    list,
    /** By their codes. */
    lists,
    labels: Object.entries(tabs).map(([code, [label]]) => ({ code: Number(code), label })),
    choose(code: number) {
      at.value = code
      void list.value.reload()
    },
    /** Another filter or search: what the tabs hold is void. */
    restart() {
      for (const other of Object.values(lists))
        if (other !== list.value && other.total.value !== undefined) other.clear()
      return list.value.restart()
    },
  }
}
export type ListTabsOf = Pick<ReturnType<typeof useListTabs>, 'labels' | 'choose'> & { at: { value: number } }
