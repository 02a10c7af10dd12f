import type { ObjectDirective } from 'vue'

const takesFocus = ':is(a[href], button, input, textarea, select):not(:disabled), [tabindex]'
/** What came with an answer stands there by then. */
const look = (box: HTMLElement) =>
  setTimeout(() => box.toggleAttribute('tabindex', !box.querySelector(takesFocus)) && (box.tabIndex = 0))
/** On a part that scrolls: where nothing in it takes the focus it does so itself, or no key would move it. */
export const vReached: ObjectDirective<HTMLElement> = { mounted: look, updated: look }
