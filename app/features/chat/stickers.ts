import { captions, stickers } from '~/app/pictures'
import { util } from '~/app/common/util'

interface Category {
  category: string
  /** The picture in the bar of categories. */
  poster: string
  emojis?: string[]
  stickers?: string[]
}

/** Runs of code points: "1f601-1f606 1f609". */
const run = (text: string) =>
  text.split(' ').flatMap(part => {
    const [from, to = from] = part.split('-').map(point => parseInt(point, 16))
    return Array.from({ length: to - from + 1 }, (_, at) => String.fromCodePoint(from + at))
  })

const emojis = run(
  '1f601-1f606 1f609-1f60d 1f60f 1f612-1f614 1f616 1f618 1f61a 1f61c-1f61e 1f620-1f625 1f628-1f62b 1f62d 1f630-1f633 1f635 1f637-1f640 1f645-1f64f',
)
const faces = run(
  '1f600-1f602 1f923 1f603-1f606 1f609-1f60b 1f60e 1f60d 1f618 1f617 1f619 1f61a 1f642 1f917 1f929 1f914 1f928 1f610 1f611 1f636 1f644 1f60f 1f623 1f625 1f62e 1f910 1f62f 1f62a 1f62b 1f634 1f60c 1f61b-1f61d 1f924 1f612-1f615 1f643 1f911 1f632 2639 1f641 1f616 1f61e 1f61f 1f624 1f622 1f62d 1f626-1f629 1f92f 1f62c 1f630 1f631 1f633 1f92a 1f635 1f621 1f620 1f92c 1f637 1f912 1f915 1f922 1f92e 1f927 1f607 1f920 1f921 1f925 1f92b 1f92d 1f9d0 1f913 1f608 1f47f 1f479 1f47a 1f480 1f47b 1f47d 1f916 1f63a 1f638 1f639 1f63b-1f63d 1f640 1f63f 1f63e',
).map(face => (face === '\u2639' ? '\u2639\uFE0F' : face))

const small = Object.keys(stickers).map(path => `${util.BASEImage_URL}${path}.png`)
/** These few are photographs elsewhere, and keep that ending. */
const photographs = ['心里没有一点B数吗', '委屈地哭了起来', '心里难道没有一点B数吗', '自己心里没有一点B数吗', '你以前不是这样子的', '宝宝委屈，但宝宝不说']
const large = Object.keys(captions).map(path => {
  const name = path.slice(path.lastIndexOf('/') + 1)
  return `${util.BASEImage_URL}sticker/b/${encodeURIComponent(name)}.${photographs.includes(name) ? 'jpg' : 'png'}`
})

export const emojiStickerList: Category[] = [
  { category: 'emoji', poster: '/emoji/1f601.svg', emojis },
  { category: 'WeChat', poster: '/emoji/1f60e.svg', emojis: faces },
  { category: 'sticker-c', poster: small[0], stickers: small },
  { category: 'sticker-b', poster: large[0], stickers: large },
]
