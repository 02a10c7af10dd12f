import { reportFault } from '~/app/frame/appFaults'
import { loadFiles } from '~/app/frame/files'
import { messaging } from './session'

let begun: Promise<unknown> | undefined
/** Once the saved files and the last user's chats are in memory, where pages look for them. */
export const savedDataReady = () =>
  (begun ??= Promise.all([loadFiles().catch(reportFault), messaging().then(client => client.ready())]).catch(error => {
    begun = undefined
    throw error
  }))
