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
 * own. Ids, numbers and dates go on.
 */
export const queryOfLink = (search: string) =>
  Object.fromEntries([...new URLSearchParams(search)].filter(([, value]) => isHarmless(value)))
