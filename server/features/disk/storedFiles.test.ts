import { expect, test } from 'vitest'
import { cloudDiskApi, noticeApi } from '~/model/api'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import { getFormattedDate } from '~/model/rules/dates'
import { diskOffice, member, other, owner } from '~/tests/diskOffice'
import { openDisk } from './storedFiles'

const { office, idOf, opens, spaceOf, inFolder, put } = diskOffice()

test('the last member’s space goes to a manager, who hears of it; one with a closed folder to whom it is open; what they have shared stays', async () => {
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
  expect([await mine(), await opens(reader, file.url), await opens(boss, file.url)]).toEqual([1, true, true])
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

test('whoever removes files and dissolves spaces before they leave takes nothing of their colleagues’ along', async () => {
  const { staff } = office().office
  const company = staff.organizationsOf(idOf('13800000001'))[0].id
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(member) })!
  const elsewhere = staff.organizations.add({ name: '副业', parentId: null }).id
  const [leaver, friend] = ['15200000011', '15200000012']
  for (const mobile of [leaver, friend]) {
    const { id: userId } = staff.addAccount({ mobile, name: `叶${mobile.slice(-2)}` })
    for (const organizationId of [company, elsewhere]) staff.memberships.add({ ...place, userId, organizationId })
  }
  const ask = office().ask
  const share = (id: number) =>
    ask(leaver, () => cloudDiskApi.fileShare({ cloudDiskFileId: id, members: [{ memberId: idOf(other) }] }))
  const kind = { diskType: diskTypes.files, spaceType: spaceTypes.own, partyBuildingType: -1 }
  const own = (await ask(leaver, () => cloudDiskApi.getSpaceListMe(kind))).data.records[0].id
  const [given, secret] = [await put(leaver, own, '合影.pdf'), await put(leaver, own, '简历.pdf')]
  await share(given.id)

  const [team, others, drafts] = [
    await spaceOf(leaver, '巡演', friend, other),
    await spaceOf(friend, '预算', leaver, other),
    await spaceOf(leaver, '草稿'),
  ]
  const [folder, figures] = [await put(other, team, '海报', -1, 1), await put(friend, others, '数字', -1, 1)]
  const [plan, budget, note] = [
    await put(other, team, '行程.pdf', folder.id),
    await put(leaver, others, '总表.pdf', figures.id),
    await put(leaver, drafts, '随笔.pdf'),
  ]
  const side = await spaceOf(friend, '副业资料', leaver)
  openDisk(office().office).spaces.change(side, { organizationId: elsewhere })
  const flyer = await put(leaver, side, '传单.pdf')
  const gone = await put(other, team, '旧稿.pdf')
  await ask(other, () => cloudDiskApi.delSpaceFile(gone.id))
  await share(budget.id)

  const seen = async (who: string) => {
    const urls = [given, plan, budget, flyer, secret, note, gone].map(({ url }) => url)
    const open: boolean[] = []
    for (const url of urls) open.push(await opens(who, url))
    return open
  }
  const before = [await seen(other), await seen(friend)]
  expect(before[0]).toEqual([true, true, true, false, false, false, false])
  openDisk(office().office).entries.change(budget.id, { createTime: '2026-01-05 09:00:00' })

  for (const { id } of [budget, flyer, secret]) await ask(leaver, () => cloudDiskApi.delSpaceFile(id))
  // Empty by now, it seems to be of no use.
  await ask(friend, () => cloudDiskApi.delSpaceFile(figures.id))
  for (const id of [team, drafts]) await ask(leaver, () => cloudDiskApi.delShareSpace(id))
  const told = async (who: string) =>
    (await ask(who, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records.map(({ name }) => name)
  expect((await told(other))[0]).toBe('叶11解散了共享空间“巡演”')
  expect(await seen(other)).toEqual([true, false, false, false, false, false, false])
  const leave = (mobile: string, how?: { heldUntil: string }) =>
    staff.endPlace(staff.membership(idOf(mobile), company)!, how)
  leave(leaver, { heldUntil: getFormattedDate() })
  expect(await opens(other, given.url), 'until midnight').toBe(true)
  staff.reopen(staff.held(idOf(leaver))[0])
  for (const seeTo of staff.undone('9999')) seeTo()
  expect(await opens(other, plan.url), 'they stay, and so does what they have done').toBe(false)

  leave(leaver)
  expect([await seen(other), await seen(friend)]).toEqual([before[0], before[1].with(3, false)])
  expect(await inFolder(other, team, folder.id)).toMatchObject([{ name: '行程.pdf' }])
  expect(await inFolder(other, others, figures.id)).toMatchObject([{ name: '总表.pdf' }])
  expect((await ask(friend, () => cloudDiskApi.getSpaceDetail(team))).data).toMatchObject({
    isOwner: 1,
    fileQuantity: 1,
  })
  expect((await told(other))[0]).toBe('叶11已离职，其解散的共享空间“巡演”已恢复')
  expect((await told(friend))[0]).toBe('叶11已离职，共享空间“巡演”由您接管')

  // The heir does the same.
  await ask(friend, () => cloudDiskApi.delShareSpace(team))
  leave(friend)
  expect((await ask(other, () => cloudDiskApi.getSpaceDetail(team))).data).toMatchObject({
    isOwner: 1,
    fileQuantity: 1,
  })
  expect(await seen(other)).toEqual(before[0])
})

test('a dissolved space comes back without those who have left since, and a leaver reads nothing of who opens their file', async () => {
  const { staff } = office().office
  const company = staff.organizationsOf(idOf('13800000001'))[0].id
  const ask = office().ask
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(other) })!
  const [owner, early] = ['15200000021', '15200000022']
  const elsewhere = staff.organizations.add({ name: '下家', parentId: null }).id
  for (const mobile of [owner, early]) {
    const { id: userId } = staff.addAccount({ mobile, name: `秦${mobile.slice(-2)}` })
    for (const organizationId of [company, elsewhere]) staff.memberships.add({ ...place, userId, organizationId })
  }
  const kind = { diskType: diskTypes.files, spaceType: spaceTypes.own, partyBuildingType: -1 }
  const own = (await ask(owner, () => cloudDiskApi.getSpaceListMe(kind))).data.records[0].id
  const given = await put(owner, own, '通讯录.pdf')
  await ask(owner, () => cloudDiskApi.fileShare({ cloudDiskFileId: given.id, members: [{ memberId: idOf(other) }] }))
  const [{ id: share }] = (await ask(owner, () => cloudDiskApi.getfileShareListMe({ isCancel: 0 }))).data.records
  const readers = async () => (await ask(owner, () => cloudDiskApi.getfileShareMeDateil(share))).data.memberDetails
  expect(await readers()).toHaveLength(1)

  const team = await spaceOf(owner, '报价', early, other)
  const file = await put(owner, team, '底价.pdf')
  await ask(owner, () => cloudDiskApi.delShareSpace(team))
  for (const mobile of [early, owner]) staff.endPlace(staff.membership(idOf(mobile), company)!)
  expect([await opens(early, file.url), await opens(other, file.url)]).toEqual([false, true])
  expect(await readers()).toEqual([])
})

