import { type Component, inject, type InjectionKey, markRaw, reactive, shallowReactive } from 'vue'
import { notesPages, passScreen, pressBackKey } from './backKey'
import { isOutdated, needsNewStart, servedBuild } from './appVersion'
import { type Channel, channelPair } from './lineToOpener'
import { failureText } from './appFaults'
import { dropWork, type ForPage } from './pageWork'
import { insist } from './deadLines'
import { fromWorker, ownBuild } from './keepApp'
import * as browser from './history'
import { toast } from './dialogs'
import { tabStorage } from './storage'

export interface Route {
  path: string
  title: string
  background: string
  /** White text in the bar. */
  light: boolean
  /** The back key leaves the app. */
  isQuit?: boolean
  isTabBar?: boolean
  /** `own`: the page draws its header itself; `none`: it covers the screen. */
  bar?: 'own' | 'none'
  button?: { icon: string; label: string; color?: string }
  /** Colours that all of the page takes. */
  style?: () => string
  /** The page itself doesn't scroll. */
  still?: boolean
  /** What must be seen stands in its middle: toasts lie below that. */
  hasLowToasts?: boolean
  /** It is a window over the page below. */
  isWindow?: boolean
  /** So far before the end, in px, the page hears that it is near. */
  bottom?: number
  /** Opened without what it needs, it leads to another page by itself. */
  leadsOn?: boolean
}

type Moment = 'show' | 'hide' | 'bottom' | 'refresh' | 'button' | 'close'

export interface Page {
  /** The same after a reload. */
  id: number
  route: Route
  query: Record<string, unknown>
  /** For whom it was opened, as `notesWhose` tells. */
  whose: unknown
  /** What the bar shows now: `note` stands small behind the title, `under` below it. */
  bar: { title: string; note?: string; under?: string; background: string; light: boolean }
  /** undefined while its code is on the way. */
  content?: Component
  /** Its code didn't come. */
  failed: boolean
  /** To the page that opened this one. */
  opener: Channel
  /** Lies wholly under another page: the browser may skip drawing it. */
  covered: boolean
  /** The user may pull it down for news. */
  pulls: boolean
  listeners: Record<Moment, Set<() => unknown>>
  /** Answers false to keep the page when the user goes back. */
  mayLeave?: () => boolean
  /** It must be seen as long as it stands open, such as a call: called when something from outside wants the screen. */
  makeRoom?: () => unknown
  mounted: boolean
  pressed?: boolean
}

export interface Opened {
  page: Page
  channel: Channel
}

/** What the query of each address holds: every feature names its own beside its pages. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface Addresses {}
export type Address = keyof Addresses
export type NoQuery = Record<string, undefined>
/** It can be left out where nothing in it is needed. */
export type QueryOf<A extends Address, Values = Addresses[A]> = NoQuery extends Addresses[A]
  ? [query?: Values]
  : [query: Values]

type Load = () => Promise<{ default: Component }>

const routes: Record<string, Route> = {}
const contents: Record<string, Load> = {}
let missing: Component

/** Open pages, the lowest first; the last one has the screen. */
export const stack = shallowReactive<Page[]>([])
/** Tab pages live on while another tab is shown. */
export const tabs = shallowReactive(new Map<string, Page>())
export const motion = reactive({ name: 'slide' as 'slide' | 'still' })

/** `notThere` stands for pages without content; `others` brings further tables, before a page of theirs is opened. */
export const describePages = (
  table: Record<string, Route>,
  loads: Record<string, Load>,
  { notThere, others }: { notThere?: Component; others?: () => Promise<unknown> },
) => {
  Object.assign(contents, loads)
  // Where there is no page, nobody hears the bar's button.
  for (const [path, route] of Object.entries(table))
    routes[path] = contents[path] ? route : { ...route, button: undefined }
  if (notThere) missing = markRaw(notThere)
  bringOthers = others
}
export const topPage = (): Page | undefined => stack.at(-1)

let bringOthers: (() => Promise<unknown>) | undefined
/** The page may stand in a table that is still to come. */
const afterOthers = async <T>(open: () => Promise<T>) => {
  if (!bringOthers) return
  const before = topPage()
  try {
    // The first try may be an older one, begun on a worse line.
    await bringOthers().catch(bringOthers)
  } catch (error) {
    return void toast(failureText(error), 2000)
  }
  if (topPage() === before) return open()
}

const slide = 280
let lastId = Date.now() % 1e9

/** Who uses the app, and whether pages of before are still theirs: the office knows. */
let session = { now: (): unknown => undefined, isOver: (_before: unknown) => false }
export const notesWhose = (known: typeof session) => void (session = known)
/** What is opened from a page of somebody else is theirs, too. */
const whoseNext = () => {
  const before = topPage()?.whose
  return session.isOver(before) ? before : session.now()
}

