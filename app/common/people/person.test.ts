import { expect, test } from 'vitest'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { headsIn, optionsOf } from './person'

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

test('whole departments count by the people within, each once', () => {
  const { person: type, department } = nodeTypes
  const [one, two] = [1, 2].map(id => ({ id, type, name: `${id}` }))
  const inner = { id: 1, type: department, name: '前厅部', children: [two] }
  const outer = { id: 2, type: department, name: '运营', children: [one, inner] }
  expect(headsIn([one, two, outer, { id: 3, type: department, name: '筹备', children: [] }])).toBe(2)
  expect(headsIn([{ memberId: '7' }, { memberId: '8' }])).toBe(2)
})
