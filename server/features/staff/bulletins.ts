import { noticeApi } from '~/model/api'
import { noticeBodies } from '~/model/bodies/staff'
import type { OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import type { Store } from '../../core/data/database'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { type Kind, kind, type Stored } from '../../core/data/records'
import { codes, refuse, refuseWithout } from '../../core/refusal'

interface Bulletin {
  organizationId: OrganizationId
  userId: UserId
  title: string
  authorName: string
  content: string
  createTime: string
  attachments: { id: number; url: string; fileName: string; contentType: string; size: number }[]
  /** Who may read it: people, or `everybody`. */
  visible: number[]
}
/** Also those who come later. */
export const everybody = 0
const manager = 'ROLE_GOVERNING_MANAGER'

/** Thousands read a bulletin at once: it stays as it is, what they do is counted beside it. */
const openReadings = (store: Store, bulletins: Kind<Bulletin>) => {
  const { query } = store
  const it = {
    read: (id: number, times = 1) =>
      void query(
        'INSERT INTO bulletin_read VALUES (?, ?) ON CONFLICT DO UPDATE SET times = times + excluded.times',
      ).run(id, times),
    like: (userId: UserId, id: RecordId) =>
      void query('INSERT OR IGNORE INTO bulletin_like VALUES (?, ?)').run(id, userId),
    unlike: (userId: UserId, id: RecordId) =>
      void query('DELETE FROM bulletin_like WHERE bulletin = ? AND userId = ?').run(id, userId),
    of: (userId: UserId, id: RecordId) => ({
      readNumber: query<{ times: number }>('SELECT times FROM bulletin_read WHERE bulletin = ?').get(id)?.times ?? 0,
      likeNumber: query<{ n: number }>('SELECT count(*) n FROM bulletin_like WHERE bulletin = ?').get(id)!.n,
      ifLike: query('SELECT 1 FROM bulletin_like WHERE bulletin = ? AND userId = ?').get(id, userId) ? 1 : 0,
    }),
    remove(id: number) {
      for (const table of ['bulletin_read', 'bulletin_like']) query(`DELETE FROM ${table} WHERE bulletin = ?`).run(id)
    },
  }
  store.steps([
    {
      name: 'bulletin readings',
      run(sql) {
        sql.exec(`CREATE TABLE bulletin_read (bulletin INTEGER PRIMARY KEY, times INTEGER NOT NULL);
                  CREATE TABLE bulletin_like (bulletin INTEGER NOT NULL, userId INTEGER NOT NULL, PRIMARY KEY (bulletin, userId)) WITHOUT ROWID;`)
        for (const bulletin of bulletins.find()) {
          const { id, liked = [], reads = 0 } = bulletin as typeof bulletin & { liked?: number[]; reads?: number }
          it.read(id, reads)
          for (const userId of liked) it.like(userId, id)
          bulletins.change(id, { liked: undefined, reads: undefined } as object)
        }
      },
    },
  ])
  return it
}

/** What the company tells its people. */
export const serveBulletins = ({ office, serve }: FeatureContext) => {
  const { staff, store, notices, files: kept } = office
  const bulletins = kind<Bulletin>(store, 'bulletin', ['organizationId', 'visible[]'])
  const readings = openReadings(store, bulletins)

  const runs = (userId: UserId, organizationId: OrganizationId) =>
    staff.rolesOf(userId, organizationId).includes(manager)
  const mayRead = ({ visible, userId: author, organizationId }: Bulletin, userId: UserId) =>
    ((visible.some(id => id === userId || id === everybody) || author === userId) &&
      !!staff.membership(userId, organizationId)) ||
    runs(userId, organizationId)
  kept.readers.push((userId, id) => {
    const bulletin = bulletins.get(id)
    return bulletin && mayRead(bulletin, userId)
  })
  const open = ({ params, user }: Pick<Asked, 'params' | 'user'>) => {
    const bulletin = bulletins.get(params.id)
    return bulletin && mayRead(bulletin, user.id) ? bulletin : refuse('公告不存在', codes.notFound)
  }
  const shown = ({ visible: _, ...bulletin }: Stored<Bulletin>, userId: UserId) => ({
    ...bulletin,
    ...readings.of(userId, bulletin.id),
  })
  const like = (on: boolean) => (asked: Asked) => {
    readings[on ? 'like' : 'unlike'](asked.user.id, open(asked).id)
    return done(on ? '点赞成功' : '取消点赞成功')
  }

  serve(noticeApi, noticeBodies, {
    querybulletin({ query, user, here }) {
      const organizationId = here()
      const { records, total } = bulletins.page(
        query,
        { organizationId, ...(runs(user.id, organizationId) ? {} : { visible: { has: [user.id, everybody] } }) },
        '-id',
      )
      return { records: records.map(record => shown(record, user.id)), total }
    },
    querybulletinlist: {
      writes: true,
      run(asked) {
        const bulletin = open(asked)
        readings.read(bulletin.id)
        notices.readElsewhere(asked.user.id, bulletin.id)
        return shown(bulletin, asked.user.id)
      },
    },
    bulletinliked: like(true),
    bulletincancellike: like(false),
    delbulletin(asked) {
      const bulletin = open(asked)
      if (!runs(asked.user.id, bulletin.organizationId)) refuseWithout(manager)
      bulletins.remove(bulletin.id)
      readings.remove(bulletin.id)
      notices.withdraw(bulletin.id)
      kept.removeUnshown(bulletin.attachments)
      return done('删除成功！')
    },
    fbulletin: {
      role: manager,
      run: ({ body, user, here }) => {
        const organizationId = here()
        const { title, authorName, content, visibleUserIds, departmentIds, annexs, chosenAt = Infinity } = body
        const attachments = kept.taken(annexs, user.id)
        const colleagues = new Set(staff.memberships.values('userId', { organizationId }))
        const readers = new Set(visibleUserIds.filter(id => colleagues.has(id)))
        const isForAll =
          staff.departments.ids({ parentId: organizationId }).every(id => departmentIds.includes(id)) &&
          staff.people(organizationId).every(it => readers.has(it.userId) || it.joined > chosenAt)
        const made = bulletins.add({
          organizationId,
          userId: user.id,
          title,
          authorName,
          content,
          createTime: nowText(),
          attachments,
          visible: isForAll ? [everybody] : [...readers],
        })
        notices.send(readers, {
          typeCode: 'BULLETIN',
          name: title,
          asks: false,
          linkId: made.id,
          organizationId,
          params: { title, content: content.slice(0, 200), authorName, createTime: Date.now() },
        })
        return done('发布成功', { id: made.id })
      },
    },
  })
  return { bulletins, readings }
}
