import { meetingApi } from '~/model/api'
import { meetingBodies } from '~/model/bodies/meetings'
import type { GivenId, UserId } from '~/model/records/ids'
import type { BookingDetail, BookingRecord } from '~/model/records/meetings'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { workplaces } from '../../core/people/whoWorksWhere'
import type { Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Bookings } from './bookingTimes'
import { accepted, type Booking, declined, undecided } from './storedBookings'

/** Who has booked a room changes that, and whoever is to come says whether they do. */
export const serveBookings = ({ office: { staff, files }, serve }: FeatureContext, plan: Bookings) => {
  const { bookings } = plan
  const shown = (booking: Stored<Booking>, userId: UserId): BookingRecord => ({
    id: booking.id,
    ...plan.says(booking),
    ifSelfCreate: booking.userId === userId ? 1 : 0,
  })
  const known = (userId: UserId, id: GivenId) => {
    const booking = bookings.get(id)
    return booking && plan.concerns(booking, userId) ? booking : undefined
  }
  const open = ({ params, user }: Asked) =>
    known(user.id, params.id) ??
    (bookings.get(params.id) ? refuse('您不是该会议的参与人', codes.noRight) : refuse('该日程已删除！'))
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
      name: staff.accounts.get(userId)?.name ?? '',
      avatar: staff.accounts.get(userId)?.avatar ?? '',
      organizationName: company,
      ...placeOf(userId),
      status,
      ifOrganizer: userId === booking.userId ? 1 : 0,
    }))
  }

  const detail = (booking: Stored<Booking>, userId: UserId): BookingDetail => {
    const { description, annex, participants } = booking
    return {
      ...shown(booking, userId),
      location: plan.whereIs(booking).location,
      description,
      annex,
      organizerName: staff.nameOf(booking.userId),
      partakeName: JSON.stringify(people(booking)),
      status: participants.find(it => it.userId === userId)?.status ?? null,
    }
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
    queryschedule({ query, user }) {
      const { records, total } = plan.page(user.id, query, query.organizationId)
      return { records: records.map(booking => shown(booking, user.id)), total }
    },
    scheduledetail({ params, user }) {
      const booking = known(user.id, params.id)
      return booking ? detail(booking, user.id) : null
    },
    putschedule(asked) {
      const { body, user } = asked
      const booking = own(asked as Asked)
      if (!body.partakeUserIds.length) refuse('请选择参会人员')
      const invited = booking.participants.map(it => it.userId)
      const annexs = booking.annex.map(({ id, fileName }) => ({ id, name: fileName }))
      // What the organizer has changed on another device stays, and who has called off meanwhile isn't asked again.
      const stands = detail(booking, user.id)
      const changes = asked.changes({ ...stands, partakeUserIds: invited, annexs }, () => stands)
      const { title = booking.title, location, description = booking.description } = changes
      const place = plan.placed(booking, location)
      plan.invite(booking, changes.partakeUserIds ?? invited, {
        title,
        ...place,
        description,
        annex: changes.annexs ? attached(booking, changes.annexs, user.id) : booking.annex,
        ...plan.moved(booking, place, {
          meetingStartTime: changes.meetingStartTime || booking.meetingStartTime,
          meetingEndTime: changes.meetingEndTime || booking.meetingEndTime,
        }),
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
}