/** A page that a reload interrupted keeps its id: what it left in the tab's storage is found again. */
const create = (
  route: Route,
  query: Record<string, unknown>,
  { page: id = ++lastId, whose = session.now() }: Partial<browser.Mark> = {},
): Opened => {
  const [channel, opener] = channelPair()
  const page: Page = shallowReactive({
    id,
    route,
    query,
    whose,
    bar: reactive({ title: route.title, background: route.background, light: route.light }),
    content: undefined,
    failed: false,
    opener,
    covered: false,
    pulls: false,
    listeners: {
      show: new Set(),
      hide: new Set(),
      bottom: new Set(),
      refresh: new Set(),
      button: new Set(),
      close: new Set(),
    } as Page['listeners'],
    mounted: false,
  })
  return { page, channel }
}

const known: Record<string, Component> = {}
/** How often the code of a page didn't come: the browser may cling to the first failure, as after a line that died. */
const misses: Record<string, number> = {}
const ask = (path: string) =>
  fromWorker(contents[path]).catch(error => {
    misses[path] = (misses[path] ?? 0) + 1
    throw error
  })
/** Its code, and from then on the page opens without a wait. */
export const fetchPage = async (path: string) => (known[path] ??= markRaw((await insist(() => ask(path))).default))

export const load = async (page: Page): Promise<boolean> => {
  const { path } = page.route
  page.content = known[path]
  if (page.content) return true
  page.failed = false
  try {
    page.content = contents[path] ? await fetchPage(path) : missing
    // The app may have stood open since before the office got this page.
    if (!contents[path]) void isOutdated().then(old => old && topPage() === page && browser.reload())
    return true
  } catch (error) {
    const why = failureText(error)
    const build = await servedBuild()
    // A release has taken its code away, or another try is no help: the app goes on here after a reload.
    const isGone = build ? misses[path] > 1 || build !== ownBuild() : topPage() === page && (await needsNewStart())
    const isTop = topPage() === page
    if (isTop && isGone) browser.reload()
    else page.failed = true
    if (isTop && page.failed && stack.length > 1) {
      toast(why, 2000)
      backPages()
    }
    return false
  }
}

export const tell = (page: Page | undefined, moment: Moment) => {
  if (page?.mounted) for (const listener of [...page.listeners[moment]]) listener()
}

let stand = () => {}
/** The first page: it would take the place of what opens earlier. */
export const firstPageStands = new Promise<void>(resolve => (stand = resolve))

/** The page's content calls this once it stands. */
export const pageMounted = (page: Page) => {
  page.mounted = true
  stand()
  if (topPage() === page) tell(page, 'show')
  if (page.pressed) tell(page, 'button')
}

/** The bar stands before the page: whoever is quicker than its code is heard once it is there. */
export const pressButton = (page: Page) => {
  if (page.mounted) tell(page, 'button')
  else page.pressed = true
}

/** Runs `change` on the stack and tells the pages that lose and gain the screen. */
const shift = (change: () => void, how: typeof motion.name) => {
  const before = topPage()
  motion.name = how
  change()
  const after = topPage()
  if (after?.failed) void load(after)
  if (before === after) return
  const stay = new Set<unknown>([...stack, ...tabs.values()])
  passScreen(page => stay.has(page))
  // A tap leaves a caret in the text beside it: out of sight, the browser looks for a place to show it through all pages, at each frame.
  getSelection()?.removeAllRanges()
  tell(before, 'hide')
  if (after) {
    after.covered = false
    tell(after, 'show')
  }
  // What lies below stays drawn until the new page covers it.
  setTimeout(
    () => {
      const shown = stack.slice(topPage()?.route.isWindow ? -2 : -1)
      for (const page of [...stack, ...tabs.values()]) page.covered = !shown.includes(page)
    },
    how === 'slide' ? slide : 0,
  )
}

const text = ({ id, route, query, whose }: Page) => ({
  page: id,
  path: route.path,
  query: JSON.stringify(query),
  whose,
})
/** What a page is opened with, as far as links carry it. */
let links = { read: (_search: string): object | undefined => ({}), write: (_query: object) => '' }
const addressOf = ({ route, query }: Page) => route.path + links.write(query)
const createAgain = (mark: browser.Mark) => create(routes[mark.path], JSON.parse(mark.query), mark).page

