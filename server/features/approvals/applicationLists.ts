import { applicationApi } from '~/model/api'
import { applications, kindOf } from '~/model/rules/applicationForms'
import { readMoment } from '~/model/rules/dates'
import { fieldTypes } from '~/model/rules/templateFields'
import type { FeatureContext } from '../../core/featureContext'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Where } from '../../core/data/records'
import { applicationBodies } from '~/model/bodies/applications'
import type { UserId } from '~/model/records/ids'
import { inTurn, pending } from '~/model/rules/decisionStates'
import { isFoundBy, wordsIn } from '~/model/rules/nameSearch'
import type { Applications } from './applicationChains'
import type { ShownApplications } from './shownApplication'

/** What somebody has filed, has to decide, has decided, or reads along. */
export const serveApplicationLists = (
  { office: { staff }, serve }: FeatureContext,
  { records }: Applications,
  { shown }: ShownApplications,
) => {
  /** Each word means people or a kind: a surname may occur in one, such as 付 in 付款. */
  const sought = (keyword: string, among: number[], list: Where<Filed>): Where<Filed> => {
    const userId = among.length > 1 ? among : among[0]
    if (!keyword) return { userId }
    const applicants = among.length ? among : records.values('userId', list)
    const peopleBy = (text: string) =>
      staff.accounts.some(applicants).flatMap(it => (isFoundBy([it.name], text) ? it.id : []))
    const [kinds, others] = [true, false].map(isKind =>
      wordsIn(keyword)
        .filter(word => applications.some(({ name }) => name.includes(word)) === isKind)
        .join(' '),
    )
    if (!kinds) return { userId: peopleBy(keyword) }
    return {
      userId,
      either: [{ userId: peopleBy(keyword) }, { name: { like: kinds }, userId: others ? peopleBy(others) : undefined }],
    }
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
  ): Where<Filed> => {
    const found = sought(keyword, applicationUserIds, list)
    return {
      ...(applicationType.some(Boolean) ? { applicationType } : {}),
      jobCategory: jobCategory || undefined,
      ...(status.length ? { status } : {}),
      ...found,
      ...(startDate || endDate ? { createTime: { from: startDate, to: endDate } } : {}),
      ...list,
      either: found.either?.flatMap(way => (list.either ?? [{}]).map(other => ({ ...way, ...other }))) ?? list.either,
    }
  }

  const list = (
    query: Parameters<typeof records.page>[0],
    where: Where<Filed>,
    userId: UserId,
    { order = '-id' } = {},
  ) => {
    const { records: found, total } = records.page(query, where, order)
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

  serve(applicationApi, applicationBodies, {
    /** What waits for this user, whoever asked first before the others; or what they have decided. */
    audit: ({ query, user }) => {
      const isOpen = query.result.some(result => result === pending || result === inTurn)
      const where = isOpen ? { turn: { has: user.id }, status: pending } : { acted: { has: user.id } }
      const heard = staff.heardIn(user.id, query.organizationId, !isOpen)
      return list(query, filtered(query, { ...where, ...heard }), user.id, { order: isOpen ? 'id' : '-id' })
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
  })
}
