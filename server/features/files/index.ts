import type { FeatureContext } from '../../core/featureContext'
import { serveUploads } from './uploads'
import { warnOperators } from './operatorWarnings'
import { removeUnused } from './unusedFiles'

export { receiveOne } from './uploads'

export default (context: FeatureContext) => {
  serveUploads(context)
  removeUnused(context)
  warnOperators(context)
}
