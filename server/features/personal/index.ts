import type { FeatureContext } from '../../core/featureContext'
import { hearFaults } from './appFaults'
import { serveOwnProfile } from './ownProfile'
import { serveVersionAndFirm } from './versionAndFirm'

/** Somebody's own profile, and what the app tells and asks of itself. */
export default (context: FeatureContext) => {
  serveOwnProfile(context)
  serveVersionAndFirm(context)
  hearFaults(context)
}
