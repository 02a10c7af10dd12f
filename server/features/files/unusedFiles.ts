import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'

/** Files that nothing shows any more go. */
export const removeUnused = ({ uploads, office }: FeatureContext) => {
  let isClosing = false
  let tidied: Promise<void> | undefined
  const tidy = () => void (tidied = office.files.tidy(() => isClosing).catch(error => console.error('files:', error)))
  // The data close after it.
  uploads.addHook('onClose', () => {
    isClosing = true
    return tidied
  })
  office.scheduledJobs.at('unused files', {
    ends: true,
    run: span => void (daysAt('03:00', span).length && office.after(tidy)),
  })
}
