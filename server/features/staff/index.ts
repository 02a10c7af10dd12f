import type { FeatureContext } from '../../core/featureContext'
import { serveBulletins } from './bulletins'
import { furnishStaff } from './demo'
import { serveFiles } from './files'
import { serveLeave } from './leave'
import { serveWages } from './wages'

export default (context: FeatureContext) => {
  serveFiles(context)
  serveWages(context)
  serveLeave(context)
  const bulletins = serveBulletins(context)
  context.office.demo.scenes.staff = () => furnishStaff(context.office, bulletins)
}
