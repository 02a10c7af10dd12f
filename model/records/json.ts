const [quote, backslash, open, openList, close, closeList] = Array.from('"\\{[}]', letter => letter.charCodeAt(0))
const deepest = 50

/** Parsing some megabytes of brackets costs seconds in which nobody else is served; looking for them costs a few ms. */
export const isTooDeep = (bytes: Uint8Array): boolean => {
  let depth = 0
  let isText = false
  for (let at = 0; at < bytes.length; at++) {
    const letter = bytes[at]
    if (isText) {
      if (letter === backslash) at++
      else if (letter === quote) isText = false
    } else if (letter === quote) isText = true
    else if (letter === open || letter === openList) {
      if (++depth > deepest) return true
    } else if (letter === close || letter === closeList) depth--
  }
  return false
}

/** What a phone, a device or a stranger calls JSON: measured before it is parsed. Undefined when it is none, or too much of it. */
export const readJson = (sent: string | Uint8Array, most = 300_000): unknown => {
  if (sent.length > most) return
  const bytes = typeof sent === 'string' ? new TextEncoder().encode(sent) : sent
  if (isTooDeep(bytes)) return
  try {
    return JSON.parse(typeof sent === 'string' ? sent : new TextDecoder().decode(bytes))
  } catch {
    return
  }
}
