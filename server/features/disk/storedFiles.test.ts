import { expect, test } from 'vitest'
import { cloudDiskApi, noticeApi } from '~/model/api'
import { getFormattedDate } from '~/model/rules/dates'
import { diskOffice, member, other } from '~/tests/diskOffice'

const { office, idOf, opens, spaceOf, inFolder, put } = diskOffice()

test('the last member’s space goes to a manager, who hears of it; one with a closed folder to whom it is open; what they have shared ends', async () => {
  const [boss, leaver, reader] = ['13800000001', '13800000005', '13800000003']
  const team = await spaceOf(leaver, '场地谈判', reader, other)
  const limits = await put(leaver, team, '底价', -1, 1)
  await office().ask(leaver, () => cloudDiskApi.setSpaceFileMember(limits.id, [{ memberId: idOf(other) }]))
  const space = await spaceOf(leaver, '票务合同')
  const file = await put(leaver, space, '场地合同.pdf')
  await office().ask(leaver, () =>
    cloudDiskApi.fileShare({ cloudDiskFileId: file.id, members: [{ memberId: idOf(reader) }] }),
  )
  const mine = async () =>
    (await office().ask(reader, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0 }))).data.total
  expect([await mine(), await opens(reader, file.url)]).toEqual([1, true])
  const { staff } = office().office
  staff.memberships.remove(staff.membership(idOf(leaver), staff.organizationsOf(idOf(boss))[0].id)!.id)
  expect([await mine(), await opens(reader, file.url), await opens(boss, file.url)]).toEqual([0, false, true])
  expect((await office().ask(boss, () => cloudDiskApi.getSpaceDetail(space))).data).toMatchObject({
    isOwner: 1,
    members: [{ memberId: idOf(boss) }],
  })
  const [told] = (await office().ask(boss, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records
  expect(told.name).toMatch(/^宋嘉宁已离职，共享空间.*“票务合同”由您接管$/)
  expect((await office().ask(other, () => cloudDiskApi.getSpaceDetail(team))).data.isOwner).toBe(1)
  expect(await inFolder(reader, team)).toEqual([])
})

test('whom a colleague asks in again, into a company that they had left, stays when they leave yet another one', async () => {
  const { staff } = office().office
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(member) })!
  const [one, another, third] = ['旧东家', '新东家', '兼职'].map(
    name => staff.organizations.add({ name, parentId: null }).id,
  )
  const person = (mobile: string, ...companies: number[]) => {
    const { id: userId } = staff.addAccount({ mobile })
    for (const organizationId of companies) staff.memberships.add({ ...place, userId, organizationId })
    return mobile
  }
  const host = person('15200000001', one, another)
  const guest = person('15200000002', one, another, third)
  const placeIn = (company: number) => staff.membership(idOf(guest), company)!.id
  const leave = (company: number) => staff.memberships.remove(placeIn(company))
  leave(one)
  const space = await spaceOf(host, '交接资料', guest)
  staff.endPlace(staff.membership(idOf(guest), third)!, { heldUntil: getFormattedDate() })
  expect((await office().ask(guest, () => cloudDiskApi.getSpaceDetail(space))).code, 'until midnight').toBe(0)
  for (const seeTo of staff.undone('9999')) seeTo()
  expect((await office().ask(guest, () => cloudDiskApi.getSpaceDetail(space))).code).toBe(0)
  leave(another)
  expect((await office().ask(host, () => cloudDiskApi.getSpaceDetail(space))).data.members).toHaveLength(1)
})
