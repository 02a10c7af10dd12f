// Keeps the app's own code, so that it opens without a network. Requests to the office pass by.
const store = 'app'
const isBuilt = url => url.origin === location.origin && url.pathname.startsWith('/assets/')
const isPicture = url => url.origin === location.origin && url.pathname.startsWith('/static/')

self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', event => event.waitUntil(self.clients.claim()))

const keep = async (request, reply) => {
  if (reply.ok) await (await caches.open(store)).put(request, reply.clone())
  return reply
}

self.addEventListener('fetch', event => {
  const { request } = event
  const url = new URL(request.url)
  if (request.method !== 'GET') return
  if (isBuilt(url) || isPicture(url))
    event.respondWith(caches.match(request).then(found => found ?? fetch(request).then(reply => keep(request, reply))))
  else if (request.mode === 'navigate' && !url.pathname.startsWith('/files/'))
    event.respondWith(
      fetch(request)
        .then(reply => keep('/', reply))
        .catch(() => caches.match('/')),
    )
})
