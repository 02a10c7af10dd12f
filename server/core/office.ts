import { openMessages } from '../im'
import { openApart } from './jobs/readThread'
import { openCalendar } from './calendar'
import { openClock } from './jobs/scheduledJobs'
import { openStore } from './data/database'
import { openDecisions } from './decisions/decisions'
import { openEffects } from './decisions/applicationEffects'
import { openFiles } from './data/files'
import { limits } from './requests/rateLimits'
import { openMeasure } from './requests/accountLimits'
import { openNetworks } from './requests/knownNetworks'
import { openNotices } from './notices/notices'
import { openPortions } from './jobs/resumableWork'
import { openPresses } from './requests/repeatedRequests'
import { openPush } from './notices/push'
import { openSessions } from './requests/sessions'
import type { Settings } from './settings'
import { openSigns } from './notices/changeSignals'
import { smsSender } from './notices/sms'
import { openStaff } from './people/staff'

/** Everything that the features of the server share. */
export const openOffice = (settings: Settings) => {
  const store = openStore(settings.data)
  const staff = openStaff(store)
  let waiting: (() => void)[] | undefined

  /** For what must not happen when the request is undone: messages, pushes, deleted files. */
  const after = (tell: () => void) => void (waiting ? waiting.push(tell) : tell())

  /** One transaction, with what `after` collected following once it is on disk. */
  const atomic = <T>(work: () => T): T => {
    if (waiting) return work()
    waiting = []
    try {
      const result = store.atomic(work)
      const told = waiting
      waiting = undefined
      // It is done: what can't be told to one doesn't keep it from the others.
      for (const tell of told)
        try {
          tell()
        } catch (error) {
          console.error('after a change:', error)
        }
      return result
    } finally {
      waiting = undefined
    }
  }

  const clock = openClock(store, atomic)
  const measure = openMeasure(staff)
  const files = openFiles({ store, settings, staff, measure, after })
  const apart = openApart(store, settings.data, measure)
  const push = openPush(store, settings.push)
  const im = openMessages({ store, staff, measure, files, apart, push, settings, atomic, after, time: clock.now })
  const changed = openSigns(after, im.say)
  staff.onChange(userId => changed([userId], 'me'))

  const notices = openNotices(store, userIds => changed(userIds, 'notices'), (userIds, said) => after(() => im.tellClosed(userIds, said)), atomic)
  staff.whenLeaving('notices', ({ userId, organizationId }) => notices.leave(userId, [organizationId]))

  return {
    settings,
    store,
    staff,
    atomic,
    after,
    portions: openPortions(store, atomic),
    im,
    push,
    /** Phones of these people read again what they show of it. */
    changed,
    sessions: openSessions(store, settings.secret, clock.now),
    presses: openPresses(store),
    notices,
    decisions: openDecisions({ store, staff, notices }),
    files,
    sms: smsSender(settings),
    limits: limits(),
    measure,
    networks: openNetworks(store, staff),
    clock,
    apart,
    effects: openEffects(),
    /** Public holidays, and the weekends worked for them. */
    calendar: openCalendar(settings.data),
    /** What a new demo shows of each feature, made once all of them are open. */
    demo: { isFresh: false, scenes: {} as Record<string, () => unknown> },
  }
}

export type Office = ReturnType<typeof openOffice>
