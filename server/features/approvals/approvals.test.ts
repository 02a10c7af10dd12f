import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, noticeApi } from '~/model/api'
import type { ApplicationRecord } from '~/model/records/applications'
import type { NoticeRecord } from '~/model/records/notices'
import { applications, fieldsOf, kindOf } from '~/model/rules/applicationForms'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { refuse } from '~/server/core/refusal'
import { openTestOffice } from '~/tests/office'
import type { Filed } from '../../core/decisions/applicationEffects'
import { kind } from '../../core/data/records'
import { lockAccounts } from '../login/accountsLockedBySettings'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  // The demo has trips of its own, some days from now.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 11, 24, 10) })
  office = await openTestOffice({ scenes: true })
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

const [boss, head, tech, brand, planner, sister] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13800000005',
  '13900000022',
]
const id = (mobile: string) => office.account(mobile).id
const trip = {
  location: '苏州',
  startDate: '2027-01-04 08:00:00',
  endDate: '2027-01-04 20:30:00',
  duration: 12.5,
  reason: '勘查',
}
const body = (type: number, values: Values, chain: string[], more: object = {}) => ({
  applicationType: type,
  params: paramsOf(fieldsOf(kindOf(type)!), values),
  auditUser: chain.map(mobile => ({ id: id(mobile) })),
  ...more,
})
const submit = (who: string, ...given: Parameters<typeof body>) =>
  office.ask(who, () => applicationApi.submit(body(...given)))
const list = async (who: string, path: string): Promise<ApplicationRecord[]> =>
  (await office.as(who)('GET', `application/${path}`)).data.records
const waiting = (who: string) => list(who, 'audit/list/me?status=0&result=0,3')
const decide = (who: string, record: ApplicationRecord, how: 'pass' | 'reject') =>
  office.as(who)('PUT', `audit/${how}`, { applicationId: record.id, auditId: record.auditProcess.id })

