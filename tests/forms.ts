import { afterAll, beforeAll, expect } from 'vitest'
import { ZodObject } from 'zod'
import type { LeaveQuota as Quota } from '~/model/records/staff'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { wageFields } from '~/model/rules/payslipFields'
import { quotaState } from '~/model/rules/personnelFileFields'
import { served } from '~/server/core/requests/http'
import { fileSections } from './fileSections'
import { openTestOffice } from './office'

const [boss, operator, colleague] = ['13800000001', '13800000007', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
/** With a record for each of these forms. */
export const formsOffice = () => {
  beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
  afterAll(() => office.close())
  return () => office
}

type Row = Record<string, unknown> & { id: number }
interface Form {
  /** Where its record is read. */
  reads: () => Promise<Row[]>
  /** What two forms of it change. */
  changes: Changes | ((row: Row) => Changes)
  who?: string
  /** The demo has none: it is made first. */
  adds?: () => Promise<[path: string, body: object]>
  /** What stands in the address, where that isn't the record's id alone. */
  at?: (row: Row) => unknown[]
  /** What its page says beside what the office tells. */
  says?: (row: Row) => object
  /** What its page sends, where that isn't the whole form with what it had opened. */
  sends?: (change: Row, row: Row) => object
}
type Changes = [one: object, other: object, both?: object]

const read = async (path: string, who = boss) => {
  const query = 'projectId=1&page=1&pageNumber=1&pageSize=50'
  return (await office.as(who)('GET', `${path}${path.includes('?') ? '&' : '?'}${query}`)).data
}
const list =
  (path: string, who = boss) =>
  async () => {
    const found = await read(path, who)
    return (Array.isArray(found) ? found : found.records) as Row[]
  }
/** The first of a list, as its own page reads it. */
const whole =
  (path: string, detail: string, is: (row: Row) => unknown = () => true) =>
  async () => [(await read(`${detail}/${(await list(path)()).find(is)!.id}`)) as Row]
const [fixed, byShifts] = [1, 3]
const rule = async (clockType: number) =>
  (await list(`clock/rule/list?clockType=${clockType}`)()).find(it => it.clockType === clockType)!
const partsOf = (clockType: number, path: string) => async () => {
  const { id: ruleId } = await rule(clockType)
  const parts = await list(`rule/clock/${path}/list?ruleId=${ruleId}&clockType=${clockType}`)()
  return parts.map(part => ({ ...part, ruleId }))
}
const [soon, later] = [2, 9].map(days => dayAfter(getFormattedDate(), days))
const planned = `startDate=${soon} 00:00:00&endDate=${later} 23:59:59`
const ofRule = ({ ruleId, id }: Row) => [ruleId, id]
const ofParty = { partyBuildingType: 1 }
const courses = list('py/courses/admin/courses?partyBuildingType=1')
/** One's own file. */
const ownFile = fileSections.map(({ path, entry }): [string, Form] => {
  const [first, second] = Object.keys(entry)
  const reads = list(`${path}/own`)
  return [
    `PUT ${path}/{}`,
    { reads, adds: () => Promise.resolve([path, entry]), changes: [{ [first]: '乙' }, { [second]: '丙' }] },
  ]
})
/** Who is on a list: each form takes out somebody else. */
const people = (
  reads: () => Promise<{ id: number; people: number[] }>,
  sends: (now: number[], before: number[], row: Row) => object,
): Form => ({
  reads: async () => [await reads()],
  changes(row) {
    const [one, other] = (row.people as number[]).slice(-2)
    const without = (...gone: number[]) => ({ people: (row.people as number[]).filter(id => !gone.includes(id)) })
    return [without(one), without(other), without(one, other)]
  },
  sends: (change, row) => sends(change.people as number[], row.people as number[], row),
})
const membersOf = (row: Row, key: string) => (row.members as Row[]).map(member => Number(member[key]))
/** A list has no room beside it: its first entry says who was there. */
const chosen = (now: number[], opened: number[]) => now.map((memberId, at) => ({ memberId, ...(at ? {} : { opened }) }))
const space = async () =>
  (await list('cloud/disk/list/member/me?diskType=1&spaceType=2&partyBuildingType=-1')()).find(
    ({ isOwner }) => isOwner,
  )!
const meters = async () =>
  (await list('device/screen/list/detail?agreementType=1&deviceTypes=1')()).map(
    ({ basicDataJSON }) => (basicDataJSON as Row).deviceId as number,
  )
const meter = async () => (await meters())[0]
const role = 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'
const withEach = <T>(entries: T[], changes: (Partial<T> | undefined)[]) =>
  entries.map((entry, at) => ({ ...entry, ...changes[at] }))
const pay = () => ({ userId: office.account(colleague).id })

export const forms: Record<string, Form> = {
  'PUT organization/{}': {
    who: operator,
    reads: async () => (await list('organization/list', operator)()).slice(1),
    changes: [{ name: '新名' }, { parentId: -1 }, { name: '新名', parentId: null }],
  },
  'PUT clock/rule/{}': {
    reads: async () => [await rule(fixed)],
    says: () => ({ ruleCommutingParams: undefined, ruleMembers: undefined, ruleWhiteList: undefined }),
    changes: [{ name: '总部规则' }, { selfChooseShift: 1 }],
  },
  'PUT rule/{}/clock/position/{}': {
    reads: partsOf(fixed, 'position'),
    at: ofRule,
    changes: [{ name: '北门' }, { rangeLimit: 333 }],
  },
  'PUT rule/{}/clock/date/special/{}': {
    async adds() {
      const clockTimes = [{ clockInTime: '09:00', clockOutTime: '18:00' }]
      const date = { isNeedClock: 0, isTimeInterval: 0, specialDate: '2027-05-04', reason: '青年节' }
      return [`rule/${(await rule(fixed)).id}/clock/date/special`, { ...date, specialDateClockTimes: clockTimes }]
    },
    reads: partsOf(fixed, 'date/special'),
    at: ofRule,
    changes: [{ reason: '放假' }, { specialDate: '2027-05-05' }],
  },
  'PUT rule/clock/shift/{}': {
    reads: partsOf(byShifts, 'shift'),
    changes: [{ name: '小夜' }, { startNewDayClockTime: '03:00' }],
  },
  'PUT rule/clock/shift/cycle/{}': {
    reads: partsOf(byShifts, 'shift/cycle'),
    changes: [{ name: '轮' }, {}],
  },
  'PUT meeting/room/{}': { reads: list('meeting/room/list'), changes: [{ position: '三楼' }, { containNumber: 77 }] },
  'PUT meeting/room/schedule/{}': {
    reads: whole('meeting/room/schedule/list', 'meeting/room/schedule/detail', row => row.ifSelfCreate),
    says: ({ partakeName }) => ({
      partakeUserIds: (JSON.parse(partakeName as string) as { userId: number }[]).map(({ userId }) => userId),
    }),
    changes: [{ title: '改期' }, { description: '带笔' }],
  },
  'PUT custom/own/{}': { reads: list('custom/own/list'), changes: [{ comment: '老客户' }, { belongCompany: '剧院' }] },
  ...Object.fromEntries(ownFile),
  'PUT person/wages/{}': {
    adds: () =>
      Promise.resolve(['person/wages', { ...pay(), basicSalary: '5000', payableSalary: '1', leftAmount: '1' }]),
    reads: async () => [(await read(`person/wages/manager/user?userId=${pay().userId}`))[0].personWages],
    says: row => ({ ...Object.fromEntries(wageFields.map(({ key }) => [key, row[key] ?? ''])), ...pay() }),
    changes: [{ basicSalary: '6000.00' }, { leftAmount: '7.00' }],
  },
  'PUT material/{}': { reads: list('material/list'), changes: [{ brand: '新牌' }, { specification: '小瓶' }] },
  'PUT py/resources/admin/{}': {
    reads: list('py/resources/admin?partyBuildingType=1'),
    changes: [{ name: '新片' }, { description: '长' }],
  },
  'PUT py/trainings/admin/{}': {
    reads: whole('py/trainings/admin?partyBuildingType=1', 'py/trainings/admin'),
    changes: [{ name: '冬训' }, { endTime: '2030-01-01 09:00:00' }],
  },
  'POST py/courses/admin/courses/upsert': {
    async adds() {
      const [{ picture }] = await courses()
      return ['py/courses/admin/courses/upsert', { ...ofParty, name: '课', highlights: '', picture }]
    },
    reads: async () => (await courses()).filter(({ isRelease }) => !isRelease),
    says: () => ofParty,
    changes: [{ name: '新课' }, { highlights: '短' }],
  },
  'PUT py/points/admin/{}': { reads: list('py/points/admin'), changes: [{ name: '东门' }, { distance: 55 }] },
  'PUT py/routes/admin/{}': { reads: list('py/routes/admin'), changes: [{ name: '夜巡' }, { description: '慢走' }] },
  'PUT py/inspect-tasks/admin/{}': {
    reads: list('py/inspect-tasks/admin'),
    changes: [{ name: '晚班' }, { endDate: '2030-01-01' }],
  },
  'PUT device/{}': {
    reads: async () => Promise.all((await meters()).map(id => read(`device/detail/${id}`))),
    changes: [{ name: '新机' }, { manufacturer: '厂' }],
  },
  'POST device/rule': {
    adds: async () => ['device/rule', { deviceId: await meter(), name: '限值', content: '{}' }],
    async reads() {
      const id = await meter()
      const { ruleName: name, limits } = await read(`device/rule/${id}`)
      return [{ id, name, ...limits }]
    },
    changes({ id: _, name: __, ...limits }) {
      const [lower, upper] = Object.keys(limits)
        .filter(key => key.startsWith(Object.keys(limits)[0].slice(0, 8)))
        .sort()
      return [{ [lower]: 1 }, { [upper]: 99 }]
    },
    sends(change, row) {
      const say = ({ id: _, name, ...limits }: Row) => ({ name, content: JSON.stringify(limits) })
      return { deviceId: row.id, ...say({ ...row, ...change }), opened: say(row) }
    },
  },
  'POST leave/member': {
    reads: async () => (await list('leave/member/list')()).map(row => ({ ...row, id: (row.employeeVo as Row).id })),
    changes({ leaveMembers }) {
      const [one, other] = [5, 3].map(duration => ({ isLimit: 1, duration }))
      const said = (...changes: (object | undefined)[]) => ({ leaveMembers: withEach(leaveMembers as Row[], changes) })
      return [said(one), said(undefined, other), said(one, other)]
    },
    sends: ({ leaveMembers }, { id: userId, year, leaveMembers: before }) => ({
      members: (leaveMembers as Quota[]).map((quota, leaveType) => ({
        ...quota,
        ...{ userId, year, leaveType, seen: quotaState((before as Quota[])[leaveType]) },
      })),
    }),
  },
  'PUT rule/{}/overtime': {
    async reads() {
      const { id } = await rule(fixed)
      return [{ id, overtimes: await read(`rule/overtime/${id}`) }]
    },
    changes({ overtimes }) {
      const [one, other] = [{ allowOvertime: 0 }, { isDeductRestTime: 1 }]
      const said = (...changes: (object | undefined)[]) => ({ overtimes: withEach(overtimes as Row[], changes) })
      return [said(one), said(undefined, other), said(one, other)]
    },
  },
  'PUT rule/clock/egress/{}': {
    reads: async () => [await rule(outOfOffice)],
    changes({ ruleCommutingParams }) {
      const [one, other] = [{ value: '1' }, { value: '10:20' }]
      const params = ruleCommutingParams as Row[]
      const both = { ruleCommutingParams: withEach(params, [one, other]) }
      return [
        { ruleCommutingParams: [{ ...params[0], ...one }] },
        { ruleCommutingParams: [{ ...params[1], ...other }] },
        both,
      ]
    },
    sends: (change, { clockType, ruleCommutingParams }) => ({
      ...change,
      clockType,
      opened: {
        ruleCommutingParams: (ruleCommutingParams as Row[]).filter(({ code }) =>
          (change.ruleCommutingParams as Row[]).some(param => param.code === code),
        ),
      },
    }),
  },
  'POST rule/clock/shift/schedule': {
    async reads() {
      const { id } = await rule(byShifts)
      const { userClockShiftChedules } = await read(`rule/clock/shift/schedule/all?ruleId=${id}&${planned}`)
      const [{ userId, clockShiftSchedules }] = userClockShiftChedules
      const days = (clockShiftSchedules as Row[]).map(({ shiftDate, shiftId }) => [shiftDate, shiftId])
      return [{ id, userId, days: Object.fromEntries(days) }]
    },
    changes({ days }) {
      const [[one, shift], [other]] = Object.entries(days as Record<string, number>)
      const rest = Object.values(days as Record<string, number>).find(id => id !== shift)
      return [{ days: { [one]: rest } }, { days: { [other]: rest } }, { days: { [one]: rest, [other]: rest } }]
    },
    sends: ({ days }, { id: ruleId, userId, days: before }) => ({
      ruleId,
      ...Object.fromEntries(new URLSearchParams(planned)),
      userClockShiftSchedules: [
        {
          userId,
          days: Object.keys(days as object),
          clockShiftSchedules: Object.entries({ ...(before as object), ...(days as object) }).map(
            ([shiftDate, shiftId]) => ({ shiftDate, shiftId }),
          ),
        },
      ],
    }),
  },
  'PUT cloud/disk/{}/member': people(async () => {
    const { id } = await space()
    return { id, people: membersOf(await read(`cloud/disk/detail/${id}`), 'memberId') }
  }, chosen),
  'PUT cloud/disk/file/{}/member': people(async () => {
    const [{ id }] = await list(`cloud/disk/file/list/member/me?cloudDiskId=${(await space()).id}&parentId=-1`)()
    return { id, people: membersOf(await read(`cloud/disk/file/detail/${id}`), 'memberId') }
  }, chosen),
  'PUT form/template/{}/member': people(
    async () => {
      const { id } = (await list('form/template/list/me?partyBuildingType=1')()).find(({ isSetMember }) => isSetMember)!
      return { id, people: (await list(`form/template/${id}/member`)()).map(({ userId }) => Number(userId)) }
    },
    (members, opened) => ({ members, opened: { members: opened } }),
  ),
  'PUT report/template/{}/rule': people(
    async () => {
      const template = await read(`report/template/${(await list('report/template/list')())[0].id}`)
      return { ...template, people: membersOf(template, 'objectId') }
    },
    (now, known, { templateRules }) => ({
      reportTemplateRules: templateRules,
      members: now.map(objectId => ({ objectId, objectType: 4, memberType: 1 })),
      known,
      knownRules: templateRules,
    }),
  ),
  'POST authorize/organize': {
    ...people(
      async () => ({ id: 0, people: (await list(`user/role?code=${role}`)()).map(({ id }) => id) }),
      (userIds, seen) => ({ code: role, userIds, seen }),
    ),
    adds: () => {
      const userIds = [boss, colleague, '13800000003'].map(mobile => office.account(mobile).id)
      return Promise.resolve(['authorize/organize', { code: role, userIds }])
    },
  },
}

/** As its page has opened it, and what that sends. */
export const open = async (door: string, form: Form) => {
  const { reads, adds, who = boss, at = row => [row.id], says, sends } = form
  const ask = office.as(who)
  const answers = async (...asked: Parameters<typeof ask>) => {
    const { code, msg } = await ask(...asked)
    expect(code, msg).toBe(0)
  }
  if (adds) await answers('POST', ...(await adds()))
  const [row] = await reads()
  const [method, path] = door.split(' ')
  const { body } = served().get(`${method} api/v1/${path}`)!
  const keys = body instanceof ZodObject ? Object.keys(body.shape) : Object.keys(row)
  const opened = { ...Object.fromEntries(keys.map(key => [key, row[key]])), ...says?.(row) }
  return {
    row,
    answers,
    method,
    address: at(row).reduce<string>((path, id) => path.replace('{}', String(id)), path),
    changes: typeof form.changes === 'function' ? form.changes(row) : form.changes,
    bodyOf: (change: object) => sends?.(change as Row, row) ?? { ...opened, ...change, opened },
    /** What the office reads of it. */
    taken: (change: object) => body!.safeParse({ ...opened, ...change }).data as Record<string, unknown> | undefined,
  }
}
