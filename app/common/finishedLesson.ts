import type { Id } from '~/model/api/service'
import { companyOfRequest } from './companyOfRequest'
import { offlineOutbox } from './offlineOutbox'

/** A section that somebody learns for a training. */
export interface FinishedLesson {
  trainingId: Id
  sectionId: Id
}

/** It is done: the office hears of it as soon as it can, whatever becomes of the app. What no longer counts it says itself. */
export const sendFinishedLesson = ({ trainingId, sectionId }: FinishedLesson) =>
  offlineOutbox.leave('learned', { trainingId, sectionId, isCompleted: 1, ...companyOfRequest() })
