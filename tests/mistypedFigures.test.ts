import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Id } from '~/model/api/service'
import { materialApi, pmDailyRecordApi, pmProjectApi } from '~/model/api'
import { openTestOffice } from './office'

const [boss, author] = ['13800000001', '13800000003']
const week = 7 * 86_400_000
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  office = await openTestOffice({ scenes: true })
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

type By = (who: string, figure: number) => Promise<unknown>
const concert = async (who: string) =>
  (await office.ask(who, () => pmProjectApi.getProjectListAll({ pmProjectName: '周年' }))).data.records[0].id
const shows = { startDate: '2041-01-01', endDate: '2041-01-03' }
const audience = async (who: string, figure: number, corrects?: Id) => {
  const performance = {
    performName: '春',
    performSponsor: '主办',
    performDate: '2041-01-02',
    rondaCount: '1',
    seatCount: '900',
    peopleCount: String(figure),
    businessType: 1,
    performType: 1,
    corrects,
  }
  const log = {
    pmProjectId: await concert(who),
    pmDailyRecordType: 1,
    reportDate: '2041-01-02',
    dailyRecordPerformDetails: [performance],
  }
  return office.ask(who, () => pmDailyRecordApi.adddaily(log))
}
const rightAudience: By = async (who, figure) => {
  const asked = { pmProjectIds: [await concert(who)], ...shows }
  const [wrong] = (await office.ask(who, () => pmDailyRecordApi.getPerformList(asked))).data.records
  return audience(who, figure, wrong.id)
}
const delivery: By = async (who, quantity) => {
  const { records } = (await office.ask(who, () => materialApi.getWriteList({ type: 2, name: '矿泉水' }))).data
  return office.ask(who, () => materialApi.addMaterial({ materialId: records[0].id, quantity }))
}
const deliveries = async () =>
  (await office.ask(boss, () => materialApi.getMaterialList({ stockType: 1, name: '矿泉水' }))).data.records

/** Figures that the company adds up, beside those of reports, which have tests of their own: how one is written, put right, and what stands there then. */
const figures: [what: string, writes: By, corrects: By, stands: () => Promise<number>][] = [
  [
    'the audience in a project’s log',
    audience,
    rightAudience,
    async () => {
      const { data } = await office.ask(boss, () => pmDailyRecordApi.getPerformAnalysis(shows))
      return Number(/观众(\d+)人次/.exec(String(data))![1])
    },
  ],
  [
    'a delivery to the warehouse',
    delivery,
    async (who, quantity) => {
      const [last] = await deliveries()
      await office.ask(who, () => materialApi.delMaterial(last.id))
      return delivery(who, quantity)
    },
    async () => (await deliveries())[0].quantity,
  ],
]
test.each(figures)(
  '%s is put right by its author a week later, and by others once they have left',
  async (_, writes, corrects, stands) => {
    const { memberships, changed } = office.office.staff
    const { id: userId } = office.account(author)
    const { id, ...place } = memberships.first({ userId })!
    memberships.change(id, { roles: ['ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'] })
    changed(userId)
    expect(await writes(author, 70_000)).toMatchObject({ code: 0 })
    expect(await stands()).toBe(70_000)
    vi.setSystemTime(Date.now() + week)
    expect(await corrects(author, 7000)).toMatchObject({ code: 0 })
    expect(await stands()).toBe(7000)
    memberships.remove(id)
    changed(userId)
    vi.setSystemTime(Date.now() + week)
    expect(await corrects(boss, 700)).toMatchObject({ code: 0 })
    expect(await stands()).toBe(700)
    memberships.add(place)
    changed(userId)
  },
)
