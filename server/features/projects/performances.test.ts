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
      pmDailyRecordApi.getPerformAnalysis({ startDate: '2026-11-02 00:00:00', endDate: '2026-11-08 23:59:59' }),
    )
  ).data as string
  expect(text).toContain('共有3项演出、5场，座位合计4100个，观众3557人次，平均上座率86.8%')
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

test('logs that were filed before anybody was asked what they mean count as they did then', () => {
  const store = openStore(':memory:')
  const { keep, drop, standing, replacing } = openPerformances(store)
  const show = (day: string, rondaCount: string, peopleCount: string) => ({
    performName: '雷雨',
    performSponsor: '',
    performDate: `2041-01-${day}`,
    rondaCount,
    seatCount: '800',
    peopleCount,
    businessType: 1,
    performType: 1,
  })
  const log = (id: number, pmProjectId: number, day: string, rondaCount: string, ...people: string[]) =>
    keep({ id, pmProjectId, organizationId: 1, performances: people.map(count => show(day, rondaCount, count)) })
  const counted = () => {
    const text = performanceAnalysis.work(store, { organizationId: 1, from: '2041-01-01', to: '2041-01-31' })
    return /、(.*人次)，/.exec(String(text))?.[1]
  }
  // A slip, put right by a second log; a total and one evening's figure of two shows; a full house; both shows in one log.
  log(1, 7, '02', '1', '7000')
  log(2, 7, '02', '1', '700')
  log(3, 7, '03', '2', '700')
  log(4, 7, '04', '两场', '1100')
  log(5, 7, '05', '1', '满座', '650')
  expect(counted()).toBe('7场，座位合计5600个，观众3850人次')
  log(6, 8, '02', '1', '500')
  expect(counted(), 'another project plays the same').toBe('8场，座位合计6400个，观众4350人次')
  // Now somebody puts one of them right: what it had taken the place of stays away, also once it is refused itself.
  const right = show('02', '1', '710')
  const [wrong] = standing([7], right.performDate, right.performDate)
  const replaces = replacing(7, [right.performDate])(right, wrong.id)
  keep({ id: 7, pmProjectId: 7, organizationId: 1, performances: [{ ...right, replaces }] })
  expect(counted()).toBe('8场，座位合计6400个，观众4360人次')
  drop({ id: 2 })
  expect(counted()).toBe('8场，座位合计6400个，观众4360人次')
  drop({ id: 7 })
  expect(counted()).toBe('8场，座位合计6400个，观众10650人次')
})
