import { expect, test } from 'vitest'
import { moment, monday, type Name, office } from '~/tests/judgedDays'
import { dayAfter } from '../dayMinutes'
import { leaveOn, leaveThen, workBetween } from './leaveHours'

test('hours of leave are those that the days ask', () => {
  const hours = (name: Name, from: string, to: string) => {
    const { duty } = office({ shift: name })
    const days = Array.from({ length: 10 }, (_, at) => duty(dayAfter(monday, at - 1))).filter(it => it !== undefined)
    return workBetween(moment(monday, from), moment(monday, to), days)
  }
  expect(hours('A', '09:00', '18:00')).toBe(9)
  expect(hours('A', '14:00', '2026-11-04 10:00')).toBe(14)
  expect(hours('B', '11:00', '14:00')).toBe(2)
  expect(hours('A', '06:00', '07:00')).toBe(0)
  expect(hours('N', '2026-11-03 02:00', '2026-11-03 06:00')).toBe(4)
  expect(hours('F', '08:00', '20:30')).toBe(12.5)
})

test('of free hours a leave takes as many as it lasts, until the day has no more', () => {
  const duty = office({ shift: 'F' }).duty(monday)!
  const taken = (workDuration: number, ...leaves: [string, string][]) => {
    const all = leaves.map(ends => ends.map(end => moment(monday, end))).map(([from, to]) => ({ from, to }))
    return all.map((it, at) => {
      const before = all.slice(0, at)
      return leaveOn(monday, { ...duty, workDuration }, { ...it, before, isWorkday: true }).taken / 60
    })
  }
  expect(taken(240, ['14:00', '18:00'])).toEqual([4])
  expect(taken(420, ['09:00', '12:00'], ['13:00', '18:00'])).toEqual([3, 4])
  expect(taken(600, ['09:00', '12:00'], ['13:00', '18:00'])).toEqual([3, 7])
  for (const day of ['09:00 17:00', '08:00 16:00', '11:00 19:00', '09:00 18:00'].map(it => it.split(' ')))
    expect(taken(480, day as [string, string]), `eight hours from ${day[0]} on are a day`).toEqual([8])
  expect(taken(480, ['09:30', '17:00'])).toEqual([6.5])
  const midnight = dayAfter(monday) + ' 00:00'
  expect(taken(480, ['09:00', '12:00'], ['18:00', midnight]), 'an evening off').toEqual([3, 5])
  expect(taken(480, ['18:00', dayAfter(monday) + ' 18:00']), 'it begins the evening before').toEqual([0])
})

test('days of earlier versions keep the hours by which people were paid', () => {
  const taken = (shift: Name, from: string, to: string) => {
    const [duty, it] = [office({ shift }).duty(monday), { from: moment(monday, from), to: moment(monday, to) }]
    const found = [
      leaveThen(monday, duty, { ...it, isWorkday: true, leaves: [it] }),
      leaveOn(monday, duty, { ...it, isWorkday: true, isGiven: true }),
      leaveOn(monday, duty, { ...it, isWorkday: true }),
    ]
    return found.map(({ taken }) => taken / 60)
  }
  expect(taken('A', '09:00', '18:00'), 'with the lunch break').toEqual([9, 8, 8])
  expect(taken('F', '00:00', '12:00'), 'it ended at noon').toEqual([8, 3, 3])
  expect(taken('F', '10:30', '19:30'), 'nine hours in a row').toEqual([8, 6.5, 8])
})
