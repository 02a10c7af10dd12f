/*
 * Checks the three steps of a mention: putting the name into the text, keeping the list of picked
 * people, and reading from both who is mentioned when the text is sent.
 */
import { expect, test } from 'vitest'
import { addMention, mentionsIn, withMention } from './mentions'

const all = { uid: '@all', displayName: '所有人' }
const li = { uid: 'li', displayName: '李雷' }
const otherLi = { uid: 'li2', displayName: '李雷' }
const han = { uid: 'han', displayName: '韩梅梅' }

test('a picked name takes the place of its @', () => {
  // The cursor stands behind the @, at 3: the text up to 2 is kept, then come the name and a
  // blank.
  expect(addMention('你好@，在吗', 3, li)).toBe('你好@李雷 ，在吗')
})

test('of two people of one name only those are called who still stand in the text', () => {
  // One such name in the text leaves no room for an earlier namesake, so li goes. With two in the
  // next line li stays, but moves behind han.
  expect(withMention('@李雷 ', [li, han], otherLi)).toEqual([han, otherLi])
  expect(withMention('@李雷 @韩梅梅 @李雷 ', [li, han], otherLi)).toEqual([han, li, otherLi])
})

// Columns: title, text, picked people, expected type, expected ids. With two of one name each @
// matches both, and the set keeps each id once.
test.each([
  ['the picked are mentioned once, in the order of the text', '@韩梅梅 @李雷 @韩梅梅', [li, han], 1, ['han', 'li']],
  ['two of one name are both mentioned', '@李雷 @李雷', [li, otherLi], 1, ['li', 'li2']],
  ['a name that was typed, not picked, is plain text', '@王五 来', [li], 0, []],
  ['a name with more behind it is another name', '@李雷雷 来', [li], 0, []],
  ['a name may hold blanks', '@王 芳 @李雷', [{ uid: 'wang', displayName: '王 芳' }], 1, ['wang']],
  ['everybody ends the search and keeps whom it found', '@李雷 @所有人 @韩梅梅', [li, all, han], 2, ['li']],
  ['everybody has to be picked', '@所有人 @李雷', [li], 1, ['li']],
])('%s', (_, text, picked, mentionedType, mentionedTargets) => {
  expect(mentionsIn(text, picked)).toEqual({ mentionedType, mentionedTargets })
})
