import type { UserId } from '~/model/records/ids'
import { type Booked, overlaps, readSpan, type Span, spanOn } from '~/model/rules/meetingTimes'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import { refuse } from '../../core/refusal'

interface Plan {
  between(roomId: number, from: string, to: string): (Booked & { id: number; userId: UserId })[]
  nameOf(userId: UserId): string
}
interface Wanted {
  roomId: number
  day: string
  span: Span
  own?: number
}

/** When an application wants the room. */
export const askedTime = (application: Filed) => ({
  day: new Date(Number(paramOf(application, 'scheduleDate'))).toISOString().slice(0, 10),
  span: readSpan(paramOf(application, 'scheduleTime')),
})

/** The booking that is in the way. */
export const takenBy = ({ between }: Pick<Plan, 'between'>, { roomId, day, span, own }: Wanted) =>
  between(roomId, `${day} 00:00:00`, `${day} 23:59:59`).find(
    booking => booking.id !== own && overlaps(spanOn(day, booking), span),
  )

/** Whoever wants a room that is taken reads by whom. */
export const refuseTaken = (plan: Plan, wanted: Wanted) => {
  const taken = takenBy(plan, wanted)
  if (taken) refuse(`该时段已被${plan.nameOf(taken.userId)}预定，请重新选择`)
}
