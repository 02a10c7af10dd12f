import { expect, test } from 'vitest'
import { cloudDiskApi } from '~/model/api'
import { diskOffice, member, other, owner, stranger } from '~/tests/diskOffice'

const { office, idOf, opens, spaceOf, inFolder, put } = diskOffice()

test('a guest whom a member has brought reads the space, also where the owner works with nobody of their company', async () => {
  const [host, between, guest] = [owner, '13800000005', stranger]
  const space = await spaceOf(host, '外请嘉宾', between)
  const bring = (who: string) =>
    office().ask(who, () =>
      cloudDiskApi.setSpaceMember(
        space,
        [host, between, guest].map(mobile => ({ memberId: idOf(mobile) })),
      ),
    )
  expect((await bring(host)).msg).toContain('已不在组织机构中')
  expect((await bring(between)).code).toBe(0)
  const file = await put(host, space, '流程.pdf')
  expect([(await inFolder(guest, space)).length, await opens(guest, file.url)]).toEqual([1, true])
})

test('a list of members keeps what others changed while its picker stood open, and one sent back as it came changes nothing', async () => {
  const [host, guest, late] = ['13800000001', member, other]
  const space = await spaceOf(host, '排期', guest)
  const members = async () =>
    (await office().ask(host, () => cloudDiskApi.getSpaceDetail(space))).data.members!.map(({ memberId }) => memberId)
  const list = (wanted: string[], opened: string[]) =>
    wanted.map((mobile, at) => ({ memberId: idOf(mobile), type: 4, ...(at ? {} : { opened: opened.map(idOf) }) }))
  const send = (who: string, ...lists: [wanted: string[], opened: string[]]) =>
    office().ask(who, () => cloudDiskApi.setSpaceMember(space, list(...lists)))
  const sendFile = (...lists: [wanted: string[], opened: string[]]) =>
    office().ask(host, () => cloudDiskApi.setSpaceFileMember(pay.id, list(...lists)))
  expect((await send(guest, [host, guest, late], [host, guest])).code).toBe(0)
  expect((await send(host, [host, guest, '13800000005'], [host, guest])).code).toBe(0)
  expect(await members()).toEqual([host, guest, late, '13800000005'].map(idOf))
  // Whoever has been removed meanwhile doesn't come back with an older list.
  await send(host, [host, guest, '13800000005'], [host, guest, late, '13800000005'])
  expect((await send(guest, [host, guest, late, '13800000005'], [host, guest, late, '13800000005'])).code).toBe(0)
  expect(await members()).toEqual([host, guest, '13800000005'].map(idOf))

  const pay = await put(host, space, '薪酬.pdf')
  await sendFile([host, guest], [host, guest, '13800000005'])
  for (const who of [guest, '13800000005']) await office().ask(who, () => cloudDiskApi.membereExit(space))
  await office().ask(host, () => cloudDiskApi.setSpaceFileMember(pay.id, [{ memberId: idOf(host) }]))
  await send(host, [host, late], [host])
  expect([await opens(late, pay.url), await inFolder(late, space)]).toEqual([false, []])

  // Neither does a list that was empty, and is sent back so after a colleague has opened the file to all.
  await sendFile([host, late], [host])
  expect((await office().ask(host, () => cloudDiskApi.setSpaceFileMember(pay.id, [{ opened: [] }]))).code).toBe(0)
  expect(await opens(late, pay.url)).toBe(true)
})

test('hundreds of colleagues come into a space at once, and of them nobody who has left', async () => {
  const { staff, store } = office().office
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(other) })!
  const mobiles = Array.from({ length: 120 }, (_, at) => `${15_100_000_000 + at}`)
  store.atomic(() => {
    for (const mobile of mobiles) staff.memberships.add({ ...place, userId: staff.addAccount({ mobile }).id })
  })
  const id = await spaceOf(other, '全员资料', ...mobiles)
  const { members } = (await office().ask(other, () => cloudDiskApi.getSpaceDetail(id))).data
  expect(members).toHaveLength(121)
  staff.memberships.remove(staff.memberships.first({ userId: idOf(mobiles[119]) })!.id)
  const people = [other, ...mobiles].map(mobile => ({ memberId: idOf(mobile) }))
  const another = await spaceOf(other, '另一个')
  expect(await office().ask(other, () => cloudDiskApi.setSpaceMember(another, people))).toMatchObject({
    msg: '所选人员已不在组织机构中，请重新选择',
  })
})
