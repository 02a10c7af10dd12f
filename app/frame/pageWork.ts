import { computed, isReactive, shallowRef, type WritableComputedRef } from 'vue'
import { tabStorage } from './storage'

/** What somebody makes on a page until it is sent: every feature names its own beside its pages. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface PageWork {}

/** For the query of a page that works for another one: the id of that page, handed on by each that opens the next. */
export interface ForPage {
  workOf?: number
}

/** It is replaced, never changed in place: whoever shows it sees nothing of that, nor does the tab's storage. */
export type Work<T> = WritableComputedRef<T | undefined>
const known = new Map<string, Work<unknown>>()
const inTab = (key: string) => {
  const value = shallowRef<unknown>(tabStorage.get(key as never))
  return computed({
    get: () => value.value,
    set(now) {
      if (now === undefined) tabStorage.remove(key as never)
      else tabStorage.set(key as never, now as never)
      // What a form has in hand goes on changing with it.
      value.value = isReactive(now) ? tabStorage.get(key as never) : now
    },
  })
}

/**
 * Work that several pages share belongs to the one that began it (`owner`, its id): no other window, and no second page
 * of the same kind, knows of it. All of them hold this one value, so none has a copy that could be older. It survives a
 * reload, and goes when that page is closed.
 */
export const pageWork = <Name extends keyof PageWork & string>(name: Name, owner: number) => {
  const key = `${name} ${owner}`
  const work = known.get(key) ?? inTab(key)
  known.set(key, work)
  return work as Work<PageWork[Name]>
}

/** Answers it once. */
export const take = <T>(work: Work<T>) => {
  const made = work.value
  work.value = undefined
  return made
}

export const dropWork = (isClosed: (owner: number) => boolean) => {
  for (const key of new Set([...known.keys(), ...tabStorage.keys()])) {
    const [, owner] = /^\w+ (\d+)$/.exec(key) ?? []
    if (!owner || !isClosed(Number(owner))) continue
    known.delete(key)
    tabStorage.remove(key as never)
  }
}
