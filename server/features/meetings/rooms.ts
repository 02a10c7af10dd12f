/*
 * Serves the meeting rooms of an organization: reading them with their schedules, and creating,
 * changing, closing, opening and deleting them. Deleting only sets a flag, which hides the room
 * from reads and which creating a room of the same name clears again. Each write first checks the
 * role of the asker in the organization that owns the room, and where the availability of a room
 * changes, the plan tells those who booked it.
 */
import { meetingApi } from '~/model/api'
import { meetingBodies } from '~/model/bodies/meetings'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { MeetingRoom, RoomSchedule } from '~/model/records/meetings'
import { roomManagers } from '~/model/rules/meetingTimes'
import { roomStates } from '~/model/rules/meetingStates'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import { codes, refuse, refuseWithout } from '../../core/refusal'
import type { Bookings } from './bookingTimes'
import type { Booking, Room } from './storedBookings'

/** Meeting rooms, and who has them when. */
export const serveRooms = ({ office: { staff }, serve }: FeatureContext, plan: Bookings) => {
  const { rooms } = plan
  // One of the manager roles is enough, but it has to be held in the organization passed in, which
  // is the room's own.
  const needsManager = ({ user }: Pick<Asked, 'user'>, organizationId: OrganizationId) => {
    if (!staff.rolesOf(user.id, organizationId).some(role => roomManagers.includes(role)))
      refuseWithout(...roomManagers)
  }
  // A deleted room answers like one that never existed, so it cannot be changed or deleted a
  // second time. Only createmeet, which searches the rooms itself, can reach it again.
  const roomAt = (id: GivenId) => {
    const room = rooms.get(id)
    return room && !room.removed ? room : refuse('会议室不存在', codes.notFound)
  }
  const changeRoom =
    (changes: Partial<Room>, msg: string) =>
    ({ params, user }: Asked) => {
      const room = roomAt(params.id)
      needsManager({ user }, room.organizationId)
      rooms.change(room.id, changes)
      // Told after the change is stored, and only where it matters to a booking: on deletion, or
      // when the status differs from the one the room had. A new name or seat count alone, or
      // closing a closed room, tells nobody.
      if (changes.removed || (changes.status !== undefined && changes.status !== room.status)) plan.tellBookers(room.id)
      return done(msg)
    }

  // Takes the viewer first, because ifSelfCreate depends on who is asking: the same booking shows
  // 1 to its booker and 0 to others.
  const scheduled =
    (userId: UserId) =>
    (booking: Stored<Booking>): RoomSchedule => ({
      id: booking.id,
      meetingStartTime: booking.meetingStartTime,
      meetingEndTime: booking.meetingEndTime,
      ifSelfCreate: booking.userId === userId ? 1 : 0,
      organizerName: staff.nameOf(booking.userId),
    })
  const shownRoom = ({ id, name, containNumber, position, deviceType, status }: Stored<Room>): MeetingRoom => ({
    id,
    name,
    containNumber,
    position,
    deviceType,
    status,
  })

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
      // An organization named in the body must be one the asker belongs to; without one, the
      // current organization is used. The role is checked afterwards in either case.
      const organizationId = named ? belongs(named) : here()
      needsManager({ user }, organizationId)
      // The status comes after the spread, so a room starts open whatever the body holds, and one
      // that was closed before its deletion comes back open too.
      const made = { ...room, organizationId, status: roomStates.open }
      // Deleted by mistake: it is back, with its meetings to come.
      const before = rooms.find({ organizationId }, '-id').find(({ removed, name }) => removed && name === room.name)
      if (!before) rooms.add(made)
      else {
        // Keeping the id is what brings the meetings back, since bookings are looked up by room
        // id. Seats, position and devices are taken from the new body.
        rooms.change(before.id, { ...made, removed: undefined })
        plan.tellBookers(before.id)
      }
      return done('会议室创建成功')
    },
    putmeet(asked) {
      // The organization is dropped from the changes, so an edit cannot move a room to another
      // one. The role check is left to changeRoom.
      const { organizationId: _, projectId: __, ...changes } = asked.changes(roomAt(asked.params.id))
      return changeRoom(changes, '会议室修改成功')(asked as Asked)
    },
    disablemeet: changeRoom({ status: roomStates.closed }, '停用会议室成功'),
    enablemeet: changeRoom({ status: roomStates.open }, '启用会议室成功'),
    delmeet: changeRoom({ removed: true }, '删除会议室成功'),
  })
}
