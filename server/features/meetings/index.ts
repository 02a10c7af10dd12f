import { meetingApi } from '~/model/api'
import { meetingBodies } from '~/model/bodies/meetings'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { BookingDetail, BookingRecord, MeetingRoom, RoomSchedule } from '~/model/records/meetings'
import { meetingRoom } from '~/model/rules/applicationTypes'
import { roomManagers } from '~/model/rules/meetingTimes'
import { roomStates } from '~/model/rules/meetingStates'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { workplaces } from '../../core/people/peopleAt'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { accepted, type Booking, declined, openBookings, type Room, undecided } from './bookings'
import { furnishMeetings } from './demo'
import { openInvitations, serveInvitations } from './invitations'

export default ({ office, serve }: FeatureContext) => {
  const { staff, files } = office
  const plan = openBookings(office)
  const { rooms, bookings } = plan
  office.applicationEffects.on(meetingRoom, plan.effect)

  const needsManager = ({ user }: Pick<Asked, 'user'>, organizationId: OrganizationId) => {
    if (!staff.rolesOf(user.id, organizationId).some(role => roomManagers.includes(role)))
      refuse('权限不足', codes.noRight)
  }
  const roomAt = (id: GivenId) => {
    const room = rooms.get(id)
    return room && !room.removed ? room : refuse('会议室不存在', codes.notFound)
  }
  const changeRoom =
    (changes: Partial<Room>, msg: string, told?: string) =>
    ({ params, user }: Asked) => {
      const room = roomAt(params.id)
      needsManager({ user }, room.organizationId)
      rooms.change(room.id, changes)
      if (told && room.status !== changes.status) plan.tellBookers(room.id, `${room.name}${told}`)
      return done(msg)
    }

  const scheduled =
    (userId: UserId) =>
    (booking: Stored<Booking>): RoomSchedule => ({
      id: booking.id,
      meetingStartTime: booking.meetingStartTime,
      meetingEndTime: booking.meetingEndTime,
      ifSelfCreate: booking.userId === userId ? 1 : 0,
      organizerName: plan.nameOf(booking.userId),
    })
  const shownRoom = ({ id, name, containNumber, position, deviceType, status }: Stored<Room>): MeetingRoom => ({
    id,
    name,
    containNumber,
    position,
    deviceType,
    status,
  })

  const shown = (booking: Stored<Booking>, userId: UserId): BookingRecord => ({
    id: booking.id,
    title: booking.title,
    meetingStartTime: booking.meetingStartTime,
    meetingEndTime: booking.meetingEndTime,
    roomName: rooms.get(booking.roomId)?.name ?? '',
    ifSelfCreate: booking.userId === userId ? 1 : 0,
  })
  const known = (userId: UserId, id: GivenId) => {
    const booking = bookings.get(id)
    return booking && plan.concerns(booking, userId) ? booking : undefined
  }
  const open = ({ params, user }: Asked) => known(user.id, params.id) ?? refuse('该日程已删除！')
  const own = (asked: Asked) => {
    const booking = open(asked)
    return booking.userId === asked.user.id ? booking : refuse('只有组织人可以修改', codes.noRight)
  }
  const people = (booking: Booking) => {
    const company = staff.organizations.get(booking.organizationId)?.name ?? ''
    const placeOf = workplaces(
      staff,
      booking.organizationId,
      booking.participants.map(({ userId }) => userId),
    )
    return booking.participants.map(({ userId, status }) => ({
      userId,
      name: plan.nameOf(userId),
      avatar: staff.accounts.get(userId)?.avatar ?? '',
      organizationName: company,
      ...placeOf(userId),
      status,
      ifOrganizer: userId === booking.userId ? 1 : 0,
    }))
  }

  /** Files of one's own, and what hangs on the booking already. */
  const attached = (booking: Booking, wanted: { id: number; name?: string }[], userId: UserId) =>
    wanted.map(({ id, name }) => {
      const before = booking.annex.find(file => file.id === id)
      if (before) return { ...before, fileName: name ?? before.fileName }
      const file = files.attachments.get(id)
      if (!file || file.userId !== userId || file.secret) return refuse('附件不存在，请重新上传')
      return {
        id,
        fileName: name ?? file.fileName,
        url: files.address(file),
        contentType: file.contentType,
        size: file.size,
      }
    })

  const answer = (status: number, msg: string) => (asked: Asked) => {
    plan.answer(open(asked), asked.user.id, status)
    return done(msg)
  }

  serve(meetingApi, meetingBodies, {
    getmeetList: ({ query, here }) =>
      rooms.find({ organizationId: here(), status: query.status, removed: null }).map(shownRoom),
    querymeet({ query, here, user }) {
      const { records, total } = rooms.page(query, { organizationId: here(), status: query.status, removed: null })
      const roomSchedules = (id: number) =>
        plan.between(id, query.roomStartTime, query.roomEndTime).map(scheduled(user.id))
      return { records: records.map(room => ({ ...shownRoom(room), roomSchedules: roomSchedules(room.id) })), total }
    },
    meetdetail({ params, query, belongs, user }) {
      const room = roomAt(params.id)
      belongs(room.organizationId)
      return {
        ...shownRoom(room),
        roomSchedules: plan.between(room.id, query.roomStartTime, query.roomEndTime).map(scheduled(user.id)),
      }
    },

    createmeet({ body, here, belongs, user }) {
      const { organizationId: named, projectId: _, ...room } = body
      const organizationId = named ? belongs(named) : here()
      needsManager({ user }, organizationId)
      rooms.add({ ...room, organizationId, status: roomStates.open })
      return done('会议室创建成功')
    },
    putmeet(asked) {
      const { organizationId: _, projectId: __, ...changes } = asked.changes(roomAt(asked.params.id))
      return changeRoom(changes, '会议室修改成功')(asked as Asked)
    },
    disablemeet: changeRoom({ status: roomStates.closed }, '停用会议室成功', '已停用，请为会议另选地点'),
    enablemeet: changeRoom({ status: roomStates.open }, '启用会议室成功', '恢复使用，会议照常进行'),
    delmeet: changeRoom({ removed: true }, '删除会议室成功', '已停用，请为会议另选地点'),

    /** One's own, and those that one takes part in: what comes next, then what is over, the latest first. */
    queryschedule({ query, user }) {
      const found = plan
        .of(user.id, { organizationId: query.organizationId })
        .sort((one, other) => other.meetingStartTime.localeCompare(one.meetingStartTime))
      const { records, total } = pageOf(
        [...found.filter(it => !plan.isOver(it)).reverse(), ...found.filter(plan.isOver)],
        query,
      )
      return { records: records.map(booking => shown(booking, user.id)), total }
    },
    scheduledetail({ params, user }): BookingDetail | null {
      const booking = known(user.id, params.id)
      if (!booking) return null
      const { location, description, annex, participants } = booking
      return {
        ...shown(booking, user.id),
        location,
        description,
        annex,
        organizerName: plan.nameOf(booking.userId),
        partakeName: JSON.stringify(people(booking)),
        status: participants.find(it => it.userId === user.id)?.status ?? null,
      }
    },
    putschedule(asked) {
      const { body, user } = asked
      const booking = own(asked as Asked)
      const { title, location = booking.location, description = booking.description, annexs } = body
      if (!body.partakeUserIds.length) refuse('请选择参会人员')
      const now = booking.participants.map(it => it.userId)
      // Who has said meanwhile that they don't come isn't asked again.
      const { partakeUserIds = now } = asked.changes({ ...booking, partakeUserIds: now })
      const annex = annexs ? attached(booking, annexs, user.id) : booking.annex
      plan.invite(booking, partakeUserIds, {
        title,
        location,
        description,
        annex,
        ...plan.moved(booking, body.meetingStartTime, body.meetingEndTime),
      })
      return done('修改会议成功！')
    },
    delschedule(asked) {
      plan.cancel(own(asked))
      return done('取消预定成功！', true)
    },

    queryscheduleuser: asked => people(open(asked)),
    putscheduleuser(asked) {
      plan.invite(own(asked as Asked), asked.body)
      return done('修改参会人成功！')
    },
    acceptschedule: answer(accepted, '已接受'),
    pendschedule: answer(undecided, '待定'),
    refuseschedule: answer(declined, '已拒绝'),
    deluserschedule(asked) {
      plan.leave(open(asked), asked.user.id)
      return done('删除成功！')
    },
  })

  const invitations = openInvitations(office)
  serveInvitations({ office, serve }, invitations)
  office.demo.scenes.meetings = () => furnishMeetings(office, plan, invitations)
}
