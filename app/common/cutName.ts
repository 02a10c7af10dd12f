/** In letters as wide as Chinese ones. */
export const widthOf = (text: unknown) => String(text ?? '').replace(/[^\u0020-\u00ff]/g, '--').length / 2

/** A name that is too wide for its `room`, with so much of its `end` apart from the rest. */
export const cutName = (name: string, room: number, end: number) => {
  if (widthOf(name) <= room) return
  const letters = Array.from(name)
  const at = letters.findIndex((_, at) => widthOf(letters.slice(at).join('')) <= end)
  return { start: letters.slice(0, at).join(''), end: letters.slice(at).join('') }
}
