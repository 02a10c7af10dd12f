/*
 * Plays patrols through the requests of a whole test office: a manager prepares points, a route
 * and a task, patrolmen check in and report, and in between something is changed or deleted. Most
 * of the cases turn on the gap between when something happened and when the office hears of it,
 * given as waited in milliseconds. The office is shared by all tests here, so records pile up;
 * tests look at the newest record or use names of their own to find what is theirs.
 */
import { expect, test, vi } from 'vitest'
import { inspectionApi } from '~/model/api'
import { dayAfter } from '~/model/rules/dayMinutes'
import { boss, brand, head, items, patrolOffice, stops, tech, today } from '~/tests/patrolOffice'

const { office, id, picture, prepare, check, report, listed, toldOf } = patrolOffice()

test('patrolmen are told when a task begins and ends, also who joins it later', async () => {
  const { scheduledJobs, notices } = office().office
  // Counts only notices whose parameters carry one of the two task names used below, so tasks of
  // other tests don't disturb the numbers.
  const told = (who: string) =>
    notices
      .page(id(who), null, 'NOTICE', { pageSize: 100 })
      .records.filter(({ paramsJSON }) => /提醒|明天/.test(paramsJSON)).length
  const { task } = await prepare(['丙'], {
    name: '提醒',
    startDate: dayAfter(today, 1),
    endDate: dayAfter(today, 1),
    patrolman: [{ memberId: id(tech) }],
  })
  const [before, other] = [told(tech), told(brand)]
  // The task was not open before, so this counts as its opening for the first patrolman and not as
  // a change.
  await office().ask(boss, () => inspectionApi.putTask(task.id, { ...task, startDate: today }))
  await office().ask(boss, () =>
    inspectionApi.putTask(task.id, {
      ...task,
      startDate: today,
      patrolman: [{ memberId: id(tech) }, { memberId: id(brand) }],
    }),
  )
  // One more each: the first patrolman heard of the opening at the first edit, the second when he
  // joined. The second edit changes no date, hour or route, so it tells the first one nothing.
  expect([told(tech), told(brand)]).toEqual([before + 1, other + 1])
  const { task: next } = await prepare(['丁'], {
    name: '明天',
    startDate: dayAfter(today, 1),
    endDate: dayAfter(today, 1),
  })
  // The job is handed a time just after midnight of the next day instead of waiting for it; the
  // second task opens then.
  await scheduledJobs.tick(new Date(`${next.startDate}T00:01:00`).getTime())
  expect(told(tech)).toBe(before + 2)
})

/** Long before the other tests, whose newest records come first. */
const clock = (text: string) => vi.setSystemTime(new Date(`2021-06-${text}`))
const days = (from: string, to: string) => ({ startDate: `2021-06-${from}`, endDate: `2021-06-${to}` })
/**
 * The list has the newest task first, so this reads the one prepared last and has to be asked
 * before another is made.
 */
const stateOf = async () => {
  const [{ status, count }] = (await office().ask(boss, () => inspectionApi.getTaskList({ page: 1 }))).data.records
  return [status, count]
}

