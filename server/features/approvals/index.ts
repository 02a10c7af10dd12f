import type { FeatureContext } from '../../core/featureContext'
import { pending } from '~/model/rules/decisionStates'
import { furnishApplications } from './demo'
import { openApplications } from './applicationChains'
import { serveApplicationLists } from './applicationLists'
import { serveDecisions } from './submitAndDecide'
import { serveSignatures } from './signatures'
import { openShownApplications } from './shownApplication'

/** What people apply for, and others decide. */
export default (context: FeatureContext) => {
  const { office } = context
  const { files, notices, applicationEffects } = office
  const chain = openApplications(office)
  const { records } = chain

  office.scheduledJobs.at('applications out of time', {
    ends: true,
    *run() {
      for (const id of records.ids({ applicationType: applicationEffects.timed(), status: pending }))
        yield () => {
          const record = records.get(id)
          if (record?.status === pending && applicationEffects.isOver(record)) chain.expire(record)
        }
    },
  })

  notices.withState(notice => {
    const record = notice.typeCode === 'APPROVAL' ? records.get(notice.linkId) : undefined
    return record && { status: notice.params.personType === 1 ? chain.standing(record, notice.userId) : record.status }
  })

  const shown = openShownApplications(office, chain)

  files.readers.push((userId, id) => {
    const record = records.get(id)
    return record && shown.mayRead(record, userId)
  })

  serveDecisions(context, chain, shown)
  serveApplicationLists(context, chain, shown)
  serveSignatures(context, chain, shown)

  office.demo.scenes.applications = past => furnishApplications(office, past, chain)
}
