import { read } from '@e965/xlsx'
import { expect, test } from 'vitest'
import { sheetOf } from './spreadsheets'

test('days and moments are such to office programs, and their column has room for them', async () => {
  const texts = ['2026-12-25', '2026-12-25 08:55', '2026-12-25 08:55:30', '2026-13-45', '0001-01-01', '2026-12-25 补']
  const columns = [{ header: '时间', value: (text: string) => text }]
  const sheet = read(await sheetOf('一', columns, texts), { cellStyles: true }).Sheets['一']
  expect(texts.map((_, at) => [sheet[`A${at + 2}`].t, sheet[`A${at + 2}`].w])).toEqual(
    texts.map((text, at) => [at < 3 ? 'n' : 's', text]),
  )
  expect(sheet['!cols']![0].width).toBeGreaterThan(texts[2].length)
})

test('a long text has room for all of its lines', async () => {
  const texts = ['完成装台', '完成装台，核对灯光回路', '一\n二\n三']
  const sheet = read(await sheetOf('一', [{ header: '今日工作', value: (text: string) => text }], texts), {
    cellStyles: true,
  }).Sheets['一']
  expect(sheet['!rows']!.map(row => row?.hpt)).toEqual([undefined, undefined, 30, 45])
})
