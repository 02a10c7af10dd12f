import type { Id } from '~/model/api/service'
import type { Booked } from '~/model/rules/meetingTimes'

/** A booking as the plan of a room's day shows it. */
export interface RoomSchedule extends Booked {
  id: Id
  /** 1: by the user who asks. */
  ifSelfCreate: number
  organizerName: string
}

export interface MeetingRoom {
  id: number
  name: string
  /** Persons. */
  containNumber: number
  position: string
  /** Codes joined by commas, in the order of choosing. */
  deviceType: string
  /** 0 usable, 1 disabled */
  status: number
  roomSchedules?: RoomSchedule[]
}

export interface BookingRecord extends Booked {
  id: number
  title: string
  roomName: string
  location: string
  ifSelfCreate: number
}

export interface BookingDetail extends BookingRecord {
  organizerName: string
  /** JSON text of the participants. */
  partakeName: string
  /** The user's own answer: 0 accepted, 1 pending, 2 refused; null for whoever takes no part. */
  status: number | null
  annex: { id: number; fileName: string; url: string; contentType: string; size: number }[]
  description: string
}

export interface BookingParticipant {
  userId: number
  name: string
  avatar: string
  departmentName?: string
  organizationName: string
  status: number
  ifOrganizer: number
}

/** Half hours of a room that follow one another. */
export interface MeetTimeSelection {
  /** The booking's id when `schedule` is true. */
  roomId: number
  name: string
  date: string
  starttime: string
  endtime: string
  /** An existing booking is to be edited. */
  schedule: boolean
  selectdata?: { i: number; time: string; starttime: string; endtime: string }[]
  selectdate?: string
}

export interface InvitationRecord {
  id: number
  meetingName: string
  meetingAddress: string
  /** Of those that one is invited to, where their reader couldn't tell. */
  organizationName?: string
  startTime: string
  endTime: string
  /** 1 in force, 0 revoked */
  status: number
  /** The user's own answer: 0 none yet, 1 accepted, 2 declined, 3 the meeting was revoked. */
  invitationUserStatus?: number
}

export interface InvitationDetail extends InvitationRecord {
  meetingAbstract: string
  reason: string
  /** Other offices don't say. */
  isInviter?: boolean
  userBaseVos: {
    id: number
    name: string
    avatar: string
    invitationStatus: number
    invitationReason: string
    departmentName?: string
    organizationName?: string
  }[]
}
