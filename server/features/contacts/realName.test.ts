import { expect, test } from 'vitest'
import { newcomer, staffOffice } from '~/tests/staffOffice'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
const { office, pass } = staffOffice()

const [joiner, manager, colleague] = ['13800000006', '13800000001', '13800000003']
const idNo = '110101199003078515'

const photo = async (mobile: string, name: string) => {
  const { id } = office().account(mobile)
  const token = office().office.sessions.open({ userId: id, organizationId: null, deviceToken: null, clientId: null })
  const form = new FormData()
  form.append('file', new Blob(['picture'], { type: 'image/png' }), name)
  const reply = await fetch(`${office().address}/api/v1/real/idcard/upload`, {
    method: 'POST',
    body: form,
    headers: { authorization: `Bearer ${token}` },
  })
  return (await reply.json()).data.id as number
}
const open = async (url: string) => (await fetch(office().address + url)).status

test('a new colleague proves their name, joins an organization and works there', async () => {
  const [me, boss, other] = [office().as(joiner), office().as(manager), office().as(colleague)]
  const [company, elsewhere] = ['海澜演艺有限公司', '海澜文旅有限公司'].map(
    name => office().office.staff.organizations.first({ name })!.id,
  )

  expect((await me('POST', `organization/join?organizationId=${company}`)).msg).toBe('请先进行实名')

  const ids = [await photo(joiner, 'front.png'), await photo(joiner, 'back.png')]
  const card = { name: '林小满', idNo, ids, organizationId: company }
  const neighbour = office().as('13800000004')
  office().office.atomic(() => office().office.staff.manage(office().account('13800000004').id, [elsewhere]))
  expect((await other('POST', 'real', card)).code, 'pictures of somebody else').not.toBe(0)
  expect((await me('POST', 'real', card)).code).toBe(0)
  expect((await me('POST', 'real', card)).msg, 'under review').toBe('信息正在人工审核中请稍后')

  expect((await other('GET', 'real/list?status=0')).code, 'no auditor').not.toBe(0)
  expect((await neighbour('GET', 'real/list?status=0')).data.total, 'another company').toBe(0)
  const [submission] = (await boss('GET', 'real/list?status=0')).data.records
  expect(submission).toMatchObject({ name: '林小满', idNo, status: 0 })
  const { url } = submission.attachments[0]
  expect([await open(url), await open(url.split('?')[0]), await open(url.replace(/until=\d/, 'until=9'))]).toEqual([
    200, 404, 404,
  ])
  expect((await me('DELETE', `attachment/${ids[0]}`)).msg, 'what is audited stays').toBe('权限不足')

  expect((await boss('PUT', 'real/idcard/audit:fail', { id: submission.id, reason: '照片模糊' })).code).toBe(0)
  const unread = async () => (await me('GET', 'message/notice/unread/count')).data.here
  expect(await unread()).toBe(1)
  expect((await me('GET', 'real/own/detail')).data).toMatchObject({
    ...{ status: 2, reason: '照片模糊', name: '林小满', idNo, organizationId: company },
  })
  expect(await unread(), 'read there').toBeUndefined()
  expect((await me('POST', 'real', card)).code, 'again after a refusal').toBe(0)
  const { id } = (await boss('GET', 'real/list?status=0')).data.records[0]
  expect((await boss('PUT', `real/idcard/${id}/audit:pass`)).code).toBe(0)
  expect((await boss('PUT', `real/idcard/${id}/audit:pass`)).msg, 'decided once').toBe('该申请已处理')

  const wanted = async () => (await me('GET', 'real/own/detail')).data
  expect(await wanted()).toMatchObject({ organizationName: '海澜演艺有限公司', hasAsked: false })
  expect((await me('POST', `common/token/refresh?organizationId=${company}`)).code, 'not a member yet').not.toBe(0)
  for (const organization of [company, elsewhere])
    expect((await me('POST', `organization/join?organizationId=${organization}`)).code).toBe(0)
  expect((await me('POST', `organization/join?organizationId=${company}`)).msg, 'applied already').toBe(
    '申请正在审核中，已再次提醒管理员',
  )

  expect(await wanted()).toMatchObject({ hasAsked: true })

  const requests = (await boss('GET', 'organization/join/list?status=0')).data.records
  expect(requests, 'of the own organization alone').toMatchObject([
    { userName: '林小满', organizationName: '海澜演艺有限公司' },
  ])
  const foreign = office()
    .office.store.query<{ id: number }>(`SELECT id FROM "request records" WHERE data ->> 'organizationId' = ?`)
    .get(elsewhere)!
  expect((await boss('PUT', `organization/join/${foreign.id}/audit:pass`)).msg).toBe('权限不足')
  expect((await other('PUT', `organization/join/${requests[0].organizationUserId}/audit:pass`)).msg).toBe('权限不足')
  expect((await boss('PUT', `organization/join/${requests[0].organizationUserId}/audit:pass`)).code).toBe(0)

  expect((await wanted()).organizationName, 'joined by now').toBeUndefined()
  expect((await me('GET', 'organization/own/list')).data.map((it: { id: number }) => it.id)).toEqual([company])
  expect((await me('POST', `common/token/refresh?organizationId=${company}`)).data.userId).toBe(
    office().account(joiner).id,
  )
})

