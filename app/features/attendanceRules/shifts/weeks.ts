import { formatDate, readMoment } from '~/model/rules/dates'

export interface WeekDay {
  name: string
  date: string
  day: number
  isToday: boolean
  /** It has begun: no shift changes any more. */
  isLocked: boolean
}

const moved = (date: string, days: number) => {
  const at = readMoment(date)
  return formatDate(new Date(at.getFullYear(), at.getMonth(), at.getDate() + days))
}
export const nextDay = (date: string) => moved(date, 1)

/** This month and the two after it can be planned. */
export const planned = (today: string) => {
  const at = readMoment(today)
  return {
    from: formatDate(new Date(at.getFullYear(), at.getMonth(), 1)),
    until: formatDate(new Date(at.getFullYear(), at.getMonth() + 3, 0)),
  }
}

/** From Monday to Sunday; a week belongs to the month of its Sunday. */
export const weekOf = (date: string, today: string) => {
  const monday = moved(date, -((readMoment(date).getDay() + 6) % 7))
  const days = [...'一二三四五六日'].map((name, at): WeekDay => {
    const day = moved(monday, at)
    return { name, date: day, day: Number(day.slice(8)), isToday: day === today, isLocked: day <= today }
  })
  const sunday = readMoment(days[6].date)
  const first = new Date(sunday.getFullYear(), sunday.getMonth(), 1).getDay() || 7
  const number = Math.ceil((sunday.getDate() + first - 1) / 7)
  return {
    days,
    months: sunday.getFullYear() * 12 + sunday.getMonth(),
    title: `${sunday.getFullYear()}年${sunday.getMonth() + 1}月 第${number}周`,
  }
}
export type Week = ReturnType<typeof weekOf>

export const weekFrom = (week: Week, weeks: number, today: string) => weekOf(moved(week.days[0].date, 7 * weeks), today)
export const monthsAhead = (week: Week, today: string) => {
  const now = readMoment(today)
  return week.months - now.getFullYear() * 12 - now.getMonth()
}

/** From this day to the last one of its month. */
export const restOfMonth = (date: string) => {
  const days = []
  for (let at = date; at.slice(0, 7) === date.slice(0, 7); at = nextDay(at)) days.push(at)
  return days
}
