/*
 * Pins down the exact markup made from plain texts, the limit on emoji pictures, and the reading
 * of emoji that were written as span tags.
 */
import { expect, test } from 'vitest'
import { normalize, parser } from './emoji'

/**
 * Both arguments are put in as they are, so cases pass them already escaped, with &amp; for &.
 */
const link = (href: string, shown = href) => `<a href="${href}" target="_blank" rel="noopener noreferrer">${shown}</a>`
const emoji = (text: string, file: string) =>
  `<img class="emoji" draggable="false" alt="${text}" src="/emoji/${file}.svg">`

test.each([
  ['<b>1 & 2</b>', '&lt;b&gt;1 &amp; 2&lt;/b&gt;'],
  ['见https://a.com/x?a=1&b=2，好', `见${link('https://a.com/x?a=1&amp;b=2')}，好`],
  ['会议链接https://a.com/j/123请准时参加', `会议链接${link('https://a.com/j/123')}请准时参加`],
  [
    '请看www.a.com或写信到a@b.com谢谢',
    `请看${link('http://www.a.com', 'www.a.com')}或写信到${link('mailto:a@b.com', 'a@b.com')}谢谢`,
  ],
  ['附件.zip 会议录像.mov a.zip readme.md', '附件.zip 会议录像.mov a.zip readme.md'],
  [
    '{"u":"https://a.com/x","onclick=":1}',
    `{&quot;u&quot;:&quot;${link('https://a.com/x')}&quot;,&quot;onclick=&quot;:1}`,
  ],
  ['javascript:alert(1) ftp://a.com/x', 'javascript:alert(1) ftp://a.com/x'],
  ['好😁✅', `好${emoji('😁', '1f601')}${emoji('✅', '2705')}`],
  ['❤️👍🏽', emoji('❤️', '2764') + emoji('👍🏽', '1f44d-1f3fd')],
  ['👨‍👩‍👧🇨🇳1️⃣', emoji('👨‍👩‍👧', '1f468-200d-1f469-200d-1f467') + emoji('🇨🇳', '1f1e8-1f1f3') + emoji('1️⃣', '31-20e3')],
  ['©2024 → 1#', '©2024 → 1#'],
])('%s becomes safe markup', (text, markup) => expect(parser(text)).toBe(markup))

// Of 15,000 emoji the first 200 become pictures; the count runs across the whole text, not per
// part.
test('of thousands of emoji some become pictures', () =>
  expect(parser('好😁'.repeat(15_000)).match(/<img/g)).toHaveLength(200))

test('emoji of older clients become characters', () => {
  // Only the first five hex digits count, so 1f6001 gives the same character as 1f600.
  expect(normalize('<span class="emoji emoji1f600"></span>!<span class="emoji emoji1f6001"></span>')).toBe('😀!😀')
  // Both tags stay as they are: the first has two spaces between its classes, the second names a
  // surrogate half, which is no character by itself.
  expect(normalize('<span class="emoji  emoji1f600"></span><span class="emoji emojid800"></span>')).toBe(
    '<span class="emoji  emoji1f600"></span><span class="emoji emojid800"></span>',
  )
  expect(normalize()).toBe('')
})
