import { noticeApi } from '~/model/api'
import type { Rooms } from '../../app'
import { done } from '../../core/http'
import { categories, type Category, type Notice } from '../../core/notices'
import type { Where } from '../../core/records'
import { codes, refuse } from '../../core/refusal'

const isCategory = (code: string | undefined): code is Category => !!code && code in categories
const isProject = (code: Category) => /^(PROJECT|PROGRESS|PERSONNEL|ARCHIVES|FINANCIAL|CONTRACT|RISK|DAILY)APPROVAL$/.test(code)

export default ({ office, serve }: Rooms) => {
  const { notices } = office

  /** Notices of no organization are for the person, wherever they work. */
  const mine = (userId: number, organizationId?: string | number | null): Where<Notice> =>
    organizationId ? { userId, organizationId: [Number(organizationId), null] } : { userId }

  const own = (id: string, userId: number) => {
    const notice = notices.all.get(id)
    return notice?.userId === userId ? notice : refuse('通知不存在', codes.notFound)
  }

  serve(noticeApi, {
    querynotice({ user, query }) {
      const wanted = (Object.keys(categories) as Category[]).filter(code => query.type !== '1' || isProject(code) || code === 'SYSTEMNOTICE')
      const records = wanted.flatMap(code => {
        const here = { ...mine(user.id, query.organizationId), typeCode: code }
        const latest = notices.all.first(here, '-id')
        if (!latest) return []
        return [
          {
            id: notices.rowOf(user.id, code).id,
            code,
            name: categories[code],
            messageNumber: notices.all.count({ ...here, read: false }),
            messageName: latest.name,
            messageTime: latest.createTime,
          },
        ]
      })
      return { records, total: records.length }
    },

    querynoticelist: {
      slow: true,
      run({ user, query }) {
        const typeCode = query.typeCode
        if (!isCategory(typeCode)) return refuse('没有这类通知')
        const here = { ...mine(user.id, query.organizationId), typeCode }
        // Nothing else tells that they were seen.
        const unread = notices.all.find({ ...here, read: false })
        if (unread.length) office.atomic(() => notices.markRead(unread))
        const { records, total } = notices.all.page(query, here, '-id')
        return { records: records.map(notices.record), total }
      },
    },

    delnotice({ params, user }) {
      notices.all.remove(own(params.id, user.id).id)
      return done('删除成功')
    },

    delbatchmessage({ params, user, session }) {
      const row = notices.row(params.id)
      if (row?.userId !== user.id) return refuse('通知不存在', codes.notFound)
      // The user saw only those of the organization where they are.
      for (const notice of notices.all.find({ ...mine(user.id, session.organizationId), typeCode: row.code })) notices.all.remove(notice.id)
      return done('删除成功')
    },

    getUnreadMessage({ user, query }) {
      const unread = { ...mine(user.id, query.organizationId), read: false }
      return { unreadCount: notices.all.count(unread), message: notices.all.first(unread, '-id')?.name ?? '' }
    },
  })
}
