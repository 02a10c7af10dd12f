// Keeps the app's own code, so that it opens without a network. Requests to the office pass by.
const store = 'app'
const isBuilt = url => url.origin === location.origin && url.pathname.startsWith('/assets/')
const isPicturePath = path => /^\/(static|emoji)\//.test(path)
const isPicture = url => url.origin === location.origin && isPicturePath(url.pathname)

self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', event =>
  // The page is asked for while this worker still wakes up.
  event.waitUntil(Promise.all([self.clients.claim(), self.registration.navigationPreload?.enable()])),
)

/** Beside the answer: a full phone keeps nothing, and opens the app all the same. */
const keep = async (request, reply) => {
  if (reply.ok) await (await caches.open(store)).put(request, reply)
  return reply.ok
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

const pause = ms => new Promise(resolve => setTimeout(resolve, ms))
const codeName = /[\w.-]+-[\w-]{8}\.(?:m?js|css|wasm|bin)\b/g
/** Nothing runs without what it names in this way. */
const neededCode = /(?:\b(?:from|import) ?"\.|="\/assets)\/([^"]+)"/g
/** Each release gives it another ending. */
const partOf = path => path.slice(path.lastIndexOf('/') + 1).replace(/-[\w-]{8}\.\w+$/, '')
const picturesOf = page => /name="pictures" content="([^"]*)"/.exec(page)?.[1]
/** Code of the release before, for an app that still runs with it. */
const earlier = '/earlier'

/**
 * Another release has another page. All code that the phone had comes in its new form before the page is exchanged, so
 * that neither ever stands there without the other.
 */
const renew = async (cache, reply, page, before) => {
  // Who has just opened the app has the line to themselves.
  await pause(5000)
  const paths = (await cache.keys()).map(({ url }) => new URL(url).pathname)
  const parts = new Set(paths.map(partOf))
  const named = new Set()
  const read = text => {
    for (const [, name] of text.matchAll(neededCode)) parts.add(partOf(name))
    for (const name of text.match(codeName) ?? []) named.add(`/assets/${name}`)
  }
  const found = new Set()
  const next = () => [...named].find(path => !found.has(path) && parts.has(partOf(path)))
  read(page)
  for (let path = next(); path; path = next()) {
    found.add(path)
    let code = await cache.match(path)
    if (!code) {
      code = await ask(path)
      if (!code.ok) throw new Error(`${path}: ${code.status}`)
      await cache.put(path, code.clone())
    }
    if (/(js|css)$/.test(path)) read(await code.text())
  }
  const left = paths.filter(path => path.startsWith('/assets/') && !found.has(path))
  await cache.put(earlier, new Response(JSON.stringify(left)))
  await cache.put('/', reply)
  if (picturesOf(page) === picturesOf(before)) return
  for (const path of paths.filter(isPicturePath)) await ask(path).then(picture => keep(path, picture))
}

const keepPage = async reply => {
  const page = isPage(reply) && (await reply.clone().text())
  // Papers and a proxy's own pages are opened in the same way.
  if (!page || !page.includes('id="app"')) return
  const cache = await caches.open(store)
  const before = await (await cache.match('/'))?.text()
  if (before && before !== page) return renew(cache, reply, page, before)
  await cache.put('/', reply)
  const left = await cache.match(earlier)
  for (const path of left ? [...(await left.json()), earlier] : []) await cache.delete(path)
}

/** So long the office may say nothing while a kept app stands ready. */
const patience = 4000

const open = async event => {
  const asked = Promise.resolve(event.preloadResponse).then(early => early ?? fetch(event.request))
  // On a slow line it comes when the kept one is long open.
  event.waitUntil(asked.then(reply => keepPage(reply.clone())).catch(() => {}))
  const reply = await Promise.race([asked.catch(() => {}), pause(patience)])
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

/**
 * Some phones refuse whatever an app shows beyond 25, calls and alarms too. Those of the office, which begin with this
 * tag, are gathered from the tenth on: the newest stands alone, before it how many came earlier.
 */
const gathered = '/pages/index/noticeDetails'
const most = 10
const icon = '/static/icon-192.png'
const show = async ({ title, text, tag, opens, quiet = false }) => {
  const { registration } = self
  const all = tag.startsWith(gathered) ? await registration.getNotifications() : []
  const earlier = all.filter(it => it.tag.startsWith(gathered) && it.tag !== tag)
  const count = earlier.reduce((sum, it) => sum + (Number(it.tag.split('#')[1]) || 1), 0)
  if (count + 1 >= most) {
    for (const notice of earlier) notice.close()
    const sum = { tag: `${gathered}#${count}`, data: gathered, silent: true, icon }
    await registration.showNotification(`${count}条新通知`, sum)
  }
  await registration.showNotification(title, { body: text, tag, data: opens, renotify: !quiet, silent: quiet, icon })
}

self.addEventListener('message', event => {
  if (event.data.notice) return event.waitUntil(show(event.data.notice))
  if (event.data.isLineDead) {
    line.abort()
    line = new AbortController()
    return
  }
  // What the first visit loaded before this worker was there, and what is wanted where there is no network later.
  event.waitUntil(
    caches.open(store).then(async cache => {
      const kept = new Set((await cache.keys()).map(({ url }) => url))
      let hasAll = true
      for (const address of event.data) {
        const request = new Request(address, { mode: 'no-cors' })
        if (kept.has(request.url)) continue
        const isKept = await ask(request).then(reply => keep(request, reply)).catch(() => false)
        hasAll &&= isKept
      }
      event.ports[0]?.postMessage(hasAll)
    }),
  )
})

// Browsers want each push to show something; a newer one takes the place of the same chat's or call's.
self.addEventListener('push', event => event.waitUntil(show(event.data.json())))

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
