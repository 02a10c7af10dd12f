import { expect, test, vi } from 'vitest'
import { CallStartMessageContent } from '~/model/im/callContents'
import { staffOffice } from '~/tests/staffOffice'
import { lockAccounts } from '../login/accountsLockedBySettings'

const [boss, tech, brand, both] = ['13800000001', '13800000003', '13800000004', '13800000005']
const {
  office,
  idOf,
  home,
  sister,
  day,
  wait,
  file,
  pass,
  leaves,
  leave,
  entryOf,
  recalls,
  join,
  answer,
  person,
  clocks,
  misses,
  start,
} = staffOffice()

/** What is open to them, and where others find them. `push`: a locked phone shows what is written to the group, and rings. `left` in the pay list: what is owed can still be paid. */
const table = `
                          login reads owns disk file group push book search pay
works here                yes   yes   yes  yes  yes  yes   yes  yes  yes    here
left                      yes   -     -    -    -    -     -    -    -      left
left, works elsewhere     yes   -     -    -    yes  -     -    -    yes    left
last day was yesterday    yes   -     -    -    -    yes   -    -    -      left
the same, works elsewhere yes   -     -    -    yes  yes   -    -    yes    left
ended by the operator     yes   -     -    -    -    -     -    -    -      left
entered by mistake        yes   -     -    -    -    -     -    -    -      -
joined by mistake         yes   -     -    -    -    -     -    -    -      -
comes no more             yes   -     -    -    -    -     -    -    -      left
locked out                -     -     -    -    -    yes   -    -    -      here
`

