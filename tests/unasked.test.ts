import { afterAll, beforeAll, expect, test } from 'vitest'
import { cloudDiskApi, pmMemberApi, pmProgressApi, pmProjectApi } from '~/model/api'
import type { Envelope, Page } from '~/model/api/service'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { kind } from '~/server/core/data/records'
import { openTestOffice } from './office'

/** What no page of ours sends. */
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [boss, head, tech, stranger, foreigner] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000009',
  '13900000022',
]
const id = (mobile: string) => office.account(mobile).id

test('nobody names people from elsewhere, nor keeps the office busy with a century', async () => {
  const elsewhere = office.office.staff.organizationsOf(id(foreigner))[0].id
  const trip = (chain: object, values: Values = {}) => ({
    applicationType: 12,
    auditUser: [{ id: id(head) }],
    params: paramsOf(fieldsOf(kindOf(12)!), {
      location: '苏州',
      startDate: '2027-01-04 08:00:00',
      endDate: '2027-01-04 20:30:00',
      duration: 12.5,
      reason: '勘查',
      ...values,
    }),
    ...chain,
  })
  const invitation = {
    meetingName: '例会',
    meetingAddress: '一楼',
    startTime: '2099-01-01 09:00:00',
    endTime: '2099-01-01 10:00:00',
  }
  const gone = '所选人员已不在组织机构中，请重新选择'
  for (const [path, sent, msg] of [
    ['application/submit', trip({ auditUser: [{ id: id(stranger) }] }), gone],
    ['application/submit', trip({ auditUser: [{ id: id(foreigner) }] }), gone],
    [
      'application/submit',
      trip({ auditUser: [{ id: id(head), organizationId: elsewhere }] }),
      '林晓雯已不在组织机构中，请重新选择',
    ],
    ['application/submit', trip({ copyUser: [{ id: id(stranger) }] }), gone],
    ['application/submit', trip({}, { startDate: '1971-01-01 00:00:00' }), '时间跨度不能超过400天'],
    ['meeting/invitation', { ...invitation, userBaseVos: [id(head), id(stranger)] }, gone],
  ] as const)
    expect((await office.as(tech)('POST', path, sent)).msg).toBe(msg)
  expect((await office.as(tech)('POST', 'application/submit', trip({}))).code).toBe(0)
  const { staff } = office.office
  const [template] = (await office.as(tech)('GET', 'report/template/me')).data
  const reportTo = async (whom: string) =>
    (
      await office.as(tech)('POST', 'report/submit', {
        reportTemplateId: template.id,
        reportParams: [],
        recipientUsers: [{ id: id(whom) }],
      })
    ).msg
  expect(await reportTo(foreigner), 'an id tells no name').toBe(gone)
  const everybody = staff.people(staff.organizationsOf(id(boss))[0].id).map(({ userId }) => userId)
  expect(
    (
      await office.as(boss)(
        'GET',
        `attendance/list?startDate=2025-06-01&endDate=2026-06-01&userIds=${everybody.join()}`,
      )
    ).msg,
  ).toBe('查询范围过大，请减少人员或天数')
})

test('an account without a company sends little, whatever the request', async () => {
  const large = { title: '['.repeat(70_000) }
  const said = async (mobile: string, path = 'meeting/invitation') => (await office.as(mobile)('POST', path, large)).msg
  expect([await said(stranger, 'real'), await said(stranger), await said(tech)]).toEqual([
    '提交的内容过大，请精简或压缩后重试',
    '当前账号没有组织机构',
    '会议室名称不能为空',
  ])
})

test('a signature that is refused leaves nothing on disk', async () => {
  const files = office.office.files.attachments
  const before = files.count()
  for (const path of ['document/sign', 'person/wages/sign']) {
    const body = new FormData()
    for (const name of ['applicationId', 'personWagesId ']) body.append(name, '1')
    body.append('file', new Blob(['x'], { type: 'image/png' }), '签名.png')
    const reply = await fetch(`${office.address}/api/v1/${path}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${office.token(boss)}` },
      body,
    })
    expect(((await reply.json()) as { code: number }).code).toBe(404)
  }
  expect(files.count()).toBe(before)
})

test('what one person writes by the hundred, for all colleagues, keeps none of them from their lists', async () => {
  const { store, staff } = office.office
  const placeOf = (mobile: string) => staff.organizationsOf(id(mobile))[0].id
  const day = Date.parse('2027-01-04')
  const project = {
    projectLeaders: [{ leaderUserId: id(tech) }],
    projectManagers: [{ managerUserId: id(head), managerType: 1 }],
    projectType: 5,
    departmentId: -1,
    applicationDate: day,
    startDate: day,
    endDate: day,
    description: '长'.repeat(5000),
    attachments: [],
    projectId: 1,
  }
  const projects = kind<{ organizationId: number }>(store, 'pm project')
  for (let at = 0; at < 30; at++)
    await office.ask(boss, () => pmProjectApi.addProject({ ...project, name: `演出${at}` }))
  for (const filed of projects.find()) projects.add({ ...filed, organizationId: placeOf(foreigner) })
  const members = [id(tech), ...Array.from({ length: 1000 }, (_, at) => 100_000 + at)]
  const owned = { organizationId: placeOf(boss), ownerId: id(boss), members }
  const spaces = Array.from({ length: 30 }, (_, at) =>
    kind<object>(store, 'disk space').add({
      ...{ name: `空间${at}`, diskType: 1, spaceType: 2, partyBuildingType: -1 },
      ...owned,
    }),
  )
  const cloudDiskId = spaces[0].id
  for (let at = 0; at < 30; at++)
    kind<object>(store, 'disk entry').add({
      ...{ spaceId: cloudDiskId, parentId: -1, path: [], isDir: 1, name: `文件夹${at}`, creatorId: id(boss) },
      ...{ createTime: '2027-01-04 08:00:00', url: '', size: 0, contentType: '', isClosed: 1 },
      members: at ? members : members.slice(1),
    })

  // A hundredth of what an office reads at once, since all this is a hundredth of what somebody may write.
  const { asked } = store
  store.asked = work => asked(() => ((store.mostRead = () => 100_000), work()))
  const named = { pmProjectName: '演出' }
  const totals = []
  for (const list of [
    () => pmProjectApi.getProjectListAll({}),
    () => pmProjectApi.getProjectListAll(named),
    () => pmProgressApi.getScheduleList(named),
    () => pmMemberApi.getPersonnelList({ pmProjectType: 5 }),
    () => cloudDiskApi.getSpaceFileListMe({ isDir: 0 }),
    () => cloudDiskApi.getSpaceFileListMe({ cloudDiskId }),
  ] as (() => Promise<Envelope<Page<object>>>)[]) {
    const { msg, data } = await office.ask(tech, list)
    totals.push(data?.total ?? msg)
  }
  store.asked = asked
  expect(totals).toEqual([60, 60, 0, 0, 0, 29])
})
