import { z } from 'zod'
import { noticeApi } from '~/model/api'
import { files, ids, maybeId, text } from '~/model/records/wire'
import { getDate } from '~/model/rules/days'
import type { Rooms } from '../../app'
import { type Asked, checked, done } from '../../core/http'
import { kind, type Stored } from '../../core/records'
import { codes, refuse } from '../../core/refusal'

interface Bulletin {
  organizationId: number
  userId: number
  title: string
  authorName: string
  content: string
  createTime: string
  attachments: { id: number; url: string; fileName: string; contentType: string; size: number }[]
  /** Who may read it. */
  visible: number[]
  liked: number[]
  reads: number
}
const manager = 'ROLE_GOVERNING_MANAGER'

/** What the company tells its people. */
export const serveBulletins = ({ office, serve }: Rooms) => {
  const { staff, store, notices, files: kept } = office
  const bulletins = kind<Bulletin>(store, 'bulletin', ['organizationId', 'visible[]'])

  const runs = (userId: number, organizationId: number) => staff.rolesOf(userId, organizationId).includes(manager)
  const open = ({ params, user }: Pick<Asked, 'params' | 'user'>) => {
    const bulletin = bulletins.get(params.id) ?? refuse('公告不存在', codes.notFound)
    const isReader = (bulletin.visible.includes(user.id) || bulletin.userId === user.id) && !!staff.membership(user.id, bulletin.organizationId)
    return isReader || runs(user.id, bulletin.organizationId) ? bulletin : refuse('公告不存在', codes.notFound)
  }
  const shown = ({ visible: _, liked, reads, ...bulletin }: Stored<Bulletin>, userId: number) => ({ ...bulletin, readNumber: reads, likeNumber: liked.length, ifLike: Number(liked.includes(userId)) })
  const like = (on: boolean) => (asked: Asked) => {
    const { id, liked } = open(asked)
    const others = liked.filter(other => other !== asked.user.id)
    bulletins.change(id, { liked: on ? [...others, asked.user.id] : others })
    return done(on ? '点赞成功' : '取消点赞成功')
  }

  serve(noticeApi, {
    querybulletin({ query, user, here }) {
      const organizationId = here()
      const { records, total } = bulletins.page(query, { organizationId, ...(runs(user.id, organizationId) ? {} : { visible: { has: user.id } }) }, '-id')
      return { records: records.map(record => shown(record, user.id)), total }
    },
    querybulletinlist: {
      writes: true,
      run(asked) {
        const bulletin = open(asked)
        return shown(bulletins.change(bulletin.id, { reads: bulletin.reads + 1 }), asked.user.id)
      },
    },
    bulletinliked: like(true),
    bulletincancellike: like(false),
    delbulletin(asked) {
      const bulletin = open(asked)
      if (!runs(asked.user.id, bulletin.organizationId)) refuse('权限不足', codes.noRight)
      bulletins.remove(bulletin.id)
      notices.withdraw(bulletin.id)
      return done('删除成功！')
    },
    fbulletin: checked(
      z.object({ organizationId: maybeId, title: text(200, '请输入标题'), authorName: text(100, '请输入作者'), content: text(50_000, '请输入公告内容'), visibleUserIds: ids, annexs: files }),
      ({ body, user, needs, here }) => {
        needs(manager)
        const organizationId = here()
        const { title, authorName, content, visibleUserIds, annexs } = body
        const attachments = kept.taken(annexs, user.id)
        const visible = visibleUserIds.filter(id => staff.membership(id, organizationId))
        const made = bulletins.add({ organizationId, userId: user.id, title, authorName, content, createTime: getDate(), attachments, visible, liked: [], reads: 0 })
        notices.send(visible, { typeCode: 'BULLETIN', name: title, linkId: made.id, organizationId, params: { title, content: content.slice(0, 200), authorName, createTime: Date.now() } })
        return done('发布成功', { id: made.id })
      },
    ),
  })
  return bulletins
}
