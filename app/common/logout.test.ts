import { expect, test, vi } from 'vitest'

const relaunch = vi.hoisted(() => vi.fn())
vi.mock('~/app/frame/pages', () => ({ relaunch }))
vi.mock('~/app/frame/dialogs', () => ({ showLoading: () => () => {} }))
vi.mock('./form/drafts', () => ({ dropDrafts() {} }))
vi.mock('./session', () => ({ messaging: () => Promise.resolve({ disconnect() {} }), connectMessages() {} }))
// As a browser has it: what is kept are its own keys.
const methods: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> & ThisType<Record<string, string>> = {
  getItem(key) {
    return this[key] ?? null
  },
  setItem(key, text) {
    this[key] = text
  },
  removeItem(key) {
    delete this[key]
  },
}

test.each([
  { edition: 'OA', left: 'token' },
  { edition: 'PROJECT', left: undefined },
])('the office hears of a logout in the edition $edition; without a network the phone keeps: $left', async it => {
  vi.resetModules()
  vi.stubEnv('VITE_EDITION', it.edition)
  vi.stubGlobal('localStorage', Object.create(methods))
  relaunch.mockClear()
  const { logOut } = await import('./logout')
  const { sendWith } = await import('~/model/api/service')
  const { storage } = await import('~/app/frame/storage')
  const { TransferError } = await import('~/app/frame/http')
  const heard: unknown[] = []
  sendWith((_, path) => {
    heard.push([path, storage.get('token')])
    return Promise.reject(new TransferError('network'))
  })
  storage.set('token', 'token')
  await logOut()
  expect(heard).toEqual([['api/v1/wx/quit/login', 'token']])
  expect([storage.get('token'), relaunch.mock.calls.length]).toEqual([it.left, it.left ? 0 : 1])
  vi.unstubAllEnvs()
})
