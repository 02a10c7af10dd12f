import { ref } from 'vue'

interface Way {
  x: number
  y: number
}

/** Something that a finger moves: how far it is now, whether the last press has moved it, and what its element listens to. */
export const useDrag = (released: (way: Way) => void = () => {}) => {
  const moved = ref<Way>({ x: 0, y: 0 })
  let from: Way | undefined
  let wasMoved = false
  return {
    moved,
    wasMoved: () => wasMoved,
    listeners: {
      pointerdown(event: PointerEvent) {
        ;(event.currentTarget as HTMLElement).setPointerCapture(event.pointerId)
        from = { x: event.clientX - moved.value.x, y: event.clientY - moved.value.y }
        wasMoved = false
      },
      pointermove({ clientX, clientY }: PointerEvent) {
        if (!from) return
        const to = { x: clientX - from.x, y: clientY - from.y }
        wasMoved ||= Math.hypot(to.x - moved.value.x, to.y - moved.value.y) > 5
        if (wasMoved) moved.value = to
      },
      pointerup() {
        if (from) released(moved.value)
        from = undefined
      },
      pointercancel() {
        if (from) released(moved.value)
        from = undefined
      },
    },
  }
}
