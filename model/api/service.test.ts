/*
 * Checks how a row of a table becomes a request. A small table is built, the sender is replaced by
 * one that records its arguments, and the recorded paths, data and switches are compared with what
 * is expected. Both long comparisons go by position, so a new call needs its entry at the same
 * place in each.
 */
import { expect, test } from 'vitest'
import type { ZodType } from 'zod'
import { get, type Line, put, type Query, quietly, remove, sendWith, service } from './service'

/**
 * `change` and `rename` need a schema type because they send a body; without it the table wouldn't
 * compile.
 */
const api = service<object, Record<'change' | 'rename', ZodType<object, { name?: string }>>>({
  loading: false,
  organization: false,
})({
  list: get('meeting/room', 'query'),
  change: put('meeting/room/{id}', 'body'),
  accept: put('department/join/{id}/audit:pass', { loading: true }),
  remove: remove('department/{.id}', { loading: true, organization: true }),
  rename: put('organization/{.id}', 'body'),
  rules: get('clock/rule/list', 'query', { loading: 'onDemand', organization: true }),
  risk: get('pm/risk/{id}/detail?projectId=1', { loading: true, organization: true }),
  camera: get('api/video/v2/cameras/previewURLs', 'query'),
})

test('a line becomes a request with its path, data and switches', async () => {
  const sent: [Line, string, Query | undefined][] = []
  // The sender is one variable for the whole module, and the initial one rejects, so this has to
  // come before the first call.
  sendWith(async (...request) => {
    sent.push(request)
    return { code: 0, msg: '', data: null }
  })
  await api.list({ pageNumber: 1 })
  await api.change(7, { name: '大厅' })
  await api.accept('a/b 1')
  await api.remove({ id: 9 })
  await api.rename({ id: 9 })
  await api.rules({}, true)
  await api.risk(3)
  await api.camera({ code: 1 })

  // The slash and the blank in `a/b 1` are encoded, which keeps the id one segment of the path.
  // `rename` sends its record as body too, while `remove` uses it for the path alone.
  expect(sent.map(([line, path, data]) => [line.method, path, data])).toEqual([
    ['GET', 'api/v1/meeting/room', { pageNumber: 1 }],
    ['PUT', 'api/v1/meeting/room/7', { name: '大厅' }],
    ['PUT', 'api/v1/department/join/a%2Fb%201/audit:pass', undefined],
    ['DELETE', 'api/v1/department/9', undefined],
    ['PUT', 'api/v1/organization/9', { id: 9 }],
    ['GET', 'api/v1/clock/rule/list', {}],
    ['GET', 'api/v1/pm/risk/3/detail?projectId=1', undefined],
    ['GET', 'api/video/v2/cameras/previewURLs', { code: 1 }],
  ])
  // The unchanging query is kept apart in `fixed`, so `path` ends before the question mark.
  expect(api.risk.line.path).toBe('api/v1/pm/risk/{id}/detail')
  // `rules` is `onDemand`, which the line stores as false; the extra `true` turns loading on in a
  // copy made for that call.
  expect(sent.map(([line]) => [line.loading, line.organization, line.bearer])).toEqual([
    [false, false, true],
    [false, false, true],
    [true, false, true],
    [true, true, true],
    [false, false, true],
    [true, true, true],
    [true, true, true],
    [false, false, true],
  ])

  // `accept` has loading on in the table, so false here shows that `quietly` overrides a row's own
  // switch.
  await quietly(api.accept)(5)
  const [line, path] = sent.at(-1)!
  expect([path, line.loading, line.toast]).toEqual(['api/v1/department/join/5/audit:pass', false, false])
})
