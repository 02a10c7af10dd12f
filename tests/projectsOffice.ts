import { afterAll, beforeAll, expect } from 'vitest'
import { pmProgressApi, pmProjectApi } from '~/model/api'
import type { Envelope, Id, Page } from '~/model/api/service'
import type { PmProgress, PmStage } from '~/model/records/projects'
import { openTestOffice } from './office'

export const day = (text: string) => Date.parse(text)
export const ms = (day: string, offset = 0) => Date.parse(day.slice(0, 10)) + offset * 86_400_000
export const stage = (name: string, from: string, until: string, more = {}) => ({
  name,
  projectStage: 50,
  startDate: day(from),
  endDate: day(until),
  isMilestone: 0,
  description: '',
  ...more,
})
const months = ['2027-01', '2027-02', '2027-03', '2027-04']
export const fourStages = months.map((month, at) => stage(`阶段${at + 1}`, `${month}-01`, `${month}-28`))

interface Waiting {
  id: Id
  auditProcess?: { id: Id }
  pmAuditProcessVo?: { id: Id }
}
export type List = () => Promise<Envelope<Page<Waiting>>>
export type Agree = (decision: { pmAuditObjectId: Id; pmAuditProcessId?: Id }) => Promise<Envelope>
export const decide = (id: Id, auditProcessId: Id | undefined, auditOpinion = '') => ({
  pmAuditObjectId: id,
  pmAuditProcessId: auditProcessId,
  ...(auditOpinion ? { auditOpinion } : {}),
})
export const decisionOn = ({ id, auditProcess, pmAuditProcessVo }: Waiting) => ({
  pmAuditObjectId: id,
  pmAuditProcessId: (pmAuditProcessVo ?? auditProcess)!.id,
})
/** The office has given each stage an id. */
type Progress = Omit<PmProgress, 'progressDetails'> & { progressDetails: (PmStage & { id: Id })[] }

/** An office with the demo's projects, and others as they are needed. */
export const projectsOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => {
    office = await openTestOffice({ scenes: ['projects'] })
  })
  afterAll(() => office.close())
  const idOf = (mobile: string) => office.account(mobile).id

  /** Agrees to the newest of a list. */
  const pass = async (who: string, list: List, agree: Agree) => {
    const [record] = (await office.ask(who, list)).data.records
    return (await office.ask(who, () => agree(decisionOn(record)))).msg
  }
  const formOf = (name: string, leaders: string[], managers: Record<number, string>) => ({
    name,
    projectLeaders: leaders.map(mobile => ({ leaderUserId: idOf(mobile) })),
    projectManagers: Object.entries(managers).map(([type, mobile]) => ({
      managerUserId: idOf(mobile),
      managerType: Number(type),
    })),
    projectType: 5,
    departmentId: -1,
    applicationDate: day('2026-12-01'),
    startDate: day('2027-01-01'),
    endDate: day('2027-06-30'),
    description: '说明',
    attachments: [],
    projectId: 1,
  })
  return {
    office: () => office,
    idOf,
    pass,
    formOf,
    /** The one that has everything. */
    concert: async () =>
      (await office.ask('13800000003', () => pmProjectApi.getProjectListAll({ pmProjectName: '周年' }))).data
        .records[0],
    progressOf: async (who: string, id: Id) =>
      (await office.ask(who, () => pmProgressApi.getScheduleInfo(id))).data as Progress,
    async running(filer: string, form: ReturnType<typeof formOf>) {
      const found = () => pmProjectApi.getProjectListAll({ pmProjectName: form.name })
      expect((await office.ask(filer, () => pmProjectApi.addProject(form))).msg).toBe('提交成功')
      const leaders = form.projectLeaders.map(
        ({ leaderUserId }) => office.office.staff.accounts.get(leaderUserId)!.mobile,
      )
      for (const leader of leaders) expect(await pass(leader, found, pmProjectApi.ProjectPass)).toBe('审批通过')
      return (await office.ask(leaders[0], found)).data.records[0].id as number
    },
    async change(filer: string, leader: string, id: number, form: ReturnType<typeof formOf>) {
      const { msg } = await office.ask(filer, () => pmProjectApi.projectChange(id, { ...form, status: 1 }))
      expect(msg).toBe('提交成功')
      expect(await pass(leader, pmProjectApi.projectChangeList, pmProjectApi.projectChangePass)).toBe('审批通过')
    },
    /** Takes somebody out of all their companies, or out of one, until they come back. */
    leave(mobile: string, organizationId?: number) {
      const { staff } = office.office
      const places = staff.memberships.find({ userId: idOf(mobile), organizationId })
      for (const { id } of places) staff.memberships.remove(id)
      staff.changed(idOf(mobile))
      return () => {
        for (const place of places) staff.memberships.add(place)
        staff.changed(idOf(mobile))
      }
    },
  }
}
