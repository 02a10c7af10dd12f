const [quote, backslash, open, openList, close, closeList, comma, colon, space] = Array.from('"\\{[}],: ', letter =>
  letter.charCodeAt(0),
)
const deepest = 50
/** Two megabytes of working days or people have fewer entries, and records few different fields. */
const [mostEntries, mostKeys] = [200_000, 5000]
/** Nobody outside knows which keys fall into the same of 65,536 places; other remainders of 8 throw thousands together now and then. */
const factor = Math.floor(Math.random() * 0x20000000) * 8 + 5

/** Parsing some megabytes of brackets, or of thousands of names, costs seconds in which nobody else is served; looking for them costs a few ms. */
export const isTooMuch = (bytes: Uint8Array): boolean => {
  let [depth, entries, keys, at] = [0, 0, 0, 0]
  // A short one hasn't room for so many.
  const known = bytes.length > mostKeys * 4 ? new Uint8Array(65_536) : undefined
  /** Goes to the end of a text; one before a colon is a key. */
  const pass = () => {
    const begun = at + 1
    for (at++; at < bytes.length && bytes[at] !== quote; at++) if (bytes[at] === backslash) at++
    let next = at + 1
    while (bytes[next] <= space) next++
    if (!known || bytes[next] !== colon) return
    let place = 0
    for (let letter = begun; letter < at; letter++) place = Math.imul(place + bytes[letter] + 1, factor)
    place = Math.imul(place ^ (place >>> 15), 0x2c1b3c6d) >>> 16
    if (!known[place]) keys++
    known[place] = 1
  }
  for (; at < bytes.length; at++) {
    const letter = bytes[at]
    if (letter === quote) pass()
    else if (letter === open || letter === openList) {
      if (++depth > deepest) return true
    } else if (letter === close || letter === closeList) depth--
    else if (letter === comma && ++entries > mostEntries) return true
    if (keys > mostKeys) return true
  }
  return false
}

/** What a phone, a device or a stranger calls JSON: measured before it is parsed. Undefined when it is none, or too much of it. */
export const readJson = (sent: string | Uint8Array, most = 300_000): unknown => {
  if (sent.length > most) return
  const bytes = typeof sent === 'string' ? new TextEncoder().encode(sent) : sent
  if (isTooMuch(bytes)) return
  try {
    return JSON.parse(typeof sent === 'string' ? sent : new TextDecoder().decode(bytes))
  } catch {
    return
  }
}
