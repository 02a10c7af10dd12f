import type { Pages } from '~/app/pages'

export default {
  '/subpkgRoomClient/pages/boardroom/boardroom': () => import('./rooms/RoomsPage.vue'),
  '/subpkgRoomClient/pages/boardroom/meetdetail': () => import('./rooms/SlotsPage.vue'),
  '/subpkgRoomClient/pages/boardroom/managermeet': () => import('./rooms/ManagePage.vue'),
  '/subpkgRoomClient/pages/boardroom/creatmeet': () => import('./rooms/RoomForm.vue'),
  '/subpkgRoomClient/pages/boardroom/myschedule': () => import('./bookings/MinePage.vue'),
  '/subpkgRoomClient/pages/boardroom/scheduledetail': () => import('./bookings/BookingPage.vue'),
  '/subpkgRoomClient/pages/boardroom/peopledetail': () => import('./bookings/ParticipantsPage.vue'),
  '/subpkgRoomClient/pages/boardroom/roomschedule': () => import('./bookings/BookingForm.vue'),
  '/subpkgRoomClient/pages/invitmeet/invitmeetList': () => import('./invitations/ListPage.vue'),
  '/subpkgRoomClient/pages/invitmeet/invitedAll': () => import('./invitations/AllPage.vue'),
  '/subpkgRoomClient/pages/invitmeet/invitmeet': () => import('./invitations/InvitationPage.vue'),
} satisfies Pages
