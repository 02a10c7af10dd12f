import type { ObjectDirective } from 'vue'

const fit = (area: HTMLTextAreaElement) => {
  const page = area.closest('.page-scroll')
  const at = page?.scrollTop
  area.style.height = 'auto'
  if (area.scrollHeight) area.style.height = `${area.scrollHeight + area.offsetHeight - area.clientHeight}px`
  // Near its end the page has moved while it was shorter.
  if (at !== undefined && page!.scrollTop !== at) page!.scrollTop = at
}

/** A text area as high as its text: most browsers do that by `field-sizing`, those of older iPhones show a single line. */
export const vGrows: ObjectDirective<HTMLTextAreaElement> = CSS.supports('field-sizing: content')
  ? {}
  : { mounted: fit, updated: fit }
