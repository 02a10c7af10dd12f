import type { FeatureContext } from '../../core/featureContext'
import { serveForms } from './forms'
import { furnishForms } from './formsDemo'
import { serveLearning } from './learning'
import { furnishLearning } from './learningDemo'

/** Forms, courses and trainings of the party's branches. */
export default (context: FeatureContext) => {
  const { office } = context
  const forms = serveForms(context)
  const courses = serveLearning(context)
  office.demo.scenes.forms = () => furnishForms(office, forms)
  office.demo.scenes.learning = () => furnishLearning(office, courses)
}
