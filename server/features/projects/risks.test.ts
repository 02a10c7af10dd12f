import { beforeAll, expect, test } from 'vitest'
import { pmMemberApi, pmProjectApi, pmRiskApi } from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import { decide, decisionOn, projectsOffice } from '~/tests/projectsOffice'

const [boss, clerk, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
const { office, idOf, pass, formOf, running, change, leave } = projectsOffice()
beforeAll(() => running(tech, formOf('剧场开放日', [boss, brand], { 1: tech })))

test('a risk goes from hand to hand until it is solved', async () => {
  const mine = async (who: string) =>
    (await office().ask(who, () => pmRiskApi.riskassignlist())).data.records.find(
      it => it.isApplicationUser && !it.isHandle,
    )!
  const open = await mine(brand)
  const handle = (who: string, assignment: typeof open, isSolve: number) =>
    office().ask(who, () =>
      pmRiskApi.riskassignhandle({
        riskAssignId: assignment.id,
        auditProcessId: assignment.auditProcess.id,
        isSolve,
        description: '已检查',
      }),
    )
  expect((await handle(tech, open, 1)).msg).toBe('权限不足')
  expect((await handle(brand, open, 0)).code).toBe(0)
  expect((await handle(brand, open, 1)).msg).toBe('该风险已处理')

  type Answer = Parameters<typeof pmRiskApi.riskassignpass>[0]
  const answer = async (way: (body: Answer) => Promise<Envelope>, body: Partial<Answer>) => {
    const { auditProcess, id } = (await office().ask(boss, () => pmRiskApi.riskassigndetail(open.id))).data
    return office().ask(boss, () => way({ riskAssignId: id, auditProcessId: auditProcess.id, ...body }))
  }
  expect((await answer(pmRiskApi.riskassignpass, {})).msg).toBe('请选择问题处理人！')
  expect((await answer(pmRiskApi.riskassignreject, { auditOpinion: '请再试一次' })).code).toBe(0)
  expect((await handle(brand, await mine(brand), 0)).code).toBe(0)
  const stranger = office().account('13800000002').id
  expect((await answer(pmRiskApi.riskassignpass, { riskAssignUserDtos: [{ assignUserId: stranger }] })).msg).toBe(
    '请选择问题处理人！',
  )
  expect(
    (await answer(pmRiskApi.riskassignpass, { riskAssignUserDtos: [{ assignUserId: office().account(tech).id }] }))
      .code,
  ).toBe(0)
  expect((await handle(tech, await mine(tech), 1)).code).toBe(0)
  expect(
    (await office().ask(boss, () => pmRiskApi.riskassignhandlelist(open.riskId))).data.map(
      ({ auditResult }) => auditResult,
    ),
  ).toEqual([2, 1, 0])
})

test('the next leader finds whom the last one wants to deal with a risk', async () => {
  const [{ id: pmProjectId }] = (
    await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '开放日' }))
  ).data.records
  expect(
    (
      await office().ask(tech, () =>
        pmRiskApi.addrisk({
          pmProjectId,
          name: '雨天',
          pmUrgencyLevel: 1,
          riskType: 1,
          reportTime: '2027-01-05',
          description: '',
          projectId: 1,
        }),
      )
    ).code,
  ).toBe(0)
  const pass = async (who: string, assignUserId: number) => {
    const [{ id, auditProcess, named }] = (await office().ask(who, () => pmRiskApi.risklist())).data.records
    expect(
      (
        await office().ask(who, () =>
          pmRiskApi.riskpass({
            ...decide(id, auditProcess.id),
            riskAssignUserDtos: [{ assignUserId }],
          }),
        )
      ).code,
    ).toBe(0)
    return named
  }
  expect(await pass(boss, office().account(tech).id)).toBeUndefined()
  expect(await pass(brand, office().account(brand).id)).toMatchObject({
    userId: office().account(tech).id,
    userName: '周子昂',
  })
  expect((await office().ask(boss, () => pmRiskApi.riskassignlist())).data.records[0]).toMatchObject({
    riskName: '雨天',
    assignUserId: office().account(brand).id,
  })
})

