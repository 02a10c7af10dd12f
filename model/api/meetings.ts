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
import { type Page, service } from './service'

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
export const meetingApi = service<Replies, typeof meetingBodies>()('LO', {
  getmeetList: 'GET meeting/room ?',
  getmeetById: 'GET meeting/room/params ?',
  createmeet: 'POST meeting/room body',
  putmeet: 'PUT meeting/room/{id} body',
  querymeet: 'GET meeting/room/list ?',
  disablemeet: 'PUT meeting/room/disable/{id}',
  enablemeet: 'PUT meeting/room/enable/{id}',
  delmeet: 'DELETE meeting/room/{id}',
  meetdetail: 'GET meeting/room/detail/{id} ?',
  addschedule: 'POST meeting/room/schedule body',
  queryname: 'GET user/person',
  scheduledetail: 'GET meeting/room/schedule/detail/{id}',
  putschedule: 'PUT meeting/room/schedule/{id} body',
  queryschedule: 'GET meeting/room/schedule/list ?',
  delschedule: 'DELETE meeting/room/schedule/{id}',
  putscheduleuser: 'PUT meeting/room/schedule/partake/user/{id} body',
  queryscheduleuser: 'GET meeting/room/schedule/partake/user/{id}',
  acceptschedule: 'PUT meeting/room/schedule/accepted/{id}',
  pendschedule: 'PUT meeting/room/schedule/pending/{id}',
  refuseschedule: 'PUT meeting/room/schedule/refuse/{id}',
  deluserschedule: 'DELETE meeting/room/schedule/user/{id}',
  addInvitation: 'O: POST meeting/invitation body',
  myJoinInvitation: 'O: GET meeting/invitation/join ?',
  myInvitation: 'O: GET meeting/invitation/me ?',
  invitationAll: 'O: GET meeting/invitation/list ?',
  invitationDetail: 'O: GET meeting/invitation/detail/{id}',
  invitationPass: 'O: PUT meeting/pass body',
  invitationRefuse: 'O: PUT meeting/refuse body',
  invitationRevoke: 'O: PUT meeting/revoke/{id}',
})
