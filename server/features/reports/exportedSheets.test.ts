/*
 * Asks the running test application for an export and unpacks the answer twice, because the reply
 * is a zip of workbooks and each xlsx is itself a zip of XML parts.
 */
import { unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { reportApi } from '~/model/api'
import { boss, head, reportOffice, tech } from '~/tests/reportOffice'

const { office, idOf, templateOf } = reportOffice('2026-11-13T09:00')

test('the archive has everybody, also two of one name, and figures that can be summed', async () => {
  const { id } = await templateOf(5)
  const { staff } = office().office
  // Gives both writers one name, so that their files can only be told apart by department.
  staff.accounts.change(idOf(head), { name: staff.accounts.get(idOf(tech))!.name })
  for (const who of [tech, head])
    await office().ask(who, () =>
      reportApi.reportSumbit({
        reportTemplateId: id,
        recipientUsers: [{ id: idOf(boss) }],
        reportParams: [
          { code: 'daySales', value: '42,000', name: '' },
          { code: 'dayVolume', value: '3', name: '' },
        ],
      }),
    )
  const url = `/api/v1/report/export?reportType=5&reportUserIds=${idOf(tech)},${idOf(head)}&startDate=2026-11-13%2000:00:00&endDate=2026-11-13%2023:59:59`
  const files = unzipSync(
    new Uint8Array(
      (await office().app.inject({ url, headers: { authorization: `Bearer ${office().token(boss)}` } })).rawPayload,
    ),
  )
  expect(Object.keys(files)).toEqual(['周子昂（舞台技术组）-营业报告.xlsx', '周子昂（人力资源部）-营业报告.xlsx'])
  const sheet = unzipSync(files['周子昂（舞台技术组）-营业报告.xlsx'])
  // A text cell would hold an index into the shared strings here; 42000 itself shows that '42,000'
  // lost its comma and became a number.
  expect(new TextDecoder().decode(sheet['xl/worksheets/sheet1.xml'])).toContain('<v>42000</v>')
  expect(new TextDecoder().decode(sheet['xl/sharedStrings.xml'])).toContain('今日销售额(元)')
})
