import { afterAll, beforeAll, expect, test } from 'vitest'
import { cloudDiskApi, noticeApi } from '~/model/api'
import type { CloudDiskMember } from '~/model/records/disk'
import { openTestOffice } from '~/tests/office'
import { type Right, rightOf } from './rights'

const [owner, member, other, stranger] = ['13800000002', '13800000003', '13800000004', '13900000022']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const idOf = (mobile: string) => office.account(mobile).id
const upload = async (who: string, name = '合同.pdf', bizCode = '10102') => {
  const body = new FormData()
  body.append('bizCode', bizCode)
  body.append('file', new Blob([`bytes of ${name}`]), name)
  const reply = await fetch(`${office.address}/api/v1/attachment/upload`, {
    method: 'POST',
    headers: { authorization: `Bearer ${office.token(who)}` },
    body,
  })
  return (await reply.json()).data as { id: number; url: string; name: string }
}
const opens = async (who: string, url: string) => (await fetch(office.address + url, { headers: office.pass(who) })).ok

const spaceOf = async (who: string, name: string, ...members: string[]) => {
  await office.ask(who, () => cloudDiskApi.createShareSpace({ diskType: 1, spaceType: 2, partyBuildingType: -1, name }))
  const [space] = (
    await office.ask(who, () => cloudDiskApi.getSpaceList({ diskType: 1, spaceType: 2, partyBuildingType: -1 }))
  ).data.records
  await office.ask(who, () =>
    cloudDiskApi.setSpaceMember(
      space.id,
      [who, ...members].map(mobile => ({ userId: idOf(mobile), memberId: idOf(mobile) })),
    ),
  )
  return space.id as number
}
const inFolder = async (who: string, cloudDiskId: number, parentId = -1) =>
  (await office.ask(who, () => cloudDiskApi.getSpaceFileListMe({ cloudDiskId, parentId, pageSize: 20 }))).data
    ?.records ?? []
const put = async (who: string, cloudDiskId: number, name: string, parentId = -1, isDir = 0) => {
  const file = isDir ? { name } : await upload(who, name)
  await office.ask(who, () => cloudDiskApi.addSpaceFile({ cloudDiskId, files: [{ ...file, parentId, isDir }] }))
  return (await inFolder(who, cloudDiskId, parentId)).find(entry => entry.name === name)!
}

test('one function says what somebody may do', () => {
  const [me, you] = [{ id: 1, isManager: false }, 2]
  const own = { ownerId: 1, spaceType: 1, partyBuildingType: -1, members: [1] }
  const shared = { ownerId: 2, spaceType: 2, partyBuildingType: -1, members: [2, 1] }
  const left = { ...shared, members: [2] }
  const party = { ownerId: 0, spaceType: 2, partyBuildingType: 1, members: [] }
  const by = (creatorId: number, ...members: number[]) => ({ creatorId, ...(members.length ? { members } : {}) })
  const table: [right: Right, ...asked: Parameters<typeof rightOf>][] = [
    [3, me, own],
    [0, me, { ...own, ownerId: 2, members: [2] }, [by(2)]],
    [1, me, { ...own, ownerId: 2, members: [2] }, [by(2)], { isShared: true }],
    [2, me, shared],
    [2, me, shared, [by(you)]],
    [3, me, shared, [by(1)]],
    [3, me, { ...shared, ownerId: 1 }, [by(you, you)]],
    [0, me, shared, [by(you, you)]],
    [2, me, shared, [by(you, you, 1)]],
    [3, me, shared, [by(1, 1)]],
    [1, me, shared, [by(you, you)], { isShared: true }],
    [0, me, shared, [by(you, you), by(1)]],
    [0, me, shared, [by(you, you), by(you, you, 1)]],
    [0, me, left, [by(you, you, 1)]],
    [0, me, left, [by(1)]],
    [1, me, party, [by(you)]],
    [3, { id: 1, isManager: true }, party],
  ]
  for (const [at, [right, ...asked]] of table.entries()) expect(rightOf(...asked), `case ${at}`).toBe(right)
})

