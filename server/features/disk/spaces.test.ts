import { expect, test } from 'vitest'
import { cloudDiskApi } from '~/model/api'
import type { CloudDiskMember } from '~/model/records/disk'
import { getFormattedDate } from '~/model/rules/dates'
import { diskOffice, member, owner, stranger } from '~/tests/diskOffice'
import { kind } from '../../core/data/records'

const { office, idOf, opens, spaceOf, inFolder, put } = diskOffice()

test('of members of one name each says where they work, guests also for which company', async () => {
  const [host, twin, guest] = ['13800000005', member, stranger]
  const { staff } = office().office
  const names = [twin, guest].map(who => [idOf(who), office().account(who).name] as const)
  for (const [id] of names) staff.accounts.change(id, { name: office().account(host).name })
  const space = await spaceOf(host, '同名的人', twin, guest)
  const { members } = (await office().ask(host, () => cloudDiskApi.getSpaceDetail(space))).data as {
    members: CloudDiskMember[]
  }
  for (const [id, name] of names) staff.accounts.change(id, { name })
  expect(new Set(members.map(({ memberName }) => memberName)).size).toBe(1)
  const [own, other, foreign] = members
  expect([own.departmentName !== other.departmentName, own.organizationName, other.organizationName]).toEqual([
    true,
    undefined,
    undefined,
  ])
  expect(foreign.organizationName).toBe(staff.organizationsOf(idOf(guest))[0].name)
})

test('the cover of an album shows its newest pictures, and none that is closed to whoever looks', async () => {
  await office().ask(owner, () =>
    cloudDiskApi.createShareSpace({ diskType: 2, spaceType: 2, partyBuildingType: -1, name: '首演' }),
  )
  const albums = async (who: string) =>
    (await office().ask(who, () => cloudDiskApi.getSpaceList({ diskType: 2, partyBuildingType: -1 }))).data.records
  const [{ id }] = await albums(owner)
  await office().ask(owner, () =>
    cloudDiskApi.setSpaceMember(
      id,
      [owner, member].map(mobile => ({ memberId: idOf(mobile) })),
    ),
  )
  for (const at of [1, 2, 3, 4, 5]) await put(owner, id, `${at}.jpg`)
  const covers = async (who: string) => (await albums(who))[0].files!.map(({ name }) => name)
  expect(await covers(member)).toEqual(['5.jpg', '4.jpg', '3.jpg', '2.jpg'])
  const [newest] = await inFolder(owner, id)
  await office().ask(owner, () => cloudDiskApi.setSpaceFileMember(newest.id, [{ memberId: idOf(owner) }]))
  expect([await covers(owner), await covers(member)]).toEqual([
    ['5.jpg', '4.jpg', '3.jpg', '2.jpg'],
    ['4.jpg', '3.jpg', '2.jpg', '1.jpg'],
  ])
})

test('a guest from a sister company leaves a space with their own company', async () => {
  const [host, guest] = ['13800000005', stranger]
  const space = await spaceOf(host, '联合演出', guest)
  const file = await put(host, space, '分工.pdf')
  expect(await opens(guest, file.url)).toBe(true)
  const { staff } = office().office
  for (const { id } of staff.memberships.find({ userId: idOf(guest) })) staff.memberships.remove(id)
  expect([
    await opens(guest, file.url),
    (await office().ask(host, () => cloudDiskApi.getSpaceDetail(space))).data.members!.length,
  ]).toEqual([false, 1])
})

test('whoever has left one of two companies today finds the albums of the other one', async () => {
  const { staff } = office().office
  const [{ id: here }] = staff.organizationsOf(idOf(owner))
  const there = staff.organizations.add({ name: '另一家', parentId: null }).id
  const { id: _, ...place } = staff.membership(idOf(owner), here)!
  const userId = staff.addAccount({ mobile: '15200000009', name: '两边的' }).id
  for (const organizationId of [here, there]) staff.memberships.add({ ...place, userId, organizationId, roles: [] })
  const album = (name: string, organizationId: number, ownerId: number) =>
    kind(office().office.store, 'disk space').add({
      ...{ name, organizationId, ownerId, diskType: 2, spaceType: 2, partyBuildingType: -1 },
      members: [ownerId, userId],
    })
  album('这边的相册', here, idOf(owner))
  album('那边的相册', there, userId)
  staff.endPlace(staff.membership(userId, here)!, { heldUntil: getFormattedDate() })
  const list = await office().as('15200000009')('GET', 'cloud/disk/list/member/me?diskType=2')
  expect(list).toMatchObject({ code: 0, data: { total: 1, records: [{ name: '那边的相册' }] } })
})
