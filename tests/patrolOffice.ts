import { afterAll, afterEach, beforeAll, vi } from 'vitest'
import { inspectionApi, noticeApi } from '~/model/api'
import type { InspectionPoint } from '~/model/records/inspection'
import { getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { units } from '~/model/rules/patrolCodes'
import { openTestOffice } from './office'

export const [boss, head, tech, brand, sister] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13900000022',
]
/** What a route says of its points. */
export const stops = (...points: Pick<InspectionPoint, 'id'>[]) => points.map(({ id: pointId }) => ({ pointId }))

export const today = getFormattedDate()
/** All day, so that the time of the test doesn't matter. */
const plan = {
  frequency: '3',
  timeInterval: '0',
  timeUnit: units.hour,
  method: 0,
  checkType: 1,
  startDate: today,
  endDate: dayAfter(today, 2),
  startTime: '00:00',
  endTime: '00:00',
}
export const items = ['灯', '门'].map(name => ({ name, value: true }))

/** An office whose people plan patrols and walk them. */
export const patrolOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => void (office = await openTestOffice()))
  afterAll(() => office.close())
  afterEach(() => void vi.useRealTimers())
  const id = (mobile: string) => office.account(mobile).id

  return {
    office: () => office,
    id,
    picture: (who: string) => [
      office.office.files.attachments.add({
        key: `p${Math.random()}`,
        fileName: 'p.png',
        contentType: 'image/png',
        size: 1,
        bizCode: '1001',
        bizId: '',
        organizationId: null,
        userId: id(who),
      }),
    ],
    async prepare(names: string[], more: object = {}) {
      for (const name of names)
        await office.ask(boss, () =>
          inspectionApi.addPoint({
            name,
            checkItems: '灯；门',
            picture: null,
            location: '',
            distance: '',
            pointType: '',
          }),
        )
      const points = (await office.ask(boss, () => inspectionApi.getPointList({ pageSize: 50 }))).data.records
        .filter(({ name }) => names.includes(name))
        .reverse()
      await office.ask(boss, () =>
        inspectionApi.addLine({
          name: names.join(),
          duration: '',
          description: '',
          points: points.map(point => ({ ...point, pointId: point.id })),
        }),
      )
      const [route] = (await office.ask(boss, () => inspectionApi.getLineList({ page: 1 }))).data.records
      const { msg } = await office.ask(boss, () =>
        inspectionApi.addTask({
          name: '夜巡',
          routeId: route.id,
          patrolman: [{ memberId: id(tech) }, { memberId: id(brand) }],
          ...plan,
          ...more,
        }),
      )
      const [task] = (await office.ask(boss, () => inspectionApi.getTaskList({ page: 1 }))).data.records
      return { points, route, task, msg }
    },
    check: (who: string, taskId: number, { code }: { code: string }, more: object = {}) =>
      office.ask(who, () =>
        inspectionApi.sumbitPointLogs({
          taskId,
          pointCode: code,
          description: '',
          status: 1,
          picture: [],
          inspectDatetime: `${today} 08:00`,
          checkCategory: items,
          ...more,
        }),
      ),
    report: (who: string, taskId: number, copyUsers: string[] = []) =>
      office.ask(who, () =>
        inspectionApi.reportPointLogs({ taskId, copyUsers: copyUsers.map(mobile => ({ memberId: id(mobile) })) }),
      ),
    listed: async (who: string, taskId: number) =>
      (await office.ask(who, () => inspectionApi.getTasksPoints(taskId))).data,
    /** What somebody has been told of this fault. */
    toldOf: async (who: string, faultId: number) =>
      (await office.ask(who, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records.flatMap(notice =>
        notice.linkId === faultId ? [[notice.name, (JSON.parse(notice.paramsJSON) as { state?: string }).state]] : [],
      ),
  }
}
