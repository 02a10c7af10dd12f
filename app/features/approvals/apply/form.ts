import type { ApplicationTemplate } from '~/model/records/applications'
import { openPage } from '~/app/frame/pages'

/** What a form needs to know of a meeting room. */
export interface Room {
  id: number
  name: string
  containNumber: number
}

/** A day of the statistics, or an interval of the clock's detail, that a re-clock mends. */
export interface AbnormalDay {
  clockTimeIntervalId?: number
  clockDate?: string
  standardDate: string
  standardClockInTime: string
  standardClockOutTime: string
  clockInTime?: string
  clockOutTime?: string
  curClockInTime?: string
  detail?: { result: number }[]
}

export const openForm = (item: ApplicationTemplate, more: { meetList?: Room[] } = {}) => openPage('/subpkg1/pages/applyFor/applyFor', { item, ...more })
