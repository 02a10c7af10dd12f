import { expect, test } from 'vitest'
import { countedAs } from './applicationStates'

test('a leave tells what pay counts of it where its form says something else, also where that is nothing', () => {
  // On a weekend free hours ask for nothing, and the form counts from beginning to end.
  expect(countedAs('24.0', 0)).toBe('假期和工资按0.0小时计')
  expect(countedAs('8.0', 7.5)).toBe('假期和工资按7.5小时计')
  expect([countedAs('7.5', 7.5), countedAs('0.0', 7.5), countedAs('7.5', undefined)]).toEqual(['', '', ''])
})
