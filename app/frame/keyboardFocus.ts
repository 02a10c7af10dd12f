import type { ObjectDirective } from 'vue'

/** The pages, and what lies open above them: the keyboard belongs to the last one alone. */
const layers: HTMLElement[] = []

/** It begins in the field with `autofocus`, or on the `.main` button. What comes back gives the keyboard to where it was. */
export const takeKeyboard = (layer: HTMLElement, before = document.activeElement) => {
  const below = layers.at(-1)
  layers.push(layer)
  layer.inert = false
  if (below) {
    below.inert = true
    layer.tabIndex = -1
    layer.style.outline = 'none'
    // A field in it may have the focus already.
    if (!layer.contains(document.activeElement))
      (layer.querySelector<HTMLElement>('[autofocus], .main') ?? layer).focus({ preventScroll: true })
  }
  return () => {
    layers.splice(layers.indexOf(layer), 1)
    // It may still be seen for a moment.
    layer.inert = true
    const top = layers.at(-1)
    if (!top?.inert) return
    top.inert = false
    ;(before as HTMLElement | null)?.focus({ preventScroll: true })
  }
}

const openers = new WeakMap<HTMLElement, Element | null>()
const returns = new WeakMap<HTMLElement, () => void>()
const take = (layer: HTMLElement) => void returns.set(layer, takeKeyboard(layer, openers.get(layer)))
const giveBack = (layer: HTMLElement) => {
  returns.get(layer)?.()
  returns.delete(layer)
}
/** On what opens above all pages, and on the pages themselves; false while it is hidden. */
export const vOnTop: ObjectDirective<HTMLElement, boolean | undefined> = {
  beforeMount: layer => void openers.set(layer, document.activeElement),
  mounted: take,
  updated: (layer, { value, oldValue }) => value === oldValue || (value ? take : giveBack)(layer),
  beforeUnmount: giveBack,
}
