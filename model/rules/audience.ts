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

/** "第3场" is one of them, and "第一天2场" two. */
export const showsIn = (text: string) =>
  figure(text.replaceAll(/第[\s\d０-９零〇一二三四五六七八九十百、,，~～—–至到和-]*/g, '')) || 1

interface Typed {
  rondaCount: string
  seatCount: string
  peopleCount: string
}
/** What is agreed on beside the typed texts: how many shows, and their visitors together. */
export interface Audience {
  showTotal: number
  peopleTotal: number
}
/** 19:30, 19点半, 19点30分; "14点2场" is two of them. */
const clock =
  /[\d零一二两三四五六七八九十]+(?::[0-5]\d|[点时](?:半|[\d零一二三四五六七八九十]+(?![\d一二三四五六七八九十场])分?)?)/g
const fullHouse = /^(满座|满员|满场|爆满|客满)$/
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .replaceAll(/(?<=\d),(?=\d{3})/g, '')
    .trim()

/** What somebody may mean who types of a show; whoever types one show and a number is clear. */
export const audienceIn = ({ rondaCount, seatCount, peopleCount }: Typed) => {
  const [rounds, people] = [plain(rondaCount), plain(peopleCount)]
  const isClear = /^[1一]场?$/.test(rounds) && /^\d+(人|人次)?$/.test(people)
  // Some type when it began.
  const times = rounds.match(clock)?.length ?? 0
  const untimed = rounds.replaceAll(clock, '')
  const showTotal = times && !figure(untimed) ? times : showsIn(untimed)
  const typed = fullHouse.test(people) ? figure(seatCount) : figure(people)
  const all = `${'一两三四五六七八九十'[showTotal - 1] ?? showTotal}场共${typed}人次`
  const readings = [{ says: all, showTotal, peopleTotal: typed }]
  const peopleTotal = typed * showTotal
  if (peopleTotal > typed) readings.unshift({ says: `每场${typed}，共${peopleTotal}人次`, showTotal, peopleTotal })
  return { isClear, readings }
}

/** 雷雨 and 《雷雨》 are one production. */
export const bareTitle = (name: string) => name.trim().replace(/^《(.*)》$/, '$1')
export const productionOf = (name: string) =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll(/[\s《》〈〉<>“”"「」『』]/g, '')
