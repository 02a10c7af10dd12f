import { onScopeDispose, toRaw } from 'vue'
import type { Page } from '~/app/frame/pages'
import { isOpenWindow, ownWindow } from '~/app/frame/openWindows'
import { storage } from '~/app/frame/storage'
import { dropped, inStorage, prefix } from './dropDrafts'

/**
 * What somebody has typed survives a reload: it lies in the tab's own storage, under the page's id. When the page is
 * closed, or nobody looks, for phones end the browser behind its camera, it lies on the phone as well, where it waits for
 * the next page that does the same, until it is sent or emptied. It belongs to one page at a time: that one alone changes
 * or removes it.
 */

const most = 30

/** Files that were sent are shown from the office from then on; those on their way go on with the next page. */
function withoutCopies(this: { id?: unknown; attachmentId?: unknown }, key: string, value: unknown) {
  return key === 'localUrl' && (this.id ?? this.attachmentId) !== undefined ? undefined : value
}

const read = <T>(storage: Storage, key: string) => (JSON.parse(storage.getItem(key) ?? 'null') as T | null) ?? undefined
const put = (
  storage: Storage,
  key: string,
  values: object,
  replace?: (this: object, key: string, value: unknown) => unknown,
) => {
  try {
    storage.setItem(key, JSON.stringify(values, replace))
  } catch {
    // Full: the form goes on without.
  }
}

/** Beside what waits on the phone: since when, and in which window its page is still open. */
interface Waiting {
  at?: number
  window?: string
  once?: string
  /** What is too personal to lie there for longer, or for nothing by then. */
  until?: number
}
const since = (key: string) => read<Waiting>(localStorage, key)?.at ?? 0
const isOverdue = (key: string) => (read<Waiting>(localStorage, key)?.until ?? Infinity) <= Date.now()
/** Also where nobody opens its form again. */
export const dropOverdue = () => {
  for (const key of inStorage(localStorage)) {
    const { until } = read<Waiting>(localStorage, key) ?? {}
    if (until) setTimeout(() => isOverdue(key) && localStorage.removeItem(key), until - Date.now())
  }
}
/** Nobody writes any more in what was sent and got no answer: whoever opens the form anew must not file it twice. */
const isHeld = (key: string) => {
  const { once, window } = read<Waiting>(localStorage, key) ?? {}
  return !once && isOpenWindow(window)
}

/** Pages hand whole records on: one that has changed since, by another name say, is still the same. So is a form opened for another page. */
const byId = (key: string, value: { id?: unknown } | null) =>
  key === 'workOf' ? undefined : key && value?.id ? value.id : value

/** A reload has broken off what was typed in this page. */
export const isBrokenOff = (page: Page, part = '') => !!sessionStorage.getItem(prefix + page.id + part)

interface How<Typed> {
  /** For which pages it is: lists that are only handed on may change. */
  about?: object
  /** As earlier versions knew them. */
  former?: object
  /** Of a page with several forms. */
  part?: string
  /** What of it may lie on the phone, while its page is open and later. */
  lasting?: (typed: Typed, isOpen: boolean) => (Typed & Pick<Waiting, 'until'>) | undefined
  /** Fields whose lists lie beside the rest in the tab, and are written only when they are others than before. */
  long?: () => string[]
}

