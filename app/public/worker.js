// Keeps the app's own code, so that it opens without a network. Requests to the office pass by.
const store = 'app'
const isBuilt = url => url.origin === location.origin && url.pathname.startsWith('/assets/')
const isPicture = url => url.origin === location.origin && /^\/(static|emoji)\//.test(url.pathname)

self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', event =>
  // The page is asked for while this worker still wakes up.
  event.waitUntil(Promise.all([self.clients.claim(), self.registration.navigationPreload?.enable()])),
)

/** Beside the answer: a full phone keeps nothing, and opens the app all the same. */
const keep = async (request, reply) => {
  if (reply.ok) await (await caches.open(store)).put(request, reply)
}

/** What is under way on a line that has died would hold the browser's few connections for minutes: the page says when to begin anew. */
let line = new AbortController()
const ask = request => {
  const { signal } = line
  return fetch(request, { signal }).catch(error => {
    if (!signal.aborted) throw error
    return ask(request)
  })
}

const isPage = reply => reply.headers.get('content-type')?.startsWith('text/html')

/** Another release has another page: the code and pictures of the one before go. */
const keepPage = async reply => {
  const page = isPage(reply) && (await reply.clone().text())
  // Papers and a proxy's own pages are opened in the same way.
  if (!page || !page.includes('id="app"')) return
  const known = await caches.match('/')
  if (known && (await known.text()) !== page) await caches.delete(store)
  await keep('/', reply)
}

/** So long the office may say nothing while a kept app stands ready. */
const patience = 4000

const open = async event => {
  const asked = Promise.resolve(event.preloadResponse).then(early => early ?? fetch(event.request))
  // On a slow line it comes when the kept one is long open.
  event.waitUntil(asked.then(reply => keepPage(reply.clone())).catch(() => {}))
  const reply = await Promise.race([asked.catch(() => {}), new Promise(resolve => setTimeout(resolve, patience))])
  // A proxy answers for an office that is away, and older offices for a page that they don't know.
  const isAnswer = reply && (reply.status < 400 || (reply.status < 500 && isPage(reply)))
  return isAnswer ? reply : ((await caches.match('/')) ?? asked)
}

self.addEventListener('fetch', event => {
  const { request } = event
  const url = new URL(request.url)
  if (request.method !== 'GET') return
  if (isBuilt(url) || isPicture(url))
    event.respondWith(
      (async () => {
        const found = await caches.match(request)
        if (found) return found
        const reply = await ask(request)
        event.waitUntil(keep(request, reply.clone()).catch(() => {}))
        return reply
      })(),
    )
  else if (request.mode === 'navigate' && !url.pathname.startsWith('/files/')) event.respondWith(open(event))
})

self.addEventListener('message', event => {
  if (event.data.isLineDead) {
    line.abort()
    line = new AbortController()
    return
  }
  // What the first visit loaded before this worker was there, and what is wanted where there is no network later.
  event.waitUntil(
    caches.open(store).then(async cache => {
      const kept = new Set((await cache.keys()).map(({ url }) => url))
      for (const address of event.data) {
        const request = new Request(address, { mode: 'no-cors' })
        if (!kept.has(request.url)) await ask(request).then(reply => keep(request, reply)).catch(() => {})
      }
    }),
  )
})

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
