import { effectScope, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import type { LoginReply, PersonRecord } from '~/model/records/people'
import type { Field, Values } from '~/model/rules/formFields'
import type { Page } from '~/app/frame/pages'
import { phoneStorage } from '~/tests/phoneStorage'

vi.stubGlobal('localStorage', phoneStorage())
vi.stubGlobal('sessionStorage', phoneStorage())
const training = { id: 8, route: { path: 'training' }, query: {} }
vi.mock('~/app/frame/pages', () => ({ relaunch() {}, usePage: () => training }))
vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible', querySelector() {} }))
vi.stubGlobal('addEventListener', () => {})
vi.stubGlobal('location', new URL('https://office.example/'))
const open = new Set(['this window'])
vi.mock('~/app/frame/openWindows', () => ({ ownWindow: 'this window', isOpenWindow: (name: string) => open.has(name) }))

const { drafts, dropOverdue } = await import('./drafts')
const { dropDrafts } = await import('./dropDrafts')
const { mergeRows } = await import('./mergeRows')
const { useForm } = await import('./useForm')
const { loggedIn, switched } = await import('../session')
const { storage } = await import('~/app/frame/storage')

const [plan, build, show] = ['策划', '装台', '演出'].map((name, at) => ({ id: at + 1, name }))
const renamed = { ...show, name: '首演' }
const added = { id: '', name: '撤台' }
test.each([
  { event: 'nothing', now: [plan, build, show], reads: [plan, renamed, added] },
  { event: 'another row', now: [{ ...plan, status: 2 }, build, show], reads: [{ ...plan, status: 2 }, renamed, added] },
  {
    event: 'the same row',
    now: [plan, build, { ...show, name: '公演' }],
    reads: [plan, { ...show, name: '公演' }, added],
  },
  {
    event: 'another field of the same row',
    now: [plan, build, { ...show, days: 3 }],
    reads: [plan, { ...renamed, days: 3 }, added],
  },
  {
    event: 'rows that went and came',
    now: [plan, { id: 4, name: '彩排' }],
    reads: [plan, { id: 4, name: '彩排' }, added],
  },
])('a list that was left half changed keeps what was typed when $event has changed since', ({ now, reads }) => {
  expect(mergeRows([plan, renamed, added], [plan, build, show], now)).toEqual(reads)
})

const logIn = (userId: number) => {
  loggedIn({ userId, token: `token of ${userId}` } as LoginReply)
  storage.set('userId', userId)
}
const work = (id: number) => void switched({ roles: [], userId: storage.get('userId')! }, id)
/** Opens a form, types into it or not, and closes it: what did it begin with? */
const visit = (path: string, typed?: string, query = {}) => {
  const scope = effectScope()
  const page = { id: 7, route: { path }, query } as unknown as Page
  const draft = scope.run(() => drafts<{ typed: string }>(page, () => (typed ? { typed } : undefined)))!
  const before = draft.takeUp()
  scope.stop()
  return before?.typed
}

test('what somebody typed waits for them in the same company, and the next one on their phone finds nothing of it', () => {
  logIn(1)
  work(10)
  visit('leave', '回家')
  work(20)
  expect(visit('leave')).toBeUndefined()
  work(10)
  // Another phone has ended the session: the same person comes back.
  storage.remove('token')
  logIn(1)
  expect(visit('leave', '回家')).toBe('回家')
  storage.remove('token')
  storage.set('userdata', { name: '回家了吗' } as PersonRecord)
  logIn(2)
  expect(JSON.stringify([{ ...localStorage }, { ...sessionStorage }])).not.toContain('回家')
  work(10)
  expect(visit('leave')).toBeUndefined()
})

test('an app that the phone ends in the background loses nothing that wasn’t sent', () => {
  const page = { id: 9, route: { path: 'report' }, query: {} } as unknown as Page
  const scope = effectScope()
  let typed = '半句'
  const report = scope.run(() => drafts<{ typed: string }>(page, () => ({ typed })))!
  const toBackground = (meanwhile = () => {}) => {
    Object.assign(document, { visibilityState: 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
    meanwhile()
    Object.assign(document, { visibilityState: 'visible' })
  }
  toBackground(() => {
    typed = '半句，附照片'
    report.changed()
  })
  expect(visit('report'), 'the page is still open').toBeUndefined()
  open.clear()
  expect(visit('report')).toBe('半句，附照片')
  open.add('this window')
  report.drop()
  toBackground()
  expect(visit('report')).toBeUndefined()
  scope.stop()
})

test('what is too personal comes back for an hour, and only where the phone has ended the app with its page open', async () => {
  vi.useFakeTimers()
  const hide = () => {
    Object.assign(document, { visibilityState: 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
    Object.assign(document, { visibilityState: 'visible' })
  }
  const onPhone = () => JSON.stringify({ ...localStorage }).includes('3205')
  const openForm = () => {
    training.id++
    const scope = effectScope()
    const form = scope.run(() => useForm([{ key: 'idNo', label: '', kind: 'text' }], { draft: 'reload' }))!
    return { form, close: () => scope.stop() }
  }
  const ended = () => {
    const left = openForm()
    left.form.set({ key: 'idNo' }, '3205')
    hide()
    expect(onPhone()).toBe(true)
    sessionStorage.clear()
    open.clear()
    return left
  }
  const first = ended()
  const next = openForm()
  expect(next.form.values.idNo).toBe('3205')
  expect(onPhone()).toBe(true)
  open.add('this window')
  next.close()
  expect(onPhone(), 'they have left the page').toBe(false)
  first.close()

  const second = ended()
  dropOverdue()
  vi.advanceTimersByTime(59 * 60_000)
  expect(onPhone()).toBe(true)
  vi.advanceTimersByTime(60_000)
  expect(onPhone()).toBe(false)
  open.add('this window')
  second.close()
  vi.useRealTimers()
})

test('what is half filled in waits for the same record, also by another name', () => {
  const of = (id: number, name: string) => ({ data: { id, name }, type: 1 })
  visit('fill', '一半', of(5, '报名表'))
  expect(
    [of(6, '报名表'), { ...of(5, '报名表'), type: 2 }, of(5, '活动报名表')].map(query =>
      visit('fill', undefined, query),
    ),
  ).toEqual([undefined, undefined, '一半'])
})

test('what others change during a reload isn’t taken for what was typed here', async () => {
  const open = (endTime: string) => {
    const scope = effectScope()
    const form = scope.run(() => useForm(['name', 'endTime'].map(key => ({ key, label: '', kind: 'text' }))))!
    form.load({ name: '学习', endTime })
    return { form, close: () => scope.stop() }
  }
  vi.useFakeTimers()
  open('7月').form.set({ key: 'name' }, '集中学习')
  await nextTick()
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  const reloaded = open('9月')
  expect(reloaded.form.values).toEqual({ name: '集中学习', endTime: '9月' })
  reloaded.close()
  expect(open('9月').form.values).toEqual({ name: '集中学习', endTime: '9月' })
})

test('a change that a reload broke off is written over the record as it stands by then', async () => {
  const open = (revision: number, build: string) => {
    const scope = effectScope()
    const rows: Field = {
      key: 'stages',
      label: '',
      kind: 'rows',
      columns: ['id', 'name'].map(key => ({ key, label: '', kind: 'text' })),
    }
    const form = scope.run(() =>
      useForm([rows], {
        record: {
          revision,
          stages: [
            { id: 1, name: '策划' },
            { id: 2, name: build },
          ],
        },
      }),
    )!
    const names = () => (form.values.stages as { name: string }[]).map(({ name }) => name)
    return { form, names, close: () => scope.stop() }
  }
  vi.useFakeTimers()
  open(0, '装台').form.set({ key: 'stages' }, [
    { id: 1, name: '筹备' },
    { id: 2, name: '装台' },
  ])
  await nextTick()
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  const reloaded = open(1, '搭建')
  expect(reloaded.names()).toEqual(['筹备', '搭建'])
  reloaded.form.done()
  reloaded.close()
})

test('where somebody else has changed the same field, what both have added to a list stands beside it', () => {
  const fields: Field[] = [
    { key: 'name', label: '', kind: 'text' },
    { key: 'users', label: '', kind: 'people', pick: 'establishTrainingMember' },
  ]
  const people = (...ids: number[]) => ids.map(memberId => ({ memberId }))
  const scope = effectScope()
  const form = scope.run(() => useForm(fields, { record: { name: '学习', users: people(1, 2) } }))!
  form.set({ key: 'name' }, '年初学习')
  form.set({ key: 'users' }, people(1, 2, 4))
  form.rebase({ now: { name: '年末学习', users: people(2, 3) }, clashes: ['name'] })
  expect(form.values).toEqual({ name: '年初学习', users: people(2, 3, 4) })
  form.done()
  scope.stop()
})

test('a form tells what is empty, and what was when it was opened: a colleague may fill it in, too', () => {
  const fields: Field[] = [
    { key: 'gender', label: '', kind: 'text', spare: true },
    { key: 'life', keys: ['startDate', 'endDate'], label: '', kind: 'days' },
  ]
  const scope = effectScope()
  const form = scope.run(() => useForm(fields, { record: { id: 5 }, draft: false }))!
  form.set({ key: 'gender' }, '女')
  form.set({ key: 'life' }, ['2027-01-01', '2027-06-30'])
  expect(JSON.parse(JSON.stringify(form.body()))).toEqual({
    id: 5,
    gender: '女',
    startDate: '2027-01-01',
    endDate: '2027-06-30',
    opened: { id: 5, gender: '', startDate: '', endDate: '' },
  })
  form.set({ key: 'gender' }, '')
  expect(form.body()).toHaveProperty('gender', '')
  scope.stop()
})

test('a change that was given up says what stands beside it, until it is dropped', () => {
  const fund: Field = { key: 'fund', label: '', kind: 'digits' }
  const fields: Field[] = [
    { key: 'money', label: '', kind: 'money' },
    { key: 'party', label: '', kind: 'text' },
    {
      key: 'rows',
      label: '',
      kind: 'rows',
      columns: [fund, { key: 'id', label: '', kind: 'text', when: () => false }],
    },
  ]
  const open = (record: object) => {
    const scope = effectScope()
    const form = scope.run(() => useForm(fields, { record }))!
    return { form, close: () => scope.stop() }
  }
  const rows = [
    { id: 1, fund: '120000' },
    { id: 2, fund: '460000' },
  ]
  const contract = { id: 5, money: '900000.00', party: '', rows }
  const given = open(contract)
  given.form.set({ key: 'money' }, '1')
  given.form.set({ key: 'party' }, '甲')
  given.form.set({ key: 'rows' }, [{ id: 2, fund: '5' }])
  given.close()
  const { form, close } = open(contract)
  expect([form.values.money, form.isTakenUp.value, form.refusalAt('money'), form.refusalAt('party')]).toEqual([
    '1',
    true,
    '尚未提交，已保存的内容为“900,000.00”',
    '尚未提交，已保存的内容为空',
  ])
  const said = () => (form.values.rows as Values[]).map((row, at) => form.refusalIn('rows', at, row, fund))
  expect(said()).toEqual(['尚未提交，已保存的内容为“460000”'])
  form.restart()
  expect(said()).toEqual([undefined, undefined])
  expect([form.values, form.isTakenUp.value, form.refusalAt('money')]).toEqual([
    { money: '900000.00', party: '', rows: rows.map(({ id, fund }) => ({ id: String(id), fund })) },
    false,
    undefined,
  ])
  close()
  expect(open(contract).form.isTakenUp.value).toBe(false)
})

test('people survive a reload, and aren’t written with each letter', async () => {
  const open = () => {
    const scope = effectScope()
    const fields: Field[] = [
      { key: 'name', label: '', kind: 'text' },
      { key: 'users', label: '', kind: 'people', pick: 'rolePeople' },
    ]
    const form = scope.run(() => useForm(fields, { record: { name: '消防', users: [{ id: 1 }, { id: 2 }] } }))!
    return { form, close: () => scope.stop() }
  }
  vi.useFakeTimers()
  const { form } = open()
  const written = vi.spyOn(Object.getPrototypeOf(sessionStorage) as Storage, 'setItem')
  const type = async (key: string, value: unknown) => {
    written.mockClear()
    form.set({ key }, value)
    await nextTick()
    vi.advanceTimersByTime(1000)
    return written.mock.calls.filter(([, text]) => text.includes('"id":2')).length
  }
  await type('users', [{ id: 2 }])
  expect(await type('name', '消防演练')).toBe(0)
  vi.useRealTimers()
  const reloaded = open()
  expect(reloaded.form.values).toEqual({ name: '消防演练', users: [{ id: 2 }] })
  reloaded.form.done()
  reloaded.close()
  expect(JSON.stringify({ ...sessionStorage })).not.toContain('"id":2')
})

test.each(['after', 'before'])('what was typed %s its record had come outlives a form that is closed', when => {
  const open = () => {
    training.id++
    const scope = effectScope()
    const form = scope.run(() => useForm([{ key: 'name', label: '', kind: 'text' }]))!
    return { form, close: () => scope.stop() }
  }
  const first = open()
  if (when === 'after') first.form.load({ name: '学习' })
  first.form.set({ key: 'name' }, '集中学习')
  first.close()
  open().close()
  const { form, close } = open()
  form.load({ name: '学习' })
  expect(form.values.name).toBe('集中学习')
  form.done()
  close()
})

const [mine, theirs] = [
  ['三楼', '尚未提交，已保存的内容为“二楼”'],
  ['二楼', undefined],
]
test.each([
  { then: 'closed', reads: theirs },
  { then: 'loaded anew', reads: mine },
  { then: 'made anew for the changed record', reads: mine },
])('what was typed in a page that is $then meets what a colleague has changed or filled in since', async it => {
  for (const before of ['', '一楼'])
    for (const isGiven of [true, false]) {
      const open = (place: string) => {
        const scope = effectScope()
        const record = { place }
        const form = scope.run(() =>
          useForm([{ key: 'place', label: '', kind: 'text' }], isGiven ? { record, stands: true } : {}),
        )!
        if (!isGiven) form.load(record)
        return { form, close: () => scope.stop() }
      }
      vi.useFakeTimers()
      training.id = it.then === 'closed' ? 7 : 8
      const { form, close } = open(before)
      form.set({ key: 'place' }, '三楼')
      await nextTick()
      vi.advanceTimersByTime(1000)
      vi.useRealTimers()
      if (it.then !== 'loaded anew') close()
      training.id = 8
      const next = open('二楼')
      expect([next.form.values.place, next.form.refusalAt('place')]).toEqual(it.reads)
      next.form.done()
      next.close()
    }
})

test('what was left earlier, shown again and refused stays when the record is read anew', () => {
  const open = (id: number) => {
    training.id = id
    const scope = effectScope()
    const fields: Field[] = [{ key: 'place', label: '', kind: 'text' }]
    const form = scope.run(() => useForm(fields, { record: { id: 3, place: '一楼' } }))!
    return { form, close: () => scope.stop() }
  }
  const left = open(7)
  left.form.set({ key: 'place' }, '三楼')
  left.close()
  const { form, close } = open(8)
  form.load({ id: 3, place: '二楼' })
  expect(form.values.place).toBe('三楼')
  form.done()
  close()
})

test.each(['given', 'loaded', 'said by a refusal'])(
  'the first row of a list stays beside the one that a colleague has added meanwhile, once that is %s',
  async how => {
    const columns: Field[] = ['id', 'name'].map(key => ({ key, label: '', kind: 'text' }))
    const fields: Field[] = [{ key: 'stages', label: '', kind: 'rows', columns }]
    const open = (stages: object[]) => {
      const scope = effectScope()
      const form = scope.run(() => useForm(fields, how === 'loaded' ? {} : { record: { id: 3, stages } }))!
      if (how === 'loaded') form.load({ id: 3, stages })
      return { form, close: () => scope.stop() }
    }
    vi.useFakeTimers()
    const before = open([])
    before.form.set({ key: 'stages' }, [added])
    await nextTick()
    vi.advanceTimersByTime(1000)
    vi.useRealTimers()
    const isRefused = how === 'said by a refusal'
    const { form, close } = isRefused ? before : open([plan])
    if (isRefused) form.rebase({ now: { stages: [plan] }, clashes: ['stages'] })
    expect((form.values.stages as Values[]).map(({ name }) => name)).toEqual([plan.name, added.name])
    form.done()
    close()
  },
)

test('what was left earlier and is rubbed out now doesn’t come back with what arrives late', () => {
  const open = () => {
    const scope = effectScope()
    const form = scope.run(() => useForm(['said', 'place'].map(key => ({ key, label: '', kind: 'text' }))))!
    return { form, close: () => scope.stop() }
  }
  const left = open()
  for (const key of ['said', 'place']) left.form.set({ key }, '漏水')
  left.close()
  const { form, close } = open()
  form.set({ key: 'said' }, '')
  form.stood({ opened: '9:00' })
  expect(form.values).toEqual({ said: '', place: '漏水', opened: '9:00' })
  form.done()
  close()
})

test('what was left for a period that is over goes with those whom it was for', () => {
  const fields: Field[] = [
    { key: 'done', label: '', kind: 'text' },
    { key: 'readers', label: '', kind: 'people', pick: 'reportPeople' },
  ]
  const open = () => {
    const scope = effectScope()
    const form = scope.run(() => useForm(fields))!
    return { form, close: () => scope.stop() }
  }
  const left = open()
  left.form.set({ key: 'done' }, '搭台')
  left.form.set({ key: 'readers' }, [{ id: 1 }])
  left.close()
  const { form, close } = open()
  expect(form.values.done).toBe('搭台')
  form.restart()
  const { done, readers = [] } = form.values
  expect({ done, readers }).toEqual({ done: '', readers: [] })
  form.done()
  close()
})

test('what is typed before the record arrives stays', () => {
  const scope = effectScope()
  const form = scope.run(() =>
    useForm(
      ['name', 'phone'].map(key => ({ key, label: '', kind: 'text' })),
      { draft: false },
    ),
  )!
  form.set({ key: 'name' }, '林')
  form.load({ name: '', phone: '138' })
  expect(form.values).toEqual({ name: '林', phone: '138' })
  scope.stop()
})

test('what a page has proposed, and nobody has typed, goes with its form, also after a reload', async () => {
  const open = (proposed?: string) => {
    const scope = effectScope()
    const form = scope.run(() => useForm([{ key: 'kind', label: '', kind: 'text' }]))!
    if (proposed) form.values.kind = proposed
    return { form, close: () => scope.stop() }
  }
  vi.useFakeTimers()
  open('第一种')
  await nextTick()
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  const reloaded = open()
  expect(reloaded.form.values.kind).toBe('第一种')
  reloaded.close()
  const next = open()
  expect(next.form.values.kind).toBe('')
  next.form.done()
  next.close()
})

test('of thirty kept forms the oldest makes way', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  for (let at = 30; at >= 0; at--) {
    vi.setSystemTime(Date.now() + 1000)
    visit(`form ${at}`, 'text')
  }
  vi.useRealTimers()
  expect([29, 0, 30].map(at => visit(`form ${at}`, 'text'))).toEqual(['text', 'text', undefined])
})

test('a page changes only what it has made or taken up: those that stand open beside each other lose nothing', () => {
  dropDrafts()
  let id = 20
  const begin = (typed?: string) => {
    const scope = effectScope()
    const page = { id: ++id, route: { path: 'bulletin' }, query: {} } as unknown as Page
    const left = { typed }
    const draft = scope.run(() => drafts<{ typed?: string }>(page, () => (left.typed ? { ...left } : undefined)))!
    left.typed ??= draft.takeUp()?.typed
    return { left, draft, close: () => scope.stop() }
  }
  const [empty, first, second] = [begin(), begin('停电通知'), begin('放假通知')]
  vi.useFakeTimers({ toFake: ['Date'] })
  for (const page of [first, second, empty]) {
    vi.setSystemTime(Date.now() + 1000)
    page.close()
  }
  vi.useRealTimers()
  const [later, earlier, none] = [begin(), begin(), begin()]
  expect([later, earlier, none].map(page => page.left.typed)).toEqual(['放假通知', '停电通知', undefined])
  later.draft.drop()
  for (const page of [later, none, earlier]) page.close()
  expect(
    [begin(), begin()].map(page => page.left.typed),
    'one was sent',
  ).toEqual(['停电通知', undefined])
})

test.each(['closed', 'reloaded by the update'])(
  'what an earlier version left of a page that was %s is taken up once, with the name of its lost press',
  how => {
    dropDrafts()
    const [userId, company] = [storage.get('userId'), storage.get('OrganizingId')]
    const left = { typed: { name: '旧' }, then: { name: '' }, once: 'form-1', at: 5 }
    localStorage.setItem(`draft.${userId} ${company} training {}`, JSON.stringify(left))
    if (how !== 'closed')
      sessionStorage.setItem(
        'draft.8',
        JSON.stringify({ values: { name: '旧的' }, then: { name: '' }, isTouched: true }),
      )
    const open = () => {
      const scope = effectScope()
      const form = scope.run(() => useForm([{ key: 'name', label: '', kind: 'text' }]))!
      return {
        name: form.values.name,
        kept: Object.values({ ...localStorage }).join(),
        form,
        close: () => scope.stop(),
      }
    }
    const first = open()
    expect([first.name, first.kept]).toEqual([how === 'closed' ? '旧' : '旧的', expect.stringContaining('form-1')])
    first.form.done()
    first.close()
    expect(open().name).toBe('')
  },
)
