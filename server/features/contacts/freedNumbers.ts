import type { Office } from '../../core/office'
import type { Stored } from '../../core/data/records'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { changeNumber } from '../../core/people/phoneNumbers'
import type { Account } from '../../core/people/staff'

/** Operators keep a number for about as long before somebody else gets it. */
const keptFor = 90 * 86_400_000

/** Whoever has left long ago and doesn't open the app any more needs their number no longer. */
export const freeNumbersOfLeavers = (office: Office, whoIsExpected: () => (account: Stored<Account>) => boolean) => {
  const { accounts, left, held, worksHere } = office.staff
  office.scheduledJobs.at('numbers of leavers', {
    ends: true,
    run(span) {
      if (!daysAt('03:30', span).length) return
      const [isExpected, until] = [whoIsExpected(), span.to - keptFor]
      const isUnused = (account: Stored<Account>) =>
        !!account.mobile &&
        !worksHere(account.id) &&
        !left.first({ userId: account.id, time: { from: until + 1 } }) &&
        // Their place may still come back.
        !held(account.id).length &&
        office.knownNetworks.lastOf(account.id) <= until &&
        !office.settings.locked?.includes(account.mobile) &&
        !isExpected(account)
      return accounts
        .some(left.find({ time: { to: until } }, 'time').map(({ userId }) => userId))
        .map(account => () => void (isUnused(account) && changeNumber(office, account.id)))
    },
  })
}
