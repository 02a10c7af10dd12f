import type { FeatureContext } from '../../core/featureContext'
import { furnishMaterials } from './demo'
import { openWarehouse } from './storedMaterials'
import { serveCatalogue } from './catalogueAndStockRequests'
import { serveHandOut } from './handOutRequests'

/** Things of the warehouse: booked in, handed out, collected once by their code. */
export default (context: FeatureContext) => {
  const { office } = context
  const warehouse = openWarehouse(office)
  serveCatalogue(context, warehouse)
  serveHandOut(context, warehouse)
  office.demo.scenes.materials = past => furnishMaterials(office, past, warehouse)
}