test('whatever a manager changes, a reported walk stays reported and says the same', async () => {
  // Only Date is replaced; real timers go on, so requests that wait for them don't hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  clock('02T07:00')
  const daily = {
    ...days('02', '04'),
    frequency: '3',
    timeInterval: '1',
    timeUnit: 3,
    startTime: '08:00',
    endTime: '10:00',
  }
  const { points, route, task } = await prepare(['大门', '仓库'], daily)
  const [gate, store] = points
  const change = async (more: object) =>
    expect((await office().ask(boss, () => inspectionApi.putTask(task.id, { ...task, ...more }))).msg).toBe('修改成功')
  // Joins the list of points and the details of each into one text, so a single comparison notices
  // any difference in what is read of the walk. The count is the number the walk got when it was
  // reported.
  const read = async (count: number) => {
    const walked = (await office().ask(boss, () => inspectionApi.getTaskHistoryPointAll(task.id, { count }))).data
      .records
    const found = await Promise.all(
      walked.map(({ id }) =>
        office().ask(boss, () => inspectionApi.getCopyMeDetail({ taskId: task.id, pointId: id, count })),
      ),
    )
    return JSON.stringify([walked, found.map(({ data }) => data)])
  }
  // Two walks of the three asked for are reported, which leaves the last day open for the late one
  // below.
  for (const day of ['02', '03']) {
    clock(`${day}T08:10`)
    for (const point of points) await check(tech, task.id, point)
    await report(tech, task.id)
  }
  const before = await read(2)
  // Out of the cellar, after the report: written down, but not into it.
  clock('03T08:50')
  // 2_400_000 ms are 40 minutes, so what arrives at 08:50 was found at 08:10.
  expect((await check(brand, task.id, gate, { waited: 2_400_000, description: '迟到' })).msg).toBe('打卡成功')
  await office().ask(brand, () =>
    inspectionApi.sumbitFaults({
      taskId: task.id,
      pointCode: store.code,
      description: '漏水',
      status: -1,
      picture: [],
      checkCategory: items,
      repairmen: [{ memberId: id(tech) }],
      waited: 2_400_000,
    }),
  )
  const [late] = (
    await office().ask(tech, () => inspectionApi.getHistoryList({ taskId: task.id, pointCode: gate.code }))
  ).data.records
  // The log shows both moments: 08:10 when it was found, 08:50 when the office heard of it.
  expect([late.description, late.createdTime, late.arrivedTime]).toEqual([
    '迟到',
    '2021-06-03 08:10:00',
    '2021-06-03 08:50:00',
  ])
  // The new hours lie outside those in which both walks were made, yet the count stays 2 and the
  // text of the second walk is the same.
  await change({ startTime: '20:00', endTime: '22:00' })
  expect(await stateOf()).toEqual([1, 2])
  expect(await read(2)).toBe(before)

  // Seen at both points in time; the hours, the route and the people were changed before the network came back.
  clock('04T20:40')
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: stops(gate) }))
  await change({ startTime: '21:00', endTime: '22:00', patrolman: [{ memberId: id(brand) }] })
  clock('04T20:50')
  // Told at 20:50 with 11 and 12 minutes of delay, the visits fall on 20:39 and 20:38, just before
  // the changes of 20:40. So they are judged by the old hours, the old route with both points and
  // the old patrolman.
  for (const [at, point] of points.entries())
    expect((await check(tech, task.id, point, { waited: (at + 11) * 60_000 })).msg).toBe('打卡成功')
  // The new patrolman may report the walk that the former one made, and it counts as the third.
  expect((await report(brand, task.id)).msg).toBe('汇报成功')
  expect(await stateOf()).toEqual([3, 3])
})

test.each([0, 1_800_000])(
  'new days are free for new walks, whatever long round was walked before, and told %s ms later',
  async waited => {
    vi.useFakeTimers({ toFake: ['Date'] })
    clock('14T09:00')
    const weekly = { frequency: '2', timeInterval: '7', timeUnit: 3, startTime: '08:00', endTime: '18:00' }
    // The minutes in the names keep the points of the two cases apart in the shared office.
    const { points, task } = await prepare([`码头${waited / 60_000}`, `灯塔${waited / 60_000}`], {
      ...weekly,
      ...days('14', '27'),
    })
    // Without delay the walk has begun before the edit; in the other case the office knows nothing
    // of it yet.
    if (!waited) await check(tech, task.id, points[0])
    // The 14th, on which the walk is made, is no longer a day of the task after this.
    await office().ask(boss, () =>
      inspectionApi.putTask(task.id, {
        ...task,
        ...days('15', '20'),
        frequency: '3',
        timeInterval: '1',
      }),
    )
    vi.setSystemTime(Date.now() + waited)
    // One millisecond more than the wait puts the visit just before the edit at 09:00, since
    // former terms hold only for moments before they were replaced. A wait of 0 stays 0, and then
    // only the second point is missing.
    for (const point of waited ? points : [points[1]])
      expect((await check(tech, task.id, point, { waited: waited && waited + 1 })).msg).toBe('打卡成功')
    expect((await report(tech, task.id)).msg).toBe('汇报成功')
    clock('15T09:00')
    expect((await check(tech, task.id, points[0])).msg).toBe('打卡成功')
    // Only the point just visited is checked: a new walk has begun, although the old round of
    // seven days would have reached past the 15th.
    expect((await listed(tech, task.id)).records.map(({ check }) => check)).toEqual([true, false])
  },
)

