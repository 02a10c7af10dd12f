import { afterAll, beforeAll, vi } from 'vitest'
import { applicationApi } from '~/model/api'
import type { ApplicationRecord } from '~/model/records/applications'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from './office'

export const [boss, head, tech, brand, planner, sister] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13800000005',
  '13900000022',
]
export const trip = {
  location: '苏州',
  startDate: '2027-01-04 08:00:00',
  endDate: '2027-01-04 20:30:00',
  duration: 12.5,
  reason: '勘查',
}

/** An office with the demo's applications, in which others are filed and decided. */
export const applicationOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => {
    // The demo has trips of its own, some days from now.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 11, 24, 10) })
    office = await openTestOffice({ scenes: ['applications'] })
  })
  afterAll(async () => {
    await office.close()
    vi.useRealTimers()
  })
  const id = (mobile: string) => office.account(mobile).id
  const body = (type: number, values: Values, chain: string[], more: object = {}) => ({
    applicationType: type,
    params: paramsOf(fieldsOf(kindOf(type)!), values),
    auditUser: chain.map(mobile => ({ id: id(mobile) })),
    ...more,
  })
  const list = async (who: string, path: string): Promise<ApplicationRecord[]> =>
    (await office.as(who)('GET', `application/${path}`)).data.records

  return {
    office: () => office,
    id,
    body,
    submit: (who: string, ...given: Parameters<typeof body>) =>
      office.ask(who, () => applicationApi.submit(body(...given))),
    list,
    /** What has just been filed stands first here. */
    waiting: async (who: string) => (await list(who, 'audit/list/me?status=0&result=0,3&pageSize=500')).reverse(),
    decide: (who: string, record: ApplicationRecord, how: 'pass' | 'reject') =>
      office.as(who)('PUT', `audit/${how}`, { applicationId: record.id, auditId: record.auditProcess.id }),
  }
}
