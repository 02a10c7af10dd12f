import { find } from 'linkifyjs'
import { Config } from './config'

const escape = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

const picture = /\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier})?(?:\u200D\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier})?)*|\p{Regional_Indicator}{2}|[0-9#*]\uFE0F?\u20E3/gu
/** Characters that texts use for themselves, unless a selector asks for the picture. */
const plain = /^[©®™‼⁉〰〽㊗㊙\u2000-\u2bff]$/u

const withPictures = (escaped: string) =>
  escaped.replace(picture, emoji => {
    if (plain.test(emoji)) return emoji
    const points = [...emoji].map(point => point.codePointAt(0)!.toString(16))
    const name = (points.includes('200d') ? points : points.filter(point => point !== 'fe0f')).join('-')
    return `<img class="emoji" draggable="false" alt="${emoji}" src="${Config.emojiBaseUrl()}${name}.svg">`
  })

const opens = /^(https?:|mailto:)/i

/** Safe markup of a plain text: escaped, with links and emoji pictures. Nothing else may show a message as markup. */
export const parser = (text: string) => {
  let markup = ''
  let at = 0
  for (const { start, end, href, value } of find(text)) {
    if (!opens.test(href)) continue
    markup += withPictures(escape(text.slice(at, start)))
    markup += `<a href="${escape(href)}" target="_blank" rel="noopener noreferrer">${escape(value)}</a>`
    at = end
  }
  return markup + withPictures(escape(text.slice(at)))
}

/** Turns emoji that older clients wrote as span tags into characters. */
export const normalize = (text = '') =>
  text.replace(/<span class="emoji emoji([0-9a-fA-F]+)"><\/span>/g, (tag, digits: string) => {
    const point = parseInt(digits.slice(0, 5), 16)
    return point >= 0xd800 && point <= 0xdfff ? tag : String.fromCodePoint(point)
  })
