import { describe, expect, test } from 'vitest'
import { dataCenterApi, noticeApi, reportApi } from '~/model/api'
import { boss, brand, head, reportOffice, tech } from '~/tests/reportOffice'

const { office, at, idOf, templateOf, write } = reportOffice()
const waiting = async () =>
  (await office().ask(head, () => noticeApi.getUnreadMessage({ organizationId: '' } as never))).data.unreadCount

test('a report is written, read once, and closed to others', async () => {
  expect((await write(tech, 1, { doneWork: '装台', nextPlan: '' })).msg).toBe('明日工作计划不能为空')
  expect((await write(tech, 1, { doneWork: '装台', nextPlan: '彩排' }, { recipientUsers: [] })).msg).toBe(
    '汇报给不能为空',
  )
  const crowd = Array.from({ length: 501 }, (_, id) => ({ id }))
  expect((await write(tech, 1, { doneWork: '装台', nextPlan: '彩排' }, { recipientUsers: crowd })).msg).toBe(
    '最多选择500人',
  )
  expect((await write(tech, 10, { newOrders: '许多', daySales: '1', summary: '-' })).msg).toBe('今日增加订单填写有误')
  expect(
    (
      await write(
        tech,
        9,
        {},
        { performDetails: [{ performName: '茶馆', rondaName: '', performTime: '2026-11-01 19:30:00' }] },
      )
    ).msg,
  ).toBe('汇报明细不能为空')
  const { data } = await write(tech, 1, { doneWork: '装台', nextPlan: '彩排', forged: 'x' })
  const inbox = async (isRead: number) =>
    (await office().as(head)('GET', `report/recipient/list/me?isRead=${isRead}`)).data
  expect(await inbox(0)).toMatchObject({
    total: 1,
    records: [
      { reportDate: '2026-11-02', reports: [{ id: data.id, reportDateInterval: '2026-11-02', creatorName: '周子昂' }] },
    ],
  })
  await office().as(brand)('PUT', `report/${data.id}/mark/read`, {})
  expect((await inbox(0)).total).toBe(1)
  const before = await waiting()
  await office().as(head)('GET', `report/${data.id}/detail?`)
  expect(await waiting(), 'no red number for what they have read').toBe(before - 1)
  await office().as(head)('PUT', `report/${data.id}/mark/read`, {})
  expect([(await inbox(0)).total, (await inbox(1)).total]).toEqual([0, 1])
  expect((await office().as(brand)('GET', `report/${data.id}/detail?`)).code).toBe(403)
  expect((await office().as(tech)('GET', `report/${data.id}/detail?`)).data).toMatchObject({
    reportParams: [{ code: 'doneWork' }, { code: 'nextPlan' }],
    reportRecipients: [{ isRead: 1, updateTime: '2026-11-02 09:00:00' }],
  })
})

test('a mistyped report makes way for the next one, a second one counts beside it', async () => {
  at('2026-11-02T21:00:00')
  const { id } = await templateOf(10)
  const sell = (daySales: string, more = {}) => write(tech, 10, { newOrders: '1', daySales, summary: '-' }, more)
  const sum = async () =>
    (await office().as(boss)('GET', 'data/center/report?startTime=2026-11-02%2000:00:00&endTime=2026-11-02%2023:59:59'))
      .data
  const written = async () => (await office().as(tech)('GET', `report/template/${id}`)).data.periods[0].written
  expect(await written()).toBeUndefined()
  const before = await waiting()
  const { data: first } = await sell('420,000')
  expect(await written()).toBe(first.id)
  expect((await sell('42,000', { replaces: first.id })).msg).toBe('提交成功')
  expect((await waiting()) - before, 'the wrong one waits no longer').toBe(1)
  expect((await sell('500')).msg).toBe('提交成功')
  expect(await sum()).toEqual({ orderTotal: 2, incomeTotal: 42_500, reportTotal: 2 })
  expect((await office().as(head)('GET', `report/${first.id}/detail?`)).data).toMatchObject({
    isReplaced: true,
    reportDateInterval: '2026-11-02',
  })
  expect((await sell('1', { replaces: first.id })).msg).toBe('上一份汇报已有变化，请再次点击提交')

  const toldOf = async (who: string, report: number) =>
    (await office().as(who)('GET', 'message/notice/list?typeCode=NOTICE')).data.records.some(
      ({ linkId }: { linkId: number }) => linkId === report,
    )
  const reads = async (who: string, report: number) => [
    (await office().as(who)('GET', `report/${report}/detail?`)).code,
    await toldOf(who, report),
  ]
  const both = [{ id: idOf(brand) }, { id: idOf(head) }]
  const unread = async () =>
    (await office().as(head)('GET', 'report/recipient/list/me?isRead=0')).data.records.flatMap(
      ({ reports }: { reports: { isReplaced?: true }[] }) => reports,
    )
  expect((await unread()).some(({ isReplaced }: { isReplaced?: true }) => isReplaced)).toBe(false)
  const { data: astray } = await sell('500', { recipientUsers: both, replaces: await written() })
  expect(await reads(brand, astray.id)).toEqual([0, true])
  await sell('500', { replaces: astray.id })
  expect([await reads(brand, astray.id), await reads(head, astray.id)]).toEqual([
    [403, false],
    [0, true],
  ])

  // Seen on the next morning.
  const offered = async () =>
    (await office().as(tech)('GET', `report/template/${id}`)).data.periods.find(
      ({ reportDate }: { reportDate: string }) => reportDate === '2026-11-02',
    )
  at('2026-11-03T09:00:00')
  const { period, written: last } = await offered()
  expect((await sell('50', { replaces: last, period })).msg).toBe('提交成功')
  expect(await sum()).toEqual({ orderTotal: 2, incomeTotal: 42_050, reportTotal: 2 })
  at('2026-11-02T09:00:00')
})

