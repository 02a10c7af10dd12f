import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { serveBook } from './book'
import { serveDepartments } from './departments'
import { serveOrganizations } from './organizations'
import { serveRealNames } from './realName'
import { bindPlaceChanges } from './placeChanges'
import { openPlaceRequests } from './placeRequests'
import { serveRoles } from './roles'

export default (context: FeatureContext) => {
  const requests = openPlaceRequests(context)
  serveBook(context)
  serveDepartments(context, requests)
  serveOrganizations(context, requests)
  serveRealNames(context)
  serveRoles(context)
  bindPlaceChanges(context, requests)
  context.office.scheduledJobs.at('unanswered questions', {
    run: span => void (daysAt('09:00', span).length && context.office.decisions.remind()),
  })
}
