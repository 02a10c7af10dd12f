import type { meetingBodies } from '~/model/bodies/meetings'
import type {
  BookingDetail,
  BookingParticipant,
  BookingRecord,
  InvitationDetail,
  InvitationRecord,
  MeetingRoom,
  RoomSchedule,
} from '~/model/records/meetings'
import { type Elsewhere, get, type Page, post, put, remove, service } from './service'

interface Replies {
  getmeetList: MeetingRoom[]
  querymeet: Page<MeetingRoom>
  meetdetail: MeetingRoom & { roomSchedules: RoomSchedule[] }
  queryschedule: Page<BookingRecord>
  /** null: there is no such booking any more. */
  scheduledetail: BookingDetail | null
  queryscheduleuser: BookingParticipant[]
  myJoinInvitation: Page<InvitationRecord>
  myInvitation: Page<InvitationRecord>
  invitationAll: Page<InvitationRecord>
  invitationDetail: InvitationDetail
}

/** Meeting rooms, bookings, participants and invitations. */
export const meetingApi = service<Replies, typeof meetingBodies & Elsewhere<'addschedule'>>({
  loading: false,
  organization: false,
})({
  getmeetList: get('meeting/room', 'query'),
  getmeetById: get('meeting/room/params', 'query'),
  createmeet: post('meeting/room', 'body'),
  putmeet: put('meeting/room/{id}', 'body'),
  querymeet: get('meeting/room/list', 'query'),
  disablemeet: put('meeting/room/disable/{id}'),
  enablemeet: put('meeting/room/enable/{id}'),
  delmeet: remove('meeting/room/{id}'),
  meetdetail: get('meeting/room/detail/{id}', 'query'),
  addschedule: post('meeting/room/schedule', 'body'),
  queryname: get('user/person'),
  scheduledetail: get('meeting/room/schedule/detail/{id}'),
  putschedule: put('meeting/room/schedule/{id}', 'body'),
  queryschedule: get('meeting/room/schedule/list', 'query'),
  delschedule: remove('meeting/room/schedule/{id}'),
  putscheduleuser: put('meeting/room/schedule/partake/user/{id}', 'body'),
  queryscheduleuser: get('meeting/room/schedule/partake/user/{id}'),
  acceptschedule: put('meeting/room/schedule/accepted/{id}'),
  pendschedule: put('meeting/room/schedule/pending/{id}'),
  refuseschedule: put('meeting/room/schedule/refuse/{id}'),
  deluserschedule: remove('meeting/room/schedule/user/{id}'),
  addInvitation: post('meeting/invitation', 'body', { loading: true }),
  myJoinInvitation: get('meeting/invitation/join', 'query', { loading: true }),
  myInvitation: get('meeting/invitation/me', 'query', { loading: true }),
  invitationAll: get('meeting/invitation/list', 'query', { loading: true }),
  invitationDetail: get('meeting/invitation/detail/{id}', { loading: true }),
  invitationPass: put('meeting/pass', 'body', { loading: true }),
  invitationRefuse: put('meeting/refuse', 'body', { loading: true }),
  invitationRevoke: put('meeting/revoke/{id}', { loading: true }),
})