describe('corrections', () => {
  const { office, at, idOf, templateOf } = reportOffice('2026-11-07T21:00')

  /** What each kind that the company adds up comes to, of one report with this figure. */
  const summedUp = {
    10: {
      filled: (figure: string) => ({
        reportParams: Object.entries({ newOrders: '1', daySales: figure, summary: '-' }).map(([code, value]) => ({
          code,
          value,
          name: code,
        })),
      }),
      sum: async (span: object) => {
        const { incomeTotal } = (await office().ask(boss, () => dataCenterApi.queryreport(span))).data
        return incomeTotal ? [String(incomeTotal)] : []
      },
    },
    9: {
      filled: (figure: string) => ({
        performDetails: [{ performName: figure, rondaName: '晚场', performTime: '2026-11-07 19:30:00' }],
      }),
      sum: async (span: object) =>
        (await office().ask(boss, () => dataCenterApi.queryperform(span))).data.performDetails!.map(
          ({ performName }) => performName,
        ),
    },
  }

  test.each([9, 10] as const)('report %i is put right weeks later, and after its author has left', async type => {
    at('2026-11-07T21:00')
    const { filled, sum } = summedUp[type]
    const span = { startTime: '2026-11-01 00:00:00', endTime: '2026-11-08 23:59:59' }
    const { id, templateRules } = await templateOf(type)
    const send = (who: string, figure: string, more: object = {}) =>
      office().ask(who, () =>
        reportApi.reportSumbit({
          reportTemplateId: id,
          recipientUsers: [{ id: idOf(who === boss ? head : boss) }],
          ...filled(figure),
          ...more,
        }),
      )
    // Weekends are off, nothing is taken late, and who wrote it has other work since.
    const rules = (changes: Record<string, string>, ids: number[]) =>
      office().ask(boss, () =>
        reportApi.putReportRule(id, {
          reportTemplateRules: templateRules.map(rule => ({ ...rule, value: changes[rule.code] ?? rule.value })),
          members: ids.map(objectId => ({ objectId })),
        }),
      )
    await rules({ skipWeekend: '1', allowRepairResult: '0' }, [tech, brand, head].map(idOf))
    expect((await send(tech, '1200000')).msg).toBe('提交成功')
    expect(await sum(span)).toEqual(['1200000'])

    at('2026-11-25T10:00')
    const offered = async () =>
      (await office().ask(tech, () => reportApi.getTemplate(id))).data.periods!.filter(({ written }) => written)
    const [{ period, written }] = await offered()
    expect((await send(tech, '1', { period })).msg, 'another one would be late').toBe('已超过汇报截止时间')
    expect((await send(tech, '120000', { period, replaces: written })).msg).toBe('提交成功')
    expect(await sum(span)).toEqual(['120000'])
    await rules({ skipWeekend: '1', allowRepairResult: '0' }, [brand, head].map(idOf))
    const [{ written: last }] = await offered()

    const opened = async (who: string) => (await office().ask(who, () => reportApi.reportDetail(last!, {}))).data
    const asTheirs = async (who: string, figure: string) => {
      const { data } = await office().ask(who, () => reportApi.getTemplate(id, { corrects: last }))
      const recipientUsers = [head, boss].map(mobile => ({ id: idOf(mobile) }))
      const at = data?.periods?.[0].period ?? period
      return (await send(who, figure, { period: at, replaces: last, recipientUsers })).msg
    }
    expect([(await opened(tech)).isCorrectable, (await opened(boss)).isCorrectable]).toEqual([true, undefined])
    expect(await asTheirs(boss, '5')).not.toBe('提交成功')

    const { accounts, memberships } = office().office.staff
    accounts.change(idOf(tech), { state: 'disabled' })
    expect((await opened(boss)).isCorrectable, 'who is locked out can’t do it either').toBe(true)
    accounts.change(idOf(tech), { state: 'active' })
    const { id: place, ...stood } = memberships.first({ userId: idOf(tech) })!
    memberships.remove(place)
    expect(await asTheirs(brand, '5'), 'a colleague').not.toBe('提交成功')
    expect((await opened(boss)).isCorrectable).toBe(true)
    expect(await asTheirs(boss, '12000')).toBe('提交成功')
    expect(await sum(span)).toEqual(['12000'])
    const { records } = (await office().ask(head, () => reportApi.myReceive())).data
    const { id: now, creatorName } = records[0].reports[0]
    expect(creatorName, 'it stays theirs').toBe(office().account(tech).name)
    const { corrector, reportRecipients } = (await office().ask(boss, () => reportApi.reportDetail(now, {}))).data
    expect(corrector).toBe(office().account(boss).name)
    expect(
      reportRecipients.map(({ isRead }) => isRead),
      'nobody has to read what they wrote',
    ).toEqual([0, 1])
    memberships.add(stood)
  })
})
