import type { PmPerformDetail } from '~/model/records/finance'
import { businessTypes, performTypes } from '~/model/rules/projects'

export type Performance = Omit<PmPerformDetail, 'id'>

/** People type "约1,200人". */
const figure = (text: string) => Number(/\d+(\.\d+)?/.exec(text.replaceAll(/[,，]/g, ''))?.[0] ?? 0)

/** What the performances of a span came to, in words; "" when there were none. */
export const analysisOf = (performances: Performance[], from: string, until: string) => {
  if (!performances.length) return ''
  const known = performances.map(it => {
    const times = figure(it.rondaCount) || 1
    const [seats, people] = [figure(it.seatCount), figure(it.peopleCount)]
    return { ...it, times, seats: seats * times, people: people * times, rate: seats ? people / seats : 0 }
  })
  const sum = (rows: typeof known, key: 'times' | 'seats' | 'people') => rows.reduce((total, row) => total + row[key], 0)
  const percent = (rows: typeof known) => `${Math.round((sum(rows, 'people') / (sum(rows, 'seats') || 1)) * 1000) / 10}%`
  const groups = <Key extends string | number>(keyOf: (row: (typeof known)[number]) => Key) => [...new Set(known.map(keyOf))].map(key => [key, known.filter(row => keyOf(row) === key)] as const)
  const part = (name: string, rows: typeof known) => `${name}${sum(rows, 'times')}场，观众${sum(rows, 'people')}人次`
  const ranked = known.filter(({ seats }) => seats).toSorted((one, other) => other.rate - one.rate)
  const [best, worst] = [ranked[0], ranked.at(-1)]
  return [
    `${from}至${until}共有${performances.length}项演出、${sum(known, 'times')}场，座位合计${sum(known, 'seats')}个，观众${sum(known, 'people')}人次，平均上座率${percent(known)}。`,
    `按演出类型：${groups(row => row.performType).map(([type, rows]) => part(performTypes.find(({ value }) => value === type)?.name ?? '其他', rows)).join('；')}。`,
    `按运营类型：${groups(row => row.businessType).map(([type, rows]) => part(businessTypes.find(({ code }) => code === type)?.name ?? '其他', rows)).join('；')}。`,
    `按月份：${groups(row => row.performDate.slice(0, 7)).toSorted(([one], [other]) => one.localeCompare(other)).map(([month, rows]) => part(month, rows)).join('；')}。`,
    best && best !== worst ? `上座率最高的是《${best.performName}》（${percent([best])}），最低的是《${worst!.performName}》（${percent([worst!])}）。` : '',
  ]
    .filter(Boolean)
    .join('\n')
}
