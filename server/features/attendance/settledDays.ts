import type { OrganizationId, UserId } from '~/model/records/ids'
import { freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { spansOf } from '~/model/rules/attendance/clockWindows'
import { formatDate } from '~/model/rules/dates'
import { dayAfter, minutesOf, momentAt } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { Days } from './dutiesAndResults'
import type { KeptRule, Rules } from './storedRules'
import { settling } from './whatDaysAsk'

/** Moments at which something becomes certain for people under a rule: a window ends, the day is over. */
const settlingMoments = ({ clockShifts, clockType }: KeptRule, date: string) => {
  const ends = clockShifts.flatMap(({ id, clockShiftTimeIntervals = [] }) =>
    spansOf(clockShiftTimeIntervals, id).flatMap(({ inWindow, outWindow }) => [inWindow[1] + 1, outWindow[1] + 1]),
  )
  const newDay =
    clockType === freeHours
      ? clockShifts.map(({ startNewDayClockTime = '00:00' }) => 1440 + minutesOf(startNewDayClockTime))
      : []
  return [...new Set([...ends, ...newDay, 1440])].map(minute => momentAt(date, minute))
}

/** Judges everybody's day when a window closes, whoever never opened the page too. */
export const settleDays = ({ store, scheduledJobs }: Office, rules: Rules, days: Days) =>
  scheduledJobs.at(settling, {
    // Who leaves at midnight has worked until then.
    isFirst: true,
    ends: true,
    *run({ from, to }) {
      interface Due {
        userId: UserId
        organizationId: OrganizationId
        date: string
      }
      const judge =
        ({ userId, organizationId, date }: Due) =>
        () =>
          days.refresh(userId, organizationId, date, { now: to, isDue: true })
      /** Nothing else remembers the day of somebody who never clocked. */
      const close = (person: Due) => () => {
        if (!store.attempt('a day that is over', judge(person)))
          days.keepDue(person.userId, person.organizationId, person.date, { now: to })
      }
      const closing: (() => void)[] = []
      for (const rule of rules.rules.find().filter(({ clockType }) => clockType !== outOfOffice))
        yield () => {
          const last = formatDate(new Date(to))
          for (let date = dayAfter(formatDate(new Date(from)), -2); date <= last; date = dayAfter(date))
            if (settlingMoments(rule, date).some(moment => moment > from && moment <= to))
              closing.push(...rules.covered(rule).map(person => close({ ...person, date })))
        }
      yield* closing
      // Days that have begun go on to their end, also where no rule knows them any more.
      yield* days.due(to).map(judge)
    },
    back: days.turnBack,
  })
