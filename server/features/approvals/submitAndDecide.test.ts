import { expect, test } from 'vitest'
import { applicationApi, noticeApi } from '~/model/api'
import type { ApplicationRecord } from '~/model/records/applications'
import type { NoticeRecord } from '~/model/records/notices'
import { refuse } from '~/server/core/refusal'
import { applicationOffice, boss, brand, head, planner, tech, trip } from '~/tests/applicationOffice'

const { office, id, submit, list, waiting, decide } = applicationOffice()

test('in turn: the second approver sees it when the first has agreed, and each list has its own', async () => {
  expect((await submit(tech, 12, trip, [head, boss], { copyUser: [{ id: id(brand) }] })).msg).toBe('提交成功')
  const [mine] = await list(tech, 'list/me?pageSize=10')
  expect(mine).toMatchObject({ status: 0, name: '出差', creatorName: '周子昂', auditProcess: { isSequence: 1 } })
  const isThere = (found: ApplicationRecord[]) => found.some(({ id }) => id === mine.id)
  expect([isThere(await waiting(head)), isThere(await waiting(boss))]).toEqual([true, false])
  const latest = async () =>
    (await office().ask(head, () => noticeApi.querynotice({}))).data.records.find(({ code }) => code === 'APPROVAL')
  expect(await latest()).toMatchObject({ messageName: '周子昂的出差等待您的审批' })
  expect((await decide(boss, mine, 'pass')).msg).toBe('尚未轮到您审批')
  expect((await decide(head, mine, 'pass')).code).toBe(0)
  expect(await latest()).toMatchObject({ messageName: '周子昂的出差' })
  expect([
    isThere(await waiting(head)),
    isThere(await waiting(boss)),
    isThere(await list(head, 'audit/list/me?result=1,2')),
  ]).toEqual([false, true, true])
  expect((await decide(boss, mine, 'pass')).code).toBe(0)
  expect(isThere(await list(brand, 'copy/list/me?status=1'))).toBe(true)
  const unread = async () =>
    Number(
      (await office().ask(tech, () => noticeApi.querynotice({}))).data.records.find(({ code }) => code === 'APPROVAL')
        ?.messageNumber,
    )
  const answers = await unread()
  await office().ask(tech, () => applicationApi.auditDetail({ applicationId: mine.id }))
  expect(await unread(), 'the answer was read on the paper itself').toBe(answers - 1)
  expect(
    (await office().ask(planner, () => applicationApi.auditDetail({ applicationId: mine.id }))).code,
    'a stranger to it',
  ).not.toBe(0)

  const notices = (await office().ask(head, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data
    .records as NoticeRecord[]
  expect(JSON.parse(notices.find(({ linkId }) => linkId === mine.id)!.paramsJSON)).toMatchObject({
    personType: 1,
    status: 1,
    location: '苏州',
  })
})

test('an effect that refuses keeps the application open; withdrawing and urging are the applicant’s', async () => {
  const applied: string[] = []
  office().office.applicationEffects.on(23, {
    apply: record => (applied.push(record.name), applied.length === 1 && refuse('备件不足')),
  })
  await submit(tech, 23, { faultyEquipmentName: '音箱', faultyReason: '无声', repairDate: '2027-01-04 08:00:00' }, [
    boss,
  ])
  const [mine] = await waiting(boss)
  expect((await decide(boss, mine, 'pass')).msg).toBe('备件不足')
  expect((await waiting(boss))[0].id).toBe(mine.id)

  const put = (who: string, path: string) => office().as(who)('PUT', `application/${path}`, {})
  expect((await put(head, `urging/${mine.id}`)).code).not.toBe(0)
  await put(tech, `urging/${mine.id}`)
  expect((await put(tech, `urging/${mine.id}`)).msg).toBe('催办成功')
  const urged = (
    (await office().ask(boss, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data.records as NoticeRecord[]
  ).filter(({ linkId, ifUrging }) => linkId === mine.id && ifUrging)
  expect(urged, 'the last one takes the place of the one before').toHaveLength(1)
  expect((await put(tech, `${mine.id}/revoke`)).code).toBe(0)
  expect((await decide(boss, mine, 'pass')).msg).toBe('该申请已处理')
})
