import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
const idOf = (mobile: string) => office.account(mobile).id

test('a bulletin is for those it names', async () => {
  const body = {
    title: '停电通知',
    authorName: '工程部',
    content: '周六停电',
    visibleUserIds: [idOf(tech), idOf(tech)],
  }
  expect((await office.as(tech)('POST', 'release/bulletin', body)).code).toBe(403)
  const { data } = await office.as(boss)('POST', 'release/bulletin', body)
  const list = async (who: string) => (await office.as(who)('GET', 'release/bulletin/list')).data.total
  expect([await list(tech), await list(brand), await list(boss)]).toEqual([1, 0, 1])
  expect((await office.as(brand)('GET', `release/bulletin/detail/${data.id}`)).code).toBe(404)
  await office.as(tech)('PUT', `release/bulletin/liked/${data.id}`)
  await office.as(tech)('PUT', `release/bulletin/liked/${data.id}`)
  const unread = async () =>
    (await office.as(tech)('GET', 'message/type/list?type=0,1&pageSize=-1')).data.records.find(
      ({ code }: { code: string }) => code === 'BULLETIN',
    ).messageNumber
  const before = await unread()
  expect((await office.as(tech)('GET', `release/bulletin/detail/${data.id}`)).data).toMatchObject({
    likeNumber: 1,
    ifLike: 1,
    readNumber: 1,
  })
  expect(await unread(), 'no red number for what they have read').toBe(before - 1)
  expect((await office.as(boss)('POST', 'release/bulletin', { ...body, visibleUserIds: [] })).code).toBe(0)
  expect(await list(brand)).toBe(0)
  const told = async () =>
    (await office.as(tech)('GET', 'message/notice/list?typeCode=BULLETIN')).data.records.map(
      ({ name }: { name: string }) => name,
    )
  expect(await told()).toContain(body.title)
  expect((await office.as(boss)('DELETE', `release/bulletin/${data.id}`)).code).toBe(0)
  expect(await told(), 'nothing asks people to read what is gone').not.toContain(body.title)
})

test('a bulletin to everybody is also for whoever comes later, and tells them nothing', async () => {
  const { staff } = office.office
  const [{ id: organizationId }] = staff.organizationsOf(idOf(boss))
  const everybody = staff.people(organizationId).map(({ userId }) => userId)
  const tops = staff.departments.ids({ parentId: organizationId })
  const publish = async (title: string, visibleUserIds: number[], chosenAt?: number, departmentIds = tops) => {
    const body = { title, authorName: '办公室', content: '见标题', visibleUserIds, departmentIds, chosenAt }
    return (await office.as(boss)('POST', 'release/bulletin', body)).data.id as number
  }
  const join = (mobile: string) => {
    const { id: userId } = staff.addAccount({ mobile, name: `新同事${mobile}`, isRealName: 1 })
    const place = { userId, organizationId, departmentId: null, roles: [], employeeType: 1, status: 1 }
    staff.memberships.add({ ...place, joined: Date.now() })
    return mobile
  }
  const others = everybody.filter(id => id !== idOf(tech))
  const ids = [await publish('放假安排', everybody), await publish('给他一个惊喜', others)]
  const chosenAt = Date.now() - 1
  const meanwhile = join('15500000001')
  ids.push(await publish('开业', everybody, chosenAt), await publish('惊喜改期', others, chosenAt))
  // All work there so far, and the others are still to come.
  const next = staff.departments.add({ organizationId, name: '新剧院', parentId: organizationId })
  const all = staff.people(organizationId).map(({ userId }) => userId)
  ids.push(await publish('本部门工资方案', all), await publish('搬家', all, undefined, [...tops, next.id]))
  const mobile = join('15500000002')
  const reads = async (who: string) => {
    const { records } = (await office.as(who)('GET', 'release/bulletin/list')).data
    const opened = ids.map(id => office.as(who)('GET', `release/bulletin/detail/${id}`))
    return [records.map(({ title }: { title: string }) => title), (await Promise.all(opened)).map(({ code }) => code)]
  }
  const known = [
    ['搬家', '本部门工资方案', '开业', '放假安排'],
    [0, 404, 0, 404, 0, 0],
  ]
  expect([await reads(mobile), await reads(meanwhile), await reads(tech)]).toEqual([
    [
      ['搬家', '开业', '放假安排'],
      [0, 404, 0, 404, 404, 0],
    ],
    known,
    known,
  ])
  expect((await office.as(mobile)('GET', 'message/notice/list?typeCode=BULLETIN')).data.total).toBe(0)
})

test('a bulletin that went to the wrong people takes its files along, except those that others show', async () => {
  const { files } = office.office
  const upload = async (fileName: string) => {
    const about = { fileName, bizCode: '2', bizId: '', organizationId: null, userId: idOf(boss) }
    const { id } = await files.bring(Buffer.from(fileName), about)
    return id
  }
  const [pay, plan] = [await upload('工资表.txt'), await upload('通知.txt')]
  const publish = async (...ids: number[]) => {
    const body = { title: '年终奖', authorName: '人事部', content: '见附件', visibleUserIds: [idOf(tech)] }
    const { data } = await office.as(boss)('POST', 'release/bulletin', { ...body, annexs: ids.map(id => ({ id })) })
    return data.id as number
  }
  const wrong = await publish(pay, plan)
  await publish(plan)
  const opens = (id: number, address = files.address(files.attachments.get(id)!)) =>
    fetch(office.address + address, { headers: office.pass(tech) }).then(({ status }) => status)
  const address = files.address(files.attachments.get(pay)!)
  expect([await opens(pay), await opens(plan)]).toEqual([200, 200])
  expect((await office.as(boss)('DELETE', `release/bulletin/${wrong}`)).code).toBe(0)
  expect([await opens(pay, address), await opens(plan)]).toEqual([404, 200])
})
