import type { noticeBodies } from '~/model/bodies/staff'
import type { MessageTypeRecord, NoticeRecord } from '~/model/records/notices'
import type { BulletinRecord } from '~/model/records/staff'
import { get, type Page, post, put, remove, service } from './service'

interface Replies {
  querynotice: Page<MessageTypeRecord>
  querynoticelist: Page<NoticeRecord>
  querybulletin: Page<BulletinRecord>
  querybulletinlist: BulletinRecord
  /**
   * `open`: what the categories add up to. `here` and `elsewhere`: how many of the unread ones concern the user themselves, in this
   * and in their other companies.
   */
  getUnreadMessage: { unreadCount: number; open?: number; message: string; here?: number; elsewhere?: number }
}

/** Server notices and bulletins. */
export const noticeApi = service<Replies, typeof noticeBodies>({ loading: false, organization: false })({
  querynotice: get('message/type/list', 'query'),
  querynoticelist: get('message/notice/list', 'query'),
  delnotice: remove('message/notice/{id}'),
  delbatchmessage: remove('message/notice/batch/message/{id}'),
  // Asked whenever the messages show: their status line tells of a broken network.
  getUnreadMessage: get('message/notice/unread/count', 'query', { toast: false }),
  querybulletin: get('release/bulletin/list', 'query'),
  querybulletinlist: get('release/bulletin/detail/{id}'),
  bulletinliked: put('release/bulletin/liked/{id}'),
  bulletincancellike: put('release/bulletin/cancel/like/{id}'),
  delbulletin: remove('release/bulletin/{id}'),
  fbulletin: post('release/bulletin', 'body', { loading: true }),
  querysign: get('release/bulletin/sign', 'query'),
  delattachment: remove('attachment/{id}'),
})
