import { onScopeDispose } from 'vue'
import type { Page } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'

/**
 * What somebody has typed survives a reload, for phones end the browser while its camera is open: all of it lies in the
 * tab's own storage, under the page's id. When the page is closed, what was changed in it waits on the phone for the next
 * page that does the same, until it is sent or emptied.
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

/** By their place: `part.field`. */
type Lists = Record<string, object>
/** Pages hand whole records on: one that has changed since, by another name say, is still the same. So is a form opened for another page. */
const byId = (key: string, value: { id?: unknown } | null) =>
  key === 'workOf' ? undefined : key && value?.id ? value.id : value

/** A reload has broken off what was typed in this page. */
export const isBrokenOff = (page: Page) => !!sessionStorage.getItem(prefix + page.id)

/** Pages that are still open when all drafts go leave none behind. */
let dropped = 0

/** `left` says what is worth keeping of the page when it is closed, `about` for which pages: lists that are only handed on may change. */
export const drafts = <Open extends object, Left extends object>(
  page: Page,
  left: () => Left | undefined,
  about: object = page.query,
  /** Of a page with several forms. */
  part = '',
) => {
  const key = prefix + page.id + part
  /** Long lists lie beside the rest. */
  const beside = `${key} `
  const written = new Map<string, object>()
  const place = `${prefix}${storage.get('userId')} ${storage.get('OrganizingId')} ${page.route.path} ${JSON.stringify(about, byId)}${part}`
  let timer: ReturnType<typeof setTimeout> | undefined
  let latest: [Open, Lists] | undefined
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
      put(sessionStorage, key, values)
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
  const keep = () => {
    if (era !== dropped) return
    const values = left()
    localStorage.removeItem(place)
    if (!values) return
    const age = (key: string) => read<{ at?: number }>(localStorage, key)?.at ?? 0
    const others = inStorage(localStorage)
    if (others.length >= most)
      localStorage.removeItem(others.reduce((oldest, key) => (age(key) < age(oldest) ? key : oldest)))
    put(localStorage, place, { ...values, at: Date.now() }, lasting)
  }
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
    keep()
  })

  return {
    /** All that stood in this page before a reload. */
    here: whole(),
    /** What was changed in one like it that was closed. */
    before: read<Left>(localStorage, place),
    /** `lists` are written only when they are others than before. */
    write(values: Open, lists: Lists = {}) {
      latest = [values, lists]
      clearTimeout(timer)
      timer = setTimeout(write, 300)
    },
    /** Already now, as if the page were closed. */
    keep,
    drop() {
      end()
      localStorage.removeItem(place)
    },
  }
}

/** Somebody else may use this phone next. */
export const dropDrafts = () => {
  dropped++
  for (const storage of [sessionStorage, localStorage]) for (const key of inStorage(storage)) storage.removeItem(key)
}
