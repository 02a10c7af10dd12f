import { onUnmounted, watch } from 'vue'

/** What lies open above the page, such as a question, a sheet or a picture: the back key answers it first, and the page stays. */
const open: (() => void)[] = []

/** `giveUp` answers it with no; call what comes back when it has closed by itself. */
export const openAbove = (giveUp: () => void) => {
  open.push(giveUp)
  return () => {
    const at = open.indexOf(giveUp)
    if (at >= 0) open.splice(at, 1)
  }
}

export const closeAbove = () => {
  const giveUp = open.pop()
  giveUp?.()
  return !!giveUp
}

/** For a popup or menu that a component shows while `isOpen`. */
export const useAbove = (isOpen: () => boolean, giveUp: () => void) => {
  let closed = () => {}
  watch(isOpen, now => {
    closed()
    if (now) closed = openAbove(giveUp)
  })
  onUnmounted(() => closed())
}
