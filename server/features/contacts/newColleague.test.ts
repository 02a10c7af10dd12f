import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [newcomer, manager, colleague] = ['13800000006', '13800000001', '13800000003']
const idNo = '110101199003078515'

const photo = async (mobile: string, name: string) => {
  const { id } = office.account(mobile)
  const token = office.office.sessions.open({ userId: id, organizationId: null, deviceToken: null, clientId: null })
  const form = new FormData()
  form.append('file', new Blob(['picture'], { type: 'image/png' }), name)
  const reply = await fetch(`${office.address}/api/v1/real/idcard/upload`, {
    method: 'POST',
    body: form,
    headers: { authorization: `Bearer ${token}` },
  })
  return (await reply.json()).data.id as number
}
const open = async (url: string) => (await fetch(office.address + url)).status

test('a new colleague proves their name, joins an organization and works there', async () => {
  const [me, boss, other] = [office.as(newcomer), office.as(manager), office.as(colleague)]
  const [company, elsewhere] = ['海澜演艺有限公司', '海澜文旅有限公司'].map(
    name => office.office.staff.organizations.first({ name })!.id,
  )

  expect((await me('POST', `organization/join?organizationId=${company}`)).msg).toBe('请先进行实名')

  const ids = [await photo(newcomer, 'front.png'), await photo(newcomer, 'back.png')]
  const card = { name: '林小满', idNo, ids, organizationId: company }
  const neighbour = office.as('13800000004')
  office.office.atomic(() => office.office.staff.manage(office.account('13800000004').id, [elsewhere]))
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
  expect((await me('GET', 'real/own/detail')).data).toMatchObject({
    ...{ status: 2, reason: '照片模糊', name: '林小满', idNo, organizationId: company },
  })
  expect((await me('POST', 'real', card)).code, 'again after a refusal').toBe(0)
  const { id } = (await boss('GET', 'real/list?status=0')).data.records[0]
  expect((await boss('PUT', `real/idcard/${id}/audit:pass`)).code).toBe(0)
  expect((await boss('PUT', `real/idcard/${id}/audit:pass`)).msg, 'decided once').toBe('该申请已处理')

  expect((await me('GET', 'real/own/detail')).data.organizationName, 'still to be asked').toBe('海澜演艺有限公司')
  expect((await me('POST', `common/token/refresh?organizationId=${company}`)).code, 'not a member yet').not.toBe(0)
  for (const organization of [company, elsewhere])
    expect((await me('POST', `organization/join?organizationId=${organization}`)).code).toBe(0)
  expect((await me('POST', `organization/join?organizationId=${company}`)).msg, 'applied already').toBe(
    '申请正在审核中，已再次提醒管理员',
  )

  const requests = (await boss('GET', 'organization/join/list?status=0')).data.records
  expect(requests, 'of the own organization alone').toMatchObject([
    { userName: '林小满', organizationName: '海澜演艺有限公司' },
  ])
  const foreign = office.office.store
    .query<{ id: number }>(`SELECT id FROM "request records" WHERE data ->> 'organizationId' = ?`)
    .get(elsewhere)!
  expect((await boss('PUT', `organization/join/${foreign.id}/audit:pass`)).msg).toBe('权限不足')
  expect((await other('PUT', `organization/join/${requests[0].organizationUserId}/audit:pass`)).msg).toBe('权限不足')
  expect((await boss('PUT', `organization/join/${requests[0].organizationUserId}/audit:pass`)).code).toBe(0)

  expect((await me('GET', 'real/own/detail')).data.organizationName, 'joined by now').toBeUndefined()
  expect((await me('GET', 'organization/own/list')).data.map((it: { id: number }) => it.id)).toEqual([company])
  expect((await me('POST', `common/token/refresh?organizationId=${company}`)).data.userId).toBe(
    office.account(newcomer).id,
  )
})
