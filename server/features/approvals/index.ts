import { applicationApi } from '~/model/api'
import type { ApplicationRecord } from '~/model/records/applications'
import { leave, signedDocument } from '~/model/rules/applicationTypes'
import { applications, fieldsOf, kindOf, rows, templateFields } from '~/model/rules/applicationForms'
import { getDate, getFormattedDate, readMoment } from '~/model/rules/dates'
import { refusalOf } from '~/model/rules/formFields'
import { fieldTypes, valuesOf } from '~/model/rules/templateFields'
import type { FeatureContext } from '../../core/featureContext'
import type { Step } from '../../core/decisions/whoDecides'
import { type Application, type Filed, paramOf } from '../../core/decisions/applicationEffects'
import { schemaOf } from '~/model/bodies/fields'
import type { Asked } from '../../core/requests/http'
import { done, explain } from '../../core/requests/replies'
import type { Stored, Where } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { receiveOne } from '../files'
import { applicationBodies } from '~/model/bodies/applications'
import type { GivenId, UserId } from '~/model/records/ids'
import { inTurn, passed, pending, rejected, withdrawn } from '~/model/rules/decisionStates'
import { furnishApplications } from './demo'
import { openApplications } from './applications'

/** What fields of a type hold: people or copies, amounts, days and moments, hours. */
const shapes: Record<number, RegExp> = {
  [fieldTypes.figure]: /^\d{1,9}$/,
  [fieldTypes.money]: /^\d/,
  [fieldTypes.day]: /^\d{9,14}$/,
  [fieldTypes.moment]: /^\d{9,14}$/,
  [fieldTypes.hours]: /^\d{1,6}(\.\d+)?$/,
}
const pictures = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'heic', 'heif', 'avif', 'svg', 'tif', 'tiff'])

