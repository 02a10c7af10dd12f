import type { UserId } from '~/model/records/ids'
import { type Booked, overlaps, type Span, spanOn } from '~/model/rules/meetingTimes'
import { refuse } from '../../core/refusal'

interface Plan {
  between(roomId: number, from: string, to: string): (Booked & { id: number; userId: UserId })[]
  nameOf(userId: UserId): string
}

/** Whoever wants a room that is taken reads by whom. */
export const refuseTaken = (
  { between, nameOf }: Plan,
  { roomId, day, span, own }: { roomId: number; day: string; span: Span; own?: number },
) => {
  const taken = between(roomId, `${day} 00:00:00`, `${day} 23:59:59`).find(
    booking => booking.id !== own && overlaps(spanOn(day, booking), span),
  )
  if (taken) refuse(`该时段已被${nameOf(taken.userId)}预定，请重新选择`)
}
