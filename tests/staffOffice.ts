import { afterAll, beforeAll, expect, vi } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { paramsOf } from '~/model/rules/templateFields'
import type { Membership } from '~/server/core/people/membership'
import { lockAccounts } from '~/server/features/login/accountsLockedBySettings'
import { moveAccounts } from '~/server/features/login/accountsMovedBySettings'
import { endPlaces } from '~/server/features/login/operatorsOrders'
import { openTestOffice } from './office'

const boss = '13800000001'

/** What an entry says of somebody, but for who and when. */
export const newcomer = {
  employeeName: '新来的',
  gender: '1',
  employeeType: '2',
  department: [{ name: '票务组' }],
  directSuperior: [{ name: '曹雪晴' }],
  position: '票务员',
}

/** An office in which people come, move and leave by papers, by requests and by what the operator writes down. */
export const staffOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    office = await openTestOffice()
  })
  afterAll(async () => {
    await office.close()
    vi.useRealTimers()
  })
  const idOf = (mobile: string) => office.account(mobile).id
  const home = () => office.office.staff.organizationsOf(idOf(boss))[0].id
  let other: number | undefined
  const day = (from: number) => dayAfter(getFormattedDate(), from)
  const wait = async (days: number) => {
    vi.setSystemTime(Date.now() + days * 86_400_000)
    await office.office.scheduledJobs.tick()
  }

  const file = (who: string, type: number, values: object, approver = boss, copyUser: object[] = []) =>
    office.as(who)('POST', 'application/submit', {
      applicationType: type,
      params: paramsOf(fieldsOf(kindOf(type)!), {
        reason: '-',
        summary: '-',
        handover: '-',
        TransferType: '1',
        leaveOfficeReason: '1',
        ...values,
      }),
      auditUser: [{ id: idOf(approver) }],
      copyUser,
    })
  /** Filed and agreed to; the id of the application. */
  const pass = async (...filed: Parameters<typeof file>): Promise<number> => {
    const [, , , approver = boss] = filed
    expect((await file(...filed)).msg).toBe('提交成功')
    const { records } = (await office.as(approver)('GET', 'application/audit/list/me?result=0,3&pageSize=500')).data
    const { id } = records.at(-1)
    expect(await office.as(approver)('PUT', 'audit/pass', { applicationId: id })).toMatchObject({ code: 0 })
    return id
  }
  const leaves = (mobile: string, from: number) =>
    pass(mobile, 44, { department: [{ name: '无' }], leaveOfficeDate: day(from) })

  let numbers = 13_600_000_100
  const newNumber = () => String(++numbers)

  return {
    office: () => office,
    idOf,
    home,
    /** Another company of the group. */
    sister: () => (other ??= office.office.staff.organizations.add({ name: '姊妹公司', parentId: null }).id),
    nameOf: (company: number) => office.office.staff.organizations.get(company)!.name,
    day,
    wait,
    file,
    pass,
    leaves,
    /** Agreed too late: they are gone at midnight. */
    async leave(mobile: string) {
      await leaves(mobile, -2)
      await wait(1)
    },
    entryOf: (mobile: string, employeeName: string, more: object = {}) => ({
      employeeName,
      gender: '1',
      employeeType: '1',
      department: [{ id: -1, name: '无' }],
      directSuperior: [],
      position: '-',
      mobile,
      joinDate: day(0),
      ...more,
    }),
    recalls: async (who: string, application: number) =>
      (await office.as(who)('PUT', `application/${application}/revoke`)).msg,
    mayRecall: async (who: string, application: number) =>
      !!(await office.as(who)('GET', `audit/detail?applicationId=${application}`)).data?.mayRecall,

    /** The id of their request. */
    async join(mobile: string) {
      expect((await office.as(mobile)('POST', `organization/join?organizationId=${home()}`)).code).toBe(0)
      const { records } = (await office.as(boss)('GET', 'organization/join/list?status=0&pageSize=10')).data
      return records[0].organizationUserId as number
    },
    answer: async (request: number, how: 'pass' | 'fail', who = boss) =>
      (await office.as(who)('PUT', `organization/join/${request}/audit:${how}`)).msg,

    newNumber,
    /** Somebody who has worked here for long, unless `place` says otherwise. */
    person(name: string, places: number[], place: Partial<Membership> = {}) {
      const { password } = office.account(boss)
      const account = office.office.staff.addAccount({ mobile: newNumber(), name, password, isRealName: 1 })
      for (const organizationId of places)
        office.office.staff.memberships.add({
          userId: account.id,
          organizationId,
          departmentId: null,
          firstDay: day(-300),
          roles: [],
          employeeType: 1,
          status: 1,
          joined: Date.now() - 300 * 86_400_000,
          ...place,
        })
      return account
    },
    place: (mobile: string, at = home()) => office.office.staff.membership(idOf(mobile), at),
    companyOf: (mobile: string) => office.office.staff.organizationsOf(idOf(mobile)).map(({ name }) => name),
    ownerOf: (mobile: string) => office.office.staff.accounts.first({ mobile })?.id,
    clocks: (userId: number, from: number) =>
      office.office.store
        .query('INSERT INTO punch (organizationId, userId, date, time) VALUES (?, ?, ?, ?)')
        .run(home(), userId, day(from), Date.now() + from * 86_400_000),
    /** Each night the office writes down who didn't come. */
    misses(userId: number, days: number) {
      const { query } = office.office.store
      query(`INSERT OR IGNORE INTO duty VALUES (1, '{"clockType":1,"ruleId":1,"dateType":1,"spans":[]}')`).run()
      const row =
        'INSERT OR REPLACE INTO day (organizationId, date, userId, state, absent, dutyId) VALUES (?, ?, ?, 0, 1, 1)'
      for (let from = -days; from < 0; from++) query(row).run(home(), day(from), userId)
    },

    /** As the office starts with these lines in its settings; what the operator reads then. */
    start(locked: string[] = [], moved: { from: string; to?: string }[] = []) {
      const told: string[] = []
      const spies = (['log', 'warn'] as const).map(how =>
        vi.spyOn(console, how).mockImplementation((text: string) => void told.push(text)),
      )
      office.office.atomic(() => {
        endPlaces(office.office, locked)
        moveAccounts(office.office, moved)
        lockAccounts(office.office, locked)
      })
      for (const spy of spies) spy.mockRestore()
      return told.join('\n')
    },
  }
}
