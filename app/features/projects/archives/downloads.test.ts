import { expect, test, vi } from 'vitest'

const kept = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => kept.get(key) ?? null,
  setItem: (key: string, text: string) => kept.set(key, text),
  removeItem: (key: string) => kept.delete(key),
})
vi.mock('~/app/common/request', () => ({
  download: async () => ({ status: 200, data: new Blob(['%PDF']), name: 'plan.pdf' }),
}))
vi.mock('~/app/frame/files', () => ({ keepFile: (_: Blob, name: string) => `local://1/${name}` }))
// What shows files needs a browser.
for (const part of [
  'vant/es/popup/style',
  '~/app/frame/dialogs',
  '~/app/frame/pages',
  '~/app/common/finishedLesson',
  '~/app/common/openedFiles',
  '~/app/features/viewers/pdf',
])
  vi.doMock(part, () => ({ keepViewer: async () => {} }))
const { downloads } = await import('./downloads')

test('a document that was renamed without its ending can still be opened once it is here', async () => {
  downloads.add(
    [{ fileName: '计划 2026.12', contentType: 'application/pdf', url: '/files/x/plan.pdf' }],
    1,
    '新年音乐会',
  )
  await vi.waitFor(() => expect(downloads.state.done).toHaveLength(1))
  expect(downloads.state.done[0].arr).toMatchObject([{ fileName: '计划 2026.12', url: 'local://1/计划 2026.12.pdf' }])
})
