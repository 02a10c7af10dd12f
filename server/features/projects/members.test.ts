import { expect, test } from 'vitest'
import { pmMemberApi, pmProjectApi } from '~/model/api'
import { decide, ms, projectsOffice } from '~/tests/projectsOffice'

const [boss, tech] = ['13800000001', '13800000003']
const { office } = projectsOffice()

test('whoever answers for the people of a project names those of all companies that take part', async () => {
  const { staff } = office().office
  const id = (mobile: string) => office().account(mobile).id
  const [director, second] = ['13900000009', '13900000022']
  const [home, sister] = [tech, second].map(mobile => staff.organizationsOf(id(mobile))[0].id)
  const third = staff.organizations.add({ ...staff.organizations.get(sister)!, name: '海澜酒店有限公司' }).id
  const place = staff.memberships.first({ userId: id(director) })!
  const join = (userId: number, organizationId: number) =>
    staff.memberships.add({ ...place, userId, organizationId, departmentId: null, heads: [], roles: [] })
  const host = staff.addAccount({ mobile: '13700000001', name: '程酒店' }).id
  const [porter, stranger] = ['13700000002', '13700000003'].map(mobile => staff.addAccount({ mobile, name: '门童' }).id)
  for (const userId of [host, porter]) join(userId, third)
  for (const organizationId of [sister, third]) join(id(director), organizationId)

  const made = await office().ask(director, () =>
    pmProjectApi.addProject({
      name: '集团年会',
      projectLeaders: [boss, second].map(mobile => ({ leaderUserId: id(mobile) })).concat({ leaderUserId: host }),
      projectManagers: [{ managerUserId: id(tech), managerType: 1 }],
      projectType: 5,
      departmentId: -1,
      applicationDate: ms('2026-12-01'),
      startDate: ms('2027-01-01'),
      endDate: ms('2027-02-01'),
      description: '三家公司',
      attachments: [],
      projectId: 1,
    }),
  )
  expect(made.msg).toBe('提交成功')
  const project = (await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '集团年会' }))).data
    .records[0]
  const early = await office().ask(tech, () => pmMemberApi.getPersonnelCompanies(project.id))
  expect(early.msg).toBe('项目尚未通过审批')
  for (const mobile of [boss, second, '13700000001'])
    await office().ask(mobile, () => pmProjectApi.ProjectPass(decide(project.id, project.auditProcess.id)))

  const companies = await office().ask(tech, () => pmMemberApi.getPersonnelCompanies(project.id))
  expect(companies.data.map(company => company.id)).toEqual([home, sister, third])
  const people = await office().ask(tech, () => pmMemberApi.getPersonnelPeople(project.id, { organizationId: third }))
  expect(people.data.map(person => person.id)).toEqual(expect.arrayContaining([host, porter]))
  expect((await office().ask('13800000002', () => pmMemberApi.getPersonnelCompanies(project.id))).msg).toBe(
    '您不是当前项目负责人无权操作',
  )

  const groupOf = (...userIds: number[]) => ({
    pmProjectId: project.id,
    memberGroups: [
      {
        name: '接待',
        duty: '迎宾',
        groupLeaders: [{ userId: host }],
        groupMembers: userIds.map(userId => ({ userId })),
      },
    ],
  })
  const declare = (...userIds: number[]) => office().ask(tech, () => pmMemberApi.personnelCreate(groupOf(...userIds)))
  expect((await declare(host, stranger)).msg).toBe('所选人员不在参与项目的组织机构中，请重新选择')
  expect((await declare(host, porter, id(second), id(tech))).msg).toBe('提交成功')
  const found = async (organizationId: number) => {
    const list = () => pmProjectApi.getProjectListAll({ pmProjectName: '集团年会' })
    const { total, records } = (await office().ask('13700000002', list, organizationId)).data
    return [total, ...records.map(({ name }) => name)]
  }
  // Who joins the project's own company finds it there once.
  join(porter, home)
  expect([await found(third), await found(home)]).toEqual([
    [1, '集团年会'],
    [1, '集团年会'],
  ])
  const [groups] = (await office().ask(boss, () => pmMemberApi.getPersonnelList({}))).data.records
  await office().ask(boss, () => pmMemberApi.personnelReject(decide(groups.id, groups.auditProcess.id, '人员过多')))
  expect([await found(third), await found(home)]).toEqual([[0], [1, '集团年会']])
})
