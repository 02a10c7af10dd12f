import { expect, test } from 'vitest'
import { linkOfQuery, queryOfLink } from './queryOfLink'

const next = (address: string) => `paths=${encodeURIComponent(address)}`

test.each([
  ['type=1&target=g1k3x9a7bc&line=0', { type: '1', target: 'g1k3x9a7bc', line: '0' }],
  ['typeCode=APPROVAL&organizationId=12', { typeCode: 'APPROVAL', organizationId: '12' }],
  ['id=7&dates=2026-12-30&name=请致电&url=https://a.example', { id: '7', dates: '2026-12-30' }],
  ['type=2&timeStr=2026年11月', { type: '2', timeStr: '2026年11月' }],
  ['type=education&name=urgent', { type: 'education' }],
  [next('/pages/index/index'), { paths: '/pages/index/index?' }],
  [next('subpkg/pages/notice/noticedetail?id=7&name=请致电'), { paths: 'subpkg/pages/notice/noticedetail?id=7' }],
  [next('https://a.example/pages'), {}],
  ['id=7&name=[重要]放假通知', { id: '7' }],
  ['id=7&name=[2027]放假通知', { id: '7' }],
])('a link with %s opens its page with %o', (search, query) => expect(queryOfLink(search)).toEqual(query))

test.each([
  { page: 'a list', query: {}, link: '', read: {} },
  { page: 'a record', query: { id: 5, title: '放假通知', isput: true }, link: '?id=5', read: { id: '5' } },
  {
    page: 'a day',
    query: { dates: '2026-12-31', type: 1 },
    link: '?dates=2026-12-31&type=1',
    read: { dates: '2026-12-31', type: '1' },
  },
  { page: 'what was handed a record', query: { data: { mobile: '13800000001' } }, link: '?data=*', read: undefined },
])('the address bar has a link to $page, or says that none leads there', ({ query, link, read }) =>
  expect([linkOfQuery(query), queryOfLink(link)]).toEqual([link, read]),
)