/** `typed` says what is worth keeping of the page. */
export const drafts = <Typed extends object>(
  page: Page,
  typed: () => Typed | undefined,
  { about = page.query, former = about, part = '', lasting = it => it, long = () => [] }: How<Typed> = {},
) => {
  const key = prefix + page.id + part
  const beside = `${key} `
  let written = new Map<string, object>()
  const placeOf = (about: object) =>
    `${prefix}${storage.get('userId')} ${storage.get('OrganizingId')} ${page.route.path} ${JSON.stringify(about, byId)}${part}`
  const place = placeOf(about)
  const own = `${place} ${page.id}`
  /** Where earlier versions left it: they named no page. */
  const formerly = new Set([place, placeOf(former)])
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOver = false
  const era = dropped

  const listsHere = () => inStorage(sessionStorage).filter(name => name.startsWith(beside))
  /** All that lay in this page before a reload. */
  const broken = () => {
    const found = read<Typed>(sessionStorage, key)
    for (const name of found ? listsHere() : []) {
      const [part, field] = name.slice(beside.length).split('.')
      Object.assign(found![part as keyof Typed] ?? {}, { [field]: read(sessionStorage, name) })
    }
    return found
  }
  const write = () => {
    clearTimeout(timer)
    if (isOver) return
    const now = typed()
    // What was emptied doesn't come back.
    if (!now) localStorage.removeItem(own)
    const parts = Object.entries(now ?? {})
    const lists = new Map<string, object>()
    put(sessionStorage, key, now ?? {}, function (field, value) {
      const [part] = (long().includes(field) && parts.find(([, fields]) => fields === this)) || []
      if (!part) return value
      lists.set(`${beside}${part}.${field}`, toRaw(value as object))
    })
    for (const name of listsHere()) if (!lists.has(name)) sessionStorage.removeItem(name)
    for (const [name, list] of lists) if (written.get(name) !== list) put(sessionStorage, name, list)
    written = lists
  }
  const end = () => {
    isOver = true
    clearTimeout(timer)
    for (const name of [key, ...listsHere()]) sessionStorage.removeItem(name)
  }
  /** `window`: where the page is still open; without it, the next one like it may have the values. */
  const leave = (values: Typed | undefined, window?: string) => {
    localStorage.removeItem(own)
    if (!values || era !== dropped) return
    const others = inStorage(localStorage)
    if (others.length >= most)
      localStorage.removeItem(others.reduce((oldest, key) => (since(key) < since(oldest) ? key : oldest)))
    put(localStorage, own, { ...values, at: Date.now(), window }, withoutCopies)
  }
  const left = (isOpen: boolean) => {
    const now = typed()
    return now && lasting(now, isOpen)
  }
  const keep = () => {
    write()
    leave(left(true), ownWindow)
  }
  const isOfClosed = (key: string) => key.startsWith(place) && /^ \d+$/.test(key.slice(place.length)) && !isHeld(key)
  /** Where something waits on the phone that this page may have, the last first. */
  const waiting = (isNew: boolean) =>
    (localStorage.getItem(own)
      ? [own]
      : inStorage(localStorage)
          .filter(key => formerly.has(key) || (isNew && isOfClosed(key)))
          .sort((one, other) => since(other) - since(one))
    ).filter(key => !isOverdue(key))
  /** The phone may end the whole app then: its tab, with what lies there, never comes back. */
  const isHidden = () => document.visibilityState === 'hidden'
  const hide = () => {
    if (isHidden() && !isOver) keep()
  }
  document.addEventListener('visibilitychange', hide)
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', hide)
    // The page is closed; a reload disposes of nothing.
    if (isOver) return
    end()
    leave(left(false))
  })

  return {
    /** What lies there was typed in this page: a reload, or the form made anew, has broken it off. */
    isOfPage: isBrokenOff(page, part) || !!localStorage.getItem(own),
    /** What was typed in this page before a reload, or in one like it that was closed: from now on this page has it. */
    takeUp() {
      const here = broken()
      const [found] = waiting(!here)
      const values = found ? read<Typed>(localStorage, found) : undefined
      if (found) localStorage.removeItem(found)
      leave(values, ownWindow)
      return here || values ? ({ ...values, ...here } as Partial<Typed>) : undefined
    },
    /** Something was typed. */
    changed() {
      clearTimeout(timer)
      // Photos go on arriving behind another app.
      if (isHidden()) hide()
      else timer = setTimeout(write, 300)
    },
    /** Already now, as if the page were closed. */
    keep,
    drop() {
      end()
      localStorage.removeItem(own)
    },
  }
}
