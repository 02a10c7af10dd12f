// Keeps the app's own code, so that it opens without a network. Requests to the office pass by.
const store = 'app'
const isBuilt = url => url.origin === location.origin && url.pathname.startsWith('/assets/')
const isPicture = url => url.origin === location.origin && url.pathname.startsWith('/static/')

self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', event =>
  // The page is asked for while this worker still wakes up.
  event.waitUntil(Promise.all([self.clients.claim(), self.registration.navigationPreload?.enable()])),
)

const keep = async (request, reply) => {
  if (reply.ok) await (await caches.open(store)).put(request, reply.clone())
  return reply
}

/** Another release has another page: the code of the one before goes. */
const keepPage = async reply => {
  const cache = await caches.open(store)
  const known = await cache.match('/')
  if (reply.ok && known && (await known.text()) !== (await reply.clone().text()))
    for (const request of await cache.keys()) if (isBuilt(new URL(request.url))) await cache.delete(request)
  return keep('/', reply)
}

self.addEventListener('fetch', event => {
  const { request } = event
  const url = new URL(request.url)
  if (request.method !== 'GET') return
  if (isBuilt(url) || isPicture(url))
    event.respondWith(caches.match(request).then(found => found ?? fetch(request).then(reply => keep(request, reply))))
  else if (request.mode === 'navigate' && !url.pathname.startsWith('/files/'))
    event.respondWith(
      (async () => {
        try {
          const reply = (await event.preloadResponse) ?? (await fetch(request))
          event.waitUntil(keepPage(reply.clone()))
          return reply
        } catch {
          return caches.match('/')
        }
      })(),
    )
})

// What the first visit loaded before this worker was there.
self.addEventListener('message', event =>
  event.waitUntil(
    caches.open(store).then(async cache => {
      for (const address of event.data) if (!(await cache.match(address))) await cache.add(address).catch(() => {})
    }),
  ),
)

// Browsers want each push to show something; a newer one takes the place of the same chat's or call's.
self.addEventListener('push', event => {
  const { title, text, tag, opens, quiet = false } = event.data.json()
  event.waitUntil(self.registration.showNotification(title, { body: text, tag, data: opens, renotify: !quiet, silent: quiet, icon: '/static/icon-192.png' }))
})

// A notice carries the page that it leads to.
self.addEventListener('notificationclick', event => {
  const { notification } = event
  notification.close()
  event.waitUntil(
    self.clients.matchAll({ type: 'window' }).then(([app]) => {
      if (!app) return self.clients.openWindow(notification.data)
      app.postMessage({ opens: notification.data })
      return app.focus()
    }),
  )
})
