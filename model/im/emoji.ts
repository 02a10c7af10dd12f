import { find } from 'linkifyjs'
import { Config } from './config'

const escape = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

const picture =
  /\u{1F3F4}[\u{E0020}-\u{E007F}]+|\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier})?(?:\u200D\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier})?)*|\p{Regional_Indicator}{2}|[0-9#*]\uFE0F?\u20E3/gu
/** Signs such as © and → stay as they are, unless a selector asks for the picture. */
const isSign = (found: string) => found.length === 1 && !/\p{Emoji_Presentation}/u.test(found)

/** Thousands of them would hold up a slow phone: the others stay letters. */
const mostPictures = 200

const withPictures = (escaped: string, made: { count: number }) =>
  escaped.replace(picture, emoji => {
    if (isSign(emoji) || made.count >= mostPictures) return emoji
    made.count++
    const points = [...emoji].map(point => point.codePointAt(0)!.toString(16))
    const name = (points.includes('200d') ? points : points.filter(point => point !== 'fe0f')).join('-')
    return `<img class="emoji" draggable="false" alt="${emoji}" src="${Config.emojiBaseUrl()}${name}.svg">`
  })

/** Without these, "附件.zip" would be a site. */
const opens = /^(https?:|mailto:|www\.)/i

/** No address goes beyond these, and Chinese texts put them right beside one. */
const ends = /(["<>，。、；：！？（）【】《》“”‘’…\p{Script=Han}]+)/u

const withLinks = (text: string, made: { count: number }) => {
  let markup = ''
  let at = 0
  for (const { start, end, href, value, type } of /[.:]/.test(text) ? find(text) : []) {
    if (type !== 'email' && !opens.test(value)) continue
    markup += withPictures(escape(text.slice(at, start)), made)
    markup += `<a href="${escape(href)}" target="_blank" rel="noopener noreferrer">${escape(value)}</a>`
    at = end
  }
  return markup + withPictures(escape(text.slice(at)), made)
}

/** Safe markup of a plain text: escaped, with links and emoji pictures. Nothing else may show a message as markup. */
export const parser = (text: string) => {
  const made = { count: 0 }
  return text
    .split(ends)
    .map(part => withLinks(part, made))
    .join('')
}

/** Turns emoji that older clients wrote as span tags into characters. */
export const normalize = (text = '') =>
  text.replace(/<span class="emoji emoji([0-9a-fA-F]+)"><\/span>/g, (tag, digits: string) => {
    const point = parseInt(digits.slice(0, 5), 16)
    return point >= 0xd800 && point <= 0xdfff ? tag : String.fromCodePoint(point)
  })
