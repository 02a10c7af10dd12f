import { expect, test, vi } from 'vitest'
import type { ZodType } from 'zod'
import { post, service } from '~/model/api/service'
import { phoneStorage } from '~/tests/phoneStorage'

const names: unknown[] = []
const said: string[] = []
let answer: { status: number; data: unknown } = { status: 200, data: { code: 0 } }
vi.stubGlobal('localStorage', phoneStorage())
vi.stubGlobal('location', { href: 'http://office/', origin: 'http://office' })
let page: { route: { path: string }; whose: unknown } | undefined
vi.mock('~/app/frame/pages', () => ({ topPage: () => page }))
vi.mock('~/app/frame/dialogs', () => ({ showLoading: () => () => {}, toast: (text: string) => void said.push(text) }))
vi.mock('~/app/frame/http', () => ({
  send: async (_: string, { headers }: { headers: { once?: string } }) => {
    names.push(headers.once)
    await wait(5)
    return { ...answer, header: () => null }
  },
}))
const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
const { beginPress, pressAs, takePress } = await import('./request')
const { storage } = await import('~/app/frame/storage')
const { add } = service<object, { add: ZodType<object, object> }>()({ add: post('note', 'body') })
const quietly = service<object, { add: ZodType<object, object> }>({ loading: false, toast: false })({
  add: post('note', 'body'),
})

test.each([
  { it: 'asks at once', work: () => add({}), sent: ['mine'], faults: 0 },
  { it: 'asks nobody', work: async () => {}, sent: [], faults: 0 },
  {
    it: 'takes the name along while it waits',
    async work() {
      const press = takePress()!
      await wait(5)
      return pressAs(press, () => add({}))
    },
    sent: ['mine'],
    faults: 0,
  },
  { it: 'waits first', work: () => wait(5).then(() => add({})), sent: [expect.not.stringMatching('mine')], faults: 1 },
])('a press that $it: named $sent, told to its makers $faults times', async ({ work, sent, faults }) => {
  names.length = 0
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  await pressAs<unknown>('mine', work)
  expect([names, told.mock.calls.length]).toEqual([sent, faults])
  told.mockRestore()
})

test.each([
  {
    it: 'what the office calls it',
    status: 200,
    data: { code: 403, msg: '仅部门负责人可以操作' },
    text: '仅部门负责人可以操作',
  },
  { it: 'a code without words', status: 200, data: { code: 409, msg: '' }, text: '系统已存在相同数据！' },
  { it: "a proxy's error page", status: 502, data: '<html>', text: '网关错误！' },
])('a refusal reads the same in the message of the request and on its page: $it', async ({ text, ...refusal }) => {
  answer = refusal
  said.length = 0
  const { msg } = await add({})
  expect([said, msg]).toEqual([[text], text])
})

test.each([
  { it: 'of the last company', whose: [1, 7], path: '/form', arrives: false },
  { it: 'of the last user', whose: [2, 8], path: '/form', arrives: false },
  { it: 'of this company, whose id was a text', whose: [1, '8'], path: '/form', arrives: true },
  { it: 'from before there was a company', whose: [1, undefined], path: '/form', arrives: true },
  { it: 'for the login, which changes both', whose: [2, 7], path: '/pages/login/login', arrives: true },
])('what a page sends that stands open $it: arrives $arrives', async ({ whose, path, arrives }) => {
  storage.set('userId', 1)
  storage.set('OrganizingId', 8)
  answer = { status: 200, data: { code: 0 } }
  page = { route: { path }, whose }
  names.length = said.length = 0
  const isSent = await add({}).then(
    () => true,
    () => false,
  )
  expect([isSent, names.length]).toEqual([arrives, Number(arrives)])
  expect(said).toEqual(arrives ? [] : [expect.stringContaining('其他窗口')])
  // No page sends what waits on the phone.
  expect((await quietly.add({})).code).toBe(0)
})

const salary = '十二月工资条'
const ask = async (title: string, status = 200) => {
  const words: object = { title }
  answer = { status, data: status === 200 ? { code: 0 } : '' }
  names.length = 0
  await add(words).catch(() => {})
  return names[0]
}
const press = (title: string, status?: number) => {
  beginPress()
  return ask(title, status)
}
test.each([
  { when: 'at once', meanwhile: () => {}, isSame: true },
  { when: 'after the page has asked for something by itself', meanwhile: () => ask('打卡检查'), isSame: true },
  { when: 'after a question was answered with no, twice', meanwhile: () => [beginPress(), beginPress()], isSame: true },
  { when: 'once more, lost again', meanwhile: () => press(salary, 502), isSame: true },
  { when: 'once it was answered', meanwhile: () => press(salary), isSame: false },
  { when: 'after another figure was saved', meanwhile: () => press('绩效工资'), isSame: false },
  { when: 'for another company', meanwhile: () => storage.set('OrganizingId', 9), isSame: false },
  {
    when: 'a minute later, though the phone has slept',
    meanwhile: () => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 }),
    isSame: false,
  },
])('payslips whose answer was lost, sent again $when, are the same press: $isSame', async ({ meanwhile, isSame }) => {
  page = undefined
  storage.set('OrganizingId', 8)
  const first = await press(salary, 502)
  await meanwhile()
  expect((await press(salary)) === first).toBe(isSame)
  vi.useRealTimers()
})