test('whoever is gone is gone behind all doors, also after a start without the settings', async () => {
  const { staff, im, files, store, push } = office().office
  const ways: Record<string, { who: ReturnType<typeof person>; goes?(mobile: string): unknown }> = {
    'works here': { who: person('一', [home()]) },
    left: { who: person('二', [home()]), goes: mobile => leaves(mobile, 0) },
    'left, works elsewhere': { who: person('三', [home(), sister()]), goes: mobile => leaves(mobile, 0) },
    'last day was yesterday': { who: person('四', [home()]) },
    'the same, works elsewhere': { who: person('十', [home(), sister()]) },
    'ended by the operator': { who: person('五', [home()]) },
    'entered by mistake': { who: person('六', []) },
    'joined by mistake': { who: person('七', []) },
    'comes no more': { who: person('八', []) },
    'locked out': { who: person('九', [home()]) },
  }
  const of = (way: string) => ways[way].who
  const entries = new Map<string, number>()
  for (const way of ['entered by mistake', 'comes no more'])
    entries.set(way, await pass(tech, 41, entryOf(of(way).mobile, of(way).name)))
  const request = await join(of('joined by mistake').mobile)
  expect(await answer(request, 'pass')).toBe('同意成功')

  const everybody = Object.values(ways).map(({ who }) => who)
  store.atomic(() => {
    im.groupStore.enter(
      'all',
      [office().account(boss), ...everybody].map(({ imId }) => imId),
      '',
    )
    im.groupStore.save({ target: 'all', name: '全体', owner: office().account(boss).imId } as never)
  })
  const disk = 'diskType=1&spaceType=2&partyBuildingType=-1'
  await office().as(boss)('POST', 'cloud/disk', { diskType: 1, spaceType: 2, partyBuildingType: -1, name: '共享' })
  const [space] = (await office().as(boss)('GET', `cloud/disk/list/member/me?${disk}`)).data.records
  const members = [idOf(boss), ...everybody.map(({ id }) => id)].map(memberId => ({ memberId }))
  expect((await office().as(boss)('PUT', `cloud/disk/${space.id}/member`, members)).code).toBe(0)
  const photos = new Map(
    everybody.map(({ id: userId }) => [
      userId,
      files.attachments.add({
        ...{ key: `photo${userId}`, fileName: 'a.png', contentType: '', size: 1, bizCode: 'im', bizId: '' },
        ...{ organizationId: null, userId, secret: true },
      }),
    ]),
  )
  const customers = new Map<number, number>()
  for (const { id, mobile } of everybody) {
    await office().as(mobile)('POST', 'custom/own/add', { organizationId: home(), name: '客户', phone: mobile })
    const { records } = (await office().as(mobile)('GET', `custom/own/list?origin=1&organizationId=${home()}`)).data
    customers.set(id, records[0].id)
  }
  const group = { type: 1, target: 'all', line: 0 }
  /** Who hears of a message to all, and of a call. */
  const reached = () => {
    const { imId } = office().account(boss)
    const spies = [vi.spyOn(push, 'reaches').mockReturnValue(true), vi.spyOn(push, 'tell').mockReturnValue([])]
    const told = () => spies[1].mock.calls.splice(0).map(([userId]) => userId)
    im.send(imId, group, { type: 1, searchableContent: '报价' })
    const read = told()
    const callId = crypto.randomUUID()
    const targetIds = [...im.groupStore.members('all').keys()].filter(id => id !== imId)
    const call = Object.assign(new CallStartMessageContent(), { callId, targetIds, audioOnly: true })
    im.send(imId, group, Object.assign(call.encode(), { callId }))
    const rung = told()
    for (const spy of spies) spy.mockRestore()
    return read.filter(id => rung.includes(id))
  }
  const rows = async () => {
    const hear = reached()
    const [book, pay] = [
      (await office().as(boss)('GET', 'employee/list?pageSize=200')).data.records,
      (await office().as(boss)('GET', 'person/wages/manager/user')).data,
    ] as { userId: number; hasLeft?: boolean }[][]
    const found: string[] = []
    for (const [way, { who }] of Object.entries(ways)) {
      const ask = async (method: 'GET' | 'POST', path: string, payload?: object) => {
        const headers = { authorization: `Bearer ${office().token(who.mobile)}`, id: String(home()) }
        return (await office().app.inject({ method, url: `/api/v1/${path}`, headers, payload })).json<{
          code: number
        }>()
      }
      const owed = pay.find(({ userId }) => userId === who.id)
      const folder = { cloudDiskId: space.id, files: [{ name: `${Math.random()}`, parentId: -1, isDir: 1 }] }
      const doors = [
        (await ask('POST', 'oauth/sms', { mobile: who.mobile, code: 'halvo-demo' })).code === 0,
        (await ask('GET', 'employee/list')).code === 0,
        // From wherever they still work.
        (
          await office().as(who.mobile)('PUT', `custom/own/${customers.get(who.id)}`, {
            name: '客户',
            phone: who.mobile,
          })
        ).code === 0,
        (await office().as(who.mobile)('POST', 'cloud/disk/file', folder)).code === 0,
        files.mayOpen(photos.get(who.id)!, office().pass(who.mobile).cookie),
        im.groupStore.members('all').has(who.imId),
        hear.includes(who.id),
        book.some(({ userId }) => userId === who.id),
        im.people.search(who.mobile, 0).length > 0,
      ]
      const cells = [...doors.map(isOpen => (isOpen ? 'yes' : '-')), owed ? (owed.hasLeft ? 'left' : 'here') : '-']
      found.push([way, ...cells].join(' '))
    }
    return found
  }
  const expected = table
    .trim()
    .split('\n')
    .slice(1)
    .map(row => row.replaceAll(/\s+/g, ' ').trim())

  for (const { who, goes } of Object.values(ways)) await goes?.(who.mobile)
  expect(await recalls(boss, entries.get('entered by mistake')!)).toBe('撤回成功')
  expect(await answer(request, 'fail')).toBe('驳回成功')
  clocks(of('comes no more').id, 0)
  await wait(10)
  misses(of('comes no more').id, 8)
  expect(await recalls(boss, entries.get('comes no more')!)).toBe('撤回成功')
  for (const way of ['last day was yesterday', 'the same, works elsewhere']) await leaves(of(way).mobile, -1)
  const lines = [
    `${of('ended by the operator').mobile}@${staff.organizations.get(home())!.name}`,
    of('locked out').mobile,
  ]
  start(lines)
  expect(await rows()).toEqual(expected)

  start()
  const back = expected[0].replace('works here', 'locked out')
  expect(await rows(), 'a lock has ended nothing').toEqual([...expected.slice(0, -1), back])
})
const enter = (mobile: string, name: string, approver = boss) => pass(boss, 41, entryOf(mobile, name), approver)
const login = async (mobile: string) => {
  const reply = await office().app.inject({
    method: 'POST',
    url: '/api/v1/oauth/sms',
    payload: { mobile, code: 'halvo-demo' },
  })
  return reply.json()
}

