import { isServant } from '~/model/im/wire'
import { noticeCategories } from '~/model/rules/noticeTypes'

const number = /^-?\d+(\.\d+)?$/
const moment = /^\d{4}-\d\d(-\d\d( \d\d:\d\d(:\d\d)?)?)?$/
/** Of a person, and of a group. */
const chat = /^(u\d+|g[\da-z]{8,13})$/
const isHarmless = (value: string) =>
  [number, moment, chat].some(it => it.test(value)) || isServant(value) || Object.hasOwn(noticeCategories, value)

/**
 * Anybody writes links, and pages show what they are opened with: words and addresses would stand there as the office's
 * own. Ids, numbers and dates go on, and so does a page that is to open next, by the same rule.
 */
export const queryOfLink = (search: string): Record<string, string> => {
  const kept: Record<string, string> = {}
  for (const [key, value] of new URLSearchParams(search)) {
    const [, path, more = ''] = (key === 'paths' && /^([\w/]+)(?:\?(.*))?$/s.exec(value)) || []
    if (path) kept[key] = `${path}?${new URLSearchParams(queryOfLink(more))}`
    else if (isHarmless(value)) kept[key] = value
  }
  return kept
}
