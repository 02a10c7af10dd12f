import type { FeatureContext } from '../../core/featureContext'
import { serveBulletins } from './bulletins'
import { furnishStaff } from './demo'
import { servePersonnelFiles } from './personnelFiles'
import { serveGrantedLeave } from './grantedLeave'
import { servePayslips } from './payslips'

export default (context: FeatureContext) => {
  servePersonnelFiles(context)
  servePayslips(context)
  serveGrantedLeave(context)
  const bulletins = serveBulletins(context)
  context.office.demo.scenes.staff = past => furnishStaff(context.office, past, bulletins)
}
