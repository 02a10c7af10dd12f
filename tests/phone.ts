import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
  type Route,
} from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from 'vitest'
import type { LastingKeys, StorageKeys } from '~/app/frame/storage'
import { routes, tabs } from '~/app/routes'
import type { Envelope } from '~/model/api/service'
import type { LoginReply, OrganizationRecord } from '~/model/records/people'
import { openBuiltOffice } from './built'
import { openingsOf } from './pages'

export const password = 'halvo-demo'

/** Each file has its own: a login ends the last one of the same account. */
let office: Awaited<ReturnType<typeof openBuiltOffice>>

const args = [
  // Phones of a group call draw and read all of its pictures on this one machine.
  '--use-fake-device-for-media-stream=fps=5',
  '--use-fake-ui-for-media-stream',
  '--disable-background-networking',
  // Pages of the browser's own address bar, and processes that wait for the next page, would cost as much as the app.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess,HttpsUpgrades,PaintHolding',
]

const browsers = new Map<string, Promise<Browser>>()
const browser = (executablePath: string) => {
  if (!browsers.has(executablePath)) browsers.set(executablePath, chromium.launch({ executablePath, args }))
  return browsers.get(executablePath)!
}

/** An alert stands for seconds; a busy machine looks later. What the app has said since the last tap is kept. */
const rememberAlerts = () => {
  const said: string[] = []
  Object.assign(globalThis, { said })
  addEventListener('pointerdown', () => said.splice(0), true)
  new MutationObserver(changes => {
    for (const node of changes.flatMap(({ target, addedNodes }) => [target, ...addedNodes]))
      if (node instanceof Element && node.role === 'alert' && node.textContent) said.push(node.textContent)
  }).observe(document, { childList: true, subtree: true })
}

/** What turns without end is drawn anew at each frame. */
const standStill = () =>
  addEventListener(
    'animationstart',
    ({ target }) => {
      for (const it of (target as Element).getAnimations({ subtree: true }))
        if (it.effect?.getTiming().iterations === Infinity) it.pause()
    },
    true,
  )

/** Dead without a word, as where the network ends. The browser would go round in circles with what an open one says offline. */
const deadLines = () => {
  const lines: WebSocket[] = []
  window.WebSocket = class extends WebSocket {
    constructor(...given: ConstructorParameters<typeof WebSocket>) {
      super(...given)
      lines.push(this)
    }
  }
  const end = async (line: WebSocket) => {
    if (line.readyState !== WebSocket.OPEN) return
    Object.assign(line, { onmessage: null, onclose: null, onerror: null, send() {} })
    const closed = new Promise(done => line.addEventListener('close', done))
    line.close()
    Object.defineProperty(line, 'readyState', { value: WebSocket.OPEN })
    await closed
  }
  Object.assign(window, { endLines: () => Promise.all(lines.splice(0).map(end)) })
}

/** What pages share is replaced, never changed in place: whoever does that fails here. */
const freezeWork = () => {
  const freeze = (made: unknown): unknown =>
    made instanceof Object && !Object.isFrozen(made) && Object.values(Object.freeze(made)).forEach(freeze)
  /** Of what a form has in hand a copy is shared. */
  const isOfForm = (made: unknown) => !!(made as { __v_isReactive?: boolean } | null)?.__v_isReactive
  const { stringify } = JSON
  const { setItem } = Storage.prototype
  let [made, written]: [unknown, string?] = [undefined]
  JSON.stringify = (value: unknown, ...how: never[]) => {
    made = value
    return (written = stringify(value, ...how))
  }
  Storage.prototype.setItem = function (key, text) {
    if (this === sessionStorage && /^\w+ \d+$/.test(key) && text === written && !isOfForm(made)) freeze(made)
    setItem.call(this, key, text)
  }
}

/** Nobody looks at them, and what can't be seen isn't drawn. */
const drawNothing = () => addEventListener('DOMContentLoaded', () => (document.documentElement.style.opacity = '0'))

