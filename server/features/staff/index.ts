import type { FeatureContext } from '../../core/featureContext'
import { serveBulletins } from './bulletins'
import { furnishStaff } from './demo'
import { serveFiles } from './files'
import { serveLeave } from './leave'
import { serveWages } from './wages'

export default (rooms: FeatureContext) => {
  serveFiles(rooms)
  serveWages(rooms)
  serveLeave(rooms)
  const bulletins = serveBulletins(rooms)
  rooms.office.demo.scenes.staff = () => furnishStaff(rooms.office, bulletins)
}
