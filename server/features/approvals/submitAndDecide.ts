import { applicationApi } from '~/model/api'
import type { UserId } from '~/model/records/ids'
import { leave, meetingRoom, signedDocument, touchingDays } from '~/model/rules/applicationTypes'
import { applications, kindOf, templateFields } from '~/model/rules/applicationForms'
import { nowText } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import type { Filed } from '../../core/decisions/applicationEffects'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { applicationBodies } from '~/model/bodies/applications'
import { passed, pending, rejected } from '~/model/rules/decisionStates'
import type { Applications } from './applicationChains'
import type { ShownApplications } from './shownApplication'
import { checkFiles, checkForm } from './checkForm'

/** Each day of a person, and each booking of a room, reads all that wait. So many are nearly four a week for a year. */
const mostWaiting = 200
const readTogether = [touchingDays, [meetingRoom]]

/** How applications are filed, read, decided, withdrawn and urged. */
export const serveDecisions = (
  { office, serve }: FeatureContext,
  chain: Applications,
  { shown, open }: ShownApplications,
) => {
  const { files, applicationEffects, notices } = office
  const { records } = chain
  const recallOf = (record: Stored<Filed>, by: UserId) => {
    // What a company has agreed with somebody who has left it stays.
    const hasLeft = record.userId === by && !office.staff.membership(by, record.organizationId ?? 0)
    return record.status === passed && !hasLeft ? applicationEffects.recall(record, by) : undefined
  }

  const decide =
    (status: typeof passed | typeof rejected) =>
    ({ body, user }: Asked<{ applicationId: number; auditId?: number; auditOpinion: string }>) => {
      chain.decide(user.id, body.applicationId, status, {
        auditProcessId: body.auditId,
        auditOpinion: body.auditOpinion,
      })
      return done(status === passed ? '审批通过' : '审批驳回')
    }

  serve(applicationApi, applicationBodies, {
    getTemplate({ query, user, organizationId }) {
      const organizationName = office.staff.companyFor(user.id, organizationId)
      return applications
        .filter(
          kind =>
            (!query.applicationType || kind.type === query.applicationType) &&
            (!query.jobCategory || kind.category === query.jobCategory),
        )
        .map(kind => ({
          name: kind.name,
          url: `/static/${kind.picture}.png`,
          jobCategory: kind.category,
          applicationType: kind.type,
          isSequence: kind.type === signedDocument ? 0 : 1,
          organizationName,
          params: templateFields(kind),
        }))
    },

    submit({ body, user, here, belongs }) {
      const { applicationType, auditUser, copyUser, attchments, organizationId, meetingRoomId, clockTimeIntervalId } =
        body
      const kind = kindOf(applicationType) ?? refuse('申请类型不存在')
      const details = checkForm(kind, body)
      if (!auditUser.length) refuse('审批人不能为空')
      const attachments = files.taken(attchments, user.id)
      checkFiles(files, kind, attachments)
      const application = applicationEffects.fill({
        name: kind.name,
        code: chain.nextCode(),
        applicationType,
        jobCategory: kind.category,
        projectId: body.projectId ?? 1,
        createTime: nowText(),
        // Titles are the template's: approvers read them.
        params: body.params.map(param => ({ ...param, name: kind.fields.find(([code]) => code === param.code)![2] })),
        attachments,
        ...details,
        ...(meetingRoomId ? { meetingRoomId } : {}),
        ...(clockTimeIntervalId ? { clockTimeIntervalId } : {}),
        userId: user.id,
        organizationId: organizationId ? belongs(organizationId) : here(),
      })
      const types = readTogether.find(all => all.includes(applicationType))
      const waiting = { userId: user.id, organizationId: application.organizationId, status: pending }
      if (types && records.count({ ...waiting, applicationType: types }) >= mostWaiting)
        refuse('待审批的申请过多，请等待审批或撤回后再提交')
      chain.file(application, { approvers: auditUser, copies: copyUser, together: applicationType === signedDocument })
      return done('提交成功')
    },

    auditDetail({ query, user }) {
      const record = open({ user }, query.applicationId)
      notices.readElsewhere(user.id, record.id)
      // Leave is often filed before its shifts are planned: its hours are those of the plan by now.
      const isCounted = record.applicationType === leave && [pending, passed].includes(record.status)
      const now = isCounted ? applicationEffects.fill(record) : {}
      return {
        ...shown({ ...record, ...now }, user.id),
        ...(isCounted && { countedHours: applicationEffects.countedHours(record) }),
        ...(recallOf(record, user.id)
          ? { mayRecall: true, ...(applicationEffects.endsAtOnce(record) && { endsAtOnce: true }) }
          : {}),
      }
    },
    auditPass: decide(passed),
    auditReject: decide(rejected),
    applicationRevoke({ params, user }) {
      const record = records.get(params.id)
      const recall = record && recallOf(record, user.id)
      if (record && recall) {
        const left = recall()
        if (left) chain.ended(record, user.id, left)
        else if (record.userId !== user.id && touchingDays.includes(record.applicationType))
          chain.refuseAgreed(record, user.id)
        else chain.recalled(record, user.id)
      } else chain.withdraw(user.id, params.id)
      return done('撤回成功')
    },
    expedite: ({ params, user }) => (chain.urge(user.id, params.id), done('催办成功')),
  })
}
