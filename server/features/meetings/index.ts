import { meetingRoom } from '~/model/rules/applicationTypes'
import type { FeatureContext } from '../../core/featureContext'
import { openBookings } from './bookingTimes'
import { furnishMeetings } from './demo'
import { openInvitations, serveInvitations } from './invitations'
import { serveRooms } from './rooms'
import { serveBookings } from './bookingRequests'

/** Rooms, bookings and invitations. */
export default (context: FeatureContext) => {
  const { office } = context
  const plan = openBookings(office)
  office.applicationEffects.on(meetingRoom, plan.effect)
  serveRooms(context, plan)
  serveBookings(context, plan)

  const invitations = openInvitations(office)
  serveInvitations(context, invitations)
  office.demo.scenes.meetings = past => furnishMeetings(office, past, plan, invitations)
}
