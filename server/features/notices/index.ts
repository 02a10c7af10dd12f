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
  const mine = (userId: number, organizationId?: string | number | null): Where<Notice>[] =>
    organizationId ? [{ userId, organizationId: Number(organizationId) }, { userId, organizationId: null }] : [{ userId }]

  const own = (id: string, userId: number) => {
    const notice = notices.all.get(id)
    return notice?.userId === userId ? notice : refuse('通知不存在', codes.notFound)
  }

  serve(noticeApi, {
    querynotice({ user, query }) {
      const wanted = (Object.keys(categories) as Category[]).filter(code => query.type !== '1' || isProject(code) || code === 'SYSTEMNOTICE')
      const records = wanted.flatMap(code => {
        const parts = mine(user.id, query.organizationId).map(where => ({ ...where, typeCode: code }))
        const latest = parts
          .map(where => notices.all.first(where, '-id'))
          .filter(notice => notice !== undefined)
          .sort((a, b) => b.id - a.id)[0]
        if (!latest) return []
        return [
          {
            id: notices.rowOf(user.id, code).id,
            code,
            name: categories[code],
            messageNumber: parts.reduce((sum, where) => sum + notices.all.count({ ...where, read: false }), 0),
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
        const size = Number(query.pageSize ?? 10)
        const from = (Number(query.pageNumber ?? 1) - 1) * size
        const found = mine(user.id, query.organizationId)
          .flatMap(where => notices.all.find({ ...where, typeCode }, '-id'))
          .sort((a, b) => b.id - a.id)
        // Nothing else tells that they were seen.
        office.atomic(() => notices.markRead(found))
        return { records: (size < 0 ? found : found.slice(from, from + size)).map(notices.record), total: found.length }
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
      for (const where of mine(user.id, session.organizationId))
        for (const notice of notices.all.find({ ...where, typeCode: row.code })) notices.all.remove(notice.id)
      return done('删除成功')
    },

    getUnreadMessage({ user, query }) {
      const parts = mine(user.id, query.organizationId).map(where => ({ ...where, read: false }))
      const latest = parts
        .map(where => notices.all.first(where, '-id'))
        .filter(notice => notice !== undefined)
        .sort((a, b) => b.id - a.id)[0]
      return { unreadCount: parts.reduce((sum, where) => sum + notices.all.count(where), 0), message: latest?.name ?? '' }
    },
  })
}
