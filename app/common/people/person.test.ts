import { expect, test } from 'vitest'
import { optionsOf } from './person'

test('people of one name are told apart by their departments, and by their companies where these are called alike', () => {
  const [hall, office] = ['运营/前厅部', '财务部']
  const people = [
    { id: 1, name: '张伟', path: hall, organizationName: '北辰剧院' },
    { id: 2, name: '张伟', path: hall, organizationName: '北辰酒店' },
    { id: 3, name: '张伟', path: office, organizationName: '北辰酒店' },
    { id: 4, name: '孙童', path: hall, organizationName: '北辰酒店' },
  ]
  expect(optionsOf(people).map(({ name }) => name)).toEqual([
    '张伟（北辰剧院）',
    '张伟（北辰酒店）',
    '张伟（财务部）',
    '孙童',
  ])
})
