/*
 * Starts the requests for questionnaires and for learning, then registers a demo scene for each; a
 * scene furnishes the office only when it is called, using what its serve function returned.
 */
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
  office.demo.scenes.forms = past => furnishQuestionnaires(office, past, forms)
  office.demo.scenes.learning = past => furnishLearning(office, past, courses)
}
