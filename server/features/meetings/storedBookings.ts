import type { OrganizationId, UserId } from '~/model/records/ids'
import { nowText, readMoment } from '~/model/rules/dates'
import { meetingRoom } from '~/model/rules/applicationTypes'
import { pending } from '~/model/rules/decisionStates'
import { type Booked, bookedOn, bookingTime } from '~/model/rules/meetingTimes'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { Filed } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'
import { type Asked, kind, pageOf, type Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { askedTime, takenBy } from './takenRooms'

export interface Room {
  organizationId: OrganizationId
  name: string
  containNumber: number
  position: string
  deviceType: string
  status: number
  /** Its bookings stay. */
  removed?: true
}

export const [accepted, undecided, declined] = [0, 1, 2]

export interface Booking extends Booked {
  roomId: number
  organizationId: OrganizationId
  /** Who booked it, whether they take part or not. */
  userId: UserId
  title: string
  location: string
  description: string
  annex: { id: number; fileName: string; url: string; contentType: string; size: number }[]
  participants: { userId: UserId; status: number }[]
  /** Given for the times that they name: they hold again when the meeting is moved back, or somebody is named again. */
  answers?: { userId: UserId; status: number; start: string }[]
  /** It found another place while its room was gone: others may have that. */
  isElsewhere?: boolean
}

/** Rooms and who has them when. */
export const openBooks = ({ store, staff, notices, files }: Pick<Office, 'store' | 'staff' | 'notices' | 'files'>) => {
  const rooms = kind<Room>(store, 'meeting room', ['organizationId'])
  const bookings = kind<Booking>(store, 'meeting room booking', [
    'roomId meetingStartTime',
    'participants[].userId',
    'userId',
  ])
  const applications = kind<Filed>(store, 'application')
  const { nameOf } = staff

  /** Nothing goes on past midnight: what begins in the range is all that lies in it. */
  const between = (roomId: number, from?: string, to?: string) =>
    from && to
      ? bookings.find({ roomId, meetingStartTime: { from, to } }, 'meetingStartTime').filter(it => !it.isElsewhere)
      : []

  const isOver = ({ meetingEndTime }: Booked) => meetingEndTime <= nowText()
  const isClosed = ({ status, removed }: Pick<Room, 'status' | 'removed'>) => !!status || !!removed
  /** A closed room keeps its meetings until they have another place. */
  const whereIs = ({ roomId, location, isElsewhere }: Booking) => {
    const { name, ...room } = rooms.get(roomId)!
    if (isElsewhere) return { roomName: '', location }
    // What was said beside the room leads to its door.
    return isClosed(room) ? { roomName: `${name}（已停用）`, location: '' } : { roomName: name, location }
  }
  const placeOf = (booking: Booking) => {
    const { roomName, location } = whereIs(booking)
    return isClosed(rooms.get(booking.roomId)!) ? location : [roomName, location].filter(Boolean).join(' ')
  }
  const says = (booking: Stored<Booking>) => {
    const { title, meetingStartTime, meetingEndTime } = booking
    const { roomName, location } = whereIs(booking)
    return {
      title,
      meetingStartTime,
      meetingEndTime,
      roomName,
      location: location || (isClosed(rooms.get(booking.roomId)!) ? '待定' : ''),
    }
  }
  interface How {
    typeCode?: 'MEETINGROOM' | 'ITINERARY'
    asks?: boolean
    canWait?: boolean
    /** Beside what was told before, not in its place. */
    isNews?: boolean
  }
  /** Whoever books may change it; the others find it in their plans. */
  const tell = (
    userIds: UserId[],
    booking: Stored<Booking>,
    event: string,
    { typeCode = 'ITINERARY', isNews = false, ...how }: How = {},
  ) =>
    notices.send(
      userIds,
      {
        typeCode,
        // The last one takes the place of those before: each says all.
        name: [`${event}：${booking.title}`, bookingTime(booking), placeOf(booking)].filter(Boolean).join('，'),
        linkId: booking.id,
        organizationId: booking.organizationId,
        params: says(booking),
        asks: true,
        until: readMoment(booking.meetingEndTime).getTime(),
        ...how,
      },
      !isNews,
    )
  /** Whoever doesn't come isn't waited for. */
  const tellOrganizer = (booking: Stored<Booking>, who: UserId) => {
    const { userId, organizationId, participants } = booking
    const isKnown = participants.some(it => it.userId === who && it.status === declined)
    if (who === userId || isKnown || isOver(booking) || !staff.membership(userId, organizationId)) return
    const said = { typeCode: 'MEETINGROOM', asks: false, isNews: true } as const
    tell([userId], booking, `${nameOf(who)}不参加会议`, said)
  }
  /** Of a booking only those know who made it or take part. */
  const concerns = (booking: Booking, userId: UserId) =>
    booking.userId === userId || booking.participants.some(it => it.userId === userId)
  files.readers.push((userId, id) => {
    const booking = bookings.get(id)
    return booking && concerns(booking, userId)
  })
  notices.withState(({ typeCode, linkId, userId }) => {
    if (typeCode !== 'MEETINGROOM' && typeCode !== 'ITINERARY') return
    const booking = bookings.get(linkId)
    return booking && concerns(booking, userId) ? says(booking) : { isCancelled: true }
  })

  /** Whoever looks at it reads again, also who has deleted the notice of it. */
  const touch = ({ id, userId, participants }: Stored<Booking>) =>
    notices.touch(id, userId, ...participants.map(it => it.userId))
  const change = (booking: Stored<Booking>, changes: Partial<Booking>) => {
    const changed = bookings.change(booking.id, changes)
    touch(changed)
    return changed
  }
  const othersThan = (userId: UserId, { participants }: Pick<Booking, 'participants'>) =>
    participants.map(it => it.userId).filter(id => id !== userId)

  const answersOf = ({ participants, answers = [], meetingStartTime: start }: Booking) => [
    ...answers.filter(old => old.start !== start || !participants.some(it => it.userId === old.userId)),
    ...participants.flatMap(it => (it.status === undecided ? [] : { ...it, start })),
  ]
  const without = ({ participants, answers }: Booking, userId: UserId) => ({
    participants: participants.filter(it => it.userId !== userId),
    answers: answers?.filter(it => it.userId !== userId),
  })

  /** The organizer stays if they are there, and so do the answers of those who are named again, for the time that they were given for. */
  const invited = (
    booking: Booking,
    userIds: UserId[],
    { meetingStartTime: start, isElsewhere }: Pick<Booking, 'meetingStartTime' | 'isElsewhere'>,
  ) => {
    const { userId, participants, organizationId, roomId } = booking
    const answers = answersOf(booking).filter(it => it.start === start)
    const answerOf = (id: UserId) => answers.find(it => it.userId === id)?.status ?? undecided
    const known = participants.filter(it => it.userId === userId || userIds.includes(it.userId))
    // Who had declined and is named again is asked again.
    const added = userIds
      .filter(id => !known.some(it => it.userId === id))
      .map(id => ({ userId: id, status: id === userId || answerOf(id) === accepted ? accepted : undecided }))
    if (added.some(it => !staff.isActive(it.userId) || !staff.membership(it.userId, organizationId)))
      refuse('所选人员已不在该组织机构，请重新选择')
    const room = rooms.get(roomId)!
    // Who has declined needs no seat, though they are asked again for another time.
    const coming = [...known, ...added].filter(it => it.status !== declined).length
    if (added.length && !isElsewhere && coming > room.containNumber)
      refuse(`参会人数超限，${room.name}最多容纳${room.containNumber}人`)
    return [...known.map(it => (it.userId === userId ? it : { ...it, status: answerOf(it.userId) })), ...added]
  }

  const applicantsOf = (roomId: number) =>
    applications
      .find({ applicationType: meetingRoom, status: pending })
      .filter(({ meetingRoomId }) => meetingRoomId === roomId)
  const tellApplicants = (asked: Filed[], name: string, { asks = false } = {}) =>
    notices.send(new Set(asked.map(({ userId }) => userId)), {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.news,
      name,
      asks,
      organizationId: asked[0]?.organizationId,
      params: { createTime: Date.now() },
    })
  /** What others have booked: one's own one knows. */
  const inTheWayOf = (application: Filed) => {
    const { day, span } = askedTime(application)
    const others: typeof between = (...asked) => between(...asked).filter(({ userId }) => userId !== application.userId)
    return span && takenBy({ between: others }, { roomId: application.meetingRoomId!, day, span })
  }
  /** Who still waits for a time that somebody else has got, or that is free again. */
  const tellHowItStands = (application: Filed) => {
    const { day, span } = askedTime(application)
    if (!span) return
    const taken = inTheWayOf(application)
    const what = `${rooms.get(application.meetingRoomId)!.name} ${bookingTime(bookedOn(day, span))} `
    if (taken)
      tellApplicants([application], `${what}已被${nameOf(taken.userId)}预定，空出时会通知您，也可撤回后另选时段`, {
        asks: true,
      })
    else tellApplicants([application], `${what}已空出，您的预定等待审批`)
  }
  /** Others may want a time that somebody gets, or gives up. */
  const withApplicants = <T>(roomId: number, change: () => T): T => {
    const before = applicantsOf(roomId).map(application => ({ application, taken: !!inTheWayOf(application) }))
    const changed = change()
    if (!isClosed(rooms.get(roomId)!))
      for (const { application, taken } of before) if (taken !== !!inTheWayOf(application)) tellHowItStands(application)
    return changed
  }

  const it = {
    rooms,
    bookings,
    says,
    whereIs,
    isClosed,
    between,
    nameOf,
    concerns,
    isOver,
    titleOf: (userId: UserId) => `${nameOf(userId)}预定的会议室`,

    book(booking: Pick<Booking, 'roomId' | 'organizationId' | 'userId'> & Booked, more: Partial<Booking> = {}) {
      const made = withApplicants(booking.roomId, () =>
        bookings.add({
          title: it.titleOf(booking.userId),
          location: '',
          description: '',
          annex: [],
          participants: [{ userId: booking.userId, status: accepted }],
          ...booking,
          ...more,
        }),
      )
      tell([made.userId], made, '会议室预定成功', { typeCode: 'MEETINGROOM', asks: false })
      tell(othersThan(made.userId, made), made, `${nameOf(made.userId)}邀请您参加会议`)
      return made
    },

    invite(booking: Stored<Booking>, userIds: UserId[], changes: Partial<Booking> = {}) {
      const next = { ...booking, ...changes }
      const { userId, meetingStartTime, meetingEndTime } = next
      const participants = invited(booking, userIds, next)
      const starts = meetingStartTime !== booking.meetingStartTime
      const changed = withApplicants(booking.roomId, () =>
        change(booking, { ...changes, participants, answers: answersOf(booking) }),
      )
      if (isOver(changed)) return changed
      const [before, now] = [booking, changed].map(it => othersThan(userId, it))
      tell(
        now.filter(id => !before.includes(id)),
        changed,
        `${nameOf(userId)}邀请您参加会议`,
      )
      tell(
        before.filter(id => !now.includes(id)),
        changed,
        `${nameOf(userId)}取消了您的参会邀请`,
      )
      const news = [
        ...(starts || meetingEndTime !== booking.meetingEndTime ? ['时间'] : []),
        ...(placeOf(changed) === placeOf(booking) ? [] : ['地点']),
      ]
      if (!news.length) return changed
      const stay = now.filter(id => before.includes(id))
      const isAsked = (id: UserId) => starts && participants.some(it => it.userId === id && it.status === undecided)
      const event = `会议${news.join('和')}有变更`
      tell(stay.filter(isAsked), changed, `${event}，请重新确认`)
      tell(
        stay.filter(id => !isAsked(id)),
        changed,
        event,
      )
      return changed
    },

    answer(booking: Stored<Booking>, userId: UserId, status: number) {
      if (!booking.participants.some(it => it.userId === userId)) refuse('您不是该会议的参与人')
      if (isOver(booking)) refuse('会议已结束')
      change(booking, {
        participants: booking.participants.map(it => (it.userId === userId ? { userId, status } : it)),
      })
      notices.settle(booking.id, [userId])
      if (status === declined) tellOrganizer(booking, userId)
    },

    leave(booking: Stored<Booking>, userId: UserId) {
      if (!booking.participants.some(it => it.userId === userId)) refuse('您不是该会议的参与人')
      change(booking, without(booking, userId))
      tellOrganizer(booking, userId)
    },

    cancel(booking: Stored<Booking>, how?: Pick<How, 'canWait'>) {
      if (!isOver(booking)) tell(othersThan(booking.userId, booking), booking, '会议已取消', how)
      touch(booking)
      withApplicants(booking.roomId, () => bookings.remove(booking.id))
      files.removeUnshown(booking.annex)
    },

    /** Whoever has the room in days to come, is invited there, or waits for it, reads what has become of it. */
    tellBookers(roomId: number) {
      const room = rooms.get(roomId)!
      const { name } = room
      for (const booking of between(roomId, nowText(), '9')) {
        const [event, others] = isClosed(room)
          ? [`${name}已停用，请为会议另选地点`, '会议地点待定']
          : [`${name}恢复使用，会议照常进行`, '会议地点有变更']
        tell([booking.userId], booking, event, { typeCode: 'MEETINGROOM' })
        tell(othersThan(booking.userId, booking), booking, others)
      }
      const waiting = applicantsOf(roomId)
      if (isClosed(room))
        return tellApplicants(waiting, `${name}已停用，请撤回待审批的预定，另选会议室`, { asks: true })
      tellApplicants(
        waiting.filter(application => !inTheWayOf(application)),
        `${name}恢复使用，您的预定等待审批`,
      )
      for (const application of waiting) if (inTheWayOf(application)) tellHowItStands(application)
    },

    /** What somebody booked or takes part in, wherever they are, or in one organization. */
    of(userId: UserId, where: Parameters<typeof bookings.find>[0]) {
      const found = [
        ...bookings.find({ ...where, userId }),
        ...bookings.find({ ...where, participants: { has: userId } }),
      ]
      return [...new Map(found.map(booking => [booking.id, booking])).values()]
    },

    /**
     * The same in the order in which people look for it: what comes next, then what is over, the latest first. After
     * years these are thousands, each with its participants: no more than the page is read whole.
     */
    page(userId: UserId, asked: Asked, organizationId: OrganizationId | null = null) {
      const ids = [...bookings.ids({ userId }), ...bookings.ids({ participants: { has: userId } })]
      const found = store
        .query<Booked & { id: number }>(
          `SELECT id, data ->> 'meetingStartTime' meetingStartTime, data ->> 'meetingEndTime' meetingEndTime FROM ${bookings.table}
           WHERE id IN (SELECT value FROM json_each(?)) AND data ->> 'organizationId' = coalesce(?, data ->> 'organizationId')
           ORDER BY 2 DESC`,
        )
        .all(JSON.stringify(ids), organizationId)
      const { records, total } = pageOf([...found.filter(it => !isOver(it)).reverse(), ...found.filter(isOver)], asked)
      return { records: records.map(({ id }) => bookings.get(id)!), total }
    },
  }

  /** Whoever leaves the company leaves its meetings. What they booked goes on with somebody who comes, or the room is free again. */
  staff.whenLeaving('booked rooms', ({ userId, organizationId }) => {
    for (const booking of it.of(userId, { organizationId, meetingEndTime: { from: nowText() } })) {
      const rest = without(booking, userId)
      const [heir] = rest.participants
        .filter(it => it.status !== declined && staff.isActive(it.userId))
        .sort((one, other) => one.status - other.status)
      if (booking.userId !== userId) change(booking, rest)
      else if (heir)
        tell(
          [heir.userId],
          change(booking, { ...rest, userId: heir.userId }),
          `${nameOf(userId)}已离职，会议改由您组织`,
          { typeCode: 'MEETINGROOM', canWait: true },
        )
      else it.cancel(booking, { canWait: true })
    }
  })

  return it
}
export type Books = ReturnType<typeof openBooks>
