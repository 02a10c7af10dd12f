/*
 * Sends inspection requests as a manager or a patrolman of a test office and checks the answers
 * for points, routes and tasks. A test starts with prepare, which makes the points, a route over
 * them and a task on that route. Changes then go through office().ask, and the outcome is read
 * from the reply or from a list fetched afterwards. Steps build on one another: a route has to let
 * go of a point before the point can be deleted, and a run has to be walked before it is reported.
 */
import { expect, test } from 'vitest'
import { inspectionApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import type { InspectionPoint } from '~/model/records/inspection'
import { dayAfter } from '~/model/rules/dayMinutes'
import { boss, brand, head, patrolOffice, sister, stops, tech, today } from '~/tests/patrolOffice'

const { office, id, picture, prepare, check, report, listed } = patrolOffice()

test('what two managers change of one point, route or task both stands; the same field is asked about', async () => {
  const { points, route, task } = await prepare(['一门', '二门', '三门'])
  const [one, two, three] = points
  /** The second manager has opened it before the first one saves. */
  const both = async <Form extends object>(
    save: (form: Form & { opened: Form }) => Promise<Envelope>,
    opened: Form,
    first: Partial<Form>,
    second: Partial<Form>,
  ) => {
    // Both forms spread the same opened state, so the second still carries the old value of
    // whatever the first one changed. Sending opened along lets an untouched field be told from a
    // changed one.
    await office().ask(boss, () => save({ ...opened, ...first, opened }))
    return office().ask(boss, () => save({ ...opened, ...second, opened }))
  }
  type Point = Parameters<typeof inspectionApi.putPoint>[1]
  type Route = Parameters<typeof inspectionApi.putLine>[1]
  const savePoint = (form: Point) => inspectionApi.putPoint(one.id, form)
  const saveRoute = (form: Route) => inspectionApi.putLine(route.id, form)
  // What a clash answers; the route and the task case each add their own data to it.
  const changed = { code: 1009, msg: '内容已被他人修改，请核对后提交' }

  // A form takes pictures as an array, while the list hands them out as JSON text, which is why
  // they are parsed below.
  const place: Point = { ...one, picture: [] }
  expect(
    (await both(savePoint, place, { checkItems: '锁', distance: '' }, { location: '一楼', picture: picture(boss) }))
      .code,
  ).toBe(0)
  const [gate] = (await office().ask(boss, () => inspectionApi.getPointList({ pageSize: 50 }))).data.records.filter(
    ({ id }) => id === one.id,
  )
  expect([gate.checkItems, gate.location, JSON.parse(gate.picture).length]).toEqual(['锁', '一楼', 1])

  // Saved once without opened, so that the stored route equals this form before the two managers
  // start from it.
  const way: Route = { name: route.name, duration: '', description: '', points: stops(one, two) }
  const routeForm = (it: typeof route): Route => ({ ...it, points: stops(...it.points) })
  await office().ask(boss, () => inspectionApi.putLine(route.id, way))
  expect(
    (
      await both(
        saveRoute,
        way,
        { points: stops(one, two, three), duration: '20' },
        { points: stops(two), description: '夜间' },
      )
    ).code,
  ).toBe(0)
  const walked = async () =>
    (await office().ask(boss, () => inspectionApi.getLineList({ page: 1 }))).data.records.find(
      ({ id }) => id === route.id,
    )!
  // Points are merged one by one: from [one, two] the first manager adds three and the second
  // drops one, which leaves [two, three].
  expect(await walked()).toMatchObject({
    duration: 20,
    description: '夜间',
    points: [{ id: two.id }, { id: three.id }],
  })
  // Both change the duration from 20, to 30 and to 40. The first save stands, and the refusal
  // names the field and brings the present route with 30.
  expect(await both(saveRoute, routeForm(await walked()), { duration: '30' }, { duration: '40' })).toMatchObject({
    ...changed,
    data: { clashes: ['duration'], now: { duration: 30, points: [{ name: '二门' }, { name: '三门' }] } },
  })

  // A point that was deleted after it was chosen: no list shows it any more.
  expect((await office().ask(boss, () => inspectionApi.delPoint(one.id))).msg).toBe('删除成功')
  const save = (...points: InspectionPoint[]) =>
    office().ask(boss, () => saveRoute({ ...way, points: stops(...points) }))
  // The awaits run from left to right. A deleted point is dropped from what is sent: [one] becomes
  // empty and is refused, [one, three] is saved as [three].
  expect([(await save(one)).msg, (await save(one, three)).msg, (await walked()).points.map(({ id }) => id)]).toEqual([
    '点位不能为空',
    '修改成功',
    [three.id],
  ])

  // Somebody who is locked out meanwhile stays on the patrol, and holds nobody up.
  const { accounts } = office().office.staff
  accounts.change(id(tech), { state: 'disabled' })
  type Task = Parameters<typeof inspectionApi.putTask>[1]
  const saveTask = (form: Task) => inspectionApi.putTask(task.id, form)
  const [others, more] = [[boss], [tech, brand, head]].map(who => ({
    patrolman: who.map(mobile => ({ memberId: id(mobile) })),
  }))
  expect(
    (await both<Task>(saveTask, task, { ...others, startTime: '08:00' }, { ...more, endTime: '20:00' })).code,
  ).toBe(0)
  // Active again before the lists are read, because further down this account asks for the task
  // itself.
  accounts.change(id(tech), { state: 'active' })
  const [planned] = (await office().ask(boss, () => inspectionApi.getTaskList({ page: 1 }))).data.records
  // Sorted on both sides, so the order of the patrolmen is not part of the check.
  expect([planned.startTime, planned.endTime, planned.patrolman.map(({ name }) => name).sort()]).toEqual([
    '08:00',
    '20:00',
    ['周子昂', '林晓雯', '陈立远'].sort(),
  ])
  expect((await listed(tech, task.id)).patrol!.plan).toMatchObject({ startTime: '08:00', endTime: '20:00' })
  // The form sends the frequency as text and the answer holds a number. Three empty objects match
  // any three patrolmen, but not two or four.
  expect(await both<Task>(saveTask, planned, { frequency: '2' }, { frequency: '5' })).toMatchObject({
    ...changed,
    data: { clashes: ['frequency'], now: { frequency: 2, patrolman: [{}, {}, {}] } },
  })
})

test('a plan that can’t be met is refused; what is in use stays', async () => {
  // Each row overrides what prepare would send. The last one overrides nothing and succeeds, so
  // the refusals above come from the overrides alone. A message has only to be contained in the
  // reply.
  for (const [more, msg] of [
    [{ frequency: '0' }, '巡更次数不能小于1'],
    [{ frequency: '2.5' }, '巡更次数应为整数'],
    [{ endDate: dayAfter(today, -1) }, '结束日期不能早于开始日期'],
    [{ frequency: '9', timeInterval: '1', timeUnit: 3 }, '该周期内最多巡更3次'],
    [{ patrolman: [{ memberId: id(sister) }] }, '已不在组织机构中'],
    [{}, '添加成功'],
  ] as const)
    expect((await prepare(['甲'], more)).msg).toMatch(msg)
  const { points, route, task } = await prepare(['乙'])
  // Functions, because the same deletion is tried twice: refused while in use, accepted once the
  // task is over.
  const dropPoint = async () => (await office().ask(boss, () => inspectionApi.delPoint(points[0].id))).msg
  const dropRoute = async () => (await office().ask(boss, () => inspectionApi.delLine(route.id))).msg
  expect(await dropPoint()).toBe('该点位已用于路线“乙”，不能删除')
  expect(await dropRoute()).toBe('该路线已用于任务“夜巡”，不能删除')
  // Tasks of last year hold nothing.
  await office().ask(boss, () =>
    inspectionApi.putTask(task.id, {
      ...task,
      startDate: dayAfter(today, -9),
      endDate: dayAfter(today, -5),
    }),
  )
  // The route goes first, since it would still hold the point.
  for (const drop of [dropRoute, dropPoint]) expect(await drop()).toBe('删除成功')
  // A deleted route stays readable for the task that names it.
  expect((await office().ask(boss, () => inspectionApi.getTaskList({ page: 1 }))).data.records[0].route.name).toBe('乙')
  const { getPointList, getLineList, getTaskList, getTasklistALL } = inspectionApi
  for (const list of [getPointList, getLineList, getTaskList, getTasklistALL])
    expect((await office().ask(tech, () => list({ page: 1 }))).code).toBe(403)
})

test('who walks reads first what is on, then what may still be reported, what comes next, and what is done or long over', async () => {
  // First and last day, counted from today, and listed in another order than the one expected
  // below.
  const plans = { 结束已久: [-9, -5], 即将开始: [3, 4], 刚结束: [-3, -1], 进行中: [0, 2] }
  for (const [name, [first, last]] of Object.entries(plans)) {
    const { task } = await prepare([name])
    const days = { startDate: dayAfter(today, first), endDate: dayAfter(today, last) }
    await office().ask(boss, () => inspectionApi.putTask(task.id, { ...task, ...days }))
  }
  // One point and one round: the first check-in completes the run, and its report makes 0 + 1 >=
  // 1, so the task counts as done.
  const { points, task } = await prepare(['已巡完'], { frequency: '1' })
  await check(tech, task.id, points[0])
  await report(tech, task.id)
  const { records } = (await office().ask(tech, () => inspectionApi.getTaskListMe({ page: 1 }))).data
  // Leaves out whatever other tasks this patrolman has.
  const order = records.map(({ route }) => route.name).filter(name => name in plans || name === '已巡完')
  // What ended yesterday comes second, while what ended five days ago comes last, even after what
  // is done.
  expect(order).toEqual(['进行中', '刚结束', '即将开始', '已巡完', '结束已久'])
})

test('a point that was deleted by mistake is made anew under its printed label', async () => {
  const { points, task, route } = await prepare(['锅炉房', '水泵房'], { endDate: dayAfter(today, 1) })
  const [boiler, pump] = points
  await check(tech, task.id, boiler)
  // Takes the point off the route, without which its deletion would be refused. The check-in made
  // before stays in the history.
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: stops(pump) }))
  const body = { name: '锅炉房', checkItems: '', picture: null, location: '地下一层', distance: '', pointType: '' }
  // Gives the old point the very fields the new ones are added with, the location included.
  await office().ask(boss, () => inspectionApi.putPoint(boiler.id, body))
  await office().ask(boss, () => inspectionApi.delPoint(boiler.id))
  for (let twice = 0; twice < 2; twice++) await office().ask(boss, () => inspectionApi.addPoint(body))
  const [other, again] = (await office().ask(boss, () => inspectionApi.getPointList({}))).data.records
  // Of two points alike, one takes up the old label under a new id; the other gets a label of its
  // own, as a code must not name two points.
  expect([again.code, again.id === boiler.id, other.code === boiler.code]).toEqual([boiler.code, false, false])
  const history = () =>
    office().ask(tech, () =>
      inspectionApi.getHistoryList({ taskId: task.id, pointCode: boiler.code, page: 1 } as never),
    )
  // Asked before the new point is visited, so the one entry is the check-in at the deleted point,
  // still found by the code.
  expect((await history()).data.total).toBe(1)
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: stops(pump, again) }))
  const scan = { taskId: task.id, pointCode: boiler.code } as never
  // The printed label now leads to the new point, which the route has just taken in.
  expect((await office().ask(tech, () => inspectionApi.checkPoint(scan))).code).toBe(0)
})

test('a point of another place never takes over the label of one that is gone', async () => {
  const { points, route } = await prepare(['消防栓', '配电箱'])
  const [hydrant, box] = points
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: stops(box) }))
  await office().ask(boss, () => inspectionApi.delPoint(hydrant.id))
  const body = { name: '消防栓', checkItems: '', picture: null, location: '', distance: '', pointType: '' }
  // The same name is not enough: neither a blank location nor another floor brings the old code
  // back.
  for (const location of ['', '九层']) await office().ask(boss, () => inspectionApi.addPoint({ ...body, location }))
  const codes = (await office().ask(boss, () => inspectionApi.getPointList({}))).data.records.map(({ code }) => code)
  expect(codes).not.toContain(hydrant.code)
})