test('in turn: the second approver sees it when the first has agreed, and each list has its own', async () => {
  expect((await submit(tech, 12, trip, [head, boss], { copyUser: [{ id: id(brand) }] })).msg).toBe('提交成功')
  const [mine] = await list(tech, 'list/me?pageSize=10')
  expect(mine).toMatchObject({ status: 0, name: '出差', creatorName: '周子昂', auditProcess: { isSequence: 1 } })
  const isThere = (found: ApplicationRecord[]) => found.some(({ id }) => id === mine.id)
  expect([isThere(await waiting(head)), isThere(await waiting(boss))]).toEqual([true, false])
  const latest = async () =>
    (await office.ask(head, () => noticeApi.querynotice({}))).data.records.find(({ code }) => code === 'APPROVAL')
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
  expect(
    (await office.ask(planner, () => applicationApi.auditDetail({ applicationId: mine.id }))).code,
    'a stranger to it',
  ).not.toBe(0)

  const notices = (await office.ask(head, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data
    .records as NoticeRecord[]
  expect(JSON.parse(notices.find(({ linkId }) => linkId === mine.id)!.paramsJSON)).toMatchObject({
    personType: 1,
    status: 1,
    location: '苏州',
  })
})

test('without pages one reads what lies in some days, whenever it was filed', async () => {
  const outing = {
    location: '苏州',
    startDate: '2027-03-09 22:00:00',
    endDate: '2027-03-10 02:00:00',
    duration: 4,
    description: '勘查',
  }
  expect((await submit(planner, 13, outing, [head])).msg).toBe('提交成功')
  const on = async (from: string, to = from, types = '12,13') =>
    (await list(planner, `list/me?applicationType=${types}&startDate=${from} 00:00:00&endDate=${to} 23:59:59`)).map(
      ({ name }) => name,
    )
  expect([
    await on('2027-3-8'),
    await on('2027-3-9'),
    await on('2027-3-10'),
    await on('2027-03-11', '2027-12-31'),
    await on('2027-3-9', '2027-3-9', '11,12'),
  ]).toEqual([[], ['外出'], ['外出'], [], []])
})

test('a paper opens by its address for whoever may read it, colleague or not', async () => {
  const { files } = office.office
  const contract = async (...chain: string[]) => {
    const key = `contract-${chain.length}`
    const file = files.attachments.add({
      fileName: '合同.pdf',
      key,
      contentType: '',
      size: 1,
      bizCode: '2',
      bizId: '',
      organizationId: null,
      userId: id(planner),
    })
    expect(
      (
        await submit(
          planner,
          34,
          { contractName: '-', contractCode: '-', SignDate: '2027-01-04', partner: '-', contractAmount: '1' },
          chain,
          { attchments: [{ annexId: file.id }] },
        )
      ).msg,
    ).toBe('提交成功')
    return [planner, tech, sister].map(who => files.mayOpen(file, office.pass(who).cookie))
  }
  expect([await contract(boss), await contract(boss, sister)]).toEqual([
    [true, false, false],
    [true, false, true],
  ])
})

test('a search finds people and kinds, however many others wait', async () => {
  const found = async (keyword: string, more = '') =>
    (await list(head, `audit/list/me?result=1,2&keyword=${encodeURIComponent(keyword)}${more}`)).map(
      ({ creatorName, name }) => `${creatorName} ${name}`,
    )
  expect(new Set(await found('诗涵'))).toEqual(new Set(['钱诗涵 请假']))
  expect(new Set(await found('外出'))).toEqual(new Set(['何雨桐 外出']))
  expect(await found('诗涵', `&applicationUserIds=${id(brand)}`)).toEqual([])
  expect(await found('没有')).toEqual([])

  // A surname that occurs in a kind, too.
  const { staff, store } = office.office
  const [waits] = (await list(head, 'audit/list/me?result=1,2')).filter(({ creatorName }) => creatorName === '钱诗涵')
  kind<Filed>(store, 'application').change(waits.id, { name: '付款' })
  staff.accounts.change(staff.accounts.first({ name: '何雨桐' })!.id, { name: '付雨桐' })
  expect(new Set(await found('付'))).toEqual(new Set(['付雨桐 外出', '付雨桐 请假', '钱诗涵 付款']))
  expect(new Set(await found('付', `&applicationUserIds=${waits.userId}`))).toEqual(new Set(['钱诗涵 付款']))
})

test('what no form of ours would send is refused, and nothing is stored', async () => {
  const count = async () => (await office.ask(brand, () => applicationApi.myApplication({ pageSize: 10 }))).data.total
  const before = await count()
  const upload = (fileName: string) =>
    office.office.files.attachments.add({
      fileName,
      key: fileName,
      contentType: '',
      size: 1,
      bizCode: '2',
      bizId: '',
      organizationId: null,
      userId: id(brand),
    }).id
  const good = body(12, trip, [head])
  for (const [sent, msg] of [
    [{ ...good, params: good.params.slice(1) }, '申请模板已变更，请核对后重新提交'],
    [body(12, { ...trip, reason: '' }, [head]), '出差事由不能为空'],
    [body(12, { ...trip, endDate: '2027-01-03 08:00:00' }, [head]), '开始时间必须小于结束时间'],
    [body(12, { ...trip, duration: 99 }, [head]), '出差时长填写有误'],
    [body(32, { costType: '1', applicationReason: 'a', costAmount: '1.234' }, [head]), '请输入正确的金额'],
    [body(32, { costType: '1', applicationReason: 'a', costAmount: '-1' }, [head]), '费用金额填写有误'],
    [body(12, trip, []), '审批人不能为空'],
    [body(12, trip, [head, head]), '审批人或抄送人重复'],
    [{ ...good, attchments: [{ annexId: 1 }] }, '附件不存在，请重新上传'],
    [{ ...good, attchments: Array.from({ length: 31 }, (_, at) => ({ annexId: at })) }, '最多上传30个文件'],
    [
      {
        ...good,
        params: Array.from({ length: 60 }, (_, at) => ({ code: `${at}`, value: '字'.repeat(4000), name: '' })),
      },
      '提交的内容过大，请精简或压缩后重试',
    ],
    [body(32, { costType: '9', applicationReason: 'a', costAmount: '1' }, [head]), '费用类型填写有误'],
    [
      body(31, { reimbursementType: '1', reimbursementReason: 'a', totaExpenselAmount: '1' }, [head], {
        reimbursementDetails: [{ expensType: 2 }],
      }),
      '报销明细不能为空',
    ],
    [
      body(
        36,
        { activityName: 'a', activityDescription: 'a', startDate: trip.startDate, endDate: trip.endDate },
        [head],
        { eventBudgetDetails: [{ budgetItemName: 'a', budgetCast: '3,5' }] },
      ),
      '请输入正确的金额',
    ],
    [
      body(29, { purpose: 'a' }, [head], {
        carAccessDetails: [
          { licensePlate: '沪A1', carOwner: '张', arriveDate: trip.endDate, leaveDate: trip.startDate },
        ],
      }),
      '离开时间不能早于到达时间',
    ],
    [
      body(24, { fileName: 'a', urgencyLevel: '1', fileFromCompany: 'a' }, [head], {
        attchments: [{ annexId: upload('合同.txt'), annexName: '合同.pdf' }],
      }),
      '暂不支持txt类型文件上传',
    ],
    [
      body(32, { costType: '1', applicationReason: 'a', costAmount: '1' }, [head], {
        attchments: [{ annexId: upload('票据.PNG') }, { annexId: upload('票据.exe') }],
      }),
      '暂不支持exe类型文件上传',
    ],
    [{ applicationType: 99, params: [], auditUser: [] }, '申请类型不存在'],
  ] as const)
    expect((await office.as(brand)('POST', 'application/submit', sent)).msg).toBe(msg)
  expect(await count()).toBe(before)
})

test('a document is signed by each approver before they agree', async () => {
  await submit(brand, 24, { fileName: '合作函', urgencyLevel: '2', fileFromCompany: '苏州大剧院' }, [head, boss])
  const [mine] = await waiting(boss)
  expect(mine.auditProcess, 'all at once').toMatchObject({ isSequence: 0 })
  expect((await decide(boss, mine, 'pass')).msg).toBe('请先进行签名确认！')
  const form = new FormData()
  form.set('applicationId', String(mine.id))
  form.set('file', new Blob([Buffer.from('89504e470d0a1a0a', 'hex')], { type: 'image/png' }), 'sign.png')
  const sign = async (who: string) =>
    (
      await fetch(`${office.address}/api/v1/document/sign`, {
        method: 'POST',
        headers: { authorization: `Bearer ${office.token(who)}` },
        body: form,
      })
    ).json()
  expect((await sign(tech)).code, 'nobody else').not.toBe(0)
  expect(await sign(boss)).toMatchObject({ code: 0, data: true })
  expect((await office.ask(boss, () => applicationApi.seesign({ applicationId: mine.id }))).data.url).toContain('sign=')
  expect((await decide(boss, mine, 'pass')).code).toBe(0)
  expect((await decide(head, mine, 'pass')).msg, 'the signature of one is not that of all').toBe('请先进行签名确认！')

  const lock = (mobiles: string[]) => office.office.atomic(() => lockAccounts(office.office, mobiles))
  lock([head])
  const { id } = mine
  const [again] = await waiting(boss)
  expect(again, 'for somebody else they sign anew').toMatchObject({ id, ifSign: false })
  expect(await sign(boss)).toMatchObject({ code: 0 })
  expect((await waiting(boss))[0]).toMatchObject({ id, ifSign: true })
  expect((await decide(boss, again, 'pass')).code).toBe(0)
  lock([])
})

test('an effect that refuses keeps the application open; withdrawing and urging are the applicant’s', async () => {
  const applied: string[] = []
  office.office.applicationEffects.on(23, {
    apply: record => (applied.push(record.name), applied.length === 1 && refuse('备件不足')),
  })
  await submit(tech, 23, { faultyEquipmentName: '音箱', faultyReason: '无声', repairDate: '2027-01-04 08:00:00' }, [
    boss,
  ])
  const [mine] = await waiting(boss)
  expect((await decide(boss, mine, 'pass')).msg).toBe('备件不足')
  expect((await waiting(boss))[0].id).toBe(mine.id)

  const put = (who: string, path: string) => office.as(who)('PUT', `application/${path}`, {})
  expect((await put(head, `urging/${mine.id}`)).code).not.toBe(0)
  await put(tech, `urging/${mine.id}`)
  expect((await put(tech, `urging/${mine.id}`)).msg).toBe('催办成功')
  const urged = (
    (await office.ask(boss, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data.records as NoticeRecord[]
  ).filter(({ linkId, ifUrging }) => linkId === mine.id && ifUrging)
  expect(urged, 'the last one takes the place of the one before').toHaveLength(1)
  expect((await put(tech, `${mine.id}/revoke`)).code).toBe(0)
  expect((await decide(boss, mine, 'pass')).msg).toBe('该申请已处理')
})

test('every kind can be filed as its form sends it', async () => {
  // Those of other features get as far as what they need of them.
  const needs: Record<number, string> = {
    21: '会议室不存在，请重新选择',
    22: '物品不存在',
    51: '管理员未设置可补卡功能',
  }
  for (const kind of applications) {
    const fields = fieldsOf(kind)
    // Nobody is on leave and on a trip at once.
    const day = `2027-01-${10 + (kind.type % 10)}`
    const value: Record<string, unknown> = {
      text: '甲',
      lines: '甲',
      digits: '3',
      money: '3',
      day: '2027-01-04',
      moment: `${day} 08:00:00`,
      endDate: `${day} 18:00:00`,
      computed: '9.0',
      phone: '13911112222',
      place: '苏州',
      part: '一号会议室',
      people: [{ name: '林晓雯' }],
    }
    const values = Object.fromEntries(
      fields.map(field => [
        field.key,
        field.kind === 'choice' ? field.options![0].code : (value[field.key] ?? value[field.kind]),
      ]),
    )
    const rows = [
      {
        name: '水',
        quantity: '2',
        licensePlate: '沪A12345',
        carOwner: '张',
        arriveDate: '2027-01-04 08:00:00',
        leaveDate: '2027-01-04 09:00:00',
        expensType: 1,
        expenseAmount: '3',
        expenseDescription: '票',
        itemName: '灯',
        modeSpecification: 'L',
        amount: '5',
        budgetItemName: '茶歇',
        budgetCast: '8',
      },
    ]
    const details = Object.fromEntries(
      ['itemDetails', 'carAccessDetails', 'reimbursementDetails', 'purchaseDetails', 'eventBudgetDetails'].map(key => [
        key,
        rows,
      ]),
    )
    expect((await submit(planner, kind.type, values, [boss], details)).msg, kind.name).toBe(
      needs[kind.type] ?? '提交成功',
    )
  }
})

test('whoever files without end holds up neither those who follow their days nor the office', async () => {
  const { store } = office.office
  const records = kind<Filed>(store, 'application')
  const next = { ...trip, startDate: '2027-03-01 08:00:00', endDate: '2027-03-01 09:00:00', duration: 1 }
  expect((await submit(planner, 12, next, [head])).msg).toBe('提交成功')
  const { id: _, ...own } = records.first({ userId: id(planner) }, '-id')!
  store.atomic(() => {
    for (let at = 0; at < 200; at++) records.add(own)
  })
  const later = { ...next, startDate: '2027-03-02 08:00:00', endDate: '2027-03-02 09:00:00' }
  expect((await submit(planner, 12, later, [head])).msg).toBe('待审批的申请过多，请等待审批或撤回后再提交')
  const costs = { costType: '1', applicationReason: '道具', costAmount: '1' }
  expect((await submit(planner, 32, costs, [head])).msg).toBe('提交成功')

  expect((await submit(planner, 32, { ...costs, applicationReason: '演'.repeat(5000) }, [head])).msg).toBe('提交成功')
  const told = await office.as(head)('GET', 'message/notice/list?typeCode=APPROVAL&pageSize=1')
  expect(told.data.records[0].paramsJSON.length, 'a notice says what its card shows').toBeLessThan(500)

  const params = [{ code: 'applicationReason', value: 'x'.repeat(6e5), name: '' }]
  store.atomic(() => {
    for (let at = 0; at < 54; at++) records.add({ ...own, applicationType: 32, params })
  })
  const read = async (query: object) =>
    (await office.ask(planner, () => applicationApi.myApplication({ applicationType: 32, ...query }))).msg
  expect(await read({ startDate: '2026-01-01 00:00:00', endDate: '2027-12-31 00:00:00' })).toBe(
    '查询范围过大，请减少人员或天数',
  )
  expect(await read({ pageSize: 10 })).toBe('')
  expect(records.find({ userId: id(planner) }).length, 'what the office itself does goes on').toBeGreaterThan(220)
})
