/** Notices of the device. Phones show them only through the worker, which also brings the app forward at a tap. */
const registration = async () => (('serviceWorker' in navigator && (await navigator.serviceWorker.getRegistration())) || undefined)

/** `opens` is the page that a tap leads to; what leads to the same one takes its place. */
export const notify = async (title: string, body: string, opens: string) => {
  if (!('Notification' in globalThis) || Notification.permission !== 'granted') return
  await (await registration())?.showNotification(title, { body, tag: opens, data: opens, icon: '/static/icon-192.png' })
}

export const clearNotices = async () => {
  for (const notice of (await (await registration())?.getNotifications()) ?? []) notice.close()
}
