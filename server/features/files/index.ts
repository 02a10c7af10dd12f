import type { FeatureContext } from '../../core/featureContext'
import { serveUploads } from './uploads'
import { keepRoom } from './roomOnDisk'

export { receiveOne } from './uploads'

export default (context: FeatureContext) => {
  serveUploads(context)
  keepRoom(context)
}
