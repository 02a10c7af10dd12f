/*
 * Checks how `written` turns stored numbers into text and how `beginning` cuts a long XML part.
 */
import { expect, test } from 'vitest'
import { beginning, written } from './sheets'

// 46010.375 is 20441 days after 1970 began, and .375 of a day is nine hours. The brackets of
// `[Red]` must go first, or its d would make a day of 1234.5.
test.each([
  ['0.66', '0%', '66%'],
  ['0.66666', '0.00%', '66.67%'],
  ['46010', 'yyyy"年"m"月"d"日"', '2025-12-19'],
  ['46010.375', 'yyyy\\-mm\\-dd hh:mm', '2025-12-19 09:00'],
  ['0.75', 'h:mm', '18:00'],
  ['0', 'h:mm', '00:00'],
  ['1.6875', '[h]:mm', '40:30'],
  ['46010', '#,##0"天"', '46010'],
  ['1234.5', '[Red]0.00', '1234.5'],
  ['', '0%', ''],
])('%s in a cell of the format %s reads %s', (value, format, text) => expect(written(value, format)).toBe(text))

test('the beginning of a long part is a whole document', () => {
  const rows = (...numbers: number[]) =>
    numbers.map(number => `<x:row r="${number}"><x:c><x:v>${number}</x:v></x:c><x:c/></x:row>`).join('')
  // The prefix must come back in the closing tags, and `<x:col/>` must not be closed again.
  const part = (inside: string) =>
    `<?xml version="1.0"?><x:worksheet><x:cols><x:col/></x:cols><x:sheetData>${inside}</x:sheetData></x:worksheet>`
  expect(beginning(part(rows(1, 2, 3)), 'row', 2)).toBe(part(rows(1, 2)))
  expect(beginning(part(rows(1, 2)), 'row', 3)).toBe(part(rows(1, 2)))
})
