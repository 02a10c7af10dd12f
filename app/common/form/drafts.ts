import { onScopeDispose } from 'vue'
import type { Page } from '~/app/frame/pages'
import { isOpenWindow, ownWindow } from '~/app/frame/openWindows'
import { storage } from '~/app/frame/storage'

/**
 * What somebody has typed survives a reload, for phones end the browser while its camera is open: all of it lies in the
 * tab's own storage, under the page's id. When the page is closed, what was changed in it waits on the phone for the next
 * page that does the same, until it is sent or emptied. It belongs to one page at a time: that one alone changes or
 * removes it.
 */
const prefix = 'draft.'
const most = 30

/** Files that were sent are shown from the office from then on; those on their way go on with the next page. */
function lasting(this: { id?: unknown; attachmentId?: unknown }, key: string, value: unknown) {
  return key === 'localUrl' && (this.id ?? this.attachmentId) !== undefined ? undefined : value
}

const read = <T>(storage: Storage, key: string) => (JSON.parse(storage.getItem(key) ?? 'null') as T | null) ?? undefined
const put = (storage: Storage, key: string, values: object, replace?: typeof lasting) => {
  try {
    storage.setItem(key, JSON.stringify(values, replace))
  } catch {
    // Full: the form goes on without.
  }
}
const inStorage = (storage: Storage) => Object.keys(storage).filter(key => key.startsWith(prefix))

/** Beside what waits on the phone: since when, and in which window its page is still open. */
interface Waiting {
  at?: number
  window?: string
}
const since = (key: string) => read<Waiting>(localStorage, key)?.at ?? 0
const isHeld = (key: string) => isOpenWindow(read<Waiting>(localStorage, key)?.window)

/** By their place: `part.field`. */
type Lists = Record<string, object>
/** Pages hand whole records on: one that has changed since, by another name say, is still the same. So is a form opened for another page. */
const byId = (key: string, value: { id?: unknown } | null) =>
  key === 'workOf' ? undefined : key && value?.id ? value.id : value

/** A reload has broken off what was typed in this page. */
export const isBrokenOff = (page: Page) => !!sessionStorage.getItem(prefix + page.id)

/** Pages that are still open when all drafts go leave none behind. */
let dropped = 0

interface Place {
  /** For which pages it is: lists that are only handed on may change. */
  about?: object
  /** As earlier versions knew them. */
  former?: object
  /** Of a page with several forms. */
  part?: string
}

/** `left` says what is worth keeping of the page when it is closed. */
export const drafts = <Open extends object, Left extends object>(
  page: Page,
  left: () => Left | undefined,
  { about = page.query, former = about, part = '' }: Place = {},
) => {
  const key = prefix + page.id + part
  /** Long lists lie beside the rest. */
  const beside = `${key} `
  const written = new Map<string, object>()
  const placeOf = (about: object) =>
    `${prefix}${storage.get('userId')} ${storage.get('OrganizingId')} ${page.route.path} ${JSON.stringify(about, byId)}${part}`
  const place = placeOf(about)
  const own = `${place} ${page.id}`
  /** Where earlier versions left it: they named no page. */
  const formerly = new Set([place, placeOf(former)])
  let timer: ReturnType<typeof setTimeout> | undefined
  let latest: [Open | undefined, Lists] | undefined
  let isOver = false
  const era = dropped

  const listsHere = () => inStorage(sessionStorage).filter(name => name.startsWith(beside))
  const whole = () => {
    const open = read<Open>(sessionStorage, key)
    for (const name of open ? listsHere() : []) {
      const [part, field] = name.slice(beside.length).split('.')
      Object.assign(open![part as keyof Open] as object, { [field]: read(sessionStorage, name) })
    }
    return open
  }
  const write = () => {
    clearTimeout(timer)
    if (latest && !isOver) {
      const [values, lists] = latest
      if (values) put(sessionStorage, key, values)
      else sessionStorage.removeItem(key)
      for (const [name, list] of Object.entries(lists)) {
        if (written.get(name) !== list) put(sessionStorage, beside + name, list)
        written.set(name, list)
      }
    }
    latest = undefined
  }
  const end = () => {
    isOver = true
    clearTimeout(timer)
    for (const name of [key, ...listsHere()]) sessionStorage.removeItem(name)
  }
  /** `window`: where the page is still open; without it, the next one like it may have the values. */
  const leave = (values: Left | undefined, window?: string) => {
    localStorage.removeItem(own)
    if (!values || era !== dropped) return
    const others = inStorage(localStorage)
    if (others.length >= most)
      localStorage.removeItem(others.reduce((oldest, key) => (since(key) < since(oldest) ? key : oldest)))
    put(localStorage, own, { ...values, at: Date.now(), window }, lasting)
  }
  const keep = () => leave(left(), ownWindow)
  const isOfClosed = (key: string) => key.startsWith(place) && /^ \d+$/.test(key.slice(place.length)) && !isHeld(key)
  /** Where something waits that this page may have, the last first. */
  const waiting = () =>
    localStorage.getItem(own)
      ? [own]
      : inStorage(localStorage)
          .filter(key => formerly.has(key) || (!here && isOfClosed(key)))
          .sort((one, other) => since(other) - since(one))
  const hide = () => {
    if (document.visibilityState !== 'hidden' || isOver) return
    write()
    // The phone may end the whole app now: its tab, with what lies there, never comes back.
    keep()
  }
  document.addEventListener('visibilitychange', hide)
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', hide)
    // The page is closed; a reload disposes of nothing.
    if (isOver) return
    end()
    leave(left())
  })

  const here = whole()
  return {
    /** All that stood in this page before a reload. */
    here,
    /** What was changed in one like it that was closed: from now on this page has it. */
    takeUp() {
      const [found] = waiting()
      const values = found ? read<Left>(localStorage, found) : undefined
      if (found) localStorage.removeItem(found)
      leave(values, ownWindow)
      return values
    },
    /** Without values a reload finds nothing; `lists` are written only when they are others than before. */
    write(values: Open | undefined, lists: Lists = {}) {
      latest = [values, lists]
      clearTimeout(timer)
      timer = setTimeout(write, 300)
    },
    /** Already now, as if the page were closed. */
    keep,
    drop() {
      end()
      localStorage.removeItem(own)
    },
  }
}

/** Somebody else may use this phone next. */
export const dropDrafts = () => {
  dropped++
  for (const storage of [sessionStorage, localStorage]) for (const key of inStorage(storage)) storage.removeItem(key)
}
