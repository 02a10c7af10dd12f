/** What moves when an element is scrolled. */
export const scrollerOf = (element: Element) => {
  for (let at = element.parentElement; at; at = at.parentElement)
    if (/auto|scroll/.test(getComputedStyle(at).overflowY)) return at
  return null
}