test('a closed folder is there for its people alone, in lists, in searches and by its address', async () => {
  const space = await spaceOf(owner, '舞美资料', member, other)
  const folder = await put(owner, space, '报价', -1, 1)
  const file = await put(owner, space, '灯光报价.pdf', folder.id)
  expect(file).toMatchObject({ contentType: 'application/pdf', isOwner: 1, creatorId: idOf(owner) })
  const found = async (who: string) =>
    (
      await office.ask(who, () =>
        cloudDiskApi.getSpaceFileListMe({ name: '灯光报价', isDir: 0, partyBuildingType: -1 }),
      )
    ).data.total
  const reads = async (who: string) => [
    (await inFolder(who, space)).length,
    (await inFolder(who, space, folder.id)).length,
    await found(who),
    await opens(who, file.url),
  ]
  expect([await reads(member), await reads(other), await reads(stranger)]).toEqual([
    [1, 1, 1, true],
    [1, 1, 1, true],
    [0, 0, 0, false],
  ])

  const named = (...who: string[]) =>
    who.map(mobile => ({ memberId: idOf(mobile), memberName: office.account(mobile).name, type: 4 }))
  expect((await office.ask(member, () => cloudDiskApi.setSpaceFileMember(folder.id, named(member)))).msg).toBe(
    '权限不足',
  )
  expect((await office.ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(stranger)))).msg).toContain(
    '不是空间成员，请使用转发',
  )
  expect((await office.ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(member)))).code).toBe(0)
  expect([await reads(member), await reads(other)]).toEqual([
    [1, 1, 1, true],
    [0, 0, 0, false],
  ])
  await office.ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(owner, member, other)))
  expect(await reads(other)).toEqual([1, 1, 1, true])

  // What the page shows can be sent back, also after somebody named has left the space.
  await office.ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(owner, member)))
  await office.ask(member, () => cloudDiskApi.membereExit(space))
  expect(await reads(member)).toEqual([0, 0, 0, false])
  const { members = [], spaceMembers } = (await office.ask(owner, () => cloudDiskApi.getSpaceFileDetail(folder.id)))
    .data
  expect(members).toMatchObject([{ memberId: idOf(owner) }])
  // The picker offers those alone who can be chosen.
  expect(spaceMembers).toMatchObject([{ memberId: idOf(owner) }, { memberId: idOf(other) }])
  expect(
    (await office.ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, [...members, ...named(other)]))).code,
  ).toBe(0)
  expect(await reads(other)).toEqual([1, 1, 1, true])
})

test('a search in a space finds files in all its folders, without a word too, and with names as long as those of uploads', async () => {
  const space = await spaceOf(owner, '档案')
  const folder = await put(owner, space, '往年', -1, 1)
  const long = `${'演出设备租赁采购合同'.repeat(19)}.pdf`
  expect(await put(owner, space, long, folder.id)).toMatchObject({ name: long })
  const found = async (word: string) =>
    (
      await office.ask(owner, () => cloudDiskApi.getSpaceFileListParty({ cloudDiskId: space, name: word, isDir: 0 }))
    ).data.records.map(({ name }) => name)
  expect([await found('租赁'), await found('')]).toEqual([[long], [long]])
})

