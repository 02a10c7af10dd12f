/*
 * Runs the download list over stubbed storage, network and files. The first two tests share one
 * copy of the module, the third opens fresh copies over the same storage; the project ids 1, 2 and
 * 3 keep their groups apart.
 */
import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'

// Both stubs must stand before the import: the module reads storage and adds its listener while it
// loads.
vi.stubGlobal('localStorage', phoneStorage())
vi.stubGlobal('addEventListener', () => {})
/**
 * A test may put a pending promise here to hold downloads under way.
 */
let arrives = Promise.resolve()
vi.mock('~/app/common/request', () => ({
  download: async () => {
    await arrives
    return { status: 200, data: new Blob(['%PDF']), name: 'plan.pdf' }
  },
}))
vi.mock('~/app/frame/files', () => ({ keepFile: (_: Blob, name: string) => `local://1/${name}` }))
// What shows files needs a browser.
for (const part of [
  'vant/es/popup/style',
  '~/app/frame/dialogs',
  '~/app/frame/pages',
  '~/app/common/finishedLesson',
  '~/app/common/openedFiles',
  '~/app/features/viewers/loadPdf',
])
  vi.doMock(part, () => ({ keepViewer: async () => {} }))
/**
 * Fresh modules have their own lists and running downloads, as a second window would, while the
 * stubbed storage stays shared.
 */
const open = async () => {
  vi.resetModules()
  return (await import('./downloads')).downloads
}
const downloads = await open()

test('a document that was renamed without its ending can still be opened once it is here', async () => {
  downloads.add(
    [{ fileName: '计划 2026.12', contentType: 'application/pdf', url: '/files/x/plan.pdf' }],
    1,
    '新年音乐会',
  )
  await vi.waitFor(() => expect(downloads.state.done).toHaveLength(1))
  expect(downloads.state.done[0].arr).toMatchObject([{ fileName: '计划 2026.12', url: 'local://1/计划 2026.12.pdf' }])
})

test('those that are removed while they come leave their places to the next', async () => {
  let arrive = () => {}
  arrives = new Promise(resolve => (arrive = resolve))
  const file = (name: string) => ({ fileName: name, contentType: 'image/png', url: `/files/x/${name}` })
  downloads.add(['1.png', '2.png', '3.png', '4.png'].map(file), 2, '春季巡演')
  // Three of the four are being fetched and 4.png waits. Once they arrive, each finds its entry
  // gone, frees its place and lets 4.png start.
  const [{ arr }] = downloads.state.queue
  for (const entry of arr.slice(0, 3)) downloads.remove('queue', entry)
  arrive()
  await vi.waitFor(() => expect(downloads.state.queue).toEqual([]))
  expect(downloads.state.done.find(({ projectId }) => projectId === 2)?.arr).toMatchObject([{ fileName: '4.png' }])
})

test('each window adds to what the other has: nothing that has arrived leaves the list', async () => {
  localStorage.setItem(
    'office.accomplishList',
    JSON.stringify([
      {
        projectName: '庙会',
        projectId: 3,
        unfold: false,
        updateTime: 5,
        arr: [{ key: 'old', fileName: '0.png', date: 5 }],
      },
    ]),
  )
  // Both are opened before either adds, and the stubbed listener tells neither of the other's
  // writes.
  const windows = [await open(), await open()]
  for (const [at, { add, state }] of windows.entries()) {
    add([{ fileName: `${at + 1}.png`, contentType: 'image/png', url: `/files/x/${at}` }], 3, '庙会')
    await vi.waitFor(() => expect(state.queue).toEqual([]))
  }
  const group = (await open()).state.done.find(({ projectId }) => projectId === 3)
  // New arrivals copy these two from the group that is there, so 5 stays the time.
  expect(group).toMatchObject({ unfold: false, updateTime: 5 })
  expect(group?.arr.map(({ fileName }) => fileName).sort()).toEqual(['0.png', '1.png', '2.png'])
})
