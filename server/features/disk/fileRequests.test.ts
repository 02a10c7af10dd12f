import { expect, test, vi } from 'vitest'
import { cloudDiskApi } from '~/model/api'
import { diskOffice, member, other, owner, stranger } from '~/tests/diskOffice'
import { shares } from '../../core/requests/accountLimits'

const { office, idOf, upload, opens, spaceOf, inFolder, put } = diskOffice()

test('a closed folder is there for its people alone, in lists, in searches and by its address', async () => {
  const space = await spaceOf(owner, '舞美资料', member, other)
  const folder = await put(owner, space, '报价', -1, 1)
  const file = await put(owner, space, '灯光报价.pdf', folder.id)
  expect(file).toMatchObject({ contentType: 'application/pdf', isOwner: 1, creatorId: idOf(owner) })
  const found = async (who: string) =>
    (
      await office().ask(who, () =>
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
    who.map(mobile => ({ memberId: idOf(mobile), memberName: office().account(mobile).name, type: 4 }))
  expect((await office().ask(member, () => cloudDiskApi.setSpaceFileMember(folder.id, named(member)))).msg).toBe(
    '权限不足',
  )
  expect((await office().ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(stranger)))).msg).toContain(
    '不是空间成员，请使用转发',
  )
  expect((await office().ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(member)))).code).toBe(0)
  expect([await reads(member), await reads(other)]).toEqual([
    [1, 1, 1, true],
    [0, 0, 0, false],
  ])
  await office().ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(owner, member, other)))
  expect(await reads(other)).toEqual([1, 1, 1, true])

  // What the page shows can be sent back, also after somebody named has left the space.
  await office().ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, named(owner, member)))
  await office().ask(member, () => cloudDiskApi.membereExit(space))
  expect(await reads(member)).toEqual([0, 0, 0, false])
  const { members = [], spaceMembers } = (await office().ask(owner, () => cloudDiskApi.getSpaceFileDetail(folder.id)))
    .data
  expect(members).toMatchObject([{ memberId: idOf(owner) }])
  // The picker offers those alone who can be chosen.
  expect(spaceMembers).toMatchObject([{ memberId: idOf(owner) }, { memberId: idOf(other) }])
  expect(
    (await office().ask(owner, () => cloudDiskApi.setSpaceFileMember(folder.id, [...members, ...named(other)]))).code,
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
      await office().ask(owner, () => cloudDiskApi.getSpaceFileListParty({ cloudDiskId: space, name: word, isDir: 0 }))
    ).data.records.map(({ name }) => name)
  expect([await found('租赁'), await found('')]).toEqual([[long], [long]])
})

test('an upload sent again into another folder stands there too', async () => {
  const [from, to] = [await spaceOf(member, '误传'), await spaceOf(member, '归档')]
  const file = await upload(member, '大合同.pdf')
  const add = async (cloudDiskId: number) =>
    (
      await office().ask(member, () =>
        cloudDiskApi.addSpaceFile({ cloudDiskId, files: [{ ...file, parentId: -1, isDir: 0 }] }),
      )
    ).msg
  expect([await add(from), await add(to), await add(to)]).toEqual(['上传成功', '上传成功', '上传成功'])
  const [wrong] = await inFolder(member, from)
  await office().ask(member, () => cloudDiskApi.delSpaceFile(wrong.id))
  const [entry, ...more] = await inFolder(member, to)
  expect([entry.name, more, await opens(member, entry.url)]).toEqual(['大合同.pdf', [], true])
})

test('whoever makes folders by hundreds comes to the day’s measure, however few requests make them', async () => {
  const who = '13800000005'
  const cloudDiskId = await spaceOf(who, '空架子')
  const files = Array.from({ length: 200 }, () => ({ name: '空', parentId: -1, isDir: 1 }))
  const make = async () => (await office().ask(who, () => cloudDiskApi.addSpaceFile({ cloudDiskId, files }))).msg
  vi.spyOn(console, 'warn').mockReturnValue()
  const { written } = shares.employee
  shares.employee.written = 1_000_000
  const replies = [await make(), await make(), await make()]
  shares.employee.written = written
  expect(replies).toEqual(['创建成功', '创建成功', '今日提交的内容过多，请明天再试'])
})

test('nobody removes what is of others, puts in foreign files, or throws people out of spaces that aren’t theirs', async () => {
  const space = await spaceOf(owner, '巡演', member, other)
  const folder = await put(member, space, '行程', -1, 1)
  const [mine, theirs] = [
    await put(member, space, '车票.pdf', folder.id),
    await put(other, space, '酒店.pdf', folder.id),
  ]
  expect((await office().ask(member, () => cloudDiskApi.delSpaceFile(folder.id))).msg).toBe(
    '文件夹内有他人的文件，无法移除',
  )
  expect((await office().ask(member, () => cloudDiskApi.delSpaceFileALL({ ids: [mine.id, theirs.id] }))).msg).toBe(
    '只能删除自己上传的图片',
  )
  expect(await inFolder(owner, space, folder.id)).toHaveLength(2)
  expect((await office().ask(member, () => cloudDiskApi.setSpaceMember(space, [{ memberId: idOf(member) }]))).msg).toBe(
    '只有空间所有者可以移除成员',
  )
  expect((await office().ask(member, () => cloudDiskApi.delShareSpace(space))).msg).toBe('权限不足')

  const file = await upload(owner)
  const add = (who: string) =>
    office().ask(who, () =>
      cloudDiskApi.addSpaceFile({ cloudDiskId: space, files: [{ ...file, parentId: -1, isDir: 0 }] }),
    )
  expect((await add(member)).msg).toBe('附件不存在，请重新上传')
  expect([(await add(owner)).code, (await add(owner)).code, (await inFolder(owner, space)).length]).toEqual([0, 0, 2])

  // The owner leaves the company: who has been there longest takes over.
  const { staff } = office().office
  const place = staff.membership(idOf(owner), staff.organizationsOf(idOf(owner))[0].id)!
  staff.memberships.remove(place.id)
  expect((await office().ask(member, () => cloudDiskApi.getSpaceDetail(space))).data).toMatchObject({
    ownerId: idOf(member),
    isOwner: 1,
  })
  expect((await office().ask(member, () => cloudDiskApi.delSpaceFile(folder.id))).code).toBe(0)
  expect((await inFolder(member, space)).map(({ name }) => name)).toEqual(['合同.pdf'])
})
