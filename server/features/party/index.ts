import type { Rooms } from '../../core/featureContext'
import { serveForms } from './forms'
import { serveLearning } from './learning'

/** Forms, courses and trainings of the party's branches. */
export default (rooms: Rooms) => {
  serveForms(rooms)
  serveLearning(rooms)
}