/** What each side reads of somebody. */
const reads = async (mobile: string) => {
  const [{ code, data }, hr, userId] = [await login(mobile), office().as(boss), idOf(mobile)]
  const row = (await hr('GET', 'person/wages/manager/user')).data.find((it: { userId: number }) => it.userId === userId)
  const own = async (path: string) =>
    (await office().app.inject({ url: `/api/v1/${path}`, headers: { authorization: `Bearer ${data?.token}` } })).json()
  return {
    login: code,
    works: data?.ifBelongToEnterprise,
    pay: !row ? 'none' : row.hasLeft ? 'left' : 'here',
    book: (await hr('GET', 'employee/list?pageSize=100')).data.records.some(
      (it: { userId: number }) => it.userId === userId,
    ),
    slips: code ? undefined : (await own('person/wages/own/list')).data.length,
    waits: code ? undefined : (await own('application/list/me?status=0')).data?.total,
  }
}
const payFor = async (mobile: string, title: string) => {
  const userId = idOf(mobile)
  await office().as(boss)('POST', 'person/wages', { userId, basicSalary: '1', payableSalary: '1', leftAmount: '1' })
  return office().as(boss)('POST', 'person/wages/release', { title, personWagesDtos: [{ userId }] })
}
const sign = async (mobile: string) => {
  const { token } = (await login(mobile)).data
  const headers = { authorization: `Bearer ${token}` }
  const [slip] = (await (await fetch(`${office().address}/api/v1/person/wages/own/list`, { headers })).json()).data
  const form = new FormData()
  form.set('personWagesId ', String(slip.id))
  form.set('file', new Blob([Buffer.from('89504e470d0a1a0a', 'hex')], { type: 'image/png' }), 'sign.png')
  return (await fetch(`${office().address}/api/v1/person/wages/sign`, { method: 'POST', headers, body: form })).json()
}

test('who leaves, stays elsewhere, comes back or is locked: what each side reads', async () => {
  const here = { login: 0, works: true, pay: 'here', book: true }
  const gone = { login: 0, works: false, pay: 'left', book: false }
  for (const mobile of [brand, both]) {
    await payFor(mobile, '11月工资条')
    expect(
      (await file(mobile, 42, { department: [{ name: '品牌组' }], joinDate: day(-9), toRegularWorker: day(9) })).code,
    ).toBe(0)
  }
  expect(await reads(brand)).toMatchObject({ ...here, slips: 1, waits: 1 })

  const session = office().as(brand)
  office().office.files.attachments.add({
    key: 'film',
    fileName: 'film.mp4',
    contentType: '',
    size: 60_000_000,
    bizCode: '',
    bizId: '',
    organizationId: null,
    userId: idOf(brand),
  })
  await leave(brand)
  expect((await session('GET', 'user/person')).msg).toBe('您已离职请重新登录')
  expect(await reads(brand)).toMatchObject({ ...gone, slips: 1, waits: undefined })
  expect((await payFor(brand, '12月工资条')).msg, 'the last month is still paid').toBe('发送成功！')
  expect(await reads(brand)).toMatchObject({ ...gone, slips: 2 })
  expect((await sign(brand)).msg, 'whatever they have uploaded at work').toBe('确认成功！')

  await leave(both)
  expect(await reads(both)).toMatchObject({ ...gone, works: true, slips: 1 })

  await enter(brand, '何雨桐')
  expect(await reads(brand), 'what waited has ended').toMatchObject({ ...here, slips: 2, waits: 0 })
  const [told] = (await office().as(brand)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect([told.name, JSON.parse(told.paramsJSON)]).toMatchObject([
    '您已加入海澜演艺有限公司',
    { status: 1, ifJoinOrganization: 0 },
  ])

  const lock = (mobiles: string[]) => office().office.atomic(() => lockAccounts(office().office, mobiles))
  const stolen = office().as(tech)
  lock([tech, '13800000008'])
  expect(await reads(tech)).toMatchObject({ login: 70027, pay: 'here', book: false })
  lock([])
  expect(await reads(tech)).toMatchObject(here)
  expect((await stolen('GET', 'user/person')).code, 'the stolen phone stays out').not.toBe(0)
  expect((await login('13800000008')).code, 'was closed before').toBe(70027)
})
