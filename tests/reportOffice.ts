import { afterAll, beforeAll, expect, vi } from 'vitest'
import { reportApi } from '~/model/api'
import { formatDate } from '~/model/rules/dates'
import { openTestOffice } from './office'

export const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']

interface Cycle {
  reportDate: string
  period: number
  haveReportUsers: { name: string }[]
  noReportUsers: { name: string }[]
}

/** An office that opens at a time of the test's own, and whose people write reports. */
export const reportOffice = (opens = '2026-11-02T09:00:00') => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  const at = (text: string) => vi.setSystemTime(new Date(`${text}+08:00`))
  beforeAll(async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    at(opens)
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

  return {
    office: () => office,
    at,
    idOf,
    templateOf,
    /** Who writes it from now on, by which rules. */
    async members(type: number, ids: number[], changes: Record<string, string> = {}) {
      const { id, templateRules } = await templateOf(type)
      const reportTemplateRules = [
        ...templateRules.filter(({ code }) => !(code in changes)),
        ...Object.entries(changes).map(([code, value]) => ({ code, value, name: code })),
      ]
      const body = { reportTemplateRules, members: ids.map(objectId => ({ objectId })) }
      expect((await office.ask(boss, () => reportApi.putReportRule(id, body))).msg).toBe('修改成功')
    },
    write: async (who: string, type: number, values: Record<string, string>, more: object = {}) =>
      office.as(who)('POST', 'report/submit', {
        reportTemplateId: (await templateOf(type)).id,
        recipientUsers: [{ id: idOf(head) }],
        reportParams: Object.entries(values).map(([code, value]) => ({ code, value, name: code })),
        ...more,
      }),
    /** With the same figures each time. */
    async writeFor(who: string, type: number, period?: string | number) {
      const { id: reportTemplateId } = await templateOf(type)
      return office.ask(who, () =>
        reportApi.reportSumbit({
          reportTemplateId,
          recipientUsers: [{ id: idOf(boss) }],
          period: typeof period === 'string' ? new Date(`${period}T12:00:00+08:00`).getTime() : period,
          reportParams: ['doneWork', 'nextPlan', 'progress', 'daySales', 'monthSales'].map(code => ({
            code,
            value: code.endsWith('Sales') || code === 'progress' ? '1' : '装台',
            name: code,
          })),
        }),
      )
    },
    /** How many have written it of late, and how many haven't. */
    async totals(type: number) {
      const { data } = await office.ask(boss, () => reportApi.statistics())
      const { haveReport, noReport } = data.find(it => it.reportTemplateVo.reportType === type)!
      return [haveReport, noReport]
    },
    /** Of each period in this time: who has written it, and who hasn't. */
    async cycles(type: number, from: string, to: string) {
      const { id } = await templateOf(type)
      const between = async (from: string, to: string, more: { brief?: 1 } = {}): Promise<Cycle[]> => {
        const span = { startDate: `${from} 00:00:00`, endDate: `${to} 23:59:59` }
        return (await office.ask(boss, () => reportApi.statisticsList({ templateId: id, ...span, ...more }))).data
      }
      const names = (people: { name: string }[]) => people.map(({ name }) => name).join()
      const found: string[][] = []
      // Its people come with the one that is opened.
      for (const { period } of (await between(from, to, { brief: 1 })).reverse()) {
        const day = formatDate(new Date(period))
        const it = (await between(day, day)).find(cycle => cycle.period === period)!
        found.push([it.reportDate.slice(5), names(it.haveReportUsers), names(it.noReportUsers)])
      }
      return found
    },
  }
}
