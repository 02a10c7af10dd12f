import { ref } from 'vue'

/** How much of the screen the soft keyboard takes, 0 while it is away. */
export const keyboard = ref(0)

/** Whoever has a mouse has keys before them, and nothing on the screen makes room for them. */
export const isAtDesk = () => matchMedia('(pointer: fine)').matches

/** Not every browser makes the page smaller when the keyboard opens: the app then does it itself. */
export const watchKeyboard = () => {
  const view = window.visualViewport
  // At a desk a low window is just that.
  if (!view || !navigator.maxTouchPoints) return
  let full = { width: innerWidth, height: view.height }
  view.addEventListener('resize', () => {
    if (view.scale > 1.01) return
    const turned = innerWidth !== full.width
    // Whoever turns the phone while they type keeps the keyboard: as high as it was wide is all of it.
    if (turned || view.height > full.height)
      full = { width: innerWidth, height: turned && keyboard.value ? full.width : view.height }
    const taken = full.height - view.height
    const opens = !keyboard.value
    keyboard.value = taken > Math.min(120, full.height / 4) ? taken : 0
    document.documentElement.style.setProperty('--app-height', keyboard.value ? `${view.height}px` : '100dvh')
    const { classList } = document.documentElement
    classList.toggle('keyboard', !!keyboard.value)
    // A phone held across, or one with large letters: what is left belongs to the field.
    classList.toggle('cramped', !!keyboard.value && view.height < 260)
    if (!keyboard.value) return
    scrollTo(0, 0)
    // What is typed in may lie below the room that is left.
    if (opens || turned) requestAnimationFrame(() => document.activeElement?.scrollIntoView({ block: 'center' }))
  })
}
