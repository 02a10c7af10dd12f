import { tabStorage } from './storage'

/** What somebody makes on a page until it is sent: every feature names its own beside its pages. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface PageWork {}

/** For the query of a page that works for another one: the id of that page, handed on by each that opens the next. */
export interface ForPage {
  workOf?: number
}

/**
 * Work that several pages share belongs to the one that began it (`owner`, its id): no other window, and no second page
 * of the same kind, knows of it. It survives a reload, and goes when that page is closed.
 */
export const pageWork = <Name extends keyof PageWork & string>(name: Name, owner: number) => {
  const key = `${name} ${owner}` as never
  const get = () => tabStorage.get(key) as PageWork[Name] | undefined
  const remove = () => tabStorage.remove(key)
  return {
    get,
    set: (work: PageWork[Name]) => tabStorage.set(key, work as never),
    remove,
    /** Answers it once. */
    take() {
      const work = get()
      remove()
      return work
    },
  }
}

export const dropWork = (isClosed: (owner: number) => boolean) => {
  for (const key of tabStorage.keys()) {
    const [, owner] = /^\w+ (\d+)$/.exec(key) ?? []
    if (owner && isClosed(Number(owner))) tabStorage.remove(key as never)
  }
}
