import { expect, test } from 'vitest'
import { inspectionApi } from '~/model/api'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { boss, brand, head, items, patrolOffice, sister, tech, today } from '~/tests/patrolOffice'
import { kind } from '../../core/data/records'

const { office, id, picture, prepare, check, report, listed, toldOf } = patrolOffice()

test('two walk one run, report it once, and whoever is told reads it', async () => {
  const { points, task } = await prepare(['一号', '二号'])
  const [one, two] = points
  expect((await check(head, task.id, one)).msg).toBe('您不是该任务的巡检人员')
  expect((await check(tech, task.id, { code: 'nothing' })).msg).toBe('该点位不属于当前任务')
  expect((await check(tech, task.id, one, { checkCategory: [{ name: '灯', value: '' }] })).msg).toBe('检查项不能为空')
  // The answer was lost: the phone sends it again.
  for (const description of ['', '再次发送'])
    expect((await check(tech, task.id, one, { key: 'same', description })).msg).toBe('打卡成功')
  expect((await report(brand, task.id)).msg).toBe('还有1个点位未打卡')
  await check(brand, task.id, two)
  expect((await listed(tech, task.id)).records.map(({ check, name }) => [check, name])).toEqual([
    [true, '周子昂'],
    [true, '何雨桐'],
  ])
  const said = await Promise.all([report(tech, task.id, [head]), report(brand, task.id, [head])])
  expect(said.map(({ msg }) => msg).sort()).toEqual(['汇报成功', '没有待汇报的巡检'])

  // Later names change nothing in what was reported.
  await office().ask(boss, () => inspectionApi.putPoint(one.id, { ...one, name: '新名' }))
  const [log] = (await office().ask(head, () => inspectionApi.getCopyMe({ page: 1 }))).data.records
  expect(log).toMatchObject({ count: 1, status: 1, task: { name: '夜巡' }, copyUsers: [{ name: '林晓雯' }] })
  const walked = (await office().ask(head, () => inspectionApi.getTaskHistoryPointAll(task.id, { count: 1 }))).data
    .records
  expect(walked.map(({ pointName }) => pointName)).toEqual(['一号', '二号'])
  expect(walked[0]).not.toHaveProperty('code')
  expect(
    (await office().ask(head, () => inspectionApi.getCopyMeDetail({ taskId: task.id, pointId: one.id, count: 1 }))).data
      .log,
  ).toMatchObject({ creatorName: '周子昂' })
  expect((await office().ask(sister, () => inspectionApi.getTaskHistoryPointAll(task.id))).code).toBe(403)
  expect(
    (
      await office().ask(tech, () => inspectionApi.getHistoryList({ taskId: task.id, pointCode: one.code }))
    ).data.records.map(({ index }) => index),
  ).toEqual([1])
  const [mine] = (await office().ask(tech, () => inspectionApi.getTaskListMe({ page: 1 }))).data.records
  expect([mine.status, mine.count]).toEqual([1, 1])
})

test('a fault closes its point until one of its repairers has mended it, once', async () => {
  const { points, task } = await prepare(['泵房'])
  const fault = {
    taskId: task.id,
    pointCode: points[0].code,
    description: '漏水',
    status: -1,
    picture: [],
    checkCategory: items,
  }
  expect((await office().ask(tech, () => inspectionApi.sumbitFaults({ ...fault, repairmen: [] }))).msg).toBe(
    '维修负责人不能为空',
  )
  const crowd = Array.from({ length: 101 }, (_, memberId) => ({ memberId }))
  expect((await office().ask(tech, () => inspectionApi.sumbitFaults({ ...fault, repairmen: crowd }))).msg).toBe(
    '最多选择100人',
  )
  expect(
    (await office().ask(tech, () => inspectionApi.sumbitFaults({ ...fault, repairmen: [{ memberId: id(brand) }] })))
      .msg,
  ).toBe('提交成功')
  const row = async (who: string) => (await listed(who, task.id)).records[0]
  expect([
    (await row(tech)).inGroup,
    (await row(brand)).inGroup,
    (await row(tech)).faultUser,
    (await row(tech)).check,
  ]).toEqual([false, true, { name: '何雨桐' }, true])

  const [open] = (await office().ask(head, () => inspectionApi.getFaultsListMe({ page: 1 }))).data.records
  const name = '泵房的故障等待您的处理'
  expect([await toldOf(brand, open.id), await toldOf(tech, open.id)]).toEqual([[[name, undefined]], []])
  const repair = (who: string, more: object = {}) =>
    office().ask(who, () =>
      inspectionApi.sumbitRepairs({
        faultId: open.id,
        repairTime: '2.5',
        description: '换垫圈',
        picture: picture(who),
        repairName: '何',
        repairPhone: '1380',
        status: 1,
        ...more,
      }),
    )
  expect((await repair(tech)).msg).toBe('只有维修负责人可以登记维修')
  expect((await repair(brand, { picture: [] })).msg).toBe('现场照片不能为空')
  expect((await repair(brand)).msg).toBe('提交成功')
  expect((await repair(boss)).msg).toBe('该故障已维修')
  expect([
    (await row(tech)).faultTime,
    (await office().ask(head, () => inspectionApi.getFaultsListMe({ page: 1 }))).data.records.length,
    (await office().ask(head, () => inspectionApi.getRepairsList({ page: 1 }))).data.records[0].repairTime,
  ]).toEqual([undefined, 0, '2.5'])
  expect(await toldOf(brand, open.id)).toEqual([[name, '已维修']])
})

test('a point with one long item, or with very many, can be checked in', async () => {
  const { points, task } = await prepare(['长项'], { endDate: dayAfter(today, 1) })
  for (const names of [['查'.repeat(2000)], Array.from({ length: 900 }, (_, at) => `${at}`)]) {
    expect(
      (
        await office().ask(boss, () =>
          inspectionApi.putPoint(points[0].id, { ...points[0], checkItems: names.join('\n') }),
        )
      ).msg,
    ).toBe('修改成功')
    const { checkItems = [] } = (await listed(tech, task.id)).records[0]
    expect(
      (await check(tech, task.id, points[0], { checkCategory: checkItems.map(item => ({ ...item, value: true })) }))
        .msg,
    ).toBe('打卡成功')
  }
})

test('faults that nobody has seen to for years keep no patrolman from his points', async () => {
  const { points, task } = await prepare(['塔楼', '钟楼'], { patrolman: [{ memberId: id(tech) }] })
  const { store, atomic } = office().office
  const organizationId = office().office.staff.organizationsOf(id(boss))[0].id
  const faults = kind<object>(store, 'inspection fault')
  const broken = { organizationId, userId: id(tech), description: '漏水'.repeat(4000), repairmen: [id(brand)], at: 1 }
  atomic(() => {
    for (let at = 0; at < 3000; at++) faults.add({ ...broken, pointId: -1 })
    for (const at of [2, 3]) faults.add({ ...broken, pointId: points[1].id, at })
  })
  expect((await listed(tech, task.id)).records.map(({ faultTime }) => faultTime)).toEqual([
    undefined,
    timestampToDateTimeString(2),
  ])
})