test.each([0, 3_000_000])(
  'another interval counts from now on, also where a walk is told %s ms later',
  async waited => {
    vi.useFakeTimers({ toFake: ['Date'] })
    clock('14T08:10')
    const { points, task } = await prepare([`泵房${waited / 60_000}`], {
      startTime: '08:00',
      endTime: '18:00',
      timeInterval: '1',
      timeUnit: 3,
      ...days('14', '16'),
    })
    const [point] = points
    const walk = async (more?: object) => [
      (await check(tech, task.id, point, more)).msg,
      (await report(tech, task.id)).msg,
    ]
    // Here the round of the day is walked and reported before the interval changes.
    if (!waited) expect(await walk()).toEqual(['打卡成功', '汇报成功'])
    clock('14T08:50')
    // Now hourly: ten hours on each of three days hold the 30 rounds asked for.
    await office().ask(boss, () =>
      inspectionApi.putTask(task.id, {
        ...task,
        timeInterval: '1',
        timeUnit: 2,
        frequency: '30',
      }),
    )
    clock('14T09:00')
    // 50 minutes before 09:00 is 08:10, ahead of the edit at 08:50, so this walk still belongs to
    // the daily round.
    if (waited) expect(await walk({ waited })).toEqual(['打卡成功', '汇报成功'])
    // Another walk is free at 09:00, though the day's only round under the old interval is done;
    // the one after it has to wait for the next hour.
    expect(await walk()).toEqual(['打卡成功', '汇报成功'])
    expect((await check(tech, task.id, point)).msg).toBe('下次巡检从2021-06-14 10:00开始')
  },
)

test('a walk that lacks only what is no more waits for its report', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  clock('10T08:00')
  const { points, route, task } = await prepare(['南门', '北楼'], {
    ...days('10', '10'),
    frequency: '2',
    timeInterval: '2',
    timeUnit: 2,
  })
  await check(tech, task.id, points[0])
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: stops(points[0]) }))
  // Accepted only because the route has let go of the point before. Deleting also takes it out of
  // the open walk, which then lacks nothing and waits for its report without another check-in.
  await office().ask(boss, () => inspectionApi.delPoint(points[1].id))
  clock('10T15:00')
  expect((await listed(tech, task.id)).hint).toBe('2021-06-10 08:00开始的巡检尚未汇报')
  // Seven hours later the report still finds the walk of 08:00, as complete walks without a report
  // are looked up beyond the present round.
  expect((await report(tech, task.id)).msg).toBe('汇报成功')
})

