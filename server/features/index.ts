import type { Rooms } from '../app'
import login from './login'

export const features: ((rooms: Rooms) => void | Promise<void>)[] = [login]
