import { beforeAll, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, member } = clockingOffice('2026-11-02T07:00:00')
const staff = '13800000003'

beforeAll(async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('上班', [member(staff)])))
})

test.each([
  ['at a clock place', 31.23054, 121.47122, '海澜大剧院'],
  ['near one', 31.2365, 121.47122, '距海澜大剧院约660米'],
  ['in another city', 22.53, 113.93, '广东省深圳市南山区附近'],
  ['at sea', 10, 150, '北纬10.0000，东经150.0000'],
])('a position has words: %s', async (_, lat, lng, words) => {
  expect((await office().ask(staff, () => attendanceApi.getlocationToAddress({ lat, lng, from: 1 }))).data).toEqual({
    showapi_res_body: { formatted_address: words },
  })
})