test('a patrol goes on when its points, its people and its managers change', async () => {
  const { staff } = office().office
  const { points, route, task } = await prepare(['甲门', '乙门'])
  const [one, two] = points
  await check(tech, task.id, one)
  // Where there is no place any more nobody can go.
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: stops(one) }))
  // Works only after the route was changed: a point on a current route can't be deleted.
  expect((await office().ask(boss, () => inspectionApi.delPoint(two.id))).msg).toBe('删除成功')
  expect((await listed(tech, task.id)).records.map(({ pointName }) => pointName)).toEqual(['甲门'])
  // The task goes another way from now on: this walk went the old one.
  const { route: other } = await prepare(['丙门'])
  await office().ask(boss, () => inspectionApi.putTask(task.id, { ...task, routeId: other.id }))
  const { records, next = [] } = await listed(tech, task.id)
  // The walk under way keeps the point of its old route, and the new route shows up as what comes
  // next.
  expect([records, next].map(rows => rows.map(({ pointName }) => pointName))).toEqual([['甲门'], ['丙门']])
  expect((await report(tech, task.id)).msg).toBe('汇报成功')
  // A walk remembers the route it began on, so the report writes down that name and not the one
  // the task has now.
  expect((await office().ask(tech, () => inspectionApi.getRecordListMe({ page: 1 }))).data.records[0].route.name).toBe(
    route.name,
  )
  await office().ask(boss, () => inspectionApi.putTask(task.id, task))
  expect(
    (await office().ask(tech, () => inspectionApi.getTaskHistoryPointAll(task.id, { count: 1 }))).data.records,
  ).toHaveLength(1)

  const place = staff.membership(id(head), staff.organizationsOf(id(head))[0].id)!
  staff.memberships.change(place.id, { roles: [...place.roles, 'ROLE_OPERATION_MANAGER'] })

  // Its label hangs elsewhere by then, and the repairer leaves: a manager looks after the fault.
  await office().ask(boss, () => inspectionApi.putPoint(one.id, { ...one, picture: [], location: '一楼' }))
  // Reported while the point is on the first floor; the fault keeps that place when the point
  // moves to the third.
  await office().ask(tech, () =>
    inspectionApi.sumbitFaults({
      taskId: task.id,
      pointCode: one.code,
      status: -1,
      picture: [],
      checkCategory: items,
      repairmen: [{ memberId: id(brand) }],
    }),
  )
  await office().ask(boss, () => inspectionApi.putPoint(one.id, { ...one, picture: [], location: '三楼' }))
  const gone = staff.membership(id(brand), place.organizationId)!
  const finder = staff.membership(id(tech), place.organizationId)!
  // The finder becomes a manager before the only repairer leaves, so he is among those the fault
  // is passed on to.
  staff.memberships.change(finder.id, { roles: [...finder.roles, 'ROLE_OPERATION_MANAGER'] })
  staff.memberships.remove(gone.id)
  // Read from the staff instead of written out, as others may hold the role too.
  const managers = staff
    .holders(place.organizationId, 'ROLE_OPERATION_MANAGER')
    .map(userId => staff.accounts.get(userId)!.name)
  expect((await listed(tech, task.id)).records[0].faultUser).toEqual({ name: managers[0] })
  const [fault] = (await office().ask(head, () => inspectionApi.getFaultsListMe({ page: 1 }))).data.records
  expect(fault.repairmen.map(({ name }) => name)).toEqual(managers)
  expect(fault.point.location).toBe('一楼')
  expect(await toldOf(head, fault.id)).toHaveLength(1)
  // A new fault is not told to whoever found it, but passing it on makes no such exception, so
  // this one notice comes from the passing on.
  expect(await toldOf(tech, fault.id), 'who has found it, and passed it on, has it back').toHaveLength(1)
  staff.memberships.change(finder.id, { roles: finder.roles })
  // Without any manager of patrols those of the company stand for it.
  const places = staff
    .holders(place.organizationId, 'ROLE_OPERATION_MANAGER')
    .map(userId => staff.membership(userId, place.organizationId)!)
  for (const { id, roles } of places)
    staff.memberships.change(id, { roles: roles.filter(role => role !== 'ROLE_OPERATION_MANAGER') })
  const { name } = (await listed(tech, task.id)).records[0].faultUser!
  // Which of the two stands in is not fixed here, so the account is found by the name shown; the
  // repair must be sent by that person.
  const keeper = [boss, head].find(mobile => office().account(mobile).name === name)!
  const repair = {
    faultId: fault.id,
    repairTime: '1',
    description: '换锁',
    picture: picture(keeper),
    repairName: '林',
    repairPhone: '1380',
    status: 1,
  }
  expect((await office().ask(keeper, () => inspectionApi.sumbitRepairs(repair))).msg).toBe('提交成功')
  // Gives the managers their roles back for the tests that follow in the same office.
  for (const { id, roles } of places) staff.memberships.change(id, { roles })
  // The point shows its oldest open fault; once mended there is none left.
  expect((await listed(tech, task.id)).records[0].faultTime).toBeUndefined()
})

