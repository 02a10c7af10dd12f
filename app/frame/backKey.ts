import { onUnmounted, watch } from 'vue'

interface Opened {
  /** It is hidden with this page, and shown with it again. */
  page: unknown
  isFleeting: boolean
  end(): void
}
/** What lies open above a page, such as a question, a sheet or a picture: the back key answers it first, and the page stays. */
const open: Opened[] = []

/** The page that has the screen, to which belongs what opens, and the one on which a component stands. */
let page = { onScreen: (): unknown => undefined, ofComponent: (): unknown => undefined }
export const notesPages = (known: typeof page) => void (page = known)
export const pageOnScreen = () => page.onScreen()
const isHere = (it: Opened) => it.page === page.onScreen()

/** On the first page a phone's back key would end the app, and no history tells of it: newer browsers ask here. */
const { CloseWatcher } = globalThis as { CloseWatcher?: new () => { onclose: () => void; destroy(): void } }
let watcher: InstanceType<NonNullable<typeof CloseWatcher>> | undefined
/** One for all: several that no tap has opened would end at one press. */
const watchKey = () => {
  const isWanted = open.some(isHere)
  if (!CloseWatcher || isWanted === !!watcher) return
  watcher?.destroy()
  watcher = isWanted ? new CloseWatcher() : undefined
  if (!watcher) return
  watcher.onclose = () => {
    watcher = undefined
    pressBackKey()
    watchKey()
  }
}

/**
 * `giveUp` answers it with no; call what comes back when it has closed by itself. What is fleeting, such as a menu, goes
 * once another page comes.
 */
export const closeOnBackKey = (giveUp: () => void, { isFleeting = false, of = page.onScreen() } = {}) => {
  const closed = () => {
    const at = open.indexOf(it)
    if (at >= 0) open.splice(at, 1)
    watchKey()
  }
  const end = () => {
    closed()
    giveUp()
  }
  const it: Opened = { page: of, isFleeting, end }
  open.push(it)
  watchKey()
  return closed
}

const endLast = (which: (it: Opened) => boolean) => {
  const found = open.findLast(which)
  found?.end()
  return !!found
}
export const pressBackKey = () => endLast(isHere)

/** Another page has the screen: what belongs to one that stays waits with it. What goes asks nobody whether it may. */
export const passScreen = (stays: (page: unknown) => boolean) => {
  const before = new Set(open)
  while (endLast(it => !before.has(it) || !stays(it.page) || (it.isFleeting && !isHere(it))));
  watchKey()
}

/** Other browsers tell of no Escape but as a key. */
export const watchEscape = () =>
  CloseWatcher ||
  addEventListener('keydown', ({ key, isComposing }) => void (key === 'Escape' && !isComposing && pressBackKey()))

/** For a popup or menu that a component shows while `isOpen`. */
export const useBackKey = (isOpen: () => boolean, giveUp: () => void, how?: { isFleeting: boolean }) => {
  const of = page.ofComponent()
  let closed = () => {}
  watch(
    isOpen,
    now => {
      closed()
      if (now) closed = closeOnBackKey(giveUp, { ...how, of })
    },
    { immediate: true },
  )
  onUnmounted(() => closed())
}
