import type { FeatureContext } from '../../core/featureContext'
import { serveBulletins } from './bulletins'
import { furnishStaff } from './demo'
import { servePersonnelFiles } from './personnelFiles'
import { serveGrantedLeave } from './grantedLeave'
import { serveWages } from './wages'

export default (context: FeatureContext) => {
  servePersonnelFiles(context)
  serveWages(context)
  serveGrantedLeave(context)
  const bulletins = serveBulletins(context)
  context.office.demo.scenes.staff = () => furnishStaff(context.office, bulletins)
}
