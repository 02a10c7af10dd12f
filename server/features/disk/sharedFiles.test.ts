import { expect, test } from 'vitest'
import { cloudDiskApi } from '~/model/api'
import { diskOffice, member, other, owner } from '~/tests/diskOffice'

const { office, idOf, opens, spaceOf, put } = diskOffice()

test('a share opens its one file until it is closed, or the file removed', async () => {
  const own = (
    await office().ask(owner, () => cloudDiskApi.getSpaceListMe({ diskType: 1, spaceType: 1, partyBuildingType: -1 }))
  ).data.records[0].id
  const [file, secret] = [await put(owner, own, '方案.pdf'), await put(owner, own, '日记.pdf')]
  const share = (id: number) =>
    office().ask(owner, () =>
      cloudDiskApi.fileShare({
        cloudDiskFileId: id,
        url: '/files/other/x',
        name: 'x',
        members: [{ memberId: idOf(member) }],
      }),
    )
  const mine = async () =>
    (await office().ask(member, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0 }))).data.records
  expect((await share(file.id)).code).toBe(0)
  const [{ id, url, name }] = await mine()
  expect([url, name, await opens(member, url), await opens(member, secret.url), await opens(other, url)]).toEqual([
    file.url,
    '方案.pdf',
    true,
    false,
    false,
  ])
  expect(
    (
      await office().ask(member, () =>
        cloudDiskApi.fileShare({ cloudDiskFileId: file.id, members: [{ memberId: idOf(other) }] }),
      )
    ).msg,
  ).toBe('权限不足')
  await office().ask(member, () => cloudDiskApi.readfileShare(id))
  expect((await office().ask(owner, () => cloudDiskApi.getfileShareMeDateil(id))).data).toMatchObject({
    readQuantity: 1,
    noReadQuantity: 0,
  })
  await office().ask(owner, () => cloudDiskApi.cancelfileShare(id))
  expect([await mine(), await opens(member, url)]).toEqual([[], false])
  await share(file.id)
  await office().ask(owner, () => cloudDiskApi.delSpaceFile(file.id))
  expect([await mine(), await opens(member, url), await opens(owner, url)]).toEqual([[], false, false])
})

test('what somebody has forwarded out of a space closes while they are out of it, and opens again with their return', async () => {
  const space = await spaceOf(owner, '剧照', member)
  const file = await put(owner, space, '定妆.pdf')
  const share = { cloudDiskFileId: file.id, members: [{ memberId: idOf(other) }] }
  expect((await office().ask(member, () => cloudDiskApi.fileShare(share))).code).toBe(0)
  const seen = async () => [
    (await office().ask(other, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0 }))).data.records.length,
    (await office().ask(member, () => cloudDiskApi.getfileShareListMe({ isCancel: 0 }))).data.records.length,
    await opens(other, file.url),
  ]
  const before = await seen()
  expect(before[2]).toBe(true)
  const members = (...people: string[]) =>
    office().ask(owner, () =>
      cloudDiskApi.setSpaceMember(
        space,
        people.map(who => ({ memberId: idOf(who) })),
      ),
    )
  await members(owner)
  expect(await seen()).toEqual([Number(before[0]) - 1, Number(before[1]) - 1, false])
  await members(owner, member)
  expect(await seen()).toEqual(before)
})

test('a super administrator reads who has opened their file, also for a company in which they have no place', async () => {
  const [admin, reader] = ['13800000007', '13900000001']
  const company = office().office.staff.organizationsOf(idOf(member))[0].id
  const own = (
    await office().ask(admin, () => cloudDiskApi.getSpaceListMe({ diskType: 1, spaceType: 1, partyBuildingType: -1 }))
  ).data.records[0].id
  const file = await put(admin, own, '章程.pdf')
  const share = { cloudDiskFileId: file.id, members: [{ memberId: idOf(reader) }] }
  expect((await office().ask(admin, () => cloudDiskApi.fileShare(share), company)).code).toBe(0)
  const [{ id }] = (await office().ask(admin, () => cloudDiskApi.getfileShareListMe({ isCancel: 0 }))).data.records
  await office().ask(reader, () => cloudDiskApi.readfileShare(id))
  expect((await office().ask(admin, () => cloudDiskApi.getfileShareMeDateil(id))).data).toMatchObject({
    readQuantity: 1,
    memberDetails: [{ memberId: idOf(reader) }],
  })
})
