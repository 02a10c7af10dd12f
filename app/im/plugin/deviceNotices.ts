import { reportFault } from '~/app/frame/appFaults'
import { isAllowedToNotify, mayNotify } from '~/app/frame/noticePermission'

/** Notices of the device. Phones show them only through the worker, which also brings the app forward at a tap. */
const registration = async () =>
  ('serviceWorker' in navigator && (await navigator.serviceWorker.getRegistration())) || undefined

let isSubscribed = false
let leaving: Promise<unknown> | undefined
/** Lets the office reach this device while the app is closed; answers where, or nothing where it can't. */
export const subscribe = async (applicationServerKey: string): Promise<string> => {
  if (!applicationServerKey) isSubscribed = false
  if (!applicationServerKey || !('PushManager' in globalThis)) return ''
  try {
    await leaving
    if (!(await mayNotify())) return ''
    // On a first visit it comes some seconds after the page.
    const { pushManager: manager } = await navigator.serviceWorker.ready
    const ask = () => manager?.subscribe({ userVisibleOnly: true, applicationServerKey })
    // Of another office, or of this one before it began anew.
    const subscription = await ask()?.catch(async () =>
      (await (await manager!.getSubscription())?.unsubscribe()) ? ask() : undefined,
    )
    isSubscribed = !!subscription
    return subscription ? JSON.stringify(subscription) : ''
  } catch (error) {
    reportFault(error)
    return ''
  }
}

/** After a logout nothing comes any more, though the office may not have heard of it. */
export const unsubscribe = () => {
  isSubscribed = false
  if (!('PushManager' in globalThis)) return
  leaving = registration()
    .then(found => found?.pushManager?.getSubscription())
    .then(subscription => subscription?.unsubscribe())
    .catch(reportFault)
}

/** `opens` is the page that a tap leads to; what has the same tag takes its place. */
export const notify = async (title: string, text: string, opens: string, tag = opens) => {
  // Those come from the office.
  if (isSubscribed || !isAllowedToNotify()) return
  ;(await registration())?.active?.postMessage({ notice: { title, text, tag, opens } })
}

/** All of them, or what leads to one page. */
export const clearNotices = async (opens?: string) => {
  for (const notice of (await (await registration())?.getNotifications({ tag: opens })) ?? []) notice.close()
}
