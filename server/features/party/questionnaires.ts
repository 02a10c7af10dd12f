/*
 * Serves the forms of a branch from design to statistics. Templates hold the questions, the
 * participants table holds who must fill them in, and each submission becomes a record with its
 * own copy of the questions. Whether somebody has answered isn't stored anywhere: it is read from
 * the records each time, and the lists, figures and reminders build on that. Notices are linked by
 * the template's id, so naming, renaming, answering and removing a filler all have to pass on
 * their change to them.
 */
import { cloudDiskApi } from '~/model/api'
import { formBodies } from '~/model/bodies/forms'
import type { FormMember, FormRecord, FormTemplate } from '~/model/records/forms'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { isMissing } from '~/model/rules/formFields'
import { answered, fieldTypes, type FormQuestion, unfinished } from '~/model/rules/templateFields'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { kind, pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { first, guard } from './branches'
import { openParticipants } from './participants'
import { peopleAt } from '../../core/people/whoWorksWhere'

export interface Template {
  name: string
  questions: FormQuestion[]
  partyBuildingType: number
  /** 1 a form to collect with, 2 one that belongs to courses. */
  type: number
  organizationId: OrganizationId
  creatorId: UserId
  createTime: string
}
/** It keeps the questions that it answers. */
export interface Filled {
  templateId: number
  name: string
  questions: FormQuestion[]
  userId: UserId
  createTime: string
}

/**
 * What a phone may send: one option, several options, files, or text. The shape says nothing about
 * the question, so valueOf compares it with the question's type.
 */
type Answer = { uid: string } | { uid: string }[] | { id: number; name?: string }[] | string

/** Forms of the party's branches: designed by who runs the branch, filled in by whom they name. */
export const serveQuestionnaires = ({ office, serve }: FeatureContext) => {
  const { store, staff, notices, files } = office
  const { manages, managed } = guard(office)
  const templates = kind<Template>(store, 'form template', ['organizationId partyBuildingType'])
  const records = kind<Filled>(store, 'form record', ['templateId userId', 'userId'])
  /** Who has to fill them in. */
  const fillers = openParticipants(store, templates, 'form template', {
    before: 'members',
    resumableWork: office.resumableWork,
  })

  // Only forms of the organization being left are touched; a place in forms elsewhere stays. The
  // ids may also belong to trainings, and the search among templates sorts those out.
  staff.whenLeaving('a place among fillers', ({ userId, organizationId }) => {
    for (const { id } of templates.find({ id: fillers.recordsOf(userId), organizationId })) fillers.drop(userId, id)
  })

  const { nameOf } = staff
  // Looks up who works in the organization when called, so it is made anew for each request rather
  // than kept.
  const peopleOf = ({ organizationId }: Pick<Template, 'organizationId'>) => {
    const { here, named } = peopleAt(staff, organizationId)
    return {
      named: (userIds: Iterable<UserId>) =>
        named(userIds).map(({ name, avatar, ...person }): FormMember => ({
          ...person,
          creatorName: name,
          creatorAvatar: avatar,
        })),
      /** Who is asked and works there today. */
      present: ({ id }: Stored<Template>) => fillers.of(id).filter(userId => here.has(userId)),
    }
  }
  /** Whoever has answered stays among them, also when they are asked no more or have left. */
  const senders = (templateId: number) => new Set(records.values('userId', { templateId }))
  const rowOf = ({ id, name, questions, creatorId, createTime }: Stored<Template>): FormTemplate => ({
    id,
    name,
    content: JSON.stringify(questions),
    creatorName: nameOf(creatorId),
    createTime,
  })
  // Callers that have read the senders already pass them in. The two numbers need not add up to
  // the members: with members 7 and 8 and senders 7 and 5, two have submitted and one has not.
  const figures = ({ id: templateId }: Stored<Template>, members: number[], sent = senders(templateId)) => ({
    submitPeopleQuantity: sent.size,
    noSubmitPeopleQuantity: members.filter(userId => !sent.has(userId)).length,
    submitRecordQuantity: records.count({ templateId }),
  })

  // Having created a form is not enough: the creator must still have a place in the organization.
  // Otherwise only the right to manage the branch counts.
  const isOver = ({ creatorId, organizationId, partyBuildingType }: Template, userId: UserId) =>
    (creatorId === userId && !!staff.membership(userId, organizationId)) ||
    manages(userId, organizationId, partyBuildingType)
  // Lets the sender and whoever is over the form read what belongs to a record. It relies on the
  // template still being there; nothing here removes one.
  files.readers.push((userId, id) => {
    const record = records.get(id)
    return record && (record.userId === userId || isOver(templates.get(record.templateId)!, userId))
  })
  const find = (id: GivenId) => templates.get(id) ?? refuse('表单不存在')
  /** For its creator and who runs the branch. */
  const open = ({ params, user }: Pick<Asked, 'params' | 'user'>) => {
    const template = find(params.id)
    return isOver(template, user.id) ? template : refuse('权限不足', codes.noRight)
  }

  const tell = (
    { id, name, type, creatorId, partyBuildingType, organizationId }: Stored<Template>,
    userIds: UserId[],
    isAgain = false,
  ) => {
    // The template's id is the link by which later calls withdraw, settle or refresh the notice.
    const about = {
      typeCode: 'NOTICE' as const,
      approvalType: type === 2 ? noticeTypes.courseForm : noticeTypes.form,
      name: `${isAgain ? '请尽快填写表单' : '您有新的表单需要填写'}：${name}`,
      linkId: id,
      organizationId,
      asks: true,
      params: { formTemplateName: name, creatorName: nameOf(creatorId), partyBuildingType, createTime: Date.now() },
    }
    if (isAgain) notices.remind(userIds, about)
    else notices.send(userIds, about, true)
  }

  /** Forms stand in lists by the name that they have now. */
  notices.withState(({ approvalType, linkId }) => {
    // Notices of other kinds get no state from here, as their link may be the id of something
    // else.
    const form =
      approvalType === noticeTypes.form || approvalType === noticeTypes.courseForm ? templates.get(linkId) : undefined
    return form && { formTemplateName: form.name }
  })

  /** By the form's own question: whatever else the phone says of it doesn't count. */
  const valueOf = ({ type }: FormQuestion, answer: Answer, userId: UserId) => {
    // An answer of the wrong shape is treated as none, not as an error; the check for required
    // questions catches it afterwards. Text sent for a question with several options, for example,
    // becomes an empty list.
    const several = Array.isArray(answer) ? answer : []
    if (type === fieldTypes.text) return typeof answer === 'string' ? answer : ''
    // A list is an object too but has no uid of its own, so it falls through to the empty string.
    if (type === fieldTypes.choice) return typeof answer === 'object' && 'uid' in answer ? answer.uid : ''
    // Each option once, in the order chosen: a, b, a becomes a, b. Entries without a uid are
    // dropped.
    if (type === fieldTypes.several) return [...new Set(several.flatMap(option => ('uid' in option ? option.uid : [])))]
    if (several.length > 9) refuse('最多上传9个文件')
    // The sender goes along because a file uploaded by somebody else must not be attached.
    return files
      .taken(
        several.filter(file => 'id' in file),
        userId,
      )
      .map(file => ({ ...file, uuid: String(file.id) }))
  }

  serve(cloudDiskApi, formBodies, {
    addFormTemplate(asked) {
      const { name, content: questions, type = 1, partyBuildingType = first } = asked.body
      const organizationId = managed(asked, partyBuildingType, asked.body.organizationId)
      templates.add({
        name,
        questions,
        type,
        partyBuildingType,
        organizationId,
        creatorId: asked.user.id,
        createTime: nowText(),
      })
      return done('创建成功')
    },
    putFormTemplate(asked) {
      const template = open(asked)
      // Only the name can change. The questions stay as they were created, so answers by position
      // keep fitting them.
      const { id } = templates.change(template.id, { name: asked.changes(template).name ?? template.name })
      // After the change, since the notices take the form's name from the template.
      notices.touch(id)
      return done('修改成功')
    },
    /** One's own, and those whose creator runs the branch no more. */
    getFormTemplate(asked) {
      const { query, user } = asked
      const { type = 1, partyBuildingType = first } = query
      const organizationId = managed(asked, partyBuildingType, query.organizationId)
      const place = { organizationId, partyBuildingType, type }
      const creators = templates.values('creatorId', place)
      // Forms of a colleague who still manages the branch are left out. Once that colleague leaves
      // or is locked out, their forms show up for the remaining managers, so that somebody can go
      // on with them.
      const creatorId = creators.filter(id => id === user.id || !manages(id, organizationId, partyBuildingType))
      const { records: found, total } = templates.page(query, { ...place, creatorId }, '-id')
      const { present } = peopleOf({ organizationId })
      const row = (template: Stored<Template>) => {
        const members = present(template)
        return { ...rowOf(template), ...figures(template, members), isSetMember: members.length ? 1 : 0 }
      }
      return { records: found.map(row), total }
    },
    /** What still waits comes first: over the months it would sink below all that is done. */
    getFormTemplateMember({ query, user, here, belongs }) {
      const { type = 1, partyBuildingType = first } = query
      const organizationId = query.organizationId ? belongs(query.organizationId) : here()
      const sent = new Set(records.values('templateId', { userId: user.id }))
      // All matching forms are read, not one page, because the order below depends on what has
      // been answered and must be settled before the cut.
      const asked = templates.find({ id: fillers.recordsOf(user.id), organizationId, partyBuildingType, type }, '-id')
      // Both halves keep newest first: with 9 and 7 answered and 8 and 4 waiting, the order is 8,
      // 4, 9, 7.
      const { records: found, total } = pageOf(
        [...asked.filter(({ id }) => !sent.has(id)), ...asked.filter(({ id }) => sent.has(id))],
        query,
      )
      return {
        records: found.map(template => ({ ...rowOf(template), isSubmit: sent.has(template.id) ? 1 : 0 })),
        total,
      }
    },

    getFormMember(asked) {
      const template = open(asked)
      const { named, present } = peopleOf(template)
      return named(present(template))
    },
    putFormTemplateMember(asked) {
      const template = open(asked)
      const before = fillers.of(template.id)
      // A request that names no members leaves the list as it is.
      const { members = before } = asked.changes({ members: before })
      // The earlier list goes along so that fillers who are locked out just now aren't lost merely
      // because the sender's list lacks them.
      const { came, gone } = fillers.set(template.id, peopleAt(staff, template.organizationId).meant(members, before))
      // Only the difference matters: who is gone loses the notice and who is new gets one, while
      // the others notice nothing.
      notices.withdraw(template.id, gone)
      tell(template, came)
      return done('设置成功')
    },
    getStatisticsDetail(asked) {
      const template = open(asked)
      const { named, present } = peopleOf(template)
      const [members, sent] = [present(template), senders(template.id)]
      // Members present today come first, in the order of naming, then all other senders; the set
      // keeps the first place of each. Members 7, 8, 9 and senders 9, 7, 5 give 7, 9, 5.
      const inOrder = new Set([...members.filter(id => sent.has(id)), ...sent])
      return {
        ...figures(template, members, sent),
        submitMembers: named(inOrder),
        noSubmitMembers: named(members.filter(id => !sent.has(id))),
      }
    },
    remind(asked) {
      const template = open(asked)
      const sent = senders(template.id)
      const named = new Set(asked.body.members)
      // The request can only narrow the choice: whoever isn't a present filler, or has answered,
      // gets no reminder even when named.
      const late = peopleOf(template)
        .present(template)
        .filter(id => named.has(id) && !sent.has(id))
      tell(template, late, true)
      return done(late.length ? '提醒成功' : '暂无需要提醒的人员')
    },

    addFormRecord({ body, user }) {
      const template = find(body.formTemplateId)
      const { id: templateId, name, questions } = template
      if (!fillers.has(user.id, templateId)) refuse('您不是该表单的填写人员')
      // Answers are matched to questions by position alone, so a different number could put them
      // under the wrong ones.
      if (body.content.length !== questions.length) refuse('表单格式错误')
      const answers = answered(
        questions,
        Object.fromEntries(questions.map((question, at) => [at, valueOf(question, body.content[at].value, user.id)])),
      )
      // Checked on the converted values and the form's own isRequired, so neither a made-up option
      // nor a changed flag gets past it.
      if (answers.some(({ isRequired, value }) => isRequired && isMissing({ kind: 'lines' }, value))) refuse(unfinished)
      // Each submission is a new record, so one person may have several; earlier ones are not
      // replaced.
      records.add({ templateId, name, questions: answers, userId: user.id, createTime: nowText() })
      notices.settle(templateId, [user.id])
      return done('提交成功')
    },
    /** Who runs a form sees what all have sent, others their own. */
    getRecordListHistory({ query, user }) {
      const { formTemplateIds, creatorIds } = query
      // The length is checked because every is true for an empty list, which would open all
      // records to anybody. One form that the user isn't over is enough to fall back to their own
      // records.
      const isAll = formTemplateIds.length > 0 && formTemplateIds.every(id => isOver(find(id), user.id))
      // The filter by creator counts only for who runs all the forms asked for; undefined leaves
      // the people open.
      const userId = isAll ? (creatorIds.length ? creatorIds : undefined) : user.id
      const { records: found, total } = records.page(query, { templateId: formTemplateIds, userId }, '-id')
      // Of several people: each by their department.
      const writers = isAll
        ? new Map(
            peopleOf(find(formTemplateIds[0]))
              .named(found.map(({ userId }) => userId))
              .map(person => [person.userId, person]),
          )
        : undefined
      return {
        records: found.map(({ id, name, questions, userId, createTime }): FormRecord => ({
          id,
          name,
          content: JSON.stringify(questions),
          isSubmit: 1,
          creatorName: staff.accounts.get(userId)?.name ?? '',
          departmentName: writers?.get(userId)?.departmentName,
          createTime,
        })),
        total,
      }
    },
  })

  return { templates, records, fillers }
}