export default ({ uploads, office, serve }: FeatureContext) => {
  const { staff, files, notices, applicationEffects } = office
  const chain = openApplications(office)
  const { records } = chain

  office.scheduledJobs.at('applications out of time', {
    ends: true,
    run: () =>
      applicationEffects
        .timed()
        .flatMap(applicationType => records.find({ applicationType, status: pending }))
        .filter(applicationEffects.isOver)
        .map(({ id }) => () => {
          const record = records.get(id)!
          if (record.status === pending) chain.expire(record)
        }),
  })

  notices.withState(notice => {
    const record = notice.typeCode === 'APPROVAL' ? records.get(notice.linkId) : undefined
    return record && { status: notice.params.personType === 1 ? chain.standing(record, notice.userId) : record.status }
  })

  const shown = (record: Stored<Filed>, userId: UserId): ApplicationRecord => {
    const { turn: _, acted: __, copied: ___, steps, auditProcessId: ____, isSequence: _____, ...fields } = record
    const applicant = staff.accounts.get(record.userId)
    const own = steps.findLast((step: Step) => step.userId === userId && !step.isCopy)
    return {
      ...fields,
      organizationId: record.organizationId ?? 0,
      creatorName: applicant?.name ?? '',
      creatorAvatar: applicant?.avatar ?? '',
      auditProcess: chain.trail(record, userId),
      ...(record.applicationType === signedDocument ? { ifSign: !!own?.proof } : {}),
    }
  }

  const open = ({ user }: Pick<Asked, 'user'>, id: GivenId) => {
    const record = records.get(id) ?? refuse('申请不存在', codes.notFound)
    return chain.maySee(record, user.id) ? record : refuse('权限不足', codes.noRight)
  }

  /** Papers of a company are nothing for its sisters, unless somebody there decides or reads along. */
  files.readers.push((userId, id) => {
    const record = records.get(id)
    return record && (chain.maySee(record, userId) || !!staff.membership(userId, record.organizationId!))
  })

  const recallOf = (record: Stored<Filed>) =>
    record.status === passed ? office.applicationEffects.recall(record) : undefined

  /** Numbers count anew each day. */
  const nextCode = () => {
    const today = getFormattedDate()
    return `${today.replaceAll('-', '')}${String(records.count({ createTime: { from: `${today} 00:00:00` } }) + 1).padStart(4, '0')}`
  }

  /** The form is checked by the same description as on the page. */
  const checkForm = (
    kind: (typeof applications)[number],
    application: Pick<Application, 'params'> & Record<string, unknown>,
  ) => {
    const fields = fieldsOf(kind)
    const codesSent = application.params.map(({ code }) => code)
    const expected = fields.filter(({ kind }) => !['pictures', 'files', 'note'].includes(kind)).map(({ key }) => key)
    if (codesSent.join() !== expected.join()) refuse('申请模板已变更，请核对后重新提交')
    const values = valuesOf(fields, application.params)
    const refused = refusalOf(fields, values)
    if (refused) refuse(refused.text)
    const [start, end] = [paramOf(application, 'startDate'), paramOf(application, 'endDate')].map(Number)
    const lasts = fields.some(({ kind }) => kind === 'computed')
    if (start && end && (lasts ? start >= end : start > end)) refuse('开始时间必须小于结束时间')
    for (const [at, [code, type, title]] of kind.fields.entries()) {
      const value = paramOf(application, code)
      const { options } = fields[at]
      const isOff =
        (shapes[type] && !shapes[type].test(value)) ||
        (options && !options.some(option => String(option.code) === value))
      const isLonger = type === fieldTypes.hours && Number(value) > (end - start) / 3_600_000 + 0.1
      if (value && (isOff || isLonger)) refuse(`${title}填写有误`)
    }
    const detail = rows[kind.type]
    if (!detail) return {}
    const read = schemaOf([detail]).safeParse(application)
    const wrong = refusalOf([detail], read.data ?? application)
    return read.success && !wrong ? read.data : refuse(wrong?.text ?? explain(read.error!))
  }

  const checkFiles = (kind: (typeof applications)[number], sent: { id: number }[]) => {
    const fields = fieldsOf(kind)
    const allowed = fields.flatMap(({ format = [] }) => format)
    const takesPictures = fields.some(({ kind }) => kind === 'pictures')
    for (const { id } of sent) {
      const ending = /\.(\w+)$/.exec(files.attachments.get(id)!.fileName)?.[1].toLowerCase() ?? ''
      if (!allowed.includes(ending) && !(takesPictures && pictures.has(ending))) refuse(`暂不支持${ending}类型文件上传`)
    }
  }

  /** A text means people or kinds; where it may be either, the phone looks through the rows. */
  const sought = (keyword: string, among: number[], list: Where<Filed>): Where<Filed> => {
    const applicants = () => (among.length ? among : records.sums(['userId'], [], list).map(({ userId }) => userId))
    const isMeant = ({ name }: { name: string }) => name.toLowerCase().includes(keyword.toLowerCase())
    const people = keyword ? staff.accounts.some(applicants()).flatMap(it => (isMeant(it) ? it.id : [])) : []
    if (!applications.some(({ name }) => name.includes(keyword))) return { userId: people }
    return { name: people.length ? undefined : { like: keyword }, userId: among.length > 1 ? among : among[0] }
  }

  type Filter = {
    applicationType: number[]
    jobCategory?: number
    status: number[]
    startDate?: string
    endDate?: string
    applicationUserIds: UserId[]
    keyword: string
  }
  /** `list` says what is in it at all. */
  const filtered = (
    { applicationType, jobCategory, status, startDate, endDate, applicationUserIds, keyword }: Filter,
    list: Where<Filed>,
  ): Where<Filed> => ({
    ...(applicationType.some(Boolean) ? { applicationType } : {}),
    jobCategory: jobCategory || undefined,
    ...(status.length ? { status } : {}),
    ...sought(keyword, applicationUserIds, list),
    ...(startDate || endDate ? { createTime: { from: startDate, to: endDate } } : {}),
    ...list,
  })

  const list = (query: Parameters<typeof records.page>[0], where: Where<Filed>, userId: UserId) => {
    const { records: found, total } = records.page(query, where, '-id')
    return { records: found.map(record => shown(record, userId)), total }
  }

  /** What days an application is for; without any, when it was filed. */
  const covers = (record: Filed, [from, to]: number[]) => {
    const own = kindOf(record.applicationType)!.fields.flatMap(([code, type]) =>
      type === fieldTypes.day || type === fieldTypes.moment ? Number(paramOf(record, code)) || [] : [],
    )
    const dates = own.length ? own : [readMoment(record.createTime).getTime()]
    return Math.min(...dates) <= to && Math.max(...dates) >= from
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
    getTemplate: ({ query }) =>
      applications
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
          params: templateFields(kind),
        })),

    submit({ body, user, here, belongs }) {
      const { applicationType, auditUser, copyUser, attchments, organizationId, meetingRoomId, clockTimeIntervalId } =
        body
      const kind = kindOf(applicationType) ?? refuse('申请类型不存在')
      const details = checkForm(kind, body)
      if (!auditUser.length) refuse('审批人不能为空')
      const attachments = files.taken(attchments, user.id)
      checkFiles(kind, attachments)
      const application = applicationEffects.fill({
        name: kind.name,
        code: nextCode(),
        applicationType,
        jobCategory: kind.category,
        projectId: body.projectId ?? 1,
        createTime: getDate(),
        // Titles are the template's: approvers read them.
        params: body.params.map(param => ({ ...param, name: kind.fields.find(([code]) => code === param.code)![2] })),
        attachments,
        ...details,
        ...(meetingRoomId ? { meetingRoomId } : {}),
        ...(clockTimeIntervalId ? { clockTimeIntervalId } : {}),
        userId: user.id,
        organizationId: organizationId ? belongs(organizationId) : here(),
      })
      chain.file(application, { approvers: auditUser, copies: copyUser, together: applicationType === signedDocument })
      return done('提交成功')
    },

    /** What waits for this user, or what they have decided. */
    audit: ({ query, user }) => {
      const isOpen = query.result.some(result => result === pending || result === inTurn)
      const where = isOpen ? { turn: { has: user.id }, status: pending } : { acted: { has: user.id } }
      const heard = staff.heardIn(user.id, query.organizationId, !isOpen)
      return list(query, filtered(query, { ...where, ...heard }), user.id)
    },
    /** Copies go out when it has passed: its state tells no two apart. */
    copy: ({ query, user }) =>
      list(
        query,
        filtered(
          { ...query, status: [] },
          { copied: { has: user.id }, ...staff.heardIn(user.id, query.organizationId) },
        ),
        user.id,
      ),
    /** Pages go by the day of filing; asked for some days without them, it is what these days are touched by. */
    myApplication({ query, user }) {
      const { startDate, endDate, ...others } = query
      const where = (dates: Pick<Filter, 'startDate' | 'endDate'>) =>
        filtered({ ...others, ...dates, applicationUserIds: [user.id] }, { organizationId: query.organizationId })
      if (query.pageSize || !startDate || !endDate) return list(query, where({ startDate, endDate }), user.id)
      const range = [startDate, endDate].map(text => readMoment(text).getTime())
      const found = records.find(where({}), '-id').filter(record => covers(record, range))
      return { records: found.map(record => shown(record, user.id)), total: found.length }
    },

    auditDetail({ query, user }) {
      const record = open({ user }, query.applicationId)
      // Leave is often filed before its shifts are planned: its hours are those of the plan by now.
      const isCounted = record.applicationType === leave && [pending, passed].includes(record.status)
      const now = isCounted ? applicationEffects.fill(record) : {}
      return {
        ...shown({ ...record, ...now }, user.id),
        ...(record.userId === user.id && recallOf(record) ? { mayRecall: true } : {}),
      }
    },
    auditPass: decide(passed),
    auditReject: decide(rejected),
    applicationRevoke({ params, user }) {
      const record = records.get(params.id)
      const recall = record?.userId === user.id ? recallOf(record) : undefined
      if (record && recall) {
        recall()
        records.change(record.id, { status: withdrawn })
        notices.touch(record.id, user.id)
      } else chain.withdraw(user.id, params.id)
      return done('撤回成功')
    },
    expedite: ({ params, user }) => (chain.urge(user.id, params.id), done('催办成功')),

    seesign({ query, user }) {
      const { steps } = open({ user }, query.applicationId)
      const proof = (
        steps.findLast(step => step.userId === user.id && step.proof) ?? steps.findLast(step => step.proof)
      )?.proof
      const picture = files.attachments.get(proof) ?? refuse('暂无签名')
      return { url: files.address(picture) }
    },
  })

  uploads.post('/api/v1/document/sign', async request => {
    let applicationId = ''
    const about = (fields: Record<string, string>, { mimetype }: { mimetype: string }) => {
      if (mimetype !== 'image/png') refuse('请上传签名图片')
      applicationId = fields.applicationId
      return { bizCode: 'sign', secret: true }
    }
    await receiveOne({ office }, request, about, ({ id, userId }) => chain.prove(userId, applicationId, id))
    return { code: 0, msg: '签名成功', data: true }
  })

  office.demo.scenes.applications = () => furnishApplications(office, chain)
}
