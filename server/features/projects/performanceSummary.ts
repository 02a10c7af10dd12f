import type { PmPerformDetail } from '~/model/records/finance'
import { bareTitle, figure, productionOf, showsIn } from '~/model/rules/audience'
import { businessTypes, performTypes } from '~/model/rules/projectOptions'

export type Performance = Omit<PmPerformDetail, 'id' | 'corrects'>

/** How many shows a detail tells of, and their visitors. */
const audienceOf = ({ rondaCount, seatCount, peopleCount, showTotal, peopleTotal }: Performance) => {
  const evening = figure(seatCount)
  if (showTotal && peopleTotal !== undefined)
    return { times: showTotal, seats: evening * showTotal, people: peopleTotal }
  // Earlier versions asked nobody what they meant. More than one evening holds: the total already, also with some who stood.
  const [times, people] = [showsIn(rondaCount), figure(peopleCount)]
  const isTotal = evening > 0 && people > evening
  return { times, seats: evening * times, people: isTotal ? people : people * times }
}

/** What the performances of a span came to, in words; "" when there were none. */
export const analysisOf = (performances: Performance[], from: string, until: string) => {
  if (!performances.length) return ''
  const known = performances.map(it => ({ ...it, ...audienceOf(it) }))
  const sum = (rows: typeof known, key: 'times' | 'seats' | 'people') =>
    rows.reduce((total, row) => total + row[key], 0)
  // An open-air show has no seats to fill.
  const seated = (rows: typeof known) => rows.filter(({ seats }) => seats)
  const rate = (rows: typeof known) => sum(seated(rows), 'people') / sum(seated(rows), 'seats')
  const percent = (rows: typeof known) => `${Math.round(rate(rows) * 1000) / 10}%`
  const groups = <Key extends string | number>(keyOf: (row: (typeof known)[number]) => Key) => {
    const found = new Map<Key, typeof known>()
    for (const row of known) {
      const group = found.get(keyOf(row))
      if (group) group.push(row)
      else found.set(keyOf(row), [row])
    }
    return [...found]
  }
  const part = (name: string, rows: typeof known) => `${name}：${sum(rows, 'times')}场，观众${sum(rows, 'people')}人次`
  // One show plays many nights.
  const shows = groups(row => productionOf(row.performName))
    .map(([, rows]) => ({ name: `《${bareTitle(rows[0].performName)}》`, rows, isSeated: seated(rows).length > 0 }))
    .toSorted((one, other) => sum(other.rows, 'people') - sum(one.rows, 'people'))
  const ranked = shows.filter(({ isSeated }) => isSeated).toSorted((one, other) => rate(other.rows) - rate(one.rows))
  const [best, worst] = [ranked[0], ranked.at(-1)]
  return [
    `${from}至${until}共有${shows.length}项演出、${sum(known, 'times')}场，座位合计${sum(known, 'seats')}个，观众${sum(known, 'people')}人次${ranked.length ? `，平均上座率${percent(known)}` : ''}。`,
    ...shows.map(({ name, rows, isSeated }) => `${part(name, rows)}${isSeated ? `，上座率${percent(rows)}` : ''}。`),
    `按演出类型，${groups(row => row.performType)
      .map(([type, rows]) => part(performTypes.find(({ value }) => value === type)?.name ?? '其他', rows))
      .join('；')}。`,
    `按运营类型，${groups(row => row.businessType)
      .map(([type, rows]) => part(businessTypes.find(({ code }) => code === type)?.name ?? '其他', rows))
      .join('；')}。`,
    `按月份，${groups(row => row.performDate.slice(0, 7))
      .toSorted(([one], [other]) => one.localeCompare(other))
      .map(([month, rows]) => part(`${Number(month.slice(0, 4))}年${Number(month.slice(5))}月`, rows))
      .join('；')}。`,
    best && percent(best.rows) !== percent(worst!.rows)
      ? `上座率最高的是${best.name}（${percent(best.rows)}），最低的是${worst!.name}（${percent(worst!.rows)}）。`
      : '',
  ]
    .filter(Boolean)
    .join('\n')
}
