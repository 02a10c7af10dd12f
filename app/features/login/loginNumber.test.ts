/*
 * Checks that pasted and typed numbers come out in one form: blanks, full-width digits, direction
 * marks and the country code 86 vanish, while other countries keep their code.
 */
import { expect, test } from 'vitest'
import { loginNumber } from './loginNumber'

test.each([
  ['138 0000-0001', '13800000001'],
  ['+86 138 0000 0001', '13800000001'],
  ['0086 138 0000 0001', '13800000001'],
  ['8613800000001', '13800000001'],
  ['１３８００００ ０００１', '13800000001'],
  ['\u202d+86 138 0000 0001\u202c', '13800000001'],
  ['+1 415 555 0100', '+14155550100'],
  ['\u202d(+1) 415 555 0100', '+14155550100'],
  ['001 415 555 0100', '0014155550100'],
  ['+', '+'],
])('%s is the number %s', (typed, number) => expect(loginNumber(typed)).toBe(number))

// Each result is fed back with the next digit, so no half-typed prefix may be cut wrongly.
test('a number is typed digit by digit', () => {
  for (const typed of ['+8613800000001', '008613800000001', '13800000001'])
    expect([...typed].reduce((before, digit) => loginNumber(before + digit), '')).toBe('13800000001')
})
