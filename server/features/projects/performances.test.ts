import { expect, test } from 'vitest'
import { pmDailyRecordApi } from '~/model/api'
import { projectsOffice } from '~/tests/projectsOffice'
import { openStore } from '../../core/data/database'
import { kind } from '../../core/data/records'
import type { Log } from './dailyLogs'
import { openPerformances, performanceAnalysis } from './performances'

const tech = '13800000003'
const { office } = projectsOffice()

test('the analysis counts what people typed', async () => {
  const text = (
    await office().ask(tech, () =>
      pmDailyRecordApi.getPerformAnalysis({ startDate: '2000-01-01 00:00:00', endDate: '2099-12-31 23:59:59' }),
    )
  ).data as string
  expect(text).toContain('共有2项演出、2场，座位合计1640个，观众1354人次，平均上座率82.6%')
  expect(
    (
      await office().ask(tech, () =>
        pmDailyRecordApi.getPerformAnalysis({ startDate: '2000-01-01', endDate: '2000-01-02' }),
      )
    ).data,
  ).toBe('')
})

test('performances of earlier versions are found by their day, but for those of refused logs', () => {
  const store = openStore(':memory:')
  const logs = kind<Log & { status: number; pmProjectId: number; organizationId: number }>(store, 'pm daily record')
  const log = (status: number, ...days: string[]) =>
    logs.add({
      status,
      pmProjectId: 7,
      organizationId: 1,
      type: 1,
      reportDate: '',
      description: '',
      attachments: [],
      performances: days.map(performDate => ({ performDate }) as Log['performances'][0]),
    })
  const [first] = [log(1, '2041-01-01', '2041-02-01'), log(2, '2041-01-02'), log(0), log(0, '2041-01-03')]
  const performances = openPerformances(store)
  const days = () =>
    performances.records
      .find({ organizationId: 1, performDate: { from: '2041-01-01', to: '2041-01-31' } })
      .map(({ performDate }) => performDate)
  for (let start = 0; start < 2; start++) performances.gather(logs)
  expect(days()).toEqual(['2041-01-01', '2041-01-03'])
  performances.drop(first)
  expect(days()).toEqual(['2041-01-03'])
})

test('of a performance that was told again only the last log counts, with all its evenings', () => {
  const store = openStore(':memory:')
  const { keep } = openPerformances(store)
  const log = (id: number, pmProjectId: number, ...people: string[]) =>
    keep({
      id,
      pmProjectId,
      organizationId: 1,
      performances: people.map(peopleCount => ({
        performName: '春',
        performSponsor: '',
        performDate: '2041-01-02',
        rondaCount: '1',
        seatCount: '1000',
        peopleCount,
        businessType: 1,
        performType: 1,
      })),
    })
  log(1, 7, '70000')
  log(2, 7, '700', '300')
  log(3, 8, '500')
  const asked = { organizationId: 1, from: '2041-01-01', to: '2041-01-31' }
  expect(performanceAnalysis.work(store, asked)).toContain('共有3项演出、3场，座位合计3000个，观众1500人次')
})
