import type { PmPerformDetail } from '~/model/records/finance'
import { businessTypes, performTypes } from '~/model/rules/projectOptions'

export type Performance = Omit<PmPerformDetail, 'id'>

const digits = '零一二三四五六七八九'
const short: Record<string, string> = { w: '万', k: '千' }
const units: Record<string, number> = { 十: 10, 百: 100, 千: 1000, 万: 10_000, 亿: 1e8 }

/** People type "约1,200人", "1.2万", "1.2w", "两场" or "３００". */
export const figure = (text: string) => {
  const plain = text
    .normalize('NFKC')
    .replaceAll(/(?<=\d),(?=\d)/g, '')
    .replaceAll(/[〇○]/g, '零')
    .replaceAll('两', '二')
    .replaceAll(/(?<=\d)[wk]/gi, unit => short[unit.toLowerCase()])
  const [written = ''] = /(?:\d+(?:\.\d+)?|[零一二三四五六七八九十百千万亿])+/.exec(plain) ?? []
  let [whole, part, last, unit] = [0, 0, 0, 1]
  for (const word of written.match(/[\d.]+|./g) ?? []) {
    const size = units[word]
    if (!size) {
      const isZero = word === '零'
      last = digits.includes(word) ? last * 10 + digits.indexOf(word) : Number(word)
      if (isZero) unit = 1
    } else if (size < 10_000) {
      part += (last || 1) * size
      ;[last, unit] = [0, size]
    } else {
      whole = (whole + part + last || 1) * size
      ;[part, last, unit] = [0, 0, size]
    }
  }
  // "一万二" leaves out its last unit.
  return Math.round(whole + part + (last < 10 && unit > 1 ? (last * unit) / 10 : last))
}

/** What the performances of a span came to, in words; "" when there were none. */
export const analysisOf = (performances: Performance[], from: string, until: string) => {
  if (!performances.length) return ''
  const known = performances.map(it => {
    // "第3场" is one of them, and "第一天2场" two.
    const times =
      figure(it.rondaCount.replaceAll(/第[\s\d０-９零〇一二三四五六七八九十百、,，~～—–至到和-]*/g, '')) || 1
    const [seats, people] = [figure(it.seatCount), figure(it.peopleCount)]
    // More than one evening holds: the total already, also with some who stood.
    const isTotal = seats > 0 && people > seats
    return { ...it, times, seats: seats * times, people: isTotal ? people : people * times }
  })
  const sum = (rows: typeof known, key: 'times' | 'seats' | 'people') =>
    rows.reduce((total, row) => total + row[key], 0)
  // An open-air show has no seats to fill.
  const seated = known.filter(({ seats }) => seats)
  const percent = (rows: typeof known) => `${Math.round((sum(rows, 'people') / sum(rows, 'seats')) * 1000) / 10}%`
  const groups = <Key extends string | number>(keyOf: (row: (typeof known)[number]) => Key, rows = known) => {
    const found = new Map<Key, typeof known>()
    for (const row of rows) {
      const group = found.get(keyOf(row))
      if (group) group.push(row)
      else found.set(keyOf(row), [row])
    }
    return [...found]
  }
  const part = (name: string, rows: typeof known) => `${name}：${sum(rows, 'times')}场，观众${sum(rows, 'people')}人次`
  // One show plays many nights.
  const shows = groups(row => row.performName, seated)
    .map(([name, rows]) => ({ name, rate: sum(rows, 'people') / sum(rows, 'seats'), says: percent(rows) }))
    .toSorted((one, other) => other.rate - one.rate)
  const [best, worst] = [shows[0], shows.at(-1)]
  return [
    `${from}至${until}共有${performances.length}项演出、${sum(known, 'times')}场，座位合计${sum(known, 'seats')}个，观众${sum(known, 'people')}人次${seated.length ? `，平均上座率${percent(seated)}` : ''}。`,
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
    best && best.says !== worst!.says
      ? `上座率最高的是《${best.name}》（${best.says}），最低的是《${worst!.name}》（${worst!.says}）。`
      : '',
  ]
    .filter(Boolean)
    .join('\n')
}
