import { expect, test } from 'vitest'
import { reportApi } from '~/model/api'
import { boss, reportOffice, tech } from '~/tests/reportOffice'

const { office, idOf, templateOf, write } = reportOffice()

test('rules that no day can follow are refused; earlier reports count after a change of the rules', async () => {
  const { id, templateRules } = await templateOf(5)
  const save = (changes: Record<string, string>) =>
    office().as(boss)('PUT', `report/template/${id}/rule`, {
      reportTemplateRules: [
        ...templateRules.filter(({ code }) => !(code in changes)),
        ...Object.entries(changes).map(([code, value]) => ({ code, value, name: code })),
      ],
      members: [{ objectId: idOf(tech) }],
    })
  for (const broken of [
    { reportEndTime: '99:99' },
    { repeatInterval: '9' },
    { reminderTime: '' },
    { ROLE_REPORT_MANAGER: '' },
    { repeatInterval: '2' },
  ] as Record<string, string>[])
    expect((await save(broken)).msg).toBe('汇报规则填写有误')
  expect(
    (await office().as(boss)('PUT', `report/template/${id}/rule`, { reportTemplateRules: [], members: [] })).msg,
    'without a cycle nothing can be counted',
  ).toBe('汇报规则填写有误')
  const { data } = await write(tech, 5, { dayVolume: '3', daySales: '12.5' })
  const read = await office().as(tech)('GET', `report/${data.id}/detail?`)
  expect(read.data.reportParams).toEqual([
    { code: 'daySales', value: '12.5', name: '今日销售额' },
    { code: 'dayVolume', value: '3', name: '今日销量' },
  ])
  expect((await save({ repeatInterval: '2', reportEndCurrent: '0', reportEndWeek: '5' })).code).toBe(0)
  const cycles = await office().as(boss)(
    'GET',
    `statistics/report/type/list?startDate=2026-11-02%2000:00:00&endDate=2026-11-02%2023:59:59&templateId=${id}`,
  )
  expect(cycles.data).toMatchObject([{ reportDate: '2026-11-02至2026-11-06', haveReport: 1, noReport: 0 }])
})

test('whoever writes a report needs no list of all who do', async () => {
  const asked = `report/template/${(await templateOf(4)).id}`
  expect(
    (await office().as(boss)('GET', asked)).data.members.length,
    'who sets the rules sees whom they ask',
  ).toBeGreaterThan(3)
  expect((await office().as(boss)('GET', `${asked}?brief=1`)).data).toMatchObject({
    members: [],
    templateParams: [{}, {}],
  })
})

test('two managers change a rule at once: the way of one, the switch of the other', async () => {
  const { id, templateRules: knownRules } = await templateOf(6)
  const save = (changes: Record<string, string>) =>
    office().ask(boss, () =>
      reportApi.putReportRule(id, {
        reportTemplateRules: knownRules.map(rule => ({ ...rule, value: changes[rule.code] ?? rule.value })),
        members: [],
        known: [],
        knownRules,
      }),
    )
  await save({ reportEndTime: '18:00', reminderWrite: '1' })
  await save({ allowMutilpeSubmission: '0' })
  const { templateRules } = await templateOf(6)
  const values = Object.fromEntries(templateRules.map(({ code, value }) => [code, value]))
  expect([templateRules.length, values]).toEqual([
    knownRules.length,
    expect.objectContaining({ reportEndTime: '18:00', reminderWrite: '1', allowMutilpeSubmission: '0' }),
  ])
})
