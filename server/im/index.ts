/*
 * Puts messaging together: tokens are opened first, because the service takes them, along with
 * `ice`, which makes fresh relay credentials on each call.
 */
import { createHmac } from 'node:crypto'
import type { Store } from '../core/data/database'
import type { Files } from '../core/data/uploadedFiles'
import type { ReadThread } from '../core/jobs/readThread'
import type { ResumableWork } from '../core/jobs/resumableWork'
import type { Push } from '../core/notices/pushDelivery'
import type { Staff } from '../core/people/staff'
import type { AccountLimits } from '../core/requests/accountLimits'
import type { Settings } from '../core/settings'
import { openTokens } from './phones/tokens'
import { openService } from './messageService'

interface ImParts {
  store: Store
  staff: Staff
  accountLimits: AccountLimits
  files: Files
  inReadThread: ReadThread
  push: Push
  settings: Settings
  time(): number
  resumableWork: ResumableWork
}

export const openMessaging = ({ settings, time, ...parts }: ImParts) => {
  const tokens = openTokens(parts.store, parts.push, time)

  /** Good for a day; the relay checks them with the secret that it shares with us. */
  const ice = () => {
    // Without a relay in the settings the list is empty.
    if (!settings.turn) return []
    // The name is the second at which it expires: at 1700000000 it is `1700086400`. The password
    // is computed from it, so changing the name spoils the password, and nothing has to be stored.
    const userName = String(Math.floor(Date.now() / 1000) + 86_400)
    return [
      {
        uri: settings.turn.uri,
        userName,
        password: createHmac('sha1', settings.turn.secret).update(userName).digest('base64'),
      },
    ]
  }
  // `settings` and `time` were taken out of `parts` above, so the service doesn't get them from
  // here.
  return { tokens, ...openService({ ...parts, tokens, ice }) }
}
