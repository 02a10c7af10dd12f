/*
 * Checks that pasted numbers lose country code, spaces and signs, and that an area code gets its 0
 * back.
 */
import { expect, test } from 'vitest'
import { phoneNumber } from './phoneNumber'

test.each([
  ['+86 138 0000 0003', '13800000003'],
  ['0571-87123456', '057187123456'],
  ['+86 (571) 8712 3456', '057187123456'],
  ['(+86)0571-87123456', '057187123456'],
  ['0086-10-88886666', '01088886666'],
  ['+86 400-800-8000', '4008008000'],
])('%s is dialled as %s', (text, number) => expect(phoneNumber(text)).toBe(number))
