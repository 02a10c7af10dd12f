import type { FeatureContext } from '../../core/featureContext'
import { bindApplications } from './leaveAndOvertime'
import { furnishAttendance } from './demo'
import { tellOutages } from './outageNotices'
import { openDays } from './workedDays'
import { learnHolidays } from './newHolidayLists'
import { limitLeave } from './leaveLimits'
import { remind } from './clockReminders'
import { keepHeirs } from './dissolvedDepartments'
import { openRules } from './storedRules'
import { openSecondAccounts } from './secondAccounts'
import { serveRules } from './ruleRequests'
import { serveStatistics } from './statistics'
import { serveShiftChoice } from './chooseShift'
import { serveRecords } from './attendanceRecords'
import { serveOwnRule } from './ownClockRule'
import { serveClockIn } from './clockIn'
import { openPlans } from './unplannedDays'
import { openLastAtWork } from './lastAtWork'
import { openWholeLeave } from './wholeLeave'

/** By which rules people clock in, and what becomes of their days. */
export default (context: FeatureContext) => {
  const { office } = context
  const rules = openRules(office)
  keepHeirs(office.staff, rules)
  const days = openDays(office, rules)
  office.staff.lastAtWork = openLastAtWork(office, rules)
  office.staff.joinDays = openSecondAccounts(office, days)
  office.staff.onLeave = openWholeLeave(office, days)
  const applications = bindApplications(office, rules, days)
  limitLeave(office, applications, days)
  learnHolidays(office, days)
  const plans = openPlans(office, rules, days)
  remind(office, rules, days, plans)
  tellOutages(office, rules)
  serveRules(context, rules, days, plans)
  serveStatistics(context, days)
  const records = serveRecords(context, applications, rules, days)
  const choice = serveShiftChoice(context, rules, days)
  serveOwnRule(context, rules, days, choice)
  serveClockIn(context, rules, days, records)

  office.demo.scenes.attendance = past => furnishAttendance(office, past, rules, days)
}
