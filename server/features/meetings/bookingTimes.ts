import { nowText, dayOf } from '~/model/rules/dates'
import { type Booked, bookedOn, spanOn } from '~/model/rules/meetingTimes'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { type Booking, type Books, openBooks } from './storedBookings'
import { askedTime, refuseTaken } from './takenRooms'

/** When a room can be had, and what becomes of a booking whose time or place is another one. */
const bookingTimes = (it: Books) => {
  const { rooms, whereIs, isClosed } = it
  /** What an application asks for; whoever agrees late still finds the rest of the time of use. */
  const wanted = (application: Filed) => {
    const room = rooms.get(application.meetingRoomId)
    if (!room || room.removed || room.organizationId !== application.organizationId)
      return refuse('会议室不存在，请重新选择')
    if (room.status) refuse(`${room.name}已停用，请重新选择`)
    const { day, span = refuse('预定时间填写有误') } = askedTime(application)
    return { room, day, span, booked: bookedOn(day, span) }
  }
  return {
    effect: {
      until(application: Filed) {
        const { day, span } = askedTime(application)
        return span ? bookedOn(day, span).meetingEndTime : ''
      },
      check(application: Filed) {
        const { room, day, span, booked } = wanted(application)
        const isNew = !('id' in application)
        if (isNew && paramOf(application, 'meetingRoom') !== room.name) refuse('会议室信息已变更，请重新选择')
        if (isNew && Number(paramOf(application, 'pepoleCount')) > room.containNumber) refuse('参会人数超限')
        if ((isNew ? booked.meetingStartTime : booked.meetingEndTime) <= nowText()) refuse('预定时间已过，请重新选择')
        refuseTaken(it, { roomId: room.id, day, span })
      },
      apply(application: Stored<Filed>) {
        const { room, booked } = wanted(application)
        it.book({ roomId: room.id, organizationId: room.organizationId, userId: application.userId, ...booked })
      },
    },
    /** Where an edited booking is. One that has left its closed room stays elsewhere as long as it names a place. */
    placed(booking: Stored<Booking>, location = whereIs(booking).location): Pick<Booking, 'location' | 'isElsewhere'> {
      const { roomId, isElsewhere } = booking
      if (location === whereIs(booking).location) return { location: booking.location, isElsewhere }
      const isAway = isElsewhere || isClosed(rooms.get(roomId)!)
      return { location, isElsewhere: (isAway && !!location) || undefined }
    },
    /** The times of an edited booking, when its room can be had then, or it needs none. */
    moved(
      booking: Stored<Booking>,
      { isElsewhere }: Pick<Booking, 'isElsewhere'>,
      { meetingStartTime: start, meetingEndTime: end }: Booked,
    ): Booked {
      const { roomId, meetingStartTime, meetingEndTime } = booking
      const isMoved = start !== meetingStartTime || end !== meetingEndTime
      const times = { meetingStartTime: start, meetingEndTime: end }
      const day = dayOf(start)
      const span = spanOn(day, times)
      if (isMoved) {
        const room = rooms.get(roomId)!
        if (!isElsewhere && isClosed(room)) refuse(`${room.name}已停用，请取消预定后另选会议室`)
        if (span.from >= span.to) refuse('会议开始时间需小于结束时间！')
        if (span.to > 1440 || span.from % 30 || span.to % 30) refuse('会议时间填写有误')
        // A meeting under way may last longer.
        if ((start === meetingStartTime ? end : start) <= nowText()) refuse('预定时间已过，请重新选择')
      }
      if (!isElsewhere && (isMoved || booking.isElsewhere)) refuseTaken(it, { roomId, day, span, own: booking.id })
      return times
    },
  }
}

export const openBookings = (office: Parameters<typeof openBooks>[0]) => {
  const books = openBooks(office)
  return { ...books, ...bookingTimes(books) }
}
export type Bookings = ReturnType<typeof openBookings>