test('who stays in a space takes nothing along, so what they have removed stays away', async () => {
  const { staff } = office().office
  const ask = office().ask
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(other) })!
  const elsewhere = staff.organizations.add({ name: '邻居', parentId: null }).id
  const [host, guest, admin] = ['15200000031', '15200000032', '15200000033']
  for (const mobile of [host, guest, admin]) {
    const { id: userId } = staff.addAccount({ mobile, name: `邹${mobile.slice(-2)}` })
    const roles = mobile === admin ? ['ROLE_SUPPER_ADMIN'] : []
    staff.memberships.add({ ...place, userId, organizationId: elsewhere, roles })
  }
  for (const mobile of [host, admin]) staff.memberships.add({ ...place, userId: idOf(mobile) })
  const spaces: [who: string, space: number][] = [
    [guest, await spaceOf(host, '联合演出', guest, other)],
    [admin, await spaceOf(admin, '制度', other)],
  ]
  for (const [who, space] of spaces) {
    openDisk(office().office).spaces.change(space, { organizationId: place.organizationId })
    const draft = await put(who, space, '草稿.pdf')
    await ask(who, () => cloudDiskApi.delSpaceFile(draft.id))
  }
  // The guest was let in by a slip, and the administrator works elsewhere, too.
  staff.endPlace(staff.memberships.add({ ...place, userId: idOf(guest) }), { neverCame: true })
  staff.endPlace(staff.membership(idOf(admin), place.organizationId)!)
  for (const [who, space] of spaces) {
    expect((await ask(who, () => cloudDiskApi.getSpaceDetail(space))).code).toBe(0)
    expect(await inFolder(other, space)).toEqual([])
  }
})

test('what a leaver has put into a space by a slip and removed at once stays away, and so do their photos in others’ albums', async () => {
  const { staff } = office().office
  const { spaces, entries } = openDisk(office().office)
  const [space, album] = [await spaceOf(owner, '团建', member, other), await spaceOf(owner, '聚餐', member, other)]
  const [slip, photo] = [await put(member, space, '工资表.pdf'), await put(member, album, '合影.jpg')]
  const premieres = await spaceOf(member, '首演', other)
  const curtain = await put(member, premieres, '谢幕.jpg')
  for (const id of [album, premieres]) spaces.change(id, { diskType: diskTypes.album })
  for (const { id } of [photo, curtain]) entries.change(id, { createTime: '2026-01-05 09:00:00' })
  const own = await spaceOf(member, '巡演', other)
  const [plan, wrong] = [await put(member, own, '行程.pdf'), await put(member, own, '病历.pdf')]
  for (const { id } of [slip, photo, curtain, wrong]) await office().ask(member, () => cloudDiskApi.delSpaceFile(id))
  entries.change(wrong.id, { removed: Date.now() - 60_000 })
  await office().ask(member, () => cloudDiskApi.delShareSpace(own))
  staff.endPlace(staff.memberships.first({ userId: idOf(member) })!)
  expect([await inFolder(other, space), await inFolder(other, album)]).toEqual([[], []])
  expect(await inFolder(other, premieres), 'they had made the album for all').toMatchObject([{ id: curtain.id }])
  expect(await inFolder(other, own), 'as it was when they dissolved it').toMatchObject([{ id: plan.id }])
})
