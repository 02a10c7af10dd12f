/*
 * Follows `saveFile` through `loadFile` and the real `download` down to a stubbed `fetchFile`,
 * which gives back whatever `answer` holds. Toasts land in `said`, so a test sees both the outcome
 * and what the user was told. The globals are stubbed before the module is imported.
 */
import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'

const said: string[] = []
let answer: { status: number; type?: string; text?: string }
vi.stubGlobal('localStorage', phoneStorage())
vi.stubGlobal('location', { href: 'http://office/', origin: 'http://office' })
vi.mock('~/app/frame/dialogs', () => ({ showLoading: () => () => {}, toast: (text: string) => void said.push(text) }))
vi.mock('~/app/frame/http', () => ({
  fetchFile: async () => ({ type: '', ...answer, data: new Blob([answer.text ?? '']), name: '考勤.xlsx' }),
}))
vi.mock('~/app/frame/pages', () => ({ topPage: () => undefined, openPage: () => {} }))
vi.mock('./finishedLesson', () => ({}))
const { saveFile } = await import('./openDocuments')

/**
 * The HTTP status stays 200 and the refusal is in the body alone: code 404 here brings the
 * office's own words, while a bare status 404 brings the general ones.
 */
const refusal = (code: number, msg: string) => ({
  status: 200,
  type: 'application/json; charset=utf-8',
  text: JSON.stringify({ code, msg, data: null }),
})
test.each([
  { it: 'too much at once', reply: refusal(1000, '日期范围过大，请减少天数'), last: '日期范围过大，请减少天数' },
  { it: 'no right', reply: refusal(403, '权限不足'), last: '权限不足' },
  { it: 'gone', reply: refusal(404, '培训已删除'), last: '培训已删除' },
  { it: "a proxy's page", reply: { status: 502, type: 'text/html' }, last: '文件下载失败' },
  { it: 'a file that is gone', reply: { status: 404 }, last: '文件已移除或无权查看' },
])('a download that brings no file says why, and keeps nothing: $it', async ({ reply, last }) => {
  said.length = 0
  answer = reply
  expect(await saveFile({ url: '/api/v1/attendance/export' })).toBeUndefined()
  // The last toast counts: a general failure text after the office's reason would fail here.
  expect(said.at(-1)).toBe(last)
})

test('a file is kept without a word', async () => {
  said.length = 0
  answer = { status: 200, type: 'application/octet-stream', text: 'PK' }
  // The record has no name, so the file is kept under the one it was served with.
  expect(await saveFile({ url: '/api/v1/attendance/export' })).toContain('考勤.xlsx')
  expect(said).toEqual([])
})
