import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { serveBook } from './book'
import { serveDepartments } from './departments'
import { serveOrganizations } from './organizations'
import { serveRealNames } from './realName'
import { bindChanges } from './changes'
import { openRequests } from './requests'
import { serveRoles } from './roles'

export default (rooms: FeatureContext) => {
  const requests = openRequests(rooms)
  serveBook(rooms)
  serveDepartments(rooms, requests)
  serveOrganizations(rooms, requests)
  serveRealNames(rooms)
  serveRoles(rooms)
  bindChanges(rooms, requests)
  rooms.office.scheduledJobs.at('unanswered questions', {
    run: span => void (daysAt('09:00', span).length && rooms.office.decisions.remind()),
  })
}
