/** Whether this app may show notices: what browsers call it, and when they tell, differs. */
export const isAllowedToNotify = () => 'Notification' in globalThis && Notification.permission === 'granted'

const waiting = new Set<() => void>()
const answered = () => {
  for (const goOn of waiting) goOn()
  waiting.clear()
}

/** Only a tap may ask. */
export const askToNotify = () => {
  if ('Notification' in globalThis && Notification.permission === 'default')
    void Notification.requestPermission().then(answered)
}

/** Waits for the answer: asked at their first login, people give it when the app has long connected. */
export const mayNotify = async () => {
  if (!('Notification' in globalThis)) return false
  if (Notification.permission === 'default')
    await new Promise<void>(goOn => {
      waiting.add(goOn)
      // Or in the browser's own settings, later; on iPhones nothing tells of that.
      void navigator.permissions
        ?.query({ name: 'notifications' })
        .then(permission => (permission.onchange = answered))
        .catch(() => {})
    })
  return isAllowedToNotify()
}
