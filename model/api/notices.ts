import type { MessageTypeRecord, NoticeRecord } from '~/model/records/notices'
import type { BulletinRecord } from '~/model/records/staff'
import { type Page, service } from './service'

interface Replies {
  querynotice: Page<MessageTypeRecord>
  querynoticelist: Page<NoticeRecord>
  querybulletin: Page<BulletinRecord>
  querybulletinlist: BulletinRecord
  getUnreadMessage: { unreadCount: number; message: string }
}

/** Server notices and bulletins. */
export const noticeApi = service<Replies>()('LO', {
  querynotice: 'GET message/type/list ?',
  querynoticelist: 'GET message/notice/list ?',
  delnotice: 'DELETE message/notice/{id}',
  delbatchmessage: 'DELETE message/notice/batch/message/{id}',
  // Asked whenever the messages show: their status line tells of a broken network.
  getUnreadMessage: 'LOT: GET message/notice/unread/count ?',
  querybulletin: 'GET release/bulletin/list ?',
  querybulletinlist: 'GET release/bulletin/detail/{id}',
  bulletinliked: 'PUT release/bulletin/liked/{id}',
  bulletincancellike: 'PUT release/bulletin/cancel/like/{id}',
  delbulletin: 'DELETE release/bulletin/{id}',
  fbulletin: 'O: POST release/bulletin body',
  querysign: 'GET release/bulletin/sign ?',
  delattachment: 'DELETE attachment/{id}',
})
