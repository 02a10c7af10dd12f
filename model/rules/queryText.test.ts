/*
 * Checks key order, encoding, and that null stays while undefined goes.
 */
import { expect, test } from 'vitest'
import { queryText } from './queryText'

test('query texts', () => {
  expect(queryText({ b: 'x y&', a: [1, 2], none: null, absent: undefined })).toBe('b=x%20y%26&a=1%2C2&none=null')
})