test('an entry vouches for the name, also when colleagues asked for it; an ID card corrects it', async () => {
  const mobile = '15566666666'
  const me = office().office.staff.addAccount({ mobile })
  await pass(tech, 41, { ...newcomer, employeeName: '张玮', mobile, joinDate: '2024-02-29' }, brand)
  const [{ organizationUserId }] = (await office().as(boss)('GET', 'organization/join/list?status=0')).data.records
  expect((await office().as(boss)('PUT', `organization/join/${organizationUserId}/audit:pass`)).code).toBe(0)
  expect(office().account(mobile)).toMatchObject({ name: '张玮', isRealName: 1 })
  const told = (await office().as(mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(told.map(({ name }: { name: string }) => name)).toEqual(['您已加入海澜演艺有限公司'])

  const picture = { key: 'card', fileName: 'card.png', contentType: 'image/png', userId: me.id, secret: true }
  const { id } = office().office.files.attachments.add(picture as never)
  const card = { name: '张伟', idNo: '110101199003078515', ids: [id, id] }
  expect((await office().as(mobile)('GET', 'real/own/detail')).data, 'nobody has seen a card').toBeNull()
  expect((await office().as(mobile)('POST', 'real', card)).msg).toBe('提交成功')
  const [submission] = (await office().as(boss)('GET', 'real/list?status=0')).data.records
  expect((await office().as(boss)('PUT', `real/idcard/${submission.id}/audit:pass`)).code).toBe(0)
  expect(office().account(mobile).name).toBe('张伟')

  const own = async () => (await office().as(mobile)('GET', 'real/own/detail')).data
  const ask = async (name: string) => {
    expect((await office().as(mobile)('POST', 'real', { ...card, name })).msg).toBe('提交成功')
    expect([(await own()).status, office().account(mobile).name], 'the old name holds until somebody agrees').toEqual([
      0,
      '张伟',
    ])
    return (await office().as(boss)('GET', 'real/list?status=0')).data.records[0].id as number
  }
  const refused = { id: await ask('张纬'), reason: '与身份证不符' }
  expect((await office().as(boss)('PUT', 'real/idcard/audit:fail', refused)).code).toBe(0)
  expect(await own()).toMatchObject({ name: '张伟', status: 1, reason: refused.reason })
  const again = await ask('张炜')
  const [asked] = (await office().as(boss)('GET', 'message/notice/list?typeCode=APPLICATION')).data.records
  expect(asked.name).toBe('张伟（票务组）申请将姓名更改为张炜')
  expect((await office().as(boss)('GET', `real/detail/${again}`)).data.formerName).toBe('张伟（票务组）')
  expect((await office().as(boss)('PUT', `real/idcard/${again}/audit:pass`)).code).toBe(0)
  expect(await own()).toMatchObject({ name: '张炜', status: 1, reason: '' })
  expect(office().account(mobile).name).toBe('张炜')
})
