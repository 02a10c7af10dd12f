/*
 * Registers the pages for meeting rooms, bookings and invitations: their queries, titles and
 * components. Queries feeds the common Addresses type through module augmentation, so openPage
 * calls and notice targets are checked against it, and the default export gives each address its
 * component. A second augmentation names the data that the room pages hand over as page work.
 */
import type { Id } from '~/model/api/service'
import type { MeetingRoom, MeetTimeSelection } from '~/model/records/meetings'
import type { NoQuery } from '~/app/frame/pages'
import type { ForPage } from '~/app/frame/pageWork'
import type { PagesOf, Tool } from '~/app/pages'

/**
 * Opens a room on one day. The optional marks are literal types, so they are either given with
 * that one value or left out.
 */
interface RoomDay extends ForPage {
  id: Id
  name: string
  dates: string
  today: number
  /** 1: an application asks for the hours. */
  isApprover?: 1
  ismeet?: true
}
/** ITINERARY is only to be looked at. */
interface Booking {
  /**
   * The same query serves the booking and its participants.
   */
  id: Id
  /**
   * openBooking sends MEETINGROOM to whoever booked and ITINERARY to others; a notice passes on
   * its own typeCode.
   */
  typeCode: string
}

/**
 * In the last entry `type` is the number of the list the invitation is seen from: notices send 1
 * (joined) to an invitee and 2 (sent) to the inviter, as numbered in invitations.ts.
 */
interface Queries {
  '/subpkgRoomClient/pages/boardroom/boardroom': Tool
  '/subpkgRoomClient/pages/boardroom/meetdetail': RoomDay
  '/subpkgRoomClient/pages/boardroom/managermeet': NoQuery
  '/subpkgRoomClient/pages/boardroom/creatmeet': { isput?: boolean; itemmeet?: MeetingRoom }
  '/subpkgRoomClient/pages/boardroom/myschedule': NoQuery
  '/subpkgRoomClient/pages/boardroom/scheduledetail': Booking
  '/subpkgRoomClient/pages/boardroom/peopledetail': Booking
  '/subpkgRoomClient/pages/boardroom/roomschedule': { data: MeetTimeSelection }
  '/subpkgRoomClient/pages/invitmeet/invitmeetList': Tool
  '/subpkgRoomClient/pages/invitmeet/invitedAll': NoQuery
  '/subpkgRoomClient/pages/invitmeet/invitmeet': { isDetail?: 1; type?: number; id?: Id }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}
/**
 * Adds a key to the shared PageWork type, so that its value is typed as a MeetTimeSelection
 * wherever the key is used.
 */
declare module '~/app/frame/pageWork' {
  interface PageWork {
    /** The half hours that were chosen for an application. */
    approverMeetTime: MeetTimeSelection
  }
}

/**
 * `satisfies` compares the addresses with Queries while the table keeps its exact type. The pages
 * for a booking and its participants have an empty title here, as the same address serves both
 * kinds of Booking.
 */
export default {
  '/subpkgRoomClient/pages/boardroom/boardroom': ['会议室', () => import('./rooms/RoomsPage.vue')],
  '/subpkgRoomClient/pages/boardroom/meetdetail': ['会议室详情', () => import('./rooms/RoomDayPage.vue')],
  '/subpkgRoomClient/pages/boardroom/managermeet': ['管理会议室', () => import('./rooms/ManageRoomsPage.vue')],
  '/subpkgRoomClient/pages/boardroom/creatmeet': ['创建会议室', () => import('./rooms/RoomForm.vue')],
  '/subpkgRoomClient/pages/boardroom/myschedule': ['我的预定', () => import('./bookings/OwnBookingsPage.vue')],
  '/subpkgRoomClient/pages/boardroom/scheduledetail': ['', () => import('./bookings/BookingPage.vue')],
  '/subpkgRoomClient/pages/boardroom/peopledetail': ['', () => import('./bookings/ParticipantsPage.vue')],
  '/subpkgRoomClient/pages/boardroom/roomschedule': ['会议室预定', () => import('./bookings/ChangeBookingForm.vue')],
  '/subpkgRoomClient/pages/invitmeet/invitmeetList': [
    '会议邀请列表',
    () => import('./invitations/InvitationsPage.vue'),
    { look: 'white' },
  ],
  '/subpkgRoomClient/pages/invitmeet/invitedAll': [
    '会议邀请列表',
    () => import('./invitations/AllInvitationsPage.vue'),
  ],
  '/subpkgRoomClient/pages/invitmeet/invitmeet': ['会议邀请', () => import('./invitations/InvitationPage.vue')],
} satisfies PagesOf<Queries>
