import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { lockAccounts } from './accountsLockedBySettings'
import { endPlaces, openOrders } from './operatorsOrders'
import { moveAccounts } from './accountsMovedBySettings'
import { serveSmsCodes } from './smsCodes'
import { serveLogin } from './loginAndLogout'

/** Who gets in, and until when. */
export default (context: FeatureContext) => {
  const { app, office } = context
  openOrders(office)
  serveLogin(context, serveSmsCodes(context))

  // Once all rooms are open: each has something to do when somebody can't come any more.
  app.addHook('onReady', async () =>
    office.atomic(() => {
      endPlaces(office, office.settings.locked)
      moveAccounts(office, office.settings.moved)
      lockAccounts(office, office.settings.locked)
    }),
  )

  office.scheduledJobs.at('ended sessions', {
    ends: true,
    run(span) {
      if (!daysAt('03:00', span).length) return
      office.sessions.dropEnded()
      office.knownNetworks.dropOld()
      office.repeatedRequests.dropOld()
      office.im.tokens.dropEnded()
    },
  })
}
