import { nowText, dayOf } from '~/model/rules/dates'
import { type Booked, bookedOn, readSpan, spanOn } from '~/model/rules/meetingTimes'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { type Booking, type Books, openBooks } from './storedBookings'
import { refuseTaken } from './takenRooms'

/** When a room can be had, and what becomes of a booking whose time or place is another one. */
const bookingTimes = (it: Books) => {
  const { rooms, whereIs, isClosed } = it
  const askedDay = (application: Filed) =>
    new Date(Number(paramOf(application, 'scheduleDate'))).toISOString().slice(0, 10)
  /** What an application asks for; whoever agrees late still finds the rest of the time of use. */
  const wanted = (application: Filed) => {
    const room = rooms.get(application.meetingRoomId)
    if (!room || room.removed || room.organizationId !== application.organizationId)
      return refuse('会议室不存在，请重新选择')
    if (room.status) refuse(`${room.name}已停用，请重新选择`)
    const day = askedDay(application)
    const span = readSpan(paramOf(application, 'scheduleTime')) ?? refuse('预定时间填写有误')
    return { room, day, span, booked: bookedOn(day, span) }
  }
  return {
    effect: {
      until(application: Filed) {
        const span = readSpan(paramOf(application, 'scheduleTime'))
        return span ? bookedOn(askedDay(application), span).meetingEndTime : ''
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
    /** Where an edited booking is, with its room or without. */
    placed(booking: Stored<Booking>, location = whereIs(booking).location): Pick<Booking, 'location' | 'isElsewhere'> {
      const { roomId, isElsewhere } = booking
      if (location === whereIs(booking).location) return { location: booking.location, isElsewhere }
      if (isClosed(rooms.get(roomId)!)) return { location, isElsewhere: !!location }
      const day = dayOf(booking.meetingStartTime)
      if (isElsewhere) refuseTaken(it, { roomId, day, span: spanOn(day, booking), own: booking.id })
      return { location, isElsewhere: undefined }
    },
    /** The times of an edited booking, when they can be had. */
    moved(booking: Stored<Booking>, start: string | undefined, end: string | undefined): Booked {
      const { meetingStartTime, meetingEndTime } = booking
      if (!start || !end || (start === meetingStartTime && end === meetingEndTime))
        return { meetingStartTime, meetingEndTime }
      const room = rooms.get(booking.roomId)!
      if (room.status || room.removed) refuse(`${room.name}已停用，请取消预定后另选会议室`)
      const day = dayOf(start)
      const span = spanOn(day, { meetingStartTime: start, meetingEndTime: end })
      if (span.from >= span.to) refuse('会议开始时间需小于结束时间！')
      if (span.to > 1440 || span.from % 30 || span.to % 30) refuse('会议时间填写有误')
      // A meeting under way may last longer.
      if ((start === meetingStartTime ? end : start) <= nowText()) refuse('预定时间已过，请重新选择')
      refuseTaken(it, { roomId: booking.roomId, day, span, own: booking.id })
      return { meetingStartTime: start, meetingEndTime: end }
    },
  }
}

export const openBookings = (office: Parameters<typeof openBooks>[0]) => {
  const books = openBooks(office)
  return { ...books, ...bookingTimes(books) }
}
export type Bookings = ReturnType<typeof openBookings>
