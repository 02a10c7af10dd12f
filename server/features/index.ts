import type { Rooms } from '../app'
import { serveMessages } from '../im/serve'
import contacts from './contacts'
import files from './files'
import login from './login'
import notices from './notices'
import personal from './personal'

export const features: ((rooms: Rooms) => void | Promise<void>)[] = [login, personal, contacts, notices, files, serveMessages]