/** Opens a page over the others, as the one before it would. */
export const openAbove = (page: Page, path: string, query: object) =>
  page.evaluate(
    async ([path, query]) => {
      const arrived = () =>
        new Promise(done => {
          addEventListener('popstate', () => setTimeout(done), { once: true })
          // Nothing lies ahead when a page has closed itself meanwhile.
          setTimeout(done, 5000)
        })
      // A window that has just been opened may still be starting.
      while (!history.state) await new Promise(done => setTimeout(done, 20))
      const { at, launch } = history.state as { at: number; launch: number }
      history.pushState({ at: at + 1, launch, page: Math.floor(Math.random() * 1e9), path, query }, '', path)
      for (const move of [() => history.back(), () => history.forward()]) {
        const there = arrived()
        move()
        await there
      }
    },
    [path, JSON.stringify(query)] as const,
  )

/** Opens an address of the app that runs as its start there would, which costs ten times as much; false where none runs for somebody. */
const openInside = async (page: Page, address: string) => {
  const { origin, pathname, searchParams } = new URL(address, office.address)
  const isTab = pathname === '/' || routes[pathname]?.isTabBar
  if (!page.url().startsWith(origin) || !(isTab || routes[pathname])) return false
  const launch = () => page.evaluate(() => localStorage.getItem('office.token') && (history.state?.launch as number))
  const before = await launch()
  if (!before) return false
  const isLaunched = () =>
    until(async () => expect(await launch()).not.toBe(before), { interval: 10, timeout: 5000 }).then(
      () => true,
      () => false,
    )
  // The blank page gives way to the tab. A form that closes itself at this moment takes it along.
  do await openAbove(page, '/pages/login/blank', { paths: routes[pathname] && isTab ? pathname : tabs[0].route })
  while (!(await isLaunched()))
  if (!isTab) await openAbove(page, pathname, Object.fromEntries(searchParams))
  return true
}

/** An alarm lies above what somebody wants to tap: they wipe it away first. */
export const wipesAlarms = (page: Page) =>
  page.addLocatorHandler(page.locator('.alarms .alarm').first(), alarm => alarm.press('Escape'))

/** What toasts and other alerts have said since the last tap. */
export const alerts = (page: Page) => page.evaluate(() => (globalThis as unknown as { said: string[] }).said)

/** Also for tests that run side by side, where `expect.poll` doesn't know whose it is. */
const until = (look: () => Promise<unknown>, { interval = 50, timeout = 60_000 } = {}) =>
  vi.waitFor(look, { interval, timeout })
export const says = (page: Page, text: string | RegExp) =>
  until(async () =>
    expect(await alerts(page)).toContainEqual(typeof text === 'string' ? text : expect.stringMatching(text)),
  )

/** What the login form leaves on a phone; to fill it in would cost another start of the app. */
const session = async (address: string, mobile: string, platform: number) => {
  const [clientId, deviceToken] = [randomUUID(), randomUUID()]
  const ask = async <T>(method: string, path: string, { token = '', body = undefined as object | undefined } = {}) => {
    const sent = body && { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }
    const headers = { authorization: `Bearer ${token}`, ...sent?.headers }
    const reply = await fetch(`${address}/api/v1/${path}`, { method, ...sent, headers })
    const { code, msg, data } = (await reply.json()) as Envelope<T>
    if (code) throw new Error(`${mobile} isn't let in: ${msg}`)
    return data
  }
  const body = { mobile, code: password, ticket: null, clientId, platform }
  const { token, userId, roles, ...login } = await ask<LoginReply>('POST', 'oauth/sms', { body })
  const { imLoginResponse, isRealName, ifBelongToEnterprise } = login
  const kept: Partial<StorageKeys> = { token, userId, roles, deviceToken, imLoginResponse, isRealName }
  kept.ifBelongToEnterprise = ifBelongToEnterprise
  const [organization, ...others] = await ask<OrganizationRecord[]>('GET', 'organization/own/list', { token })
  if (organization && !others.length) {
    const query = new URLSearchParams({ organizationId: String(organization.id), deviceToken, projectId: '1' })
    const renewed = await ask<{ token: string; roles: string[] }>('POST', `common/token/refresh?${query}`, { token })
    Object.assign(kept, { token: renewed.token, roles: renewed.roles })
    Object.assign(kept, { OrganizingId: organization.id, Organizing: organization, ifBelongToEnterprise: true })
  }
  const lasting: Partial<LastingKeys> = { userId, clientId, pushId: deviceToken }
  const drawer = (prefix: string, things: object) =>
    Object.entries(things).map(([key, value]) => [`${prefix}.${key}`, JSON.stringify(value)])
  return [...drawer('office', kept), ...drawer('device', lasting)]
}

