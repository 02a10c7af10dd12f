import type { FeatureContext } from '../../core/featureContext'
import { serveForms } from './forms'
import { serveLearning } from './learning'

/** Forms, courses and trainings of the party's branches. */
export default (rooms: FeatureContext) => {
  serveForms(rooms)
  serveLearning(rooms)
}
