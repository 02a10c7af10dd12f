import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import type { Office } from './core/office'

/** Everybody agrees to a contract before they log in. */
export const lacksOfFirm = ({ settings: { firm } }: Office) => {
  const lacks = [!firm?.mail && 'VITE_FIRM_MAIL', !firm?.phone && 'VITE_FIRM_PHONE'].filter(Boolean)
  return lacks.length
    ? `\n  The agreement that everybody accepts doesn't say yet how to reach you about their data: set ${lacks.join(' and ')}.\n`
    : ''
}

/** Lists of public holidays come out shortly before their year. */
export const lacksOfCalendar = ({ calendar }: Pick<Office, 'calendar'>) => {
  const soon = dayAfter(getFormattedDate(), 31)
  return calendar.knows(soon)
    ? ''
    : `\n  The holiday calendar of ${soon.slice(0, 4)} is missing: bridge days and make-up workdays are not known to attendance. Add holidays.json, see "Public holidays" in docs/company.md.\n`
}
