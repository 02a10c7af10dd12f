import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'

const relaunch = vi.hoisted(() => vi.fn())
vi.mock('~/app/frame/pages', () => ({ relaunch }))
vi.mock('~/app/frame/dialogs', () => ({ showLoading: () => () => {} }))
vi.mock('~/app/im', () => ({ client: { disconnect() {} } }))

test.each([
  { edition: 'OA', left: 'token' },
  { edition: 'PROJECT', left: undefined },
])('the office hears of a logout in the edition $edition; without a network the phone keeps: $left', async it => {
  vi.resetModules()
  vi.stubEnv('VITE_EDITION', it.edition)
  vi.stubGlobal('localStorage', phoneStorage())
  vi.stubGlobal('sessionStorage', phoneStorage())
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

test.each(['another person', 'the same one in another company'])(
  'nobody reads what was told to whoever used the phone before: %s',
  async next => {
    vi.resetModules()
    vi.stubGlobal('localStorage', phoneStorage())
    vi.stubGlobal('sessionStorage', phoneStorage())
    const { endSession, switched } = await import('./session')
    const { unreadNotices, waitsHere } = await import('./unreadNotices')
    const { setTheme } = await import('./theme')
    const { storage } = await import('~/app/frame/storage')
    setTheme('themeproject')
    unreadNotices.value = { count: 3, open: 3, newest: '工资条已发放' }
    waitsHere.value = 2
    if (next === 'another person') endSession()
    else {
      void switched({ roles: [], userId: 1 }, 2)
      expect(storage.get('primarytype'), 'the colours that they have chosen').toBe('themeproject')
    }
    expect([unreadNotices.value.newest, waitsHere.value]).toEqual(['', 0])
  },
)
