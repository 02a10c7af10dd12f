import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import { tabs } from '~/app/routes'
import { askByFetch } from '../askByFetch'
import { openingsOf } from '../pages'
import { askAs, isSweep, patienceForPages, phones, someOf, stored } from '../phone'

/** Waits by what happens, never by time: all of it runs in the page's own thread, whose timers keep their order on a busy machine, too. */
const equip = () => {
  // A browser tells of its moves late.
  const entries: object[] = [{}]
  let now = 0
  const go = (steps = 0) => {
    if (!steps || !entries[now + steps]) return
    now += steps
    dispatchEvent(new PopStateEvent('popstate'))
  }
  const own = {
    go,
    back: () => go(-1),
    pushState: (state: object) => void entries.splice(++now, Infinity, state),
    replaceState: (state: object) => void (entries[now] = state),
    get state() {
      return entries[now] as { at: number; launch: number; page: number; path: string }
    },
  }
  Object.defineProperty(window, 'history', { value: own })

  let waiting = 0
  let held: Promise<void> | undefined
  const late = async <T>(work: () => Promise<T>) => {
    waiting++
    try {
      await held
      return await work()
    } finally {
      waiting--
    }
  }
  const ask = window.fetch
  window.fetch = (to, how) =>
    late(async () => {
      const isRead = (how?.method ?? 'GET') === 'GET' || /clock\/check|token\/refresh|im\/login/.test(String(to))
      // Nothing is written; the page hears that it worked.
      if (!isRead) return Response.json({ code: 0, msg: '', data: null })
      const reply = await ask(to, { ...how, signal: undefined })
      return new Response(await reply.arrayBuffer(), reply)
    })
  const { geolocation, mediaDevices } = navigator
  const [locate, film] = [geolocation.getCurrentPosition, mediaDevices.getUserMedia]
  geolocation.getCurrentPosition = (found, failed, how) => {
    const located = () => new Promise<GeolocationPosition>((done, fail) => locate.call(geolocation, done, fail, how))
    void late(located).then(found, failed)
  }
  mediaDevices.getUserMedia = what => late(() => film.call(mediaDevices, what))
  window.WebSocket = class extends EventTarget {
    close() {}
    send() {}
  } as unknown as typeof WebSocket
  // Files, calls and other sites lead out of the app.
  window.open = () => null
  HTMLAnchorElement.prototype.click = () => {}
  // Escape takes the place of a browser's own watcher; many a page leaves its user some time to read.
  const { setTimeout } = window
  const sooner = (work: () => void, ms = 0) => setTimeout(work, ms > 2500 ? ms : Math.min(ms, 20))
  Object.assign(window, { CloseWatcher: undefined, setTimeout: sooner, late })

  const sleep = (ms: number) => new Promise(done => setTimeout(done, ms))
  const veils = () => [...document.querySelectorAll<HTMLElement>('.veil')]
  const isComing = () =>
    waiting > 0 ||
    !!document.querySelector('i.page-waits') ||
    [...document.querySelectorAll<HTMLLinkElement>('link[rel=stylesheet]')].some(link => !link.sheet)
  const rest = async () => {
    for (let still = 0; still < 2; still = isComing() ? 0 : still + 1) await sleep(30)
  }
  const backTo = async (at: number) => {
    for (let tries = 0; veils().length || history.state.at > at; tries++) {
      if (tries === 6000) throw new Error(`nobody gets away from ${history.state.path}`)
      if (veils().length) dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
      else history.back()
      await sleep(5)
    }
  }

  /** They lead out of the app, or nowhere. */
  const isLeftOut = /^(返回|取消|关闭|退出登录|立即更新|±)$/
  const buttons = () => {
    const pages = [...document.querySelectorAll<HTMLElement>('.page:not(.covered)')]
    const top = veils().at(-1) ?? pages.find(page => page.dataset.route === history.state.path)
    const all = top?.querySelectorAll<HTMLElement>('button, [role=checkbox], [role=button]:not(li)') ?? []
    const named = [...all].map(button => [(button.ariaLabel ?? button.innerText).trim(), button] as const)
    return new Map(
      named
        .filter(([label]) => !isLeftOut.test(label))
        .map(([label, button]) => [`${button.className}: ${label.replace(/[\d\s-]+/g, ' ')}`, button]),
    )
  }

  /** Taps whatever can be tapped while all that is late is held up, goes back, and lets it through: what opens then. */
  const tapAll = async (path: string, query: object) => {
    const home = history.state.at
    const found: string[] = []
    const known: string[] = []
    let waited = 0
    const follow = async (way: string[]) => {
      await backTo(home + 1)
      if (history.state.at === home) {
        const { launch } = history.state
        const page = Math.floor(Math.random() * 1e9)
        history.pushState({ at: home + 1, launch, page, path, query: JSON.stringify(query) }, '')
        dispatchEvent(new PopStateEvent('popstate'))
        await rest()
      }
      for (const name of way) {
        buttons().get(name)?.click()
        await rest()
      }
    }
    /** Whether something comes of it. */
    const tap = async (way: string[], name: string) => {
      await follow(way)
      let goOn = () => {}
      held = new Promise(done => (goOn = done))
      buttons().get(name)?.click()
      await sleep(20)
      const [leadsOn, waits, opens] = [history.state.at > home + 1, isComing(), veils().length > 0]
      if (waits) waited++
      await backTo(waits && !leadsOn ? home : home + 1)
      const { page } = history.state
      held = undefined
      goOn()
      await rest()
      // Whoever hasn't left may well be led on.
      const isLate = (waits || leadsOn) && (veils().length || history.state.page !== page)
      if (isLate)
        found.push(`${path}, ${[...way, name].join(', ')}: ${history.state.path} ${veils().at(-1)?.innerText ?? ''}`)
      if (isLate) await backTo(home)
      return !leadsOn && (waits || opens)
    }
    const explore = async (way: string[]) => {
      await follow(way)
      if (way.length && !veils().length) return
      // Of many alike a few tell.
      const most = way.length ? 2 : 5
      for (const name of buttons().keys()) {
        const [kind] = name.split(':')
        if (known.includes(name) || known.filter(it => it.startsWith(`${kind}:`)).length >= most) continue
        known.push(name)
        if ((await tap(way, name)) && way.length < 2) await explore([...way, name])
      }
    }
    await explore([])
    await backTo(home)
    return { found, waited }
  }
  Object.assign(window, { tapAll })
}
type TapAll = (path: string, query: object) => Promise<{ found: string[]; waited: number }>

