import type { FeatureContext } from '../core/featureContext'
import { serveMessages } from '../im/httpRoutes'
import approvals from './approvals'
import attendance from './attendance'
import contacts from './contacts'
import customers from './customers'
import disk from './disk'
import equipment from './equipment'
import files from './files'
import inspection from './inspection'
import login from './login'
import materials from './materials'
import meetings from './meetings'
import notices from './notices'
import party from './party'
import personal from './personal'
import projects from './projects'
import reports from './reports'
import staff from './staff'

export const features: ((context: FeatureContext) => unknown)[] = [
  login,
  personal,
  contacts,
  notices,
  files,
  approvals,
  attendance,
  meetings,
  customers,
  staff,
  reports,
  materials,
  projects,
  disk,
  party,
  inspection,
  equipment,
  serveMessages,
]