/**
 * Phones of one test file: each a browser context of its own, with camera, microphone and a place.
 * A worker costs each of them a process. Calls and notices of the device need the whole browser.
 * Moving pages cost as much as their contents, so they move only where a test is about that.
 * `kept`: people keep their phones from test to test, so that not each one logs in again.
 * `desk`: a PC with mouse and keyboard in their place.
 */
export const phones = ({
  worker: mayWork = false,
  whole: always = false,
  kept = false,
  moving = false,
  desk = false,
  furnish = undefined as Parameters<typeof openBuiltOffice>[0],
} = {}) => {
  const contexts: BrowserContext[] = []
  const putAway = () => {
    owned.clear()
    return Promise.all(
      contexts.splice(0).map(async context => {
        // Somebody may still wait for an answer that a test wanted to change.
        await Promise.all(context.pages().map(page => page.unrouteAll({ behavior: 'ignoreErrors' })))
        await context.close()
      }),
    )
  }
  const owned = new Map<string, { page: Page; how: string }>()
  let hasFailed = false
  beforeAll(async () => {
    office = await openBuiltOffice(furnish)
  })
  beforeEach(async () => {
    // It may have left them anywhere, without a line or with a wrong hour.
    if (hasFailed) await putAway()
    hasFailed = false
  })
  afterEach(async ({ task }) => {
    hasFailed = task.result?.state === 'fail'
    // Elsewhere nobody can look: the phones of a road that failed tell what they showed.
    if (hasFailed)
      for (const page of contexts.flatMap(context => context.pages()))
        console.log(
          page.url(),
          await page.locator('body').innerText({ timeout: 3000 }).catch(String),
          await alerts(page).catch(String),
        )
    // What nobody looks at any more costs time all the same.
    if (!kept) await putAway()
  })
  afterAll(async () => {
    await putAway()
    const faults = office ? faultsTold() : []
    office?.close()
    expect(faults.filter(fault => !fault.includes(onPurpose))).toEqual([])
  })

  const phone = async ({
    consent = true,
    whole = always,
    worker = mayWork,
    ahead = false,
    address = office.address,
    zone = process.env.TZ,
    state = undefined as BrowserContextOptions['storageState'],
  } = {}) => {
    const executable = (!whole && process.env.CHROMIUM_SHELL) || process.env.CHROMIUM || '/usr/bin/chromium'
    const context = await (
      await browser(executable)
    ).newContext({
      baseURL: address,
      viewport: desk ? { width: 1280, height: 800 } : { width: 390, height: 844 },
      deviceScaleFactor: 1,
      hasTouch: !desk,
      isMobile: !desk,
      locale: 'zh-CN',
      reducedMotion: moving ? null : 'reduce',
      timezoneId: zone,
      storageState: state,
      permissions: ['geolocation', 'microphone', 'camera', 'clipboard-read', 'clipboard-write', 'notifications'],
      // What a worker fetches can't be answered by a test.
      serviceWorkers: worker ? 'allow' : 'block',
      geolocation: { latitude: 31.2304, longitude: 121.4737 },
    })
    contexts.push(context)
    // So long the app itself goes on with what a bad line holds up; on a busy machine it takes that long.
    context.setDefaultTimeout(90_000)
    await context.addInitScript(rememberAlerts)
    await context.addInitScript(deadLines)
    await context.addInitScript(freezeWork)
    const setOffline = context.setOffline.bind(context)
    context.setOffline = async isOffline => {
      const end = () => (window as { endLines?(): Promise<unknown> }).endLines?.()
      if (isOffline) await Promise.all(context.pages().map(page => page.evaluate(end)))
      await setOffline(isOffline)
    }
    if (!moving) {
      await context.addInitScript(standStill)
      await context.addInitScript(drawNothing)
    }
    // What the app fetches ahead for places without a network costs as much as its start.
    if (!ahead) await context.addInitScript(() => (globalThis.requestIdleCallback = () => 0))
    if (consent)
      await context.addInitScript(() => {
        // Pages of others stand in frames that keep nothing.
        if (origin !== 'null' && !localStorage.getItem('device.consent')) localStorage.setItem('device.consent', 'true')
      })
    const page = await context.newPage()
    // Where the next page takes a while, one that closes by itself meanwhile would lead back.
    const stay = () => page.evaluate(() => void (history.go = () => {})).catch(() => {})
    const [goto, reload] = [page.goto.bind(page), page.reload.bind(page)]
    page.goto = async (...given) => {
      if (!worker && !moving && (await openInside(page, given[0]))) return null
      await stay()
      return goto(...given)
    }
    page.reload = (...given) => stay().then(() => reload(...given))
    return page
  }

  return {
    phone,
    office: () => office.address,
    /** A phone on which this account is logged in, with the messages tab open. */
    async as(mobile: string, options?: Parameters<typeof phone>[0]): Promise<Page> {
      const [known, how] = [owned.get(mobile), JSON.stringify(options ?? {})]
      const isSame = known?.how === how
      // Another one takes over the account.
      if (known && !isSame) await known.page.context().close()
      const page = isSame ? known.page : await phone(options)
      const address = options?.address ?? office.address
      const enter = (kept: string[][]) => {
        if (origin !== 'null') for (const [key, text] of kept) localStorage.setItem(key, text)
      }
      const login = isSame ? undefined : await page.addInitScript(enter, await session(address, mobile, desk ? 7 : 2))
      await page.goto('/')
      await login?.dispose()
      await page.getByRole('button', { name: '工作台' }).waitFor()
      if (kept) owned.set(mobile, { page, how })
      return page
    },
  }
}

