import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Company, Facts, Planned } from '~/model/rules/attendance/facts'
import type { Version } from '~/model/rules/attendance/termsOfDay'
import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import { laterFirstDayOf, type Membership } from '../../core/people/membership'
import type { DayBook } from './storedDays'
import type { Rules } from './storedRules'
import type { WhoseRule } from './whoseRule'

/** Whoever works night after night without a plan: where that began lies so many days back at most. */
const longestRow = 12

/** All that is known of somebody around some days, from which these are worked out. */
export const openFacts =
  ({ staff, calendar }: Pick<Office, 'staff' | 'calendar'>, rules: Rules, whose: WhoseRule, book: DayBook) =>
  (userId: UserId, { from, to }: { from: string; to: string }): Facts => {
    const range = { from: dayAfter(from, -longestRow), to: dayAfter(to, 2) }
    const [presses, papers] = [book.pressesOf(userId, range), book.papersOf(userId, range)]
    const given = book.givenDays(userId, range)
    const known = <Key, Found>(read: (key: Key) => Found) => {
      const found = new Map<Key, Found>()
      return (key: Key) => {
        if (!found.has(key)) found.set(key, read(key))
        return found.get(key)!
      }
    }
    const versionsOf = known((ruleId: number): Version[] => whose.versionsOf(ruleId))
    const planOf = known((ruleId: number) => rules.schedule.planOf(userId, ruleId, range))
    const firstDayIn = (place: Membership) => {
      const before = laterFirstDayOf(place)
      const from = formatDate(new Date(place.joined))
      return before && !book.hasCome(userId, place.organizationId, { from, before }) ? before : undefined
    }
    const companyOf = (id: OrganizationId, place = staff.membership(userId, id)): Company => ({
      id,
      bound: whose.boundOf(userId, id),
      versionsOf,
      planOf: (ruleId, date): Planned => planOf(ruleId)(date),
      isGone: ruleId => !rules.rules.get(ruleId),
      given: date => given.get(`${id} ${date}`),
      lastDay: place?.lastDay,
      firstDay: place && firstDayIn(place),
    })
    const ids = new Set([
      ...book.lastPlace(userId, range.from),
      ...presses.map(({ organizationId }) => organizationId),
      ...whose.companiesOf(userId),
      ...papers.map(({ organizationId }) => organizationId),
      ...[...given.keys()].map(key => Number(key.split(' ')[0])),
    ])
    return {
      presses,
      papers,
      closures: book.closuresIn(range),
      calendar,
      companies: [...ids].map(id => companyOf(id)),
    }
  }
