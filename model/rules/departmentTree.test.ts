import { expect, test } from 'vitest'
import { delList, eliminate, eliminateSection, findDataById } from './departmentTree'

test('walks over the organization tree', () => {
  const tree = [
    {
      id: 1,
      type: 3,
      name: 'A',
      children: [
        { id: 7, type: 4, name: 'a' },
        {
          id: 2,
          type: 3,
          name: 'B',
          children: [{ id: 3, type: 3, name: 'C', children: [{ id: 8, type: 4, name: 'b' }] }],
        },
      ],
    },
    { id: 7, type: 3, name: 'D' },
  ]
  expect(findDataById(tree, 7)?.name).toBe('D')
  expect(eliminateSection(tree).map(node => node.id)).toEqual([7, 8])
  expect(eliminateSection(delList(tree, 3)).map(node => node.id)).toEqual([7])
  expect(eliminate(tree, true)).toEqual([
    {
      id: 1,
      type: 3,
      name: 'A',
      children: [{ id: 2, type: 3, name: 'B', children: [{ id: 3, type: 3, name: 'C', children: [] }] }],
    },
    { id: 7, type: 3, name: 'D' },
    { id: -1, type: 3, name: '无' },
  ])
})
