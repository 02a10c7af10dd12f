import type { FeatureContext } from '../../core/featureContext'
import { serveForms } from './forms'
import { serveLearning } from './learning'

/** Forms, courses and trainings of the party's branches. */
export default (context: FeatureContext) => {
  serveForms(context)
  serveLearning(context)
}
