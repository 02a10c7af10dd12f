import { onUnmounted, ref, watch } from 'vue'

/** A figure that runs up to its value, so that a change is seen. */
export const useCounting = (value: () => number) => {
  const shown = ref(0)
  let frame = 0
  watch(
    value,
    to => {
      cancelAnimationFrame(frame)
      if (matchMedia('(prefers-reduced-motion: reduce)').matches) return void (shown.value = to)
      const from = shown.value
      let begun = 0
      const step = (now: number) => {
        // A frame has the time at which it was due: counted from now, the first one would lie before the beginning.
        begun ||= now
        const part = Math.min(1, (now - begun) / 600)
        shown.value = part < 1 ? from + (to - from) * (1 - (1 - part) ** 3) : to
        if (part < 1) frame = requestAnimationFrame(step)
      }
      frame = requestAnimationFrame(step)
    },
    { immediate: true },
  )
  onUnmounted(() => cancelAnimationFrame(frame))
  return shown
}
