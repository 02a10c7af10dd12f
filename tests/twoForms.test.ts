import { afterAll, beforeAll, expect, test } from 'vitest'
import { ZodObject } from 'zod'
import { served } from '~/server/core/requests/http'
import { openTestOffice } from './office'

const [boss, operator, colleague] = ['13800000001', '13800000007', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  office = await openTestOffice({ scenes: true })
})
afterAll(() => office.close())

type Row = Record<string, unknown> & { id: number }
interface Form {
  /** Where its record is read. */
  reads: () => Promise<Row[]>
  /** What two forms of it change. */
  changes: [one: object, other: object, both?: object]
  who?: string
  /** The demo has none: it is made first. */
  adds?: () => Promise<[path: string, body: object]>
  /** What stands in the address, where that isn't the record's id alone. */
  at?: (row: Row) => unknown[]
  /** What its page says beside what the office tells. */
  says?: (row: Row) => object
}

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
const ofRule = ({ ruleId, id }: Row) => [ruleId, id]
const ofParty = { partyBuildingType: 1 }
const courses = list('py/courses/admin/courses?partyBuildingType=1')
/** One's own file. */
const entry = (path: string, made: object, ...changes: Form['changes']): Form => ({
  reads: list(`employee/${path}/own`),
  adds: () => Promise.resolve([`employee/${path}`, made]),
  changes,
})
const pay = () => ({ userId: office.account(colleague).id })

const forms: Record<string, Form> = {
  'PUT organization/{}': {
    who: operator,
    reads: async () => (await list('organization/list', operator)()).reverse(),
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
  'PUT employee/bank/card/{}': entry(
    'bank/card',
    { openingBank: '工行', bankCardNumber: '6222020200112233445' },
    { openingBank: '农行' },
    { bankCardNumber: '6222020200112233446' },
  ),
  'PUT employee/family/members/{}': entry(
    'family/members',
    { memberName: '林', memberRelationships: '父亲', memberMobile: '13588001122', memberAddress: '东街' },
    { memberName: '林森' },
    { memberAddress: '西街' },
  ),
  'PUT person/wages/{}': {
    adds: () =>
      Promise.resolve(['person/wages', { ...pay(), basicSalary: '5000', payableSalary: '1', leftAmount: '1' }]),
    reads: async () => [(await read(`person/wages/manager/user?userId=${pay().userId}`))[0].personWages],
    says: pay,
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
    async reads() {
      const [{ basicDataJSON }] = await list('device/screen/list/detail?agreementType=1&deviceTypes=1')()
      return [await read(`device/detail/${(basicDataJSON as Row).deviceId as number}`)]
    },
    changes: [{ name: '新机' }, { manufacturer: '厂' }],
  },
}

/** Why two forms can't lose each other's changes there, or are tried elsewhere. */
const others: Record<string, string[]> = {
  'says one thing': [
    'user/avatar',
    'cloud/disk/{}',
    'cloud/disk/file/{}',
    'form/template/{}',
    'form/template/{}/remind',
    'report/{}/mark/read',
    'real/idcard/audit:fail',
  ],
  'is a list, whose entries are merged': [
    'rule/{}/overtime',
    'meeting/room/schedule/partake/user/{}',
    'cloud/disk/{}/member',
    'cloud/disk/file/{}/member',
    'form/template/{}/member',
    'report/template/{}/rule',
  ],
  'is carried out as another one': [
    'rule/clock/egress/{}',
    'employee/educational/experience/{}',
    'employee/work/experience/{}',
    'employee/emergency/contact/{}',
  ],
  'is verified as a whole': ['user/revise/person'],
}
/** What it answers or ends stays so. */
const isAnswer = (path: string) => /audit[:/]|meeting\/(pass|refuse)|revoke|urging/.test(path)

test('each request that changes a record is tried here, or says why not', () => {
  const asked = [...served()].flatMap(([door, { line, body }]) =>
    line.method === 'PUT' && line.takes === 'body' && body ? door.replace('PUT api/v1/', '') : [],
  )
  const known = [...Object.keys(forms).map(door => door.replace('PUT ', '')), ...Object.values(others).flat()]
  expect(asked.filter(path => !isAnswer(path) && !known.includes(path))).toEqual([])
})

test.each(Object.entries(forms))(
  '%s: what one person changes in two forms of a record both stands',
  async (door, form) => {
    const { reads, adds, changes, who = boss, at = row => [row.id], says } = form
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
    const address = at(row).reduce<string>((path, id) => path.replace('{}', String(id)), path)
    const [one, other, both = { ...one, ...other }] = changes
    for (const change of [one, other]) await answers(method, address, { ...opened, ...change, opened })
    expect((await reads()).find(({ id }) => id === row.id)).toMatchObject(both)
  },
)