/** Reads "path?a=b". */
const resolve = (reference: string, query: object) => {
  const [path, tail = ''] = reference.split(/\?(.*)/s)
  const found = routes[path]
  if (!found && !bringOthers) console.debug('no page', path)
  return found && { route: found, query: { ...Object.fromEntries(new URLSearchParams(tail)), ...query } }
}

let lastPress = 0

/** A slow phone takes the second of two quick taps later than it came. */
const isTwice = ({ route, query }: Pick<Page, 'route' | 'query'>) => {
  const before = lastPress
  lastPress = window.event?.timeStamp ?? performance.now()
  const top = topPage()
  return lastPress - before < 400 && top?.route === route && JSON.stringify(top.query) === JSON.stringify(query)
}

const open = async (reference: string, query: object = {}): Promise<Opened | undefined> => {
  const target = resolve(reference, query)
  if (!target) return afterOthers(() => open(reference, query))
  if (target.route.isTabBar || isTwice(target)) return
  const opened = create(target.route, target.query, { whose: whoseNext() })
  shift(() => stack.push(opened.page), 'slide')
  browser.push(text(opened.page), addressOf(opened.page))
  return (await load(opened.page)) ? opened : undefined
}

/** Opens a page on top; undefined when there is no such page, or it has just been opened. */
export const openPage = <A extends Address>(address: A, ...[query]: QueryOf<A>) => open(address, query)

export const replacePage = async <A extends Address>(address: A, ...query: QueryOf<A>): Promise<Opened | undefined> => {
  const target = resolve(address, query[0] ?? {})
  if (!target) return afterOthers(() => replacePage(address, ...query))
  if (target.route.isTabBar) return
  const opened = create(target.route, target.query, { whose: whoseNext() })
  shift(() => stack.splice(-1, 1, opened.page), 'still')
  browser.replace(text(opened.page), addressOf(opened.page))
  return (await load(opened.page)) ? opened : undefined
}

const toOnly = (page: Page) => {
  shift(() => stack.splice(0, stack.length, page), 'still')
  browser.begin(text(page))
}

const openAlone = async (reference: string): Promise<Opened | undefined> => {
  const target = resolve(reference, {})
  if (!target) return afterOthers(() => openAlone(reference))
  const opened = create(target.route, target.query)
  tabs.clear()
  if (target.route.isTabBar) tabs.set(target.route.path, opened.page)
  toOnly(opened.page)
  return (await load(opened.page)) ? opened : undefined
}

/** Closes every page, tabs included, and opens this one. */
export const relaunch = (address: Address) => openAlone(address)

const openTab = async (reference: string): Promise<boolean> => {
  const target = resolve(reference, {})
  if (!target) return (await afterOthers(() => openTab(reference))) ?? false
  if (!target.route.isTabBar) return false
  const known = tabs.get(target.route.path)
  const page = known ?? create(target.route, {}).page
  tabs.set(target.route.path, page)
  toOnly(page)
  return known ? true : load(page)
}

/** Closes every page that is no tab. */
export const switchTab = (address: Address) => openTab(address)

let lastFromOutside = 0
/** Runs once no page would go on unseen below what opens. Of several that wait for that, the last one counts. */
export const whenThereIsRoom = async <T>(open: () => T): Promise<T | undefined> => {
  const turn = ++lastFromOutside
  const page = stack.find(({ makeRoom }) => makeRoom)
  if (page) {
    const closed = new Promise<unknown>(resolve => page.listeners.close.add(resolve as () => void))
    page.makeRoom!()
    await closed
    if (turn !== lastFromOutside || session.isOver(page.whose)) return
  }
  return open()
}

/**
 * Addresses from outside (of a notice, a link, a code, kept data) may name anything: their tab comes forward or their
 * page opens, if there is one. `alone` closes all others.
 */
export const openFromOutside = (reference: string, query?: object, { alone = false } = {}) =>
  whenThereIsRoom<Promise<Opened | boolean | undefined>>(() =>
    alone ? openAlone(reference) : resolve(reference, {})?.route.isTabBar ? openTab(reference) : open(reference, query),
  )

type Motion = typeof motion.name

const drop = (steps: number, how: Motion = 'slide') =>
  shift(() => void stack.splice(Math.max(1, stack.length - steps)), how)

/** After a reload the pages below are known to the browser alone: they open again from its history. */
const reopen = (mark: browser.Mark, how: Motion) => {
  if (mark.isDone && mark.at) return history.go(-1)
  const route = routes[mark.path]
  if (!route) return
  const page = tabs.get(mark.path) ?? createAgain(mark)
  if (route.isTabBar) tabs.set(mark.path, page)
  shift(() => stack.splice(-1, 1, page), how)
  if (!page.content) void load(page)
}

