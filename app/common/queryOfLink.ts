import { isServant } from '~/model/im/wire'
import { noticeCategories } from '~/model/rules/noticeTypes'

const number = /^-?\d+(\.\d+)?$/
const moment = /^\d{4}(-\d\d(-\d\d( \d\d:\d\d(:\d\d)?)?)?|年\d\d月)$/
/** Of a person, and of a group. */
const chat = /^(u\d+|g[\da-z]{8,13})$/
const isHarmless = (value: string, key: string) =>
  [number, moment, chat].some(it => it.test(value)) ||
  isServant(value) ||
  Object.hasOwn(noticeCategories, value) ||
  // A code, which no page shows.
  (key === 'type' && /^[A-Za-z]+$/.test(value))

/** In an address it stands for a record that the page was handed: no link carries one. */
const record = '*'
/** Links of others write it out; a title may begin like one. */
const isRecord = (value: string) => value === record || /^(\{".*\}|\[["{[\d].*\])$/s.test(value)

/**
 * Anybody writes links, and pages show what they are opened with: words and addresses would stand there as the office's
 * own. Ids, numbers and dates go on, and so does a page that is to open next, by the same rule. Without its record a page
 * can't be opened: undefined.
 */
export const queryOfLink = (search: string): Record<string, string> | undefined => {
  const kept: Record<string, string> = {}
  for (const [key, value] of new URLSearchParams(search)) {
    if (isRecord(value)) return undefined
    const [, path, more = ''] = (key === 'paths' && /^([\w/]+)(?:\?(.*))?$/s.exec(value)) || []
    if (path) kept[key] = `${path}?${new URLSearchParams(queryOfLink(more))}`
    else if (isHarmless(value, key)) kept[key] = value
  }
  return kept
}

/** What the address of a page says: whoever copies it hands on the page itself. */
export const linkOfQuery = (query: object) => {
  const said = Object.entries(query).map(([key, value]) => [key, value instanceof Object ? record : String(value)])
  const kept = String(new URLSearchParams(said.filter(([key, value]) => value === record || isHarmless(value, key))))
  return kept && `?${kept}`
}
