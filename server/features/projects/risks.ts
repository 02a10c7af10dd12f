import { pmRiskApi } from '~/model/api'
import { riskBodies } from '~/model/bodies/finance'
import type { Taken } from '~/model/records/files'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { nowText, readMoment } from '~/model/rules/dates'
import { passed, pending, rejected } from '~/model/rules/decisionStates'
import { riskTypes } from '~/model/rules/riskOptions'
import type { FeatureContext } from '../../core/featureContext'
import { type Decided, isNext } from '../../core/decisions/whoDecides'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { workplaces } from '../../core/people/whoWorksWhere'
import { kind, nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import { decideWith, type KeptProject, type Projects, resultOf, stateFor } from './storedProjects'

interface Risk {
  name: string
  pmUrgencyLevel: number
  riskType: number
  reportTime: string
  description: string
  attachments: Taken[]
}
interface Assignment {
  riskId: number
  pmProjectId: number
  organizationId: OrganizationId | null
  /** Who is to deal with it. */
  userId: UserId
  userOrganizationId: OrganizationId | null
  /** Of the answer that is awaited; the phone sends it along. */
  trailId: number
  handlingId?: number
  createTime: string
}
interface Handling {
  riskId: number
  assignmentId: number
  isSolve: number
  description: string
  attachments: Taken[]
  createTime: string
  /** Whom the last approver sends it to next. */
  next?: Assignee
}
type Assignee = { assignUserId: UserId; assignOrganizationId?: OrganizationId }

/** What may go wrong in a project: reported by its people, given to one of them, and done when its leaders agree. */
export const serveRisks = ({ office, serve }: FeatureContext, projects: Projects) => {
  const { team } = projects
  const { decisions, files, notices, staff, store } = office
  const { nameOf } = staff
  const assignments = kind<Assignment>(store, 'pm risk assignment', [
    'organizationId',
    'pmProjectId',
    'riskId handlingId',
    'userId',
  ])

  /** Who can be given a risk: the project's people, or whoever decides for them once all have left. */
  const handlersOf = (project: KeptProject) => {
    const people = team.of(project)
    return people.length ? people : projects.heirs(project)
  }
  const assign = (
    risk: Stored<Risk & { pmProjectId: number } & Decided>,
    { assignUserId, assignOrganizationId }: Assignee,
    by: UserId,
  ) => {
    const project = projects.records.get(risk.pmProjectId)!
    if (!handlersOf(project).some(({ userId }) => userId === assignUserId)) refuse('请选择问题处理人！')
    const made = assignments.add({
      riskId: risk.id,
      pmProjectId: project.id,
      organizationId: project.organizationId,
      userId: assignUserId,
      trailId: nextId(store),
      createTime: nowText(),
      userOrganizationId: assignOrganizationId ?? project.organizationId,
    })
    tellHandler(made, risk, by)
  }
  const tellHandler = (assignment: Stored<Assignment>, { name, pmUrgencyLevel }: Risk, by: UserId) =>
    notices.send([assignment.userId], {
      typeCode: 'RISKAPPROVAL',
      name: `风险“${name}”等待您的处理`,
      asks: true,
      linkId: assignment.id,
      organizationId: assignment.organizationId,
      params: { ifAssign: 1, ifApproval: 0, name, assignUserName: nameOf(by), pmUrgencyLevel },
    })

  const risks = managed<Risk & { next?: Assignee }>(office, projects, {
    name: 'pm risk',
    filters: ['pmUrgencyLevel', 'name'],
    title: '风险',
    notice: 'RISKAPPROVAL',
    mayFile: team.has,
    named: ({ name }) => `风险“${name}”`,
    about: ({ name, userId, reportTime }) => ({
      ifAssign: 0,
      name,
      recordName: nameOf(userId),
      recordTime: readMoment(reportTime).getTime(),
    }),
    passed: (risk, by) => assign(risk, risk.next!, by),
    alsoFor: ({ id }, userId) => assignments.find({ riskId: id }).some(assignment => isTheirs(assignment, userId)),
  })

  const handlings = decisions.chain<Handling>('pm risk handling', ['riskId status', 'assignmentId'], {
    outlives: handling =>
      projects.hearers({ ...handling, pmProjectId: risks.records.get(handling.riskId)!.pmProjectId }),
    says(handling, event) {
      const risk = risks.records.get(handling.riskId)!
      const told = {
        typeCode: 'RISKAPPROVAL' as const,
        linkId: handling.assignmentId,
        organizationId: handling.organizationId,
      }
      if (event === 'decided')
        return {
          ...told,
          name: `风险“${risk.name}”的处理${handling.status === passed ? '已通过审批' : '被驳回'}`,
          ifInvite: 1,
        }
      return {
        ...told,
        name: `风险“${risk.name}”的处理等待您的审批`,
        params: {
          handlingId: handling.id,
          ifAssign: 1,
          ifApproval: 1,
          name: risk.name,
          handleUserName: nameOf(handling.userId),
          isSolve: handling.isSolve,
        },
      }
    },
    passed(handling, by) {
      notices.touch(handling.assignmentId)
      if (!handling.isSolve) assign(risks.records.get(handling.riskId)!, handling.next!, by)
    },
    // Back to the same person, whoever else was chosen.
    rejected: (handling, by) => handBack(assignments.get(handling.assignmentId)!, by),
  })
  files.readers.push((userId, id) => {
    const handling = handlings.records.get(id)
    return handling && files.reads(userId, handling.riskId)
  })
  projects.decides(handlings, ({ id }) => ({ riskId: risks.records.ids({ pmProjectId: id }) }))

  const keeps = ({ userId, pmProjectId }: Stored<Assignment>) => {
    const project = projects.records.get(pmProjectId)!
    return team.keeps(project, userId) || projects.heirs(project).some(person => person.userId === userId)
  }
  /** Awaits an answer again: of the same person, or without them of the project's manager, or else of whoever decides. */
  const handBack = (assignment: Stored<Assignment>, by: UserId) => {
    const { userId, userOrganizationId: organizationId } = assignment
    const next = (keeps(assignment) ? undefined : projects.heirs(projects.records.get(assignment.pmProjectId)!)[0]) ?? {
      userId,
      organizationId,
    }
    notices.settle(assignment.id)
    const again = assignments.change(assignment.id, {
      userId: next.userId,
      userOrganizationId: next.organizationId,
      handlingId: undefined,
      trailId: nextId(store),
    })
    tellHandler(again, risks.records.get(assignment.riskId)!, by)
  }
  const passOn = office.resumableWork('risks for others to deal with', 50, (ids: number[], by: UserId) => {
    for (const assignment of assignments.find({ id: ids, handlingId: null }))
      if (!keeps(assignment)) handBack(assignment, by)
  })
  staff.whenLeaving('risks to deal with', ({ userId }) =>
    passOn(userId, assignments.ids({ userId, handlingId: null }), userId),
  )
  projects.onRegroup(({ id }, by) =>
    passOn(id, assignments.ids({ riskId: risks.records.ids({ pmProjectId: id }), handlingId: null }), by),
  )

  notices.withState(({ typeCode, linkId, ifInvite, params, userId }) => {
    const assignment = typeCode === 'RISKAPPROVAL' && !ifInvite && params.ifAssign ? assignments.get(linkId) : undefined
    if (!assignment) return
    if (!params.ifApproval)
      return assignment.handlingId || assignment.userId !== userId ? { state: '已处理' } : undefined
    const handling = handlings.records.get(Number(params.handlingId ?? assignment.handlingId))
    return handling && { state: stateFor(handling, userId) }
  })

  const memberOf = ({ userId, organizationId }: { userId: UserId; organizationId: OrganizationId | null }) => ({
    userId,
    userName: nameOf(userId),
    userAvatar: staff.accounts.get(userId)?.avatar ?? '',
    userOrganizationId: organizationId,
  })
  /** What the last approver chose, for the next one to keep; else who deals with it now. */
  const namedIn = ({ status, next }: { status: number; next?: Assignee }, project: KeptProject, now?: number) => {
    const member =
      status === pending ? handlersOf(project).find(({ userId }) => userId === (next?.assignUserId ?? now)) : undefined
    return member ? { named: memberOf(member) } : {}
  }

  const typeOf = (value: number) => riskTypes.find(type => type.value === value)?.name ?? ''
  const shown = (risk: Kept<Risk & { next?: Assignee }>, userId: UserId) => {
    const { name, pmUrgencyLevel, riskType, reportTime, description, attachments } = risk
    return {
      ...risks.base(risk, userId),
      name,
      pmUrgencyLevel,
      riskType,
      riskTypeName: typeOf(riskType),
      reportTime,
      description,
      attachments,
      recordName: nameOf(risk.userId),
      ...namedIn(risk, risks.projectOf(risk)),
    }
  }
  const handled = (handling: Stored<Handling & Decided>) => ({
    id: handling.id,
    assignUserName: nameOf(handling.userId),
    createTime: handling.createTime,
    isSolve: handling.isSolve,
    auditResult: resultOf(handling),
    handleAttachments: handling.attachments,
    description: handling.description,
  })
  const assigned = (assignment: Stored<Assignment>, userId: UserId) => {
    const { riskId, pmProjectId, trailId, handlingId } = assignment
    const risk = risks.records.get(riskId)!
    const project = projects.records.get(pmProjectId)!
    const handling = handlingId ? handlings.records.get(handlingId) : undefined
    const account = staff.accounts.get(assignment.userId)
    return {
      id: assignment.id,
      riskId,
      pmProjectId,
      projectName: project.name,
      projectType: project.projectType,
      projectStatus: project.state,
      organizationName: staff.companyFor(userId, project.organizationId),
      riskName: risk.name,
      pmUrgencyLevel: risk.pmUrgencyLevel,
      riskTypeName: typeOf(risk.riskType),
      riskReportTime: risk.reportTime,
      riskDescription: risk.description,
      newlyAttachments: risk.attachments,
      isHandle: handling ? 1 : 0,
      isSolve: handling?.isSolve ?? 0,
      description: handling?.description ?? '',
      auditResult: handling ? resultOf(handling) : pending,
      isAuditUser: !!handling && projects.audited(handling, userId, handlings.trail(handling, userId)).isAuditUser,
      isApplicationUser: assignment.userId === userId,
      auditProcess: handling ? handlings.trail(handling, userId) : { id: trailId, auditProcessDetails: [] },
      assignUserId: assignment.userId,
      assignUserName: account?.name ?? '',
      assignUserAvatar: account?.avatar ?? '',
      assignOrganizationId: assignment.userOrganizationId,
      createTime: assignment.createTime,
      ...(handling ? { riskAssignHandleVo: handled(handling), ...namedIn(handling, project, assignment.userId) } : {}),
    }
  }
  const isTheirs = ({ userId, handlingId }: Stored<Assignment>, asking: number): boolean => {
    const handling = handlingId ? handlings.records.get(handlingId) : undefined
    return userId === asking || (!!handling && handlings.maySee(handling, asking))
  }
  /** Everybody reads what their organization has; who handles or decides may work elsewhere. */
  const openAssignment = (asked: Pick<Asked, 'user' | 'here'>, id: GivenId) =>
    projects.reach({ records: assignments, maySee: isTheirs }, asked, id, { text: '指派不存在' })
  const decideHandling =
    (answer: typeof passed | typeof rejected) =>
    (
      asked: Asked<{
        riskAssignId: number
        auditProcessId?: number
        auditOpinion: string
        riskAssignUserDtos?: Assignee
      }>,
    ) => {
      const { body, user } = asked
      const { handlingId } = openAssignment(asked, body.riskAssignId)
      const handling = (handlingId ? handlings.records.get(handlingId) : undefined) ?? refuse('该风险尚未处理')
      if (answer === rejected && !body.auditOpinion) refuse('请输入审批意见！')
      if (answer === passed && !handling.isSolve) {
        if (!body.riskAssignUserDtos) refuse('请选择问题处理人！')
        if (handling.status === pending && isNext(handling, user.id))
          handlings.records.change(handling.id, { next: body.riskAssignUserDtos })
      }
      handlings.decide(user.id, handling.id, answer, body)
      return done(answer === passed ? '审批通过' : '审批驳回')
    }

  serve(pmRiskApi, riskBodies, {
    queryrisktype: () => riskTypes,
    querymemberList(asked) {
      const project = projects.open(asked, asked.params.id)
      const people = handlersOf(project)
      const placeOf = workplaces(
        staff,
        project.organizationId,
        people.map(({ userId }) => userId),
      )
      return people.map(person => ({ ...memberOf(person), ...placeOf(person.userId) }))
    },
    riskcheck: asked => team.has(projects.open(asked, asked.params.id), asked.user.id),
    addrisk(asked) {
      const { attachmentDtos, pmProjectId, pmUrgencyLevel, riskType, ...more } = asked.body
      if (pmUrgencyLevel === undefined) refuse('请选择紧急程度！')
      if (!riskTypes.some(({ value }) => value === riskType)) refuse('请选择汇报项！')
      risks.file(asked, pmProjectId, {
        ...more,
        pmUrgencyLevel: pmUrgencyLevel!,
        riskType: riskType!,
        attachments: files.taken(attachmentDtos, asked.user.id),
      })
      return done('提交成功')
    },
    risklist: asked =>
      risks.list(
        asked,
        risk => shown(risk, asked.user.id),
        asked.query.riskType.length ? { pmUrgencyLevel: asked.query.riskType } : {},
      ),
    riskdetail: asked => shown(risks.open(asked, asked.params.id), asked.user.id),
    riskpass(asked) {
      const { body, user } = asked
      if (!body.riskAssignUserDtos) refuse('请选择问题处理人！')
      const risk = risks.records.get(body.pmAuditObjectId)
      // Each approver names somebody; the last one's choice counts.
      if (risk?.status === pending && isNext(risk, user.id))
        risks.records.change(risk.id, { next: body.riskAssignUserDtos })
      return decideWith(risks.chain, passed)(asked)
    },
    riskreject: decideWith(risks.chain, rejected),

    riskassignlist(asked) {
      const { records, total } = assignments.page(asked.query, projects.foundIn(assignments, asked), '-id')
      return { records: records.map(assignment => assigned(assignment, asked.user.id)), total }
    },
    riskassigndetail: asked => assigned(openAssignment(asked, asked.params.id), asked.user.id),
    riskassignhandle(asked) {
      const { riskAssignId, auditProcessId, isSolve, description, attachmentDtos } = asked.body
      const assignment = openAssignment(asked, riskAssignId)
      if (assignment.userId !== asked.user.id) refuse('权限不足', codes.noRight)
      if (assignment.handlingId || (auditProcessId && auditProcessId !== assignment.trailId)) refuse('该风险已处理')
      if (isSolve === undefined) refuse('请选择问题状态!')
      const project = projects.records.get(assignment.pmProjectId)!
      const handling = handlings.file(
        {
          riskId: assignment.riskId,
          assignmentId: assignment.id,
          isSolve: isSolve!,
          description,
          attachments: files.taken(attachmentDtos, asked.user.id),
          createTime: nowText(),
          userId: asked.user.id,
          organizationId: assignment.organizationId,
        },
        projects.approvers(project),
      )
      assignments.change(assignment.id, { handlingId: handling.id })
      notices.settle(assignment.id)
      return done('提交成功')
    },
    riskassignpass: decideHandling(passed),
    riskassignreject: decideHandling(rejected),
    riskassignhandlelist(asked) {
      const risk = risks.open(asked, asked.params.id)
      return handlings.records.find({ riskId: risk.id }).map(handled)
    },
  })
  return { risks, assignments, handlings }
}
