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
  expect((await office.as(tech)('GET', `release/bulletin/detail/${data.id}`)).data).toMatchObject({
    likeNumber: 1,
    ifLike: 1,
    readNumber: 1,
  })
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
