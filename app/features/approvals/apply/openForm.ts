import type { Id } from '~/model/api/service'
import type { ApplicationTemplate } from '~/model/records/applications'
import type { MeetingRoom } from '~/model/records/meetings'
import { openPage } from '~/app/frame/pages'

/** A day of the statistics, or an interval of the clock's detail, that a re-clock mends. */
export interface AbnormalDay {
  clockTimeIntervalId?: Id
  clockDate?: string
  standardDate: string
  standardClockInTime: string
  standardClockOutTime: string
  clockInTime?: string
  clockOutTime?: string
  curClockInTime?: string
  detail?: { result: number }[]
}

export const openForm = (item: ApplicationTemplate, more: { meetList?: MeetingRoom[] } = {}) =>
  openPage('/subpkg1/pages/applyFor/applyFor', { item, ...more })
