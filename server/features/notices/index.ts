import { noticeApi } from '~/model/api'
import type { Rooms } from '../../core/rooms'
import { done } from '../../core/http'
import { categories, type Category } from '../../core/notices'
import { codes, refuse } from '../../core/refusal'

const isCategory = (code: string | undefined): code is Category => !!code && code in categories
const isProject = (code: Category) => /^(PROJECT|PROGRESS|PERSONNEL|ARCHIVES|FINANCIAL|CONTRACT|RISK|DAILY)APPROVAL$/.test(code)

export default ({ office, serve }: Rooms) => {
  const { notices } = office

  const own = (id: string, userId: number) => notices.get(id, userId) ?? refuse('通知不存在', codes.notFound)

  serve(noticeApi, {
    querynotice({ user, query }) {
      const records = notices
        .categories(user.id, query.organizationId)
        .filter(({ code }) => query.type !== '1' || isProject(code) || code === 'SYSTEMNOTICE' || code === 'NOTICE')
        .map(({ code, latest, unread }) => ({
          id: notices.rowOf(user.id, code).id,
          code,
          name: categories[code],
          messageNumber: unread,
          messageName: latest.name,
          messageTime: latest.createTime,
        }))
      return { records, total: records.length }
    },

    querynoticelist({ user, query }) {
      const { typeCode, organizationId } = query
      if (!isCategory(typeCode)) return refuse('没有这类通知')
      // Nothing else tells that they were seen.
      notices.markRead(user.id, organizationId, typeCode)
      return notices.page(query, user.id, organizationId, typeCode)
    },

    delnotice({ params, user }) {
      notices.remove(own(params.id, user.id).id, user.id)
      return done('删除成功')
    },

    delbatchmessage({ params, user, session }) {
      const row = notices.row(params.id)
      if (row?.userId !== user.id) return refuse('通知不存在', codes.notFound)
      // The user saw only those of the organization where they are.
      notices.removeAll(user.id, session.organizationId, row.code)
      return done('删除成功')
    },

    getUnreadMessage({ user, query }) {
      const { n, id } = notices.unread(user.id, query.organizationId)
      return { unreadCount: n, message: id ? notices.get(id, user.id)!.name : '' }
    },
  })
}
