/*
 * Checks counts, the reminder and the export against one office in which tech has written a daily
 * report and brand, who is asked as well, has not. The hook writes the report, then sets the
 * rules, then moves the clock past the 18:00 end. Rights are tried by sending the same requests as
 * boss and as tech.
 */
import { unzipSync } from 'fflate'
import { beforeAll, expect, test } from 'vitest'
import { boss, brand, reportOffice, tech } from '~/tests/reportOffice'

const { office, at, idOf, templateOf, members, write } = reportOffice()
beforeAll(async () => {
  await write(tech, 1, { doneWork: '装台', nextPlan: '彩排' })
  // Tech's report is older than these rules, so the count of 1 below also shows that it survives
  // the change.
  await members(1, [tech, brand].map(idOf), { allowMutilpeSubmission: '0', reportEndTime: '18:00' })
  at('2026-11-02T18:01:10')
})

test('cycles count who wrote; a plain member gets none of it', async () => {
  const { id } = await templateOf(1)
  const range = `startDate=2026-11-01%2000:00:00&endDate=2026-11-02%2023:59:59&templateId=${id}`
  const { data } = await office().as(boss)('GET', `statistics/report/type/list?${range}`)
  expect(data).toMatchObject([
    { reportDate: '2026-11-02', haveReport: 1, noReport: 1, noReportUsers: [{ name: '何雨桐' }], reports: [] },
  ])
  expect((await office().as(tech)('GET', `statistics/report/type/list?${range}`)).code).toBe(403)
  expect((await office().as(tech)('GET', 'statistics/report/type/total')).data).toEqual([])
  expect((await office().as(boss)('POST', 'report/remind', { reportTemplateId: id })).msg).toBe('暂无需要提醒的人员')

  const path = `/api/v1/report/export?reportType=1&reportUserIds=${idOf(tech)},${idOf(brand)}&${range}`
  // The entry names come from the raw bytes, since a zip read as text would be spoilt.
  const sheets = async () =>
    Object.keys(
      unzipSync(
        new Uint8Array(
          (await office().app.inject({ url: path, headers: { authorization: `Bearer ${office().token(boss)}` } }))
            .rawPayload,
        ),
      ),
    )
  expect(await sheets()).toEqual(['周子昂-日报.xlsx'])
  // Nobody could tell whose it is.
  const { accounts } = office().office.staff
  // Both calls run in this order while the array is built; its values are not used.
  const rename = (name: string) => [accounts.change(idOf(brand), { name }), office().office.staff.changed(idOf(brand))]
  rename('周子昂')
  expect(await sheets()).toEqual(['周子昂（舞台技术组）-日报.xlsx'])
  rename('何雨桐')
  expect(
    (await office().app.inject({ url: path, headers: { authorization: `Bearer ${office().token(tech)}` } })).json()
      .code,
  ).toBe(403)
})