export const canGoBack = () => stack.length > 1 || (browser.place() > 0 && !topPage()?.route.isQuit)

/** After a reload the pages below are known to the browser alone: their work goes once nothing lies below any more. */
export const pageClosed = ({ id }: Page) => {
  const open = new Set([...stack, ...tabs.values()].map(page => page.id))
  const isLast = !canGoBack()
  dropWork(owner => owner === id || (isLast && !open.has(owner)))
}

export const backPages = (steps = 1) => {
  if (stack.length > steps) {
    drop(steps)
    browser.back(steps)
  } else if (canGoBack()) {
    // After a reload the browser leads back, as its own key does: the page has been asked before.
    while (pressBackKey());
    topPage()!.mayLeave = undefined
    history.go(-steps)
  }
}

/** The back arrow and the browser's back: a page may refuse both. */
export const userBack = () => {
  if (pressBackKey()) return
  if (topPage()?.mayLeave?.() !== false) backPages()
}

browser.listen((steps, mark, isDrawn) => {
  const how = isDrawn ? 'still' : 'slide'
  if (steps > 0 && pressBackKey()) return false
  if (steps > 0 && topPage()?.mayLeave?.() === false) return false
  if (steps < 0) {
    if (!mark || !routes[mark.path]) return false
    const page = createAgain(mark)
    shift(() => stack.push(page), how)
    void load(page)
    return true
  }
  if (stack.length > steps) drop(steps, how)
  else if (mark) reopen(mark, how)
  return true
})

declare module './storage' {
  interface TabKeys {
    /** Whoever opens it before they have logged in finds its page afterwards, also when the phone ends the app meanwhile. */
    link: string
  }
}

/** The first page: where a reload left off when `maySkip` the entry, else the entry. */
export const startPages = (entry: Address, home: Address, { maySkip, ...how }: { maySkip: boolean } & typeof links) => {
  links = how
  const mark = browser.resume()
  const route = routes[mark?.path ?? location.pathname]
  if (!maySkip || !route || route.path === entry) {
    if (!mark && location.pathname !== entry) tabStorage.set('link', location.href)
    return relaunch(entry)
  }
  // Woken after somebody has changed the company in another window.
  if (mark && session.isOver(mark.whose)) return relaunch(home)
  if (mark?.isDone && mark.at) return history.go(-1)
  if (mark) {
    const page = createAgain(mark)
    if (route.isTabBar) tabs.set(route.path, page)
    stack.push(page)
    return load(page)
  }
  if (route.isTabBar) return openAlone(route.path)
  void relaunch(home)
  return openLinked(route.path, links.read(location.search))
}

/** After a login. A link to the last page of that has led where it should. */
export const enterAt = async (home: Address) => {
  const { pathname, search } = new URL(tabStorage.get('link') ?? home, location.origin)
  const isDone = [home, topPage()?.route.path].includes(pathname)
  tabStorage.remove('link')
  await relaunch(home)
  if (!isDone && routes[pathname]) await openLinked(pathname, links.read(search))
}

let bare: Page | undefined
/** A link, a kept or a typed address may lack what another page hands over: a page that fails before anybody has touched it leads back. */
export const openLinked = (path: string, query?: object) => {
  if (!query && !routes[path]?.leadsOn) return toast('无法打开该地址')
  const before = topPage()
  const opened = openFromOutside(path, query)
  const page = topPage()
  if (page === before) return opened
  bare = page
  addEventListener('pointerdown', () => (bare = undefined), { once: true, capture: true })
  return opened
}
/** Its own code has thrown. */
export const pageFailed = (page: Page) => {
  if (page !== bare || page !== topPage()) return
  backPages()
  toast('无法打开该地址')
}
/** The same where nobody awaited it: the browser still names its file. */
export const fileFailed = (error: unknown) => {
  const { __name: file } = (bare?.content ?? {}) as { __name?: string }
  if (file && (error as Partial<Error> | null)?.stack?.includes(`/${file}`)) pageFailed(bare!)
}

export const pageKey: InjectionKey<Page> = Symbol('page')

/** The page that the calling component stands on. */
export const usePage = () => {
  const page = inject(pageKey)
  if (!page) throw new Error('not on a page')
  return page
}

notesPages({ onScreen: topPage, ofComponent: () => inject(pageKey, undefined) ?? topPage() })

/** Whose work the calling page does: that of the page it was opened for, or its own. */
export const useWorkOwner = () => {
  const { id, query } = usePage()
  return Number((query as ForPage).workOf ?? id)
}

/** Exactly the values that the opener gave. */
export const usePageQuery = <A extends Address>() => usePage().query as Addresses[A]
