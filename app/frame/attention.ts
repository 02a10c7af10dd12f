import { ref } from 'vue'
import { isAtDesk } from './keyboard'

/** A phone locks itself; a PC stays lit when its user has gone. */
const patience = 3 * 60_000

/** Whether somebody has the app before them. At a desk it stands in sight while they work in another window, or sit in a meeting. */
export const isLookedAt = ref(true)

const watchUser = () => {
  const desk = isAtDesk()
  let leaving: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    clearTimeout(leaving)
    isLookedAt.value = !document.hidden && (!desk || document.hasFocus())
    if (desk) leaving = setTimeout(() => (isLookedAt.value = false), patience)
  }
  document.addEventListener('visibilitychange', look)
  if (desk)
    for (const sign of ['focus', 'blur', 'pointermove', 'pointerdown', 'keydown', 'wheel'])
      addEventListener(sign, look, { passive: true, capture: true })
  look()
}
if ('matchMedia' in globalThis) watchUser()
