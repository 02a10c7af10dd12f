import type { Rooms } from '../../core/rooms'
import { serveForms } from './forms'

/** What the party's branches ask of their people, and teach them. */
export default (rooms: Rooms) => {
  serveForms(rooms)
}
