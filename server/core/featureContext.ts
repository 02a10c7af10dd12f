import type { FastifyInstance } from 'fastify'
import type { server } from './requests/http'
import type { Office } from './office'

/** What every feature of the server gets: the router, the shared office, and the way to answer a service object. */
export interface FeatureContext {
  app: FastifyInstance
  /** For requests that bring files. */
  uploads: FastifyInstance
  office: Office
  serve: ReturnType<typeof server>['serve']
}
