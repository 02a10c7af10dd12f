import { expect, test } from 'vitest'
import { written } from './sheets'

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
