import { noticeApi } from '~/model/api'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { noticeCategories } from '~/model/rules/noticeTypes'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { type Category, morning } from '../../core/notices/notices'
import { codes, refuse } from '../../core/refusal'
import { readNotices } from './demo'

const isCategory = (code: string | undefined): code is Category => !!code && Object.hasOwn(noticeCategories, code)

export default ({ office, serve }: FeatureContext) => {
  const { notices } = office

  const own = (userId: UserId, id: string) => notices.get(userId, id) ?? refuse('通知不存在', codes.notFound)

  office.scheduledJobs.at('notices of the night', {
    run: span => daysAt(morning, span).forEach(notices.tellOfNight),
  })

  serve(noticeApi, {
    querynotice: {
      anybody: true,
      run({ user, query }) {
        const records = notices.categories(user.id, query.organizationId).map(({ code, latest, count }) => ({
          id: notices.rowOf(user.id, query.organizationId, code).id,
          code,
          name: noticeCategories[code],
          messageNumber: count,
          messageName: notices.title(latest),
          messageTime: latest.createTime,
        }))
        return { records, total: records.length }
      },
    },

    querynoticelist: {
      anybody: true,
      run({ user, query }) {
        const { typeCode, organizationId } = query
        if (!isCategory(typeCode)) return refuse('没有这类通知')
        const found = notices.page(user.id, organizationId, typeCode, query)
        // Nothing else tells that they were seen.
        notices.markRead(user.id, organizationId, typeCode, query)
        return found
      },
    },

    delnotice: {
      anybody: true,
      run({ params, user }) {
        const notice = own(user.id, params.id)
        if (notices.stays(notice)) refuse('请先同意或拒绝，再删除')
        notices.remove(user.id, notice.id)
        return done('删除成功')
      },
    },

    delbatchmessage: {
      anybody: true,
      run({ params, user, session }) {
        const row = notices.row(params.id)
        if (row?.userId !== user.id) return refuse('通知不存在', codes.notFound)
        // The user saw only those of one place; another window may have gone on to the next.
        notices.removeAll(user.id, row.organizationId ?? session.organizationId, row.code)
        return done('删除成功')
      },
    },

    getUnreadMessage: {
      anybody: true,
      run({ user, query }) {
        const { n, id } = notices.unread(user.id, query.organizationId)
        const counted = notices.counted(user.id)
        const isHere = (place: unknown) => !!place && String(place) === query.organizationId
        const sum = (places: (OrganizationId | null)[]) =>
          places.reduce((sum: number, place) => sum + (counted.get(place) ?? 0), 0) || undefined
        const places = office.staff.organizationsOf(user.id).map(({ id }) => id)
        return {
          unreadCount: n,
          open: [...notices.open(user.id, query.organizationId).values()].reduce((sum, count) => sum + count, 0),
          message: id ? notices.title(notices.get(user.id, id)!) : '',
          here: sum([null, ...places.filter(isHere)]),
          elsewhere: sum(places.filter(place => !isHere(place))),
        }
      },
    },
  })

  office.demo.scenes.notices = past => readNotices(office, past)
}
