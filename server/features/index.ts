import type { Rooms } from '../app'
import { serveMessages } from '../im/serve'
import approvals from './approvals'
import attendance from './attendance'
import contacts from './contacts'
import files from './files'
import login from './login'
import meetings from './meetings'
import notices from './notices'
import personal from './personal'
import reports from './reports'
import staff from './staff'

export const features: ((rooms: Rooms) => unknown)[] = [login, personal, contacts, notices, files, approvals, attendance, meetings, staff, reports, serveMessages]
