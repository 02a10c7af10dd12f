import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'

/** Files that nothing shows any more go. */
export const removeUnused = ({ uploads, office }: FeatureContext) => {
  let isClosing = false
  let tidied = Promise.resolve()
  // One after the other: whoever closes the office waits for the last.
  const tidy = () =>
    void (tidied = tidied.then(() => office.files.tidy(() => isClosing)).catch(error => console.error('files:', error)))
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
