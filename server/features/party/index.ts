import type { FeatureContext } from '../../core/featureContext'
import { serveQuestionnaires } from './questionnaires'
import { furnishQuestionnaires } from './questionnairesDemo'
import { serveLearning } from './courseAndTrainingRequests'
import { furnishLearning } from './trainingsDemo'

/** Forms, courses and trainings of the party's branches. */
export default (context: FeatureContext) => {
  const { office } = context
  const forms = serveQuestionnaires(context)
  const courses = serveLearning(context)
  office.demo.scenes.forms = () => furnishQuestionnaires(office, forms)
  office.demo.scenes.learning = () => furnishLearning(office, courses)
}
