import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { type Text, textsOf } from './texts'

const fileOf = (name: string) => fileURLToPath(new URL(name, import.meta.url))
const lineOf = (text: string) => text.replaceAll('\n', '\\n')
/** What is filled in may get another name. */
const plain = (text: string) => lineOf(text).replace(/\{\w*\}/g, '{}')

const all = textsOf(fileOf('..'))
const known = new Set(readFileSync(fileOf('knownTexts.txt'), 'utf8').split('\n'))
const own = all.filter(({ text }) => !known.has(plain(text)))

test('every text of our own stands in the list, where somebody reads it', async () => {
  const headed = ({ room, text }: Text, at: number) =>
    room === own[at - 1]?.room ? lineOf(text) : `${at ? '\n' : ''}# ${room}\n${lineOf(text)}`
  const still = new Set(all.map(({ text }) => plain(text)).filter(text => known.has(text)))
  // After a change that is meant: -u writes both anew.
  await expect.soft([...own.map(headed), ''].join('\n')).toMatchFileSnapshot('texts.txt')
  await expect
    .soft(['# Users know these from other offices: they stay as they are.', ...[...still].sort(), ''].join('\n'))
    .toMatchFileSnapshot('knownTexts.txt')
})

const longest = 26
const wrong: [RegExp, better: string][] = [
  [/你/, '您'],
  [/\p{Script=Han}["”）]?(?:[,!?:;()]|\.(?!\w))/u, 'a mark as wide as the letters'],
  [/撤销.*(?:申请|预定)/, '撤回'],
  [/考勤规则/, '打卡规则'],
  [/上级组织机构/, '父组织机构'],
  [/线路/, '路线'],
  [/未找到相关|没有找到(?!相关)/, '没有找到相关…'],
  [/没有需要提醒/, '暂无需要提醒的人员'],
  [/手机设置(?!中打开“精确位置”)|网站设置|(?<!手机和)浏览器设置/, '手机和浏览器设置'],
  [/分发人员/, '领取人'],
  [/无法找回/, '无法恢复'],
  [/稍后重试/, '稍后再试'],
]

test('texts of our own are polite, call one thing by one name, and can be read before they are gone', () => {
  const faults = own.flatMap(({ room, text, isBrief }) => [
    ...wrong.flatMap(([word, better]) => (word.test(text) ? [`${room}: ${text} (better: ${better})`] : [])),
    ...(isBrief && text.replace(/\{\w*\}/g, '').length > longest
      ? [`${room}: ${text} (more than ${longest} letters)`]
      : []),
  ])
  expect(faults).toEqual([])
})
