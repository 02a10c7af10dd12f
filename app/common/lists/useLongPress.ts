import { onUnmounted, ref } from 'vue'
import { useBackKey } from '~/app/frame/backKey'

/** A row that is held for half a second offers what can be done with it; the finger that lifts then opens nothing. */
export const useLongPress = () => {
  const held = ref<unknown>()
  let isHeld = false
  let holding: ReturnType<typeof setTimeout> | undefined
  const release = () => clearTimeout(holding)
  const mark = (id: unknown) => {
    release()
    isHeld = true
    held.value = id
  }
  onUnmounted(release)
  useBackKey(
    () => held.value !== undefined,
    () => (held.value = undefined),
  )
  return {
    /** The id of the marked row. */
    held,
    clear() {
      release()
      held.value = undefined
    },
    /** For the row's element: `v-on="hold.on(id, open)"`. */
    on: (id: unknown, open: () => unknown) => ({
      pointerdown() {
        release()
        isHeld = false
        holding = setTimeout(mark, 500, id)
      },
      pointerup: release,
      pointercancel: release,
      contextmenu(event: Event) {
        event.preventDefault()
        mark(id)
      },
      click: () => isHeld || open(),
    }),
  }
}
