import { expect, test } from 'vitest'
import { type Case, moment, monday, office } from '~/tests/judgedDays'

test('the clock offers the side that comes next', () => {
  const side = (it: Case, at: string) => {
    const place = office(it).place(moment(it.date ?? monday, at))
    return place ? `${place.side ? '上班' : '下班'} ${new Date(place.due).toTimeString().slice(0, 5)}` : ''
  }
  for (const [it, at, offered] of [
    [{ shift: 'C', punches: ['08:55'] }, '12:31', '下班 12:30'],
    [{ shift: 'A', punches: ['08:55'] }, '+00:20', '下班 18:00'],
    // They work another shift than planned: that was no end.
    [{ shift: 'T', punches: ['15:50'] }, '+00:20', '下班 16:00'],
    // They pressed as work ended, and stayed.
    [{ shift: 'A', punches: ['08:55', '18:02'] }, '+00:20', '下班 18:00'],
    [{ shift: 'A', punches: ['08:55', '18:02'] }, '+04:20', '上班 09:00'],
    [{ shift: 'B', punches: ['11:55'] }, '+00:20', '下班 18:00'],
    [{ shift: 'B', punches: ['08:55', '12:02'] }, '+00:20', '下班 18:00'],
    // Forgotten in the morning.
    [{ shift: 'B', punches: ['12:02', '12:48'] }, '+00:20', '下班 18:00'],
    [{ shift: 'C', punches: ['08:55', '12:33'] }, '13:49', '上班 14:00'],
    [{ shift: 'A', punches: ['08:50', '16:30'] }, '18:00', '下班 18:00'],
    [{ shift: 'B', punches: ['08:55'] }, '13:10', '上班 13:00'],
    [{ shift: 'N', punches: ['21:50'] }, '23:30', ''],
    [{ shift: 'N', punches: ['21:50'] }, '+05:30', '下班 06:00'],
    [{ shift: 'N', punches: ['21:50', '+06:03'] }, '+09:00', ''],
    [{ shift: 'N', next: 'T', punches: ['21:55'] }, '+07:39', '下班 06:00'],
    [{ shift: 'N', next: 'T', punches: ['21:55', '+07:40'] }, '+07:41', '上班 08:00'],
    [{ shift: 'L', punches: ['13:50'] }, '+06:05', '下班 22:00'],
    [{ shift: 'L', next: 'T', punches: ['13:50'] }, '+07:05', '上班 08:00'],
    [{ shift: 'L', punches: ['13:50', '22:03'] }, '+03:05', '下班 22:00'],
    [{ shift: 'L', punches: ['13:50', '22:03'] }, '+06:05', ''],
    [{ shift: 'L' }, '+06:05', ''],
    [{ shift: 'L', isExtra: true, punches: ['14:20', '22:31'] }, '+00:09', '下班 23:59'],
    [{ shift: 'L', isExtra: true, punches: ['14:20', '22:31'] }, '+08:09', ''],
    [{ shift: 'E', punches: ['09:20'] }, '18:00', '下班 18:20'],
    [{ shift: 'F', punches: ['10:20'] }, '+01:00', '下班 04:59'],
    [{ shift: 'G', punches: ['10:20'] }, '+01:30', '下班 23:59'],
    [{ shift: 'G', punches: ['10:20'] }, '+05:30', '上班 00:00'],
    [{ shift: 'G', punches: ['10:20', '18:30'] }, '+01:30', '下班 23:59'],
    // In the kitchen they begin before five.
    [{ shift: 'G', punches: ['04:40', '13:10'] }, '+04:40', '上班 00:00'],
    // They come before their clock opens: that ends no day before.
    [{ shift: 'K', punches: ['04:01', '12:04'] }, '+03:51', ''],
    [{ shift: 'K', punches: ['04:01'] }, '+03:51', ''],
    [{ shift: 'K', isExtra: true, punches: ['04:01', '12:04'] }, '+03:51', ''],
    [{ shift: 'L', isExtra: true, next: 'T', punches: ['09:00'] }, '+06:50', ''],
    [{ shift: 'L', isExtra: true, next: 'T', punches: ['19:00'] }, '+06:50', '下班 23:59'],
    [{ shift: 'K', punches: ['04:01'] }, '+04:00', '上班 04:00'],
    [{ shift: 'D', punches: ['06:50'] }, '+07:08', '下班 19:00'],
    [{ shift: 'A', date: '2026-10-01' }, '09:00', ''],
    [{ shift: 'R' }, '08:50', '上班 09:00'],
    [{ shift: 'R', punches: ['08:50', '18:06'] }, '18:20', '下班 18:00'],
  ] as [Case, string, string][])
    expect(side(it, at), `${it.shift} ${at}`).toBe(offered)
})
