import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate, getFormattedDate } from '~/model/rules/dates'
import type { Office } from './core/office'
import { certificateEnds, type Settings } from './core/settings'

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

/** Phones that have the app open it all the same, and look as if their network were bad. */
export const endOfCertificate = (settings: Pick<Settings, 'tls'>) => {
  const end = certificateEnds(settings)
  if (!end) return ''
  const says = end.getTime() < Date.now() ? 'ended' : 'ends'
  return `\n  The certificate in TLS_CERT ${says} on ${formatDate(end)}: no phone gets in after that. Put the renewed one in its place and start again, see "https" in docs/running.md.\n`
}