test('what was found in time counts when it arrives, though others walk another route by then', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${today}T12:00:00`) })
  const { points, route, task } = await prepare(['东门', '西门'], {
    startDate: dayAfter(today, -1),
    patrolman: [tech, head].map(who => ({ memberId: id(who) })),
  })
  const [east, west] = points
  await check(head, task.id, east)
  await office().ask(boss, () => inspectionApi.putLine(route.id, { ...route, points: [{ ...east, pointId: east.id }] }))
  await office().ask(boss, () => inspectionApi.putTask(task.id, { ...task, patrolman: [{ memberId: id(head) }] }))
  // Now he is off the task and refused; the same visit dated five minutes back, to 11:55, comes
  // before both edits and is accepted.
  expect((await check(tech, task.id, west)).msg).toBe('您不是该任务的巡检人员')
  expect((await check(tech, task.id, west, { waited: 300_000 })).msg).toBe('打卡成功')
  // The late visit joins the walk the other patrolman began, so both points are listed although
  // the route has only one by now.
  expect((await listed(head, task.id)).records.map(({ check, name }) => [check, name])).toEqual([
    [true, '林晓雯'],
    [true, '周子昂'],
  ])
})

test('a task that is given new days begins anew; what was found before it was deleted still arrives', async () => {
  const { points, task } = await prepare(['北门'], {
    frequency: '1',
    endDate: today,
    patrolman: [{ memberId: id(tech) }],
  })
  const [gate] = points
  const state = async () => {
    const [{ status, count }] = (await office().ask(boss, () => inspectionApi.getTaskList({ page: 1 }))).data.records
    return [status, count]
  }
  await check(tech, task.id, gate)
  await report(tech, task.id)
  expect(await state()).toEqual([3, 1])
  const next = { ...task, startDate: dayAfter(today, 1), endDate: dayAfter(today, 1) }
  expect((await office().ask(boss, () => inspectionApi.putTask(task.id, next))).msg).toBe('修改成功')
  // Walks of days before the new start no longer count for the task, so its count falls back to 0
  // while the old walk stays stored.
  expect(await state()).toEqual([0, 0])
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${next.startDate}T10:00:00`) })
  await check(tech, task.id, gate)
  // Whoever comes after its round must not take it for the walk of now.
  vi.setSystemTime(new Date(`${next.startDate}T23:59:59`).getTime() + 1000)
  // One second after 23:59:59 it is midnight and the round is over, so the walk is named by its
  // beginning at 10:00.
  expect((await listed(tech, task.id)).hint).toBe(`${next.startDate} 10:00开始的巡检尚未汇报`)
  expect((await report(tech, task.id)).msg).toBe('汇报成功')
  expect(await state()).toEqual([3, 1])
  // Reported walks are numbered through the whole life of a task: this one is number 2 here, while
  // the task itself, counting from its new start, shows 1.
  expect(
    (await office().ask(boss, () => inspectionApi.getTasklistALL({ page: 1 }))).data.records
      .slice(0, 2)
      .map(({ count, status }) => [count, status]),
  ).toEqual([
    [2, 3],
    [1, 3],
  ])

  await office().ask(boss, () => inspectionApi.delTask(task.id))
  const fault = (waited: number) =>
    office().ask(tech, () =>
      inspectionApi.sumbitFaults({
        taskId: task.id,
        pointCode: gate.code,
        description: '漏气',
        status: -1,
        picture: [],
        checkCategory: items,
        repairmen: [{ memberId: id(head) }],
        waited,
      }),
    )
  expect((await fault(0)).msg).toBe('任务不存在或已删除')
  // Five minutes back the task was not yet deleted and he was still on it, so the fault is taken.
  expect((await fault(300_000)).msg).toBe('提交成功')
})
