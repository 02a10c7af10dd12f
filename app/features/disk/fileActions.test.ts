import { expect, test, vi } from 'vitest'
import type { CloudDiskFile } from '~/model/records/disk'

vi.mock('~/app/frame/pages', () => ({ openPage() {}, relaunch() {}, usePage() {}, topPage() {} }))
vi.mock('~/app/common/openDocuments', () => ({ saveToPhone() {} }))
vi.mock('~/app/frame/dialogs', async original => ({ ...(await original()), choose: async () => 0, toast() {} }))
const gone: unknown[] = []
vi.mock('~/model/api', () => ({
  cloudDiskApi: { delSpaceFile: async (id: number) => (gone.push(id), { code: 0, msg: '', data: null }) },
}))
const { settle } = await import('./fileActions')

test('a file is removed while the list is still read after the last one', async () => {
  const remove = (id: number, removed: () => unknown) =>
    settle({ id, isDir: 0, isOwner: 1, isEmpty: 1 } as CloudDiskFile, { sheet: ['移除'], removed })
  void remove(1, () => new Promise(() => {}))
  await vi.waitFor(() => expect(gone).toEqual([1]))
  await remove(2, () => {})
  expect(gone).toEqual([1, 2])
})