/** What the app keeps on this phone. */
export const stored = (page: Page, key: string) =>
  page.evaluate(key => JSON.parse(localStorage.getItem(`office.${key}`)!), key)

/** All that somebody could find on this phone. */
export const lying = (page: Page) =>
  page.evaluate(async () => {
    const answer = <T>(asked: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        asked.onsuccess = () => resolve(asked.result)
        asked.onerror = () => reject(asked.error)
      })
    const found: unknown[] = [{ ...localStorage }, { ...sessionStorage }, history.state]
    for (const { name } of await indexedDB.databases()) {
      const database = await answer(indexedDB.open(name!))
      for (const shelf of database.objectStoreNames) {
        const records = database.transaction(shelf).objectStore(shelf)
        const [keys, values] = await Promise.all([answer(records.getAllKeys()), answer(records.getAll())])
        found.push(...keys.map((key, at) => [`${name} ${shelf} ${String(key)}`, values[at]]))
      }
      database.close()
    }
    for (const name of await caches.keys())
      for (const { url } of await (await caches.open(name)).keys()) found.push(url)
    return JSON.stringify(found)
  })

/** Asks the office from this phone as its pages would. */
export const askAs = async (page: Page, method: string, path: string, body?: object) =>
  page.evaluate(
    async ([token, organization, method, path, text]) => {
      const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}`, id: organization }
      return (await fetch(`/api/v1/${path}`, { method, headers, body: text })).json()
    },
    [await stored(page, 'token'), String(await stored(page, 'OrganizingId')), method, path, JSON.stringify(body)],
  )

/** What each page is opened with by whoever has this phone. */
export const openingsFor = async (page: Page, how: { isOther?: boolean; isEachForm?: boolean } = {}) => {
  const organization = await stored(page, 'OrganizingId')
  const get = (path: string, query = {}) => {
    const asked = { projectId: '1', organizationId: organization, pageNumber: '1', page: '1', pageSize: '10', ...query }
    return askAs(page, 'GET', `${path}?${new URLSearchParams(asked)}`)
  }
  return openingsOf({ get, organization, ...how })
}

/** All pages take minutes: `npm run pages`. Otherwise every so many of them tell, or those whose path `PAGES` names. */
export const someOf = <Page extends [path: string, ...rest: unknown[]]>(pages: Iterable<Page>, every: number) => {
  const { PAGES = '', EVERY_PAGE } = process.env
  return [...pages].filter(([path], at) => new RegExp(PAGES).test(path) && (PAGES || EVERY_PAGE || at % every === 0))
}

/** Of those that `PAGES` names, none may have a form, or wait for anything. */
export const isSweep = !process.env.PAGES

/** What hangs in `npm test` may cost five minutes; all pages take longer than some. */
export const patienceForPages = process.env.EVERY_PAGE ? 1_800_000 : 600_000

/** Lets a request wait: whoever closes the page meanwhile hears of no error. */
export const late = (ms: number) => async (route: Route) => {
  await new Promise(resolve => setTimeout(resolve, ms))
  await route.continue()
}

/** The page that has the screen; those below it are still there. */
export const top = (page: Page) => page.locator('.page:not(.covered)').last()

/** Turns a wheel of the open sheet; what stands out of sight is pressed there. */
export const turnWheel = (page: Page, at: number, value: number | string) =>
  page
    .getByRole('dialog')
    .last()
    .getByRole('spinbutton')
    .nth(at)
    .getByText(new RegExp(`^${value}\\D`))
    .dispatchEvent('click')

export const logIn = async (page: Page, mobile: string, word = password) => {
  if (!page.url().includes('/pages/login/login')) await page.goto('/')
  await page.getByRole('tab', { name: '账号密码' }).click()
  await page.getByPlaceholder('请输入账号').fill(mobile)
  await page.getByPlaceholder('请输入密码').fill(word)
  await page.getByLabel('若勾选即为同意').check()
  await page.getByRole('button', { name: '登录', exact: true }).click()
}

/** The worker holds the page: from now on the app opens without the office. */
export const worksOffline = (page: Page) => {
  const isKept = () => page.evaluate(async () => !!navigator.serviceWorker.controller && !!(await caches.match('/')))
  // Its worker comes after all that somebody waits for.
  return expect.poll(isKept, { timeout: 150_000 }).toBe(true)
}

/** Slips of the app that phones have told the office of. No road may leave one that isn't made `onPurpose`. */
export const faultsTold = () => readFileSync(office.printed, 'utf8').match(/A fault in the app:.*\n.*\n.*/g) ?? []
export const onPurpose = 'on purpose'

/** The last code that the office would have sent to this number. */
export const smsCode = async (mobile: string) => {
  for (let tries = 0; tries < 50; tries++) {
    const found = [...readFileSync(office.printed, 'utf8').matchAll(new RegExp(`SMS ${mobile}: (\\d{6})`, 'g'))].at(-1)
    if (found) return found[1]
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  throw new Error(`no code for ${mobile}`)
}

/** What notices of the device the page raises from now on: a busy browser forgets those that it has just shown. */
export const watchNotices = async (page: Page) => {
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready
    const { prototype } = ServiceWorker
    const post = prototype.postMessage as (this: ServiceWorker, data: unknown, options?: object) => void
    const raised: object[] = []
    prototype.postMessage = function (data: { notice?: Record<'title' | 'text' | 'opens' | 'tag', string> }, options) {
      post.call(this, data, options as object)
      if (data.notice) raised.push({ ...data.notice, body: data.notice.text })
    }
    Object.assign(globalThis, { raised })
  })
  return () =>
    page.evaluate(
      () => (globalThis as unknown as { raised: Record<'title' | 'body' | 'opens' | 'tag', string>[] }).raised,
    )
}
