import { onUnmounted, watch } from 'vue'

/** What lies open above the page, such as a question, a sheet or a picture: the back key answers it first, and the page stays. */
const open: (() => void)[] = []

/** On the first page a phone's back key would end the app, and no history tells of it: newer browsers ask here. */
const { CloseWatcher } = globalThis as { CloseWatcher?: new () => { onclose: () => void; destroy(): void } }

/** `giveUp` answers it with no; call what comes back when it has closed by itself. */
export const closeOnBackKey = (giveUp: () => void) => {
  const key = CloseWatcher && new CloseWatcher()
  const closed = () => {
    key?.destroy()
    const at = open.indexOf(end)
    if (at >= 0) open.splice(at, 1)
  }
  const end = () => {
    closed()
    giveUp()
  }
  if (key) key.onclose = end
  open.push(end)
  return closed
}

export const pressBackKey = () => {
  const end = open.at(-1)
  end?.()
  return !!end
}

/** Other browsers tell of no Escape but as a key. */
export const watchEscape = () =>
  CloseWatcher ||
  addEventListener('keydown', ({ key, isComposing }) => void (key === 'Escape' && !isComposing && pressBackKey()))

/** For a popup or menu that a component shows while `isOpen`. */
export const useBackKey = (isOpen: () => boolean, giveUp: () => void) => {
  let closed = () => {}
  watch(
    isOpen,
    now => {
      closed()
      if (now) closed = closeOnBackKey(giveUp)
    },
    { immediate: true },
  )
  onUnmounted(() => closed())
}
