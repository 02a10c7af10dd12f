import type { FeatureContext } from '../../core/featureContext'
import { openCustomers } from './storedCustomers'
import { serveCompanyFigures } from './companyFigures'
import { furnishCustomers } from './demo'
import { serveCustomers } from './customerRequests'

/** Customers, each with an owner, and what companies sold. */
export default (context: FeatureContext) => {
  const { office } = context
  const book = openCustomers(office)
  serveCustomers(context, book)
  serveCompanyFigures(context)
  office.demo.scenes.customers = past => furnishCustomers(office, past, book)
}
