import { type ImageMessageContent, type MessageContent, MessageContentType as Type } from '~/model/im'

/** The longer side of a JPEG by its head: 2 KB can unpack to a picture that ends the browser. Infinity for anything else. */
const sideOf = (picture: string) => {
  const two = (at: number) => picture.charCodeAt(at) * 256 + picture.charCodeAt(at + 1)
  if (two(0) !== 0xffd8) return Infinity
  for (let at = 2; picture[at] === '\xff'; at += 2 + two(at + 2)) {
    if (/[\xc0-\xc2]/.test(picture[at + 1])) return Math.max(two(at + 5), two(at + 7))
    // What browsers skip in another way than we do could hide another size from us.
    if (!/[\xc4\xdb\xdd\xe0-\xef\xfe]/.test(picture[at + 1]) || two(at + 2) < 2) return Infinity
  }
  return Infinity
}
const largest = 1000
const isSmall = (base64: string) => {
  try {
    return sideOf(atob(base64)) <= largest
  } catch {
    return false
  }
}

/** The small picture that travels in a picture's or film's message. */
export const previewOf = (content: MessageContent | undefined) => {
  const { type, thumbnail } = (content ?? {}) as Partial<ImageMessageContent>
  return thumbnail && (type === Type.Image || type === Type.Video) && isSmall(thumbnail)
    ? `data:image/jpeg;base64,${thumbnail}`
    : ''
}
