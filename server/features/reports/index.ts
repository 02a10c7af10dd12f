/*
 * Opens one book of reports for an office and hands it to each serving function, so that they all
 * work on the same templates and reports.
 */
import type { FeatureContext } from '../../core/featureContext'
import { furnishReports } from './demo'
import { openReports } from './storedReports'
import { serveLists } from './reportLists'
import { serveStatistics } from './reportStatistics'
import { serveReminders } from './reportReminders'
import { serveReportRules } from './reportRules'
import { serveWriting } from './writeReport'

export { performanceFigures, salesFigures, salesReports } from './salesFigures'

/** Work reports: written for a period to chosen people, counted for those who follow them. */
export default (context: FeatureContext) => {
  const { office } = context
  const book = openReports(office)
  serveReportRules(context, book)
  serveWriting(context, book)
  serveLists(context, book)
  serveStatistics(context, book)
  serveReminders(context, book)

  // Kept as a function, so demo reports are furnished when the scene is called, not when the
  // feature is set up.
  office.demo.scenes.reports = past => furnishReports(office, past, book.templates, book.reports)
}
