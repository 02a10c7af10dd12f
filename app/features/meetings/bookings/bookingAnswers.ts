import type { Id } from '~/model/api/service'
import { openPage } from '~/app/frame/pages'

/** Whoever booked may change it; to the others it is an entry of their plans. */
export const openBooking = ({ id, ifSelfCreate }: { id: Id; ifSelfCreate: number }) =>
  openPage('/subpkgRoomClient/pages/boardroom/scheduledetail', {
    id,
    typeCode: ifSelfCreate ? 'MEETINGROOM' : 'ITINERARY',
  })

/** Whoever answers, and how it reads. */
export const answers = [
  { text: '已接受', look: 'good' },
  { text: '待定', look: 'wait' },
  { text: '已拒绝', look: 'bad' },
]

/** The organizer comes first. */
export const inOrder = <T extends { ifOrganizer: number }>(people: T[]) =>
  people.toSorted((one, other) => Number(other.ifOrganizer === 1) - Number(one.ifOrganizer === 1))
