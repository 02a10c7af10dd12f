import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dataCenterApi, reportApi } from '~/model/api'
import { openTestOffice } from '~/tests/office'

const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
const at = (text: string) => vi.setSystemTime(new Date(`${text}:00+08:00`))
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  // A Saturday.
  at('2026-11-07T21:00')
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})
const idOf = (mobile: string) => office.account(mobile).id
const templateOf = async (type: number) =>
  (await office.ask(boss, () => reportApi.getReportListAll())).data.records.find(
    ({ reportType }) => reportType === type,
  )!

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
      const { incomeTotal } = (await office.ask(boss, () => dataCenterApi.queryreport(span))).data
      return incomeTotal ? [String(incomeTotal)] : []
    },
  },
  9: {
    filled: (figure: string) => ({
      performDetails: [{ performName: figure, rondaName: '晚场', performTime: '2026-11-07 19:30:00' }],
    }),
    sum: async (span: object) =>
      (await office.ask(boss, () => dataCenterApi.queryperform(span))).data.performDetails!.map(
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
    office.ask(who, () =>
      reportApi.reportSumbit({
        reportTemplateId: id,
        recipientUsers: [{ id: idOf(who === boss ? head : boss) }],
        ...filled(figure),
        ...more,
      }),
    )
  // Weekends are off, nothing is taken late, and who wrote it has other work since.
  const rules = (changes: Record<string, string>, ids: number[]) =>
    office.ask(boss, () =>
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
    (await office.ask(tech, () => reportApi.getTemplate(id))).data.periods!.filter(({ written }) => written)
  const [{ period, written }] = await offered()
  expect((await send(tech, '1', { period })).msg, 'another one would be late').toBe('已超过汇报截止时间')
  expect((await send(tech, '120000', { period, replaces: written })).msg).toBe('提交成功')
  expect(await sum(span)).toEqual(['120000'])
  await rules({ skipWeekend: '1', allowRepairResult: '0' }, [brand, head].map(idOf))
  const [{ written: last }] = await offered()

  const opened = async (who: string) => (await office.ask(who, () => reportApi.reportDetail(last!, {}))).data
  const asTheirs = async (who: string, figure: string) => {
    const { data } = await office.ask(who, () => reportApi.getTemplate(id, { corrects: last }))
    const recipientUsers = [head, boss].map(mobile => ({ id: idOf(mobile) }))
    const at = data?.periods?.[0].period ?? period
    return (await send(who, figure, { period: at, replaces: last, recipientUsers })).msg
  }
  expect([(await opened(tech)).isCorrectable, (await opened(boss)).isCorrectable]).toEqual([true, undefined])
  expect(await asTheirs(boss, '5')).not.toBe('提交成功')

  const { accounts, memberships } = office.office.staff
  accounts.change(idOf(tech), { state: 'disabled' })
  expect((await opened(boss)).isCorrectable, 'who is locked out can’t do it either').toBe(true)
  accounts.change(idOf(tech), { state: 'active' })
  const { id: place, ...stood } = memberships.first({ userId: idOf(tech) })!
  memberships.remove(place)
  expect(await asTheirs(brand, '5'), 'a colleague').not.toBe('提交成功')
  expect((await opened(boss)).isCorrectable).toBe(true)
  expect(await asTheirs(boss, '12000')).toBe('提交成功')
  expect(await sum(span)).toEqual(['12000'])
  const { records } = (await office.ask(head, () => reportApi.myReceive())).data
  const { id: now, creatorName } = records[0].reports[0]
  expect(creatorName, 'it stays theirs').toBe(office.account(tech).name)
  const { corrector, reportRecipients } = (await office.ask(boss, () => reportApi.reportDetail(now, {}))).data
  expect(corrector).toBe(office.account(boss).name)
  expect(
    reportRecipients.map(({ isRead }) => isRead),
    'nobody has to read what they wrote',
  ).toEqual([0, 1])
  memberships.add(stood)
})
