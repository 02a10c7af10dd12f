import { expect, test } from 'vitest'
import { analysisOf, type Performance } from './performanceSummary'

test('shows without seats fill no house, and each month stands apart from its count', () => {
  const show = (
    performName: string,
    performDate: string,
    rondaCount: string,
    seatCount: string,
    peopleCount: string,
  ) => ({
    performName,
    performSponsor: '',
    performDate,
    rondaCount,
    seatCount,
    peopleCount,
    businessType: 1,
    performType: 1,
  })
  const thirds = ['第3场', '第三场', '第3-5场', '3场（第二轮）', '第一天2场'].map(rounds =>
    analysisOf([show('春', '2041-01-02', rounds, '800', '600')], '2041-01-01', '2041-01-31'),
  )
  expect(thirds.map(text => /、(\d+)场/.exec(text)?.[1])).toEqual(['1', '1', '1', '3', '2'])
  const park = show('露天', '2041-02-03', '1', '无', '1.2万')
  const text = analysisOf(
    [show('春', '2041-01-02', '两场', '800', '600'), show('秋', '2041-01-05', '1', '８００', '200'), park],
    '2041-01-01',
    '2041-02-28',
  )
  expect(text).toContain('共有3项演出、4场，座位合计2400个，观众13400人次，平均上座率58.3%。')
  expect(text).toContain('2041年1月：3场，观众1400人次；2041年2月：1场，观众12000人次。')
  expect(text).toContain('上座率最高的是《春》（75%），最低的是《秋》（25%）')
  const nights = ['600', '200'].map(people => show('春', '2041-01-02', '1', '800', people))
  expect(analysisOf(nights, '2041-01-01', '2041-02-28')).not.toContain('最低')
  expect(analysisOf([...nights, show('秋', '2041-01-05', '1', '800', '240')], '2041-01-01', '2041-02-28')).toContain(
    '上座率最高的是《春》（50%），最低的是《秋》（30%）',
  )
  expect(analysisOf([park], '2041-01-01', '2041-02-28')).not.toContain('上座率')
  // Some type what one evening had, some the total.
  for (const people of ['450', '900'])
    expect(analysisOf([show('春', '2041-01-02', '2场', '500', people)], '2041-01-01', '2041-01-31')).toContain(
      '观众900人次，平均上座率90%',
    )
  expect(analysisOf([show('春', '2041-01-02', '2场', '500', '1010')], '2041-01-01', '2041-01-31')).toContain(
    '观众1010人次，平均上座率101%',
  )
})

test('a production is counted once, however its name is written, and has a line of its own', () => {
  const show = (performName: string, performDate: string, more: Partial<Performance>): Performance => ({
    performName,
    performDate,
    ...{ performSponsor: '', rondaCount: '1', seatCount: '800', peopleCount: '600', businessType: 1, performType: 1 },
    ...more,
  })
  const text = analysisOf(
    [
      show('雷雨', '2041-01-02', {}),
      show('《雷雨》', '2041-01-03', { rondaCount: '两场', peopleCount: '700', showTotal: 2, peopleTotal: 700 }),
      show('街头 剧场', '2041-01-03', { seatCount: '无', rondaCount: '19:30', showTotal: 1, peopleTotal: 90 }),
    ],
    '2041-01-01',
    '2041-01-31',
  )
  expect(text).toContain('共有2项演出、4场，座位合计2400个，观众1390人次，平均上座率54.2%。')
  expect(text.split('\n').slice(1, 3)).toEqual([
    '《雷雨》：3场，观众1300人次，上座率54.2%。',
    '《街头 剧场》：1场，观众90人次。',
  ])
})
