import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { serveAddressBook } from './addressBook'
import { serveDepartments } from './departments'
import { serveOrganizations } from './organizations'
import { serveRealNames } from './realName'
import { bindJobChanges } from './jobChanges'
import { openJoinRequests } from './joinRequests'
import { serveRoles } from './roles'

export default (context: FeatureContext) => {
  const requests = openJoinRequests(context)
  serveAddressBook(context)
  serveDepartments(context, requests)
  serveOrganizations(context, requests)
  serveRealNames(context, requests)
  serveRoles(context)
  bindJobChanges(context, requests)
  context.office.scheduledJobs.at('unanswered questions', {
    run: span => void (daysAt('09:00', span).length && context.office.decisions.remind()),
  })
}