test('of members of one name each says where they work, guests also for which company', async () => {
  const [host, twin, guest] = ['13800000005', member, stranger]
  const { staff } = office.office
  const names = [twin, guest].map(who => [idOf(who), office.account(who).name] as const)
  for (const [id] of names) staff.accounts.change(id, { name: office.account(host).name })
  const space = await spaceOf(host, '同名的人', twin, guest)
  const { members } = (await office.ask(host, () => cloudDiskApi.getSpaceDetail(space))).data as {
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

test('a guest whom a member has brought reads the space, also where the owner works with nobody of their company', async () => {
  const [host, between, guest] = [owner, '13800000005', stranger]
  const space = await spaceOf(host, '外请嘉宾', between)
  const bring = (who: string) =>
    office.ask(who, () =>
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

test('a guest from a sister company leaves a space with their own company', async () => {
  const [host, guest] = ['13800000005', stranger]
  const space = await spaceOf(host, '联合演出', guest)
  const file = await put(host, space, '分工.pdf')
  expect(await opens(guest, file.url)).toBe(true)
  const { staff } = office.office
  for (const { id } of staff.memberships.find({ userId: idOf(guest) })) staff.memberships.remove(id)
  expect([
    await opens(guest, file.url),
    (await office.ask(host, () => cloudDiskApi.getSpaceDetail(space))).data.members!.length,
  ]).toEqual([false, 1])
})

test('the cover of an album shows its newest pictures, and none that is closed to whoever looks', async () => {
  await office.ask(owner, () =>
    cloudDiskApi.createShareSpace({ diskType: 2, spaceType: 2, partyBuildingType: -1, name: '首演' }),
  )
  const albums = async (who: string) =>
    (await office.ask(who, () => cloudDiskApi.getSpaceList({ diskType: 2, partyBuildingType: -1 }))).data.records
  const [{ id }] = await albums(owner)
  await office.ask(owner, () =>
    cloudDiskApi.setSpaceMember(
      id,
      [owner, member].map(mobile => ({ memberId: idOf(mobile) })),
    ),
  )
  for (const at of [1, 2, 3, 4, 5]) await put(owner, id, `${at}.jpg`)
  const covers = async (who: string) => (await albums(who))[0].files!.map(({ name }) => name)
  expect(await covers(member)).toEqual(['5.jpg', '4.jpg', '3.jpg', '2.jpg'])
  const [newest] = await inFolder(owner, id)
  await office.ask(owner, () => cloudDiskApi.setSpaceFileMember(newest.id, [{ memberId: idOf(owner) }]))
  expect([await covers(owner), await covers(member)]).toEqual([
    ['5.jpg', '4.jpg', '3.jpg', '2.jpg'],
    ['4.jpg', '3.jpg', '2.jpg', '1.jpg'],
  ])
})

test('a share opens its one file until it is closed, or the file removed', async () => {
  const own = (
    await office.ask(owner, () => cloudDiskApi.getSpaceListMe({ diskType: 1, spaceType: 1, partyBuildingType: -1 }))
  ).data.records[0].id
  const [file, secret] = [await put(owner, own, '方案.pdf'), await put(owner, own, '日记.pdf')]
  const share = (id: number) =>
    office.ask(owner, () =>
      cloudDiskApi.fileShare({
        cloudDiskFileId: id,
        url: '/files/other/x',
        name: 'x',
        members: [{ memberId: idOf(member) }],
      }),
    )
  const mine = async () =>
    (await office.ask(member, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0 }))).data.records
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
      await office.ask(member, () =>
        cloudDiskApi.fileShare({ cloudDiskFileId: file.id, members: [{ memberId: idOf(other) }] }),
      )
    ).msg,
  ).toBe('权限不足')
  await office.ask(member, () => cloudDiskApi.readfileShare(id))
  expect((await office.ask(owner, () => cloudDiskApi.getfileShareMeDateil(id))).data).toMatchObject({
    readQuantity: 1,
    noReadQuantity: 0,
  })
  await office.ask(owner, () => cloudDiskApi.cancelfileShare(id))
  expect([await mine(), await opens(member, url)]).toEqual([[], false])
  await share(file.id)
  await office.ask(owner, () => cloudDiskApi.delSpaceFile(file.id))
  expect([await mine(), await opens(member, url), await opens(owner, url)]).toEqual([[], false, false])
})

test('what somebody has forwarded out of a space closes while they are out of it, and opens again with their return', async () => {
  const space = await spaceOf(owner, '剧照', member)
  const file = await put(owner, space, '定妆.pdf')
  const share = { cloudDiskFileId: file.id, members: [{ memberId: idOf(other) }] }
  expect((await office.ask(member, () => cloudDiskApi.fileShare(share))).code).toBe(0)
  const seen = async () => [
    (await office.ask(other, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0 }))).data.records.length,
    (await office.ask(member, () => cloudDiskApi.getfileShareListMe({ isCancel: 0 }))).data.records.length,
    await opens(other, file.url),
  ]
  const before = await seen()
  expect(before[2]).toBe(true)
  const members = (...people: string[]) =>
    office.ask(owner, () =>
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

test('nobody removes what is of others, puts in foreign files, or throws people out of spaces that aren’t theirs', async () => {
  const space = await spaceOf(owner, '巡演', member, other)
  const folder = await put(member, space, '行程', -1, 1)
  const [mine, theirs] = [
    await put(member, space, '车票.pdf', folder.id),
    await put(other, space, '酒店.pdf', folder.id),
  ]
  expect((await office.ask(member, () => cloudDiskApi.delSpaceFile(folder.id))).msg).toBe(
    '文件夹内有他人的文件，无法移除',
  )
  expect((await office.ask(member, () => cloudDiskApi.delSpaceFileALL({ ids: [mine.id, theirs.id] }))).msg).toBe(
    '只能删除自己上传的图片',
  )
  expect(await inFolder(owner, space, folder.id)).toHaveLength(2)
  expect((await office.ask(member, () => cloudDiskApi.setSpaceMember(space, [{ memberId: idOf(member) }]))).msg).toBe(
    '只有空间所有者可以移除成员',
  )
  expect((await office.ask(member, () => cloudDiskApi.delShareSpace(space))).msg).toBe('权限不足')

  const file = await upload(owner)
  const add = (who: string) =>
    office.ask(who, () =>
      cloudDiskApi.addSpaceFile({ cloudDiskId: space, files: [{ ...file, parentId: -1, isDir: 0 }] }),
    )
  expect((await add(member)).msg).toBe('附件不存在，请重新上传')
  expect([(await add(owner)).code, (await add(owner)).code, (await inFolder(owner, space)).length]).toEqual([0, 0, 2])

  // The owner leaves the company: who has been there longest takes over.
  const { staff } = office.office
  const place = staff.membership(idOf(owner), staff.organizationsOf(idOf(owner))[0].id)!
  staff.memberships.remove(place.id)
  expect((await office.ask(member, () => cloudDiskApi.getSpaceDetail(space))).data).toMatchObject({
    ownerId: idOf(member),
    isOwner: 1,
  })
  expect((await office.ask(member, () => cloudDiskApi.delSpaceFile(folder.id))).code).toBe(0)
  expect((await inFolder(member, space)).map(({ name }) => name)).toEqual(['合同.pdf'])
})

test('a list of members keeps what others changed while its picker stood open, and one sent back as it came changes nothing', async () => {
  const [host, guest, late] = ['13800000001', member, other]
  const space = await spaceOf(host, '排期', guest)
  const members = async () =>
    (await office.ask(host, () => cloudDiskApi.getSpaceDetail(space))).data.members!.map(({ memberId }) => memberId)
  const list = (wanted: string[], opened: string[]) =>
    wanted.map((mobile, at) => ({ memberId: idOf(mobile), type: 4, ...(at ? {} : { opened: opened.map(idOf) }) }))
  const send = (who: string, ...lists: [wanted: string[], opened: string[]]) =>
    office.ask(who, () => cloudDiskApi.setSpaceMember(space, list(...lists)))
  const sendFile = (...lists: [wanted: string[], opened: string[]]) =>
    office.ask(host, () => cloudDiskApi.setSpaceFileMember(pay.id, list(...lists)))
  expect((await send(guest, [host, guest, late], [host, guest])).code).toBe(0)
  expect((await send(host, [host, guest, '13800000005'], [host, guest])).code).toBe(0)
  expect(await members()).toEqual([host, guest, late, '13800000005'].map(idOf))
  // Whoever has been removed meanwhile doesn't come back with an older list.
  await send(host, [host, guest, '13800000005'], [host, guest, late, '13800000005'])
  expect((await send(guest, [host, guest, late, '13800000005'], [host, guest, late, '13800000005'])).code).toBe(0)
  expect(await members()).toEqual([host, guest, '13800000005'].map(idOf))

  const pay = await put(host, space, '薪酬.pdf')
  await sendFile([host, guest], [host, guest, '13800000005'])
  for (const who of [guest, '13800000005']) await office.ask(who, () => cloudDiskApi.membereExit(space))
  await office.ask(host, () => cloudDiskApi.setSpaceFileMember(pay.id, [{ memberId: idOf(host) }]))
  await send(host, [host, late], [host])
  expect([await opens(late, pay.url), await inFolder(late, space)]).toEqual([false, []])

  // Neither does a list that was empty, and is sent back so after a colleague has opened the file to all.
  await sendFile([host, late], [host])
  expect((await office.ask(host, () => cloudDiskApi.setSpaceFileMember(pay.id, [{ opened: [] }]))).code).toBe(0)
  expect(await opens(late, pay.url)).toBe(true)
})

test('the last member’s space goes to a manager, who hears of it; one with a closed folder to whom it is open; what they have shared ends', async () => {
  const [boss, leaver, reader] = ['13800000001', '13800000005', '13800000003']
  const team = await spaceOf(leaver, '场地谈判', reader, other)
  const limits = await put(leaver, team, '底价', -1, 1)
  await office.ask(leaver, () => cloudDiskApi.setSpaceFileMember(limits.id, [{ memberId: idOf(other) }]))
  const space = await spaceOf(leaver, '票务合同')
  const file = await put(leaver, space, '场地合同.pdf')
  await office.ask(leaver, () =>
    cloudDiskApi.fileShare({ cloudDiskFileId: file.id, members: [{ memberId: idOf(reader) }] }),
  )
  const mine = async () =>
    (await office.ask(reader, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0 }))).data.total
  expect([await mine(), await opens(reader, file.url)]).toEqual([1, true])
  const { staff } = office.office
  staff.memberships.remove(staff.membership(idOf(leaver), staff.organizationsOf(idOf(boss))[0].id)!.id)
  expect([await mine(), await opens(reader, file.url), await opens(boss, file.url)]).toEqual([0, false, true])
  expect((await office.ask(boss, () => cloudDiskApi.getSpaceDetail(space))).data).toMatchObject({
    isOwner: 1,
    members: [{ memberId: idOf(boss) }],
  })
  const [told] = (await office.ask(boss, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records
  expect(told.name).toMatch(/^宋嘉宁已离职，共享空间.*“票务合同”由您接管$/)
  expect((await office.ask(other, () => cloudDiskApi.getSpaceDetail(team))).data.isOwner).toBe(1)
  expect(await inFolder(reader, team)).toEqual([])
})

test('an upload sent again into another folder stands there too', async () => {
  const [from, to] = [await spaceOf(member, '误传'), await spaceOf(member, '归档')]
  const file = await upload(member, '大合同.pdf')
  const add = async (cloudDiskId: number) =>
    (
      await office.ask(member, () =>
        cloudDiskApi.addSpaceFile({ cloudDiskId, files: [{ ...file, parentId: -1, isDir: 0 }] }),
      )
    ).msg
  expect([await add(from), await add(to), await add(to)]).toEqual(['上传成功', '上传成功', '上传成功'])
  const [wrong] = await inFolder(member, from)
  await office.ask(member, () => cloudDiskApi.delSpaceFile(wrong.id))
  const [entry, ...more] = await inFolder(member, to)
  expect([entry.name, more, await opens(member, entry.url)]).toEqual(['大合同.pdf', [], true])
})

test('hundreds of colleagues come into a space at once, and of them nobody who has left', async () => {
  const { staff, store } = office.office
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(other) })!
  const mobiles = Array.from({ length: 120 }, (_, at) => `${15_100_000_000 + at}`)
  store.atomic(() => {
    for (const mobile of mobiles) staff.memberships.add({ ...place, userId: staff.addAccount({ mobile }).id })
  })
  const id = await spaceOf(other, '全员资料', ...mobiles)
  const { members } = (await office.ask(other, () => cloudDiskApi.getSpaceDetail(id))).data
  expect(members).toHaveLength(121)
  staff.memberships.remove(staff.memberships.first({ userId: idOf(mobiles[119]) })!.id)
  const people = [other, ...mobiles].map(mobile => ({ memberId: idOf(mobile) }))
  const another = await spaceOf(other, '另一个')
  expect(await office.ask(other, () => cloudDiskApi.setSpaceMember(another, people))).toMatchObject({
    msg: '所选人员已不在组织机构中，请重新选择',
  })
})

test('whom a colleague asks in again, into a company that they had left, stays when they leave yet another one', async () => {
  const { staff } = office.office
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
  const leave = (company: number) => staff.memberships.remove(staff.membership(idOf(guest), company)!.id)
  leave(one)
  const space = await spaceOf(host, '交接资料', guest)
  leave(third)
  expect((await office.ask(guest, () => cloudDiskApi.getSpaceDetail(space))).code).toBe(0)
  leave(another)
  expect((await office.ask(host, () => cloudDiskApi.getSpaceDetail(space))).data.members).toHaveLength(1)
})
