import { computed, ref, shallowRef } from 'vue'
import type { Envelope, Page } from '~/model/api/service'
import { mostOfPage } from '~/model/rules/listLimits'
import { refusalOf } from '~/app/common/errorCodes'
import { showRefusal } from '~/app/common/showReply'
import { whyOf } from '~/app/common/useRetry'
import { asWhole } from './whole'

export type PageAsked = Record<string, number>

interface Options<T> {
  /** Rows a page. */
  size?: number
  /** Some requests call it `page`. */
  pageKey?: 'pageNumber' | 'page'
  /** Tells rows apart. */
  id?: (row: T) => unknown
  /** The request knows no pages: the only one grows. */
  grows?: boolean
}

/**
 * A list that arrives page by page. Rows come and go at the office meanwhile: pages are counted, not rows, and when
 * the list has moved all of them are read again in one request. A reply that a newer question has overtaken is dropped.
 */
export const usePagedList = <T>(ask: (page: PageAsked) => Promise<Envelope<Page<T>>>, options: Options<T> = {}) => {
  const {
    size = 10,
    pageKey = 'pageNumber',
    id = (row: T) => (row as { id?: unknown }).id ?? row,
    grows = false,
  } = options
  const items = shallowRef<T[]>([])
  const total = ref<number>()
  const state = ref<'idle' | 'loading' | 'failed'>('idle')
  const why = ref<boolean | string>(true)
  const ended = ref(false)
  /** Another number for each question: what was chosen among the answers to the last one is void. */
  const question = ref(0)
  let pages = 0
  let turn = 0
  let retry: () => Promise<unknown> = () => Promise.resolve()
  /** The last one that has begun. */
  let reading: Promise<boolean> | undefined

  const once = (rows: T[]) => [...new Map(rows.map(row => [id(row), row])).values()]

  /** Answers false when it was overtaken. */
  const read = async (page: number, rows: number, take: (reply: Page<T>) => unknown): Promise<boolean> => {
    const mine = ++turn
    state.value = 'loading'
    const reply = await ask({ [pageKey]: page, pageSize: rows }).catch(whyOf)
    if (mine !== turn) return false
    if (typeof reply !== 'object' || showRefusal(reply)) {
      state.value = 'failed'
      why.value = typeof reply === 'object' ? refusalOf(reply) : reply
      return true
    }
    const isDone = (await take(reply.data)) !== false
    if (mine === turn) state.value = 'idle'
    return isDone
  }

  /** Pages 1 to `count` in one replacement; when there was more to come, something new must be among them. */
  const whole = (count: number, goesOn = false): Promise<boolean> => {
    retry = () => whole(count, goesOn)
    // Whoever has scrolled further than one request reaches needs several.
    const reach = Math.min(count, Math.floor(mostOfPage / size))
    const part = (at: number, before: T[]): Promise<boolean> =>
      read(at, reach * size, ({ records, total: all }) => {
        const rows = [...before, ...records]
        if (!grows && at * reach < count && records.length && rows.length < all) return part(at + 1, rows)
        const known = new Set(items.value.map(id))
        const isEnd = goesOn && at * reach >= count && rows.every(row => known.has(id(row)))
        items.value = once(rows)
        total.value = all
        pages = at * reach
        ended.value = isEnd || !records.length || rows.length >= all
      })
    return (reading = part(1, []))
  }

  const next = (): Promise<boolean> => {
    if (grows) return whole(pages + 1, true)
    retry = next
    return read(pages + 1, size, ({ records, total: all }) => {
      const known = new Set(items.value.map(id))
      if (records.length && (all !== total.value || records.some(row => known.has(id(row)))))
        return whole(pages + 1, true)
      items.value = [...items.value, ...records]
      pages++
      ended.value = !records.length || items.value.length >= all
    })
  }

  const clear = () => {
    turn++
    question.value++
    items.value = []
    total.value = undefined
    ended.value = false
    state.value = 'idle'
    pages = 0
  }

  return {
    id,
    items,
    total,
    state,
    /** In the office's words, when it has refused. */
    why,
    ended: computed(() => ended.value),
    /** Once all rows have come. */
    whole: computed(() => (ended.value ? asWhole(items.value) : undefined)),
    question: computed(() => question.value),
    /** From the top, for another question than before. */
    restart() {
      clear()
      return whole(1)
    },
    /** Empty until it shows again. */
    clear,
    /** The same rows anew, in one replacement: the user stays where they were. */
    reload: () => whole(Math.max(1, pages)),
    /** What its user has just done to a row, before the office tells it; without `now` the row is gone. */
    replace(row: T, now?: T) {
      items.value = items.value.flatMap(it => (id(it) !== id(row) ? [it] : now ? [now] : []))
    },
    /** Reads all that there is at once, or the first `most`. */
    async readAll(most = Infinity) {
      const asked = question.value
      // Whatever has come so far may be read anew meanwhile, and overtakes it.
      while (!ended.value && question.value === asked && !(await whole(Math.max(1, Math.ceil(most / size)))))
        await reading
    },
    async more() {
      if (state.value === 'idle' && !ended.value) await next()
    },
    /** What failed, once more. */
    retry: () => retry(),
  }
}
/** For what the office answers as a whole: thousands of rows are drawn page by page all the same. */
export const inPages = <T>(ask: () => Promise<Envelope<T[]>>) => {
  let rows: T[] = []
  return async ({ pageNumber, pageSize }: PageAsked): Promise<Envelope<Page<T>>> => {
    const { data, ...reply } = pageNumber === 1 ? await ask() : { code: 0, msg: '', data: rows }
    rows = data ?? []
    return {
      ...reply,
      data: { records: rows.slice((pageNumber - 1) * pageSize, pageNumber * pageSize), total: rows.length },
    }
  }
}
export type PagedListOf<T> = ReturnType<typeof usePagedList<T>>
