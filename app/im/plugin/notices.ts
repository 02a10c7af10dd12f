/** Notices of the device. Phones show them only through the worker, which also brings the app forward at a tap. */
const registration = async () => (('serviceWorker' in navigator && (await navigator.serviceWorker.getRegistration())) || undefined)

export const notify = async (title: string, body: string) => {
  if (!('Notification' in globalThis) || Notification.permission !== 'granted') return
  const look = { body, tag: 'im', icon: '/static/icon-192.png' }
  const worker = await registration()
  if (worker) return worker.showNotification(title, look)
  const notice = new Notification(title, look)
  notice.onclick = () => {
    window.focus()
    notice.close()
  }
}

export const clearNotices = async () => {
  for (const notice of (await (await registration())?.getNotifications()) ?? []) notice.close()
}