test('what somebody who leaves had to deal with goes to the manager of the project', async () => {
  const risk = (await office().ask(boss, () => pmRiskApi.risklist())).data.records.find(
    ({ auditResult }) => !auditResult,
  )!
  const both = office().account('13800000005').id
  const body = {
    ...decide(risk.id, risk.auditProcess.id),
    riskAssignUserDtos: [{ assignUserId: both, assignOrganizationId: null }],
  }
  expect((await office().ask(boss, () => pmRiskApi.riskpass(body))).code).toBe(0)
  const [open] = (await office().ask(boss, () => pmRiskApi.riskassignlist())).data.records
  expect(open).toMatchObject({ riskName: risk.name, assignUserId: both })
  const { staff } = office().office
  staff.memberships.remove(staff.membership(both, staff.organizations.first({ name: '海澜演艺有限公司' })!.id)!.id)
  staff.changed(both)
  expect((await office().ask(tech, () => pmRiskApi.riskassignlist())).data.records[0]).toMatchObject({
    id: open.id,
    assignUserId: office().account(tech).id,
    isApplicationUser: true,
  })
})

/** It has passed, and somebody is to solve it. */
const assignRisk = async (pmProjectId: Id, name: string, handler: string) => {
  const risk = { name, pmUrgencyLevel: 1, riskType: 1, reportTime: '2027-01-05', description: '', projectId: 1 }
  await office().ask(tech, () => pmRiskApi.addrisk({ ...risk, pmProjectId }))
  const [filed] = (await office().ask(boss, () => pmRiskApi.risklist())).data.records
  await office().ask(boss, () =>
    pmRiskApi.riskpass({ ...decisionOn(filed), riskAssignUserDtos: [{ assignUserId: idOf(handler) }] }),
  )
}

test('a repair that is refused after its author has left goes to the manager of the project', async () => {
  const id = await running(tech, formOf('灯光', [boss], { 1: tech, 2: clerk }))
  await assignRisk(id, '断电', clerk)
  const assignment = async () => (await office().ask(boss, () => pmRiskApi.riskassignlist())).data.records[0]
  const { id: riskAssignId, auditProcess } = await assignment()
  expect(
    (
      await office().ask(clerk, () =>
        pmRiskApi.riskassignhandle({
          riskAssignId,
          auditProcessId: auditProcess.id,
          isSolve: 1,
          description: '已修好',
        }),
      )
    ).msg,
  ).toBe('提交成功')
  const comeBack = leave(clerk)
  expect(await assignment()).toMatchObject({ isHandle: 1, auditResult: 0, isAuditUser: true })
  const again = await assignment()
  expect(
    (
      await office().ask(boss, () =>
        pmRiskApi.riskassignreject({
          riskAssignId,
          auditProcessId: again.auditProcess.id,
          auditOpinion: '又断了',
        }),
      )
    ).msg,
  ).toBe('审批驳回')
  expect(await assignment()).toMatchObject({ isHandle: 0, assignUserId: idOf(tech) })
  comeBack()
})

test('who has no part in a project any more leaves its risks to the manager', async () => {
  const id = await running(tech, formOf('音响', [boss], { 1: tech, 2: clerk, 3: tech }))
  const groupsOf = (...members: string[]) => {
    const people = members.map(mobile => ({ userId: idOf(mobile) }))
    return {
      pmProjectId: id,
      memberGroups: [{ name: '一组', duty: '调音', groupLeaders: [people[0]], groupMembers: people }],
    }
  }
  await office().ask(tech, () => pmMemberApi.personnelCreate(groupsOf(tech, brand)))
  await pass(boss, pmMemberApi.getPersonnelList, pmMemberApi.personnelPass)
  for (const [name, handler] of [
    ['啸叫', clerk],
    ['断线', brand],
  ]) {
    await assignRisk(id, name, handler)
  }
  const handlers = async () =>
    (await office().ask(boss, () => pmRiskApi.riskassignlist())).data.records
      .slice(0, 2)
      .map(({ assignUserId }) => assignUserId)
  expect(await handlers()).toEqual([brand, clerk].map(idOf))
  await change(tech, boss, id, formOf('音响', [boss], { 1: tech, 3: tech }))
  expect(await handlers()).toEqual([brand, tech].map(idOf))
  const [{ id: groups }] = (await office().ask(tech, () => pmMemberApi.getPersonnelList({ pmProjectName: '音响' })))
    .data.records
  await office().ask(tech, () => pmMemberApi.personnelChangeCreate(groups, groupsOf(tech)))
  await pass(boss, pmMemberApi.getPersonnelChangeList, pmMemberApi.personnelChangePass)
  expect(await handlers()).toEqual([tech, tech].map(idOf))
})
