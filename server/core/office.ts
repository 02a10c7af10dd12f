/*
 * Opens the services that the server's features share and hands them on as one object. The store
 * comes first because the others are built on it; staff, limits, jobs, files and push follow,
 * since messaging takes them as arguments, and notices come after messaging, through which they
 * are told. The order of the lines therefore matters: a service has to be open before it is passed
 * to another. Where a service is needed earlier than that, a callback looks it up later.
 */
import type { Past } from './demoPast'
import { openMessaging } from '../im'
import { openReadThread } from './jobs/readThread'
import { openCalendar } from './publicHolidays'
import { openScheduledJobs } from './jobs/scheduledJobs'
import { openStore } from './data/database'
import { openDecisions } from './decisions/decisions'
import { openApplicationEffects } from './decisions/applicationEffects'
import { openFiles } from './data/uploadedFiles'
import { openRateLimits } from './requests/rateLimits'
import { openAccountLimits } from './requests/accountLimits'
import { openKnownNetworks } from './requests/knownNetworks'
import { openNotices } from './notices/notices'
import { openResumableWork } from './jobs/resumableWork'
import { openRepeatedRequests } from './requests/repeatedRequests'
import { openPush } from './notices/pushDelivery'
import { openSessions } from './requests/sessions'
import type { Settings } from './settings'
import { openChangeSignals } from './notices/changeSignals'
import { smsSender } from './notices/sms'
import { openStaff } from './people/staff'
import { nameWriters } from './people/whoWroteMost'

/** Everything that the features of the server share. */
export const openOffice = (settings: Settings) => {
  const store = openStore(settings.data)
  const { atomic, after } = store
  const staff = openStaff(store)
  nameWriters(store, staff)
  const accountLimits = openAccountLimits(staff, store)
  const resumableWork = openResumableWork(store, accountLimits)
  const scheduledJobs = openScheduledJobs(store)
  const files = openFiles({ store, settings, staff, accountLimits })
  const inReadThread = openReadThread(store, settings.data)
  const push = openPush(store, settings.push)
  // Messaging gets its time from `scheduledJobs.now`, as the sessions below do, so both go by the
  // same clock.
  const im = openMessaging({
    store,
    staff,
    accountLimits,
    files,
    inReadThread,
    push,
    settings,
    resumableWork,
    time: scheduledJobs.now,
  })
  // Signals go out through `im.say`, so this can't move above messaging; changes of staff and of
  // notices both pass through it.
  const signalChange = openChangeSignals(store, im.say)
  staff.onChange(userId => signalChange([userId], 'me'))

  const notices = openNotices(store, {
    changes: userIds => signalChange(userIds, 'notices'),
    // `isOpen` names `notices` before that constant has its value. This works as long as it is
    // called after `openNotices` has returned; any earlier it would throw.
    told: (userIds, said, about) =>
      after(() => im.notice(userIds, said, { ...about, isOpen: userId => notices.isOpen(userId, about.id) })),
    worksIn: (userId, organizationId) => !!staff.membership(userId, organizationId),
    nameOf: organizationId => staff.organizations.get(organizationId)?.name,
    notifies: accountLimits.notifies,
    asker: accountLimits.asker,
    resumableWork,
  })
  // Passes on just the one organization that is being left, as somebody may belong to several.
  staff.whenLeaving('notices', ({ userId, organizationId }) => notices.leave(userId, [organizationId]))

  // What is opened inside this object can use the constants above but not its neighbours here.
  // Whatever a second service needs has to become a constant first, as `notices` is for
  // `decisions`.
  return {
    settings,
    store,
    staff,
    atomic,
    after,
    resumableWork,
    im,
    push,
    /** Phones of these people read again what they show of it. */
    signalChange,
    sessions: openSessions(store, settings.secret, scheduledJobs.now),
    repeatedRequests: openRepeatedRequests(store),
    notices,
    decisions: openDecisions({ store, staff, notices, resumableWork }),
    files,
    sms: smsSender(settings),
    rateLimits: openRateLimits(),
    accountLimits,
    knownNetworks: openKnownNetworks(store, staff),
    scheduledJobs,
    inReadThread,
    applicationEffects: openApplicationEffects(),
    /** Public holidays, and the weekends worked for them. */
    calendar: openCalendar(settings.data),
    /** What a new demo shows of each feature, made once all of them are open. */
    demo: { isFresh: false, scenes: {} as Record<string, (past: Past) => void> },
  }
}

/**
 * Follows from what is returned, so a new member there is known to the features without a second
 * declaration.
 */
export type Office = ReturnType<typeof openOffice>
