import type { FeatureContext } from '../../core/featureContext'
import { furnishProjects } from './demo'
import { serveArchives } from './archives'
import { serveContracts } from './contracts'
import { serveFinance } from './finance'
import { serveLogs } from './dailyLogs'
import { serveMembers } from './members'
import { serveProgress } from './progress'
import { serveRisks } from './risks'
import { openProjects } from './storedProjects'
import { serveProjects } from './projectRequests'

/** Projects and all that belongs to them. */
export default (context: FeatureContext) => {
  const { office } = context
  const projects = openProjects(office)
  const { changes } = projects
  serveProjects(context, projects)

  const progress = serveProgress(context, projects)
  const members = serveMembers(context, projects)
  const archives = serveArchives(context, projects)
  const finance = serveFinance(context, projects, progress)
  const waits = (type: number, id: number) =>
    [undefined, changes, contracts.changes, progress.baselines.changes, finance.changes][type]?.waiting(id)
  const contracts: ReturnType<typeof serveContracts> = serveContracts(
    context,
    projects,
    (type, id) => !!waits(type, id),
  )

  const { risks } = serveRisks(context, projects)
  const logs = serveLogs(context, projects)

  office.demo.scenes.projects = past =>
    furnishProjects(office, past, projects, { progress, members, archives, contracts, finance, risks, logs })
}
