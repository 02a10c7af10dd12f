/*
 * Runs the merge of a form over a table: the stored record, what the form sends and the record as
 * it was opened go in, the changes to write and the clashing fields come out. Each case alters
 * copies of one opened record, so that only the fields it names differ. On a clash the form's
 * value is expected to win, and the field is reported.
 */
import { expect, test } from 'vitest'
import { mergeChanges } from './mergeChanges'

/**
 * The fields take different ways through the merge: plain values, a list known by its values, a
 * single entry for which two replacements clash, rows matched by id, and an empty list that takes
 * two days as one span.
 */
const opened = {
  name: '对讲机',
  price: '25.90',
  brand: '',
  members: [1, 2, 3],
  pictures: [{ id: 7, name: 'a.png' }],
  rows: [
    { id: 1, name: '一' },
    { id: 2, name: '二' },
  ],
  life: [],
}
const rows = (...more: object[]) => ({ ...opened, ...Object.assign({}, ...more) })

// Columns are the title, the stored record, the form's, the expected changes and the clashes. In
// the case of a new order beside an addition, 3, 2, 1 fill the places that 1, 2, 3 hold in 1, 4,
// 2, 3. So 4 stays second, which gives 3, 4, 2, 1, and 5 is appended.
test.each([
  ['nobody has changed anything', rows(), rows(), {}, []],
  ['both have changed something else', rows({ price: '99.00' }), rows({ brand: '海能达' }), { brand: '海能达' }, []],
  ['both have changed the same', rows({ price: '99.00' }), rows({ price: '30.00' }), { price: '30.00' }, ['price']],
  ['a field was emptied', rows(), rows({ price: undefined }), { price: undefined }, []],
  ['both say the same', rows({ price: '99.00' }), rows({ price: '99.00' }), { price: '99.00' }, []],
  [
    'one was added there and another one here',
    rows({ members: [1, 2, 3, 4] }),
    rows({ members: [1, 2, 3, 5] }),
    { members: [1, 2, 3, 4, 5] },
    [],
  ],
  [
    'one was taken out there and another one here',
    rows({ members: [2, 3] }),
    rows({ members: [1, 3] }),
    { members: [3] },
    [],
  ],
  [
    'a new order counts while nobody else has changed the list',
    rows(),
    rows({ members: [3, 2, 1] }),
    { members: [3, 2, 1] },
    [],
  ],
  [
    'a new order stands beside what somebody else has added',
    rows({ members: [1, 4, 2, 3] }),
    rows({ members: [3, 2, 1, 5] }),
    { members: [3, 4, 2, 1, 5] },
    [],
  ],
  [
    'pickers hand back another order each',
    rows({ members: [2, 1, 3, 4] }),
    rows({ members: [3, 2, 5] }),
    { members: [3, 2, 4, 5] },
    [],
  ],
  [
    'each has found another order',
    rows({ members: [2, 1, 3] }),
    rows({ members: [3, 2, 1] }),
    { members: [3, 2, 1] },
    ['members'],
  ],
  [
    'another picture, while the office keeps more of it than the form',
    rows({ pictures: [{ id: 7, name: 'a.png', url: '/files/7', size: 9 }] }),
    rows({ pictures: [{ id: 8, name: 'b.png' }] }),
    { pictures: [{ id: 8, name: 'b.png' }] },
    [],
  ],
  [
    'each has brought another picture in place of the one',
    rows({ pictures: [{ id: 8, name: 'b.png', url: '/files/8' }] }),
    rows({ pictures: [{ id: 9, name: 'c.png' }] }),
    { pictures: [{ id: 9, name: 'c.png' }] },
    ['pictures'],
  ],
  [
    'two rows were changed, one by each',
    rows({
      rows: [
        { id: 1, name: '壹' },
        { id: 2, name: '二' },
      ],
    }),
    rows({ rows: [{ id: 1, name: '一' }, { id: 2, name: '贰' }, { name: '三' }] }),
    { rows: [{ id: 1, name: '壹' }, { id: 2, name: '贰' }, { name: '三' }] },
    [],
  ],
  [
    'both have changed one row',
    rows({
      rows: [
        { id: 1, name: '壹' },
        { id: 2, name: '二' },
      ],
    }),
    rows({
      rows: [
        { id: 1, name: '①' },
        { id: 2, name: '二' },
      ],
    }),
    {
      rows: [
        { id: 1, name: '①' },
        { id: 2, name: '二' },
      ],
    },
    ['rows'],
  ],
  [
    'each has picked two days',
    rows({ life: ['2026-12-01', '2026-12-31'] }),
    rows({ life: ['2027-01-01', '2027-06-30'] }),
    { life: ['2027-01-01', '2027-06-30'] },
    ['life'],
  ],
])('%s', (_, stands, said, changes, clashes) => {
  expect(mergeChanges(stands, said, opened)).toEqual({ changes, clashes })
})