/** Late at each use, also when it has come before. */
const codes = new Map<string, string>()
const codeOf = (name: string) => {
  if (!codes.has(name))
    codes.set(
      name,
      readFileSync(`dist/app/assets/${name}`, 'utf8').replace(/import\((["`][^"`]+["`])\)/g, 'late(()=>import($1))'),
    )
  return codes.get(name)
}

const { as, phone } = phones()
const home = '/pages/my/my'

test(
  'whoever taps, goes back, and only then is answered stays where they are, on every page',
  async () => {
    const page = await as('13800000001')
    const state = await page.context().storageState()
    const organization = await stored(page, 'OrganizingId')
    const get = (path: string, query = {}) => {
      const asked = {
        projectId: '1',
        organizationId: organization,
        pageNumber: '1',
        page: '1',
        pageSize: '10',
        ...query,
      }
      return askAs(page, 'GET', `${path}?${new URLSearchParams(asked)}`)
    }
    const waiting = someOf(openingsOf({ get, organization }), 5)
    const found: string[] = []
    let waits = 0
    const walk = async () => {
      const own = await phone({ state })
      await own.addInitScript(askByFetch)
      await own.addInitScript(equip)
      await own.route(/\/assets\/[^/]+\.js$/, route =>
        route.fulfill({ contentType: 'text/javascript', body: codeOf(basename(route.request().url())) }),
      )
      await own.goto(home)
      await own.getByText('个人中心').first().waitFor()
      for (let next; (next = waiting.shift());) {
        const [path, opening] = next
        const isTab = tabs.some(({ route }) => route === path)
        if (typeof opening === 'string' && !isTab) continue
        const given = [path, typeof opening === 'string' ? {} : await opening()] as const
        const it = await own.evaluate(given => (window as unknown as { tapAll: TapAll }).tapAll(...given), given)
        found.push(...it.found)
        waits += it.waited
      }
    }
    await Promise.all(Array.from({ length: 4 }, walk))
    expect(found).toEqual([])
    if (isSweep) expect(waits, 'else nothing was held up').toBeGreaterThan(0)
  },
  patienceForPages,
)
