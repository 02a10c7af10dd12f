/** What the office says has changed: names, no data. Whoever shows it reads again. */
export type Changed = 'notices' | 'me' | 'roles'

interface Listener {
  what: Changed
  read: () => unknown
  /** A page that lies below others reads anew when it shows. */
  isShown(): boolean
  /** Reads also while nobody looks at the app. */
  isAwake: boolean
}
const listeners = new Set<Listener>()
const late = new Set<Listener>()

const run = () => {
  for (const listener of late) {
    // Nobody sees it: later.
    if (document.visibilityState === 'hidden' && !listener.isAwake) continue
    late.delete(listener)
    if (listener.isShown()) void listener.read()
  }
}
globalThis.document?.addEventListener('visibilitychange', run)

/** Without names everything counts as changed, as after a lost connection. When very many hear it, each waits a part of `within` ms. */
export const takeChangeSignal = (names?: string[], within = 0) => {
  for (const listener of listeners) if (!names || names.includes(listener.what)) late.add(listener)
  if (late.size) setTimeout(run, Math.random() * within)
}

export const whenChanged = (
  what: Changed,
  read: Listener['read'],
  { isShown = () => true, isAwake = false }: { isShown?: () => boolean; isAwake?: boolean } = {},
) => {
  const listener = { what, read, isShown, isAwake }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    late.delete(listener)
  }
}
