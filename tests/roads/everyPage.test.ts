import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { routes } from '~/app/routes'
import { entry } from '~/model/rules/applicationTypes'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { askByFetch, type OfficeToRead, onlyRead } from '../askByFetch'
import { type Looks, watchLooks } from '../looks'
import { openingsOf } from '../pages'
import { isSweep, patienceForPages, phones, someOf } from '../phone'

/** How the office answers: nothing at all yet, that a record is gone, a proxy in its place that it is away; with long names, or with nothing in its lists. */
type Line = 'open' | 'held' | 'gone' | 'away' | 'long' | 'empty'
const gone = '该记录已被删除'
/** The clock has its own words for whatever keeps it from reading. */
const clockAway = '网络失联了请稍后尝试刷新'

interface Reading {
  route?: string
  lines: string[]
  /** Something turns, or "加载中..." stands there. */
  waits?: boolean
  /** Something isn't there. */
  isEmpty?: boolean
  /** What several rows of different people say. */
  alike?: string[]
}
/** As `axe-core` tells it. */
interface Barred {
  id: string
  nodes: { html: string; element?: HTMLElement }[]
}
interface Equipped {
  /** What somebody reads on the page, opened as the running app does it. */
  visit(path: string, query: object, patience: number, line?: Line): Promise<Reading>
  /** What was held is lost. */
  cut(patience: number): Promise<Reading>
  /** The line is back, and they press "加载失败，点击重试"; undefined when it isn't there. */
  again(patience: number): Promise<Reading | undefined>
  /** What those can't use who see or move badly. */
  barred(): Promise<string[]>
  /** What is cut off, breaks in two or lies over something else, also with large letters. */
  cramped(isLarge: boolean): string[]
  /** What has the focus and can't be seen, and what has scrolled that mustn't; `round` once it has come to something again. */
  focus(isFirst: boolean): Promise<{ lost?: string; round?: boolean }>
  /** What can hardly be seen, stands crooked, or lies too near to something else. */
  looks(): Promise<string[]>
  /** Pictures that bring far more dots than the finest screen has in their place. */
  heavy(): string[]
  leave(): Promise<void>
  /** What pages have left on the phone for one another. */
  left(): Record<string, string>
  /** All phones go on from there: where an answer came late, another page would say something else. */
  take(left: Record<string, string>): void
}

const equip = ([gone, everybody]: string[]) => {
  const office = window as unknown as OfficeToRead
  let [line, begun] = ['open' as Line, 0]
  const held: (() => void)[] = []
  const lengthen = (name: string) => name.padEnd(24, `（${name}）`)
  const changed = (value: unknown, key = ''): unknown => {
    if (Array.isArray(value)) return line === 'empty' ? [] : value.map(it => changed(it))
    if (typeof value === 'string') return line === 'long' && /name$/i.test(key) && value ? lengthen(value) : value
    if (!value || typeof value !== 'object') return key === 'total' && line === 'empty' ? 0 : value
    return Object.fromEntries(Object.entries(value).map(([key, it]) => [key, changed(it, key)]))
  }
  office.answers = async (path, method, how) => {
    if ((line === 'long' || line === 'empty') && method === 'GET') {
      office.waiting++
      // A request that is ready passes by whoever answers here.
      const reply = await fetch(new Request(path, how)).finally(() => office.waiting--)
      return Response.json(changed(await reply.json()))
    }
    if (line === 'held') await new Promise<void>(free => held.push(free))
    if (line === 'away') return new Response('<h1>502 Bad Gateway</h1>', { status: 502 })
    if (line === 'gone' && method === 'GET') return Response.json({ code: 404, msg: gone, data: null })
    if (method !== 'GET' && !/clock\/check|token\/refresh|im\/login/.test(path))
      throw new TypeError('nothing is written here')
  }

  const sleep = (ms: number) => new Promise(done => setTimeout(done, ms))
  const moved = (move: () => void) =>
    new Promise(done => {
      addEventListener('popstate', () => setTimeout(done), { once: true })
      move()
    })
  /** A page in a frame has its name in the bar once it is there. */
  const loaded = new WeakSet<EventTarget>()
  document.addEventListener('load', ({ target }) => loaded.add(target!), true)
  const top = () => [...document.querySelectorAll<HTMLElement>('.page:not(.covered)')].at(-1)
  const linesOf = (page?: HTMLElement) => {
    const typed = [...(page?.querySelectorAll<HTMLInputElement>('input, textarea') ?? [])].map(field =>
      field.type === 'checkbox' ? `${field.checked}` : field.value,
    )
    return [...(page?.innerText ?? '').split('\n'), ...typed].map(line => line.trim()).filter(Boolean)
  }
  /** Rows of one list that name somebody and read the same, though their pictures differ, or there are none. */
  const alike = () => {
    const names = (box: Element) => !!box.textContent?.includes(everybody)
    const rows = new Set<HTMLElement>()
    const texts = document.createTreeWalker(top() ?? document.body, NodeFilter.SHOW_TEXT)
    for (let text; (text = texts.nextNode() as Text | null);) {
      if (!text.data.includes(everybody)) continue
      let row = text.parentElement!
      while (row !== top() && ![...row.parentElement!.children].some(it => it !== row && names(it)))
        row = row.parentElement!
      rows.add(row)
    }
    const seen = new Map<string, string | undefined>()
    return [...rows].flatMap(row => {
      const text = row.innerText.replace(/\s+/g, ' ').trim()
      const face = row.querySelector('img')?.src
      // Who is named with their place is nobody else, however often.
      const isOther = face ? seen.get(text) !== face : !text.includes(`${everybody}（`)
      const isAlike = seen.has(text) && isOther
      seen.set(text, face)
      return isAlike ? text : []
    })
  }
  const isTurning = () => document.getAnimations().some(it => (it as CSSAnimation).animationName === 'turn')
  /** Nothing is asked any more, and the page has stood still for so many ms. */
  const read = async (patience: number): Promise<Reading> => {
    // A busy office answers late.
    const end = performance.now() + 30_000
    let [last, since] = ['', 0]
    while (performance.now() < end) {
      const lines = linesOf(top())
      const isComing =
        (line !== 'held' && (lines.includes('加载中...') || isTurning())) ||
        !!document.querySelector('.page-waits') ||
        [...(top()?.querySelectorAll<HTMLVideoElement>('video[src]') ?? [])].some(
          film => !film.readyState && !film.error,
        )
      const asks =
        office.waiting > 0 || [...(top()?.querySelectorAll('iframe') ?? [])].some(frame => !loaded.has(frame))
      const now = `${lines} ${top()?.querySelectorAll('*').length} ${isComing} ${asks}`
      if (now !== last) [last, since] = [now, performance.now()]
      else if (!asks && performance.now() - since > (isComing ? 5000 : patience)) break
      await sleep(50)
    }
    const lines = linesOf(top())
    return {
      route: top()?.dataset.route,
      lines,
      waits: lines.includes('加载中...') || isTurning(),
      isEmpty: !!top()?.querySelector('.empty'),
      alike: alike(),
    }
  }
  const focused = new Set<Element>()
  let lastFocused: Element | undefined
  const equipped: Equipped = {
    async visit(path, query, patience, how = 'open') {
      const { at, launch } = history.state
      begun = at
      history.pushState(
        { at: at + 1, launch, page: Math.floor(Math.random() * 1e9), path, query: JSON.stringify(query) },
        '',
        path,
      )
      await moved(() => history.back())
      line = how
      await moved(() => history.forward())
      await sleep(50)
      return read(patience)
    },
    cut(patience) {
      line = 'away'
      for (const free of held.splice(0)) free()
      return read(patience)
    },
    async again(patience) {
      line = 'open'
      const buttons = [...top()!.querySelectorAll('button')].filter(({ innerText }) =>
        /^(加载失败，点击重试|加载错误\s重试|刷新)$/.test(innerText.trim()),
      )
      if (!buttons.length) return
      for (const button of buttons) button.click()
      await sleep(50)
      return read(patience)
    },
    async barred() {
      const { axe } = window as unknown as { axe: { run(on: Element, how: object): Promise<{ violations: Barred[] }> } }
      // Nobody has to read what can't be seen.
      document.documentElement.style.opacity = ''
      const { violations } = await axe.run(top()!, {
        runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'],
        resultTypes: ['violations'],
        elementRef: true,
        preload: false,
      })
      document.documentElement.style.opacity = '0'
      // White on gold is what title bars have, and the calendar that goes on from them.
      const isStated = (id: string, element?: HTMLElement) =>
        id === 'color-contrast' && element?.closest('.page-bar, .month-calendar.light')
      return violations.flatMap(({ id, nodes }) =>
        nodes.flatMap(({ element, html }) => (isStated(id, element) ? [] : [`${id}: ${html.slice(0, 120)}`])),
      )
    },
    cramped(isLarge) {
      const page = top()!
      const large = document.head.appendChild(document.createElement('style'))
      if (isLarge) large.textContent = 'html body { -webkit-text-size-adjust: 200% }'
      const end = page.getBoundingClientRect().right
      const range = document.createRange()
      const rowsOf = (text: Text, from: number, length: number) => {
        range.setStart(text, from)
        range.setEnd(text, from + length)
        return new Set([...range.getClientRects()].map(line => line.top)).size
      }
      const isCut = (box: Element) => {
        const { left, right } = box.getBoundingClientRect()
        // The next month, and what a row shows when it is drawn aside, wait beyond.
        if (right < end + 1 || left >= end || box.closest('.swipe-actions')) return false
        for (let at = box; at !== page; at = at.parentElement!) {
          const { overflowX, textOverflow } = getComputedStyle(at)
          if (/auto|scroll/.test(overflowX) || textOverflow === 'ellipsis') return false
        }
        return true
      }
      /** What of a line can be seen; of one that stays in sight, nothing that could lie under another. */
      const seenOf = (line: DOMRect, text: Text) => {
        let { left, top, right, bottom } = line
        for (let at = text.parentElement!; at !== page; at = at.parentElement!) {
          const { position, overflow } = getComputedStyle(at)
          // A live table has measured its columns before.
          if ((position !== 'static' && position !== 'relative') || at.matches('.live-table')) return
          if (overflow === 'visible') continue
          const edge = at.getBoundingClientRect()
          ;[left, right] = [Math.max(left, edge.left), Math.min(right, edge.right)]
          ;[top, bottom] = [Math.max(top, edge.top), Math.min(bottom, edge.bottom)]
        }
        return { left, top, right, bottom, height: line.height }
      }
      const isOver = (one: DOMRect, text: Text, other: DOMRect, next: Text) => {
        const overlap = (a: Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom' | 'height'>, b: typeof a) =>
          Math.min(a.right, b.right) - Math.max(a.left, b.left) > 4 &&
          Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > Math.min(a.height, b.height) * 0.4
        if (!overlap(one, other)) return false
        const [a, b] = [seenOf(one, text), seenOf(other, next)]
        return !!a && !!b && overlap(a, b)
      }
      const found: string[] = []
      let before: [DOMRect, Text] | undefined
      const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT)
      for (let text; (text = texts.nextNode() as Text | null);) {
        range.selectNodeContents(text)
        const lines = text.data.trim() && text.parentElement!.checkVisibility() ? [...range.getClientRects()] : []
        if (before && lines.length && isOver(...before, lines[0], text))
          found.push(`over each other: ${before[1].data.trim()} and ${text.data.trim()}`)
        if (lines.length) before = [lines.at(-1)!, text]
        if (text.data.trim() && isCut(text.parentElement!)) found.push(`cut off: ${text.data}`)
        for (const { 0: figure, index } of text.data.matchAll(/\d+([:.,]\d+)+/g))
          if (rowsOf(text, index, figure.length) > 1) found.push(`broken in two: ${figure}`)
      }
      large.remove()
      return found
    },
    async focus(isFirst) {
      const has = document.activeElement as HTMLElement
      if (isFirst) focused.clear()
      // Dates have several stops of their own.
      const isNew = has !== lastFocused
      lastFocused = has
      if (isNew && focused.has(has)) return { round: true }
      focused.add(has)
      if (has === document.body || has.tagName === 'IFRAME') return {}
      const name = (what: Element) =>
        `${what.tagName}.${what.className} ${(what.ariaLabel || (what as HTMLElement).innerText || '').slice(0, 20)}`
      const isSeen = () => {
        const { left, top, width, height } = has.getBoundingClientRect()
        const seen = document.elementFromPoint(left + width / 2, top + Math.min(height / 2, 20))
        return !!seen && (has.closest('label') ?? has).contains(seen)
      }
      // Rows slide open, sheets rise.
      for (let looks = 0; !isSeen(); looks++) {
        if (looks === 30) return { lost: `out of sight: ${name(has)}` }
        await sleep(50)
      }
      const moved = [...document.querySelectorAll('.page:not(.covered) *')].find(
        box => (box.scrollLeft || box.scrollTop) && getComputedStyle(box).overflow === 'hidden',
      )
      return { lost: moved && `scrolled: ${name(moved)}` }
    },
    async looks() {
      const { looks } = window as unknown as { looks: Looks }
      const page = top()!
      return [
        ...(await looks.pale(page)),
        ...looks.uneven(page),
        ...looks.tight(page),
        ...looks.small(page),
        ...looks.cut(page),
      ]
    },
    heavy: () =>
      [...top()!.querySelectorAll('img')].flatMap(({ clientWidth, clientHeight, naturalWidth, naturalHeight, src }) => {
        const times = (naturalWidth * naturalHeight) / (clientWidth * clientHeight * 9 || Infinity)
        // Those of the app itself come once, and stand at several sizes.
        return times > 3 && !src.includes('/static/') ? `${Math.round(times)} times the dots of its place: ${src}` : []
      }),
    async leave() {
      line = 'open'
      // It may have closed by itself.
      if (history.state.at !== begun) await moved(() => history.back())
    },
    left: () => Object.fromEntries(Object.entries(localStorage).filter(([key]) => key.startsWith('office.'))),
    take(left) {
      for (const key of Object.keys(equipped.left())) if (!(key in left)) localStorage.removeItem(key)
      for (const [key, text] of Object.entries(left)) localStorage.setItem(key, text)
      dispatchEvent(new StorageEvent('storage'))
    },
  }
  Object.assign(window, { equipped })
}
type Window = { equipped: Equipped }

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
const account = '13800000001'
/** Let in by HR: nobody has seen their ID card yet. Their phone stands in a second company, where they have no rule, task or function. */
const newcomer = '13800000006'
const second = { name: '海澜文旅有限公司', manager: '13900000022' }
/** What is empty there is so in all companies, or shows what its user has chosen. */
const ofNoCompany = /search|institutional|payroll|download|video|document|learnGarden/i
const home = '/pages/my/my'
/** Where it is another day than at the office. */
const far = new Date().getTimezoneOffset() < 0 ? 'Etc/GMT+12' : 'Pacific/Kiritimati'
type State = Awaited<ReturnType<ReturnType<Page['context']>['storageState']>>
/** All colleagues have one name: wherever it stands twice something has to tell who is who. */
const everybody = '张伟'
const callAllTheSame = (data: string) => {
  const sql = new Database(join(data, 'office.db'))
  sql
    .prepare(`UPDATE "account records" SET data = json_set(data, '$.name', ?) WHERE data ->> 'mobile' <> ?`)
    .run(everybody, account)
  sql.close()
}
const { as, phone, office } = phones({ furnish: callAllTheSame })
/** What the phone of somebody holds who has just logged in. */
const stateOf = async (mobile: string) => {
  const page = await as(mobile)
  const state = await page.context().storageState()
  await page.context().close()
  return state
}

const equippedPhone = async (state: State, zone?: string) => {
  const page = await phone({ state, zone })
  const errors: string[] = []
  page.on('pageerror', ({ message }) => errors.push(message))
  await page.addInitScript(askByFetch)
  await page.addInitScript(onlyRead)
  await page.addInitScript(watchLooks)
  await page.addInitScript(equip, [gone, everybody])
  const start = async (): Promise<void> => {
    await page.goto(home)
    await page.getByText('个人中心').first().waitFor()
    // A page whose code was lost may only begin anew now.
    if (zone) await page.evaluate(axe).catch(() => start())
  }
  await start()
  const user = {
    errors,
    visit: (...given: Parameters<Equipped['visit']>) =>
      page.evaluate(given => (window as unknown as Window).equipped.visit(...given), given),
    cut: (patience: number) =>
      page.evaluate(patience => (window as unknown as Window).equipped.cut(patience), patience),
    barred: () => page.evaluate(() => (window as unknown as Window).equipped.barred()),
    looks: () => page.evaluate(() => (window as unknown as Window).equipped.looks()),
    heavy: () => page.evaluate(() => (window as unknown as Window).equipped.heavy()),
    cramped: (isLarge: boolean) =>
      page.evaluate(isLarge => (window as unknown as Window).equipped.cramped(isLarge), isLarge),
    again: (patience: number) =>
      page.evaluate(patience => (window as unknown as Window).equipped.again(patience), patience),
    /** Goes through the page by the keyboard. */
    async tab() {
      for (let presses = 0; presses < 30; presses++) {
        await page.keyboard.press('Tab')
        const { lost, round } = await page.evaluate(
          isFirst => (window as unknown as Window).equipped.focus(isFirst),
          !presses,
        )
        if (lost) return [`${lost}, after ${presses + 1} Tabs`]
        if (round) break
      }
      return []
    },
    /** What keeps somebody away who isn't known yet, by a message or a question. */
    isStranger: async () => (await page.getByText(/还未(进行)?实名|没有组织机构/).count()) > 0,
    left: () => page.evaluate(() => (window as unknown as Window).equipped.left()),
    take: (left: Record<string, string>) =>
      page.evaluate(left => (window as unknown as Window).equipped.take(left), left),
    async leave() {
      const leaving = page.evaluate(() => (window as unknown as Window).equipped.leave()).then(() => true)
      // Some pages lead on by themselves; one whose code was lost begins anew.
      const stands = await leaving.catch((error: Error) => {
        if (!error.message.includes('context was destroyed')) throw error
      })
      if (!stands || new URL(page.url()).pathname !== home) await start()
    },
  }
  return user
}

const keptBy = (state: State, name: string) =>
  state.origins[0].localStorage.find(entry => entry.name === `office.${name}`)!
/** Asks the office as whoever has this phone. */
const askFrom = (state: State) => {
  const kept = (name: string) => JSON.parse(keptBy(state, name).value)
  const organization = kept('OrganizingId')
  const headers = { authorization: `Bearer ${kept('token')}`, id: organization }
  const get = async (path: string, query = {}) => {
    const asked = new URLSearchParams({
      projectId: '1',
      organizationId: organization,
      pageNumber: '1',
      page: '1',
      pageSize: '10',
      ...query,
    })
    return (await fetch(`${office()}/api/v1/${path}?${asked}`, { headers })).json()
  }
  const send = async (method: string, path: string, body: object = {}) => {
    const sent = { ...headers, 'content-type': 'application/json' }
    return (await fetch(`${office()}/api/v1/${path}`, { method, headers: sent, body: JSON.stringify(body) })).json()
  }
  return { kept, get, send }
}
/** They join the second company, and their phone goes there. */
const joinSecond = async (theirs: State) => {
  const [me, manager] = [askFrom(theirs), askFrom(await stateOf(second.manager))]
  await me.send('POST', `organization/join?organizationId=${manager.kept('OrganizingId')}`)
  for (const { organizationUserId } of (await manager.get('organization/join/list', { status: '0' })).data.records)
    await manager.send('PUT', `organization/join/${organizationUserId}/audit:pass`)
  const company = (await me.get('organization/own/list')).data.find(({ name }: typeof second) => name === second.name)
  keptBy(theirs, 'OrganizingId').value = JSON.stringify(company.id)
  keptBy(theirs, 'Organizing').value = JSON.stringify(company)
  return theirs
}
/** A second try finds them there. */
let joined: State | undefined

test(
  'each page reads the same in another time zone, says why it lacks something, and bars nobody',
  async () => {
    const state = await stateOf(account)
    const { kept, get, send } = askFrom(state)
    const organization = kept('OrganizingId')
    const values = { employeeName: '林小满', gender: '2', mobile: newcomer, employeeType: '1', joinDate: '2026-01-05' }
    const params = paramsOf(fieldsOf(kindOf(entry)!), { ...values, department: [{ name: '票务组' }], position: '-' })
    const asked = { applicationType: entry, params, auditUser: [{ id: kept('userId') }] }
    // A second try finds them there.
    if (!(await send('POST', 'application/submit', asked)).code) {
      const filed = (await get('application/audit/list/me', { result: '0,3', pageSize: '500' })).data.records.at(-1)!
      await send('PUT', 'audit/pass', { applicationId: filed.id })
    }
    const theirs = joined ?? (await joinSecond(await stateOf(newcomer)))
    joined = theirs
    const openings = new Map(openingsOf({ get, organization }))
    expect(Object.keys(routes).filter(path => !openings.has(path))).toEqual([])
    const waiting = someOf(openings, 5)

    const missing = (lines: string[], from: Reading) =>
      lines
        .filter(line => !from.lines.includes(line))
        .slice(0, 4)
        .join(' | ')
    const withoutDigits = ({ lines, ...reading }: Reading): Reading => ({
      ...reading,
      lines: lines.map(line => line.replace(/\d+(\.\d+)?/g, '#')),
    })
    /** What the second says otherwise than the first. */
    const compare = (how: string, ours: Reading, other: Reading) => {
      const [more, less] = [missing(other.lines, ours), missing(ours.lines, other)]
      return more || less ? [`${how}: ${more || 'nothing'}, instead of ${less || 'nothing'}`] : []
    }
    const found: string[] = []
    let hasWaited = false
    let visits = 0
    const walk = async () => {
      const users = await Promise.all([undefined, far, undefined, undefined].map(zone => equippedPhone(state, zone)))
      const [here, abroad, cut, other] = users
      const guest = await equippedPhone(theirs)
      let before: Reading | undefined
      const look = async (path: string, query: object, patience: number, left: Record<string, string>) => {
        await Promise.all(users.map(({ take }) => take(left)))
        // Nobody has to wait for what comes at once.
        const soon = patience / 2.5
        const plainly = here.visit(path, query, patience)
        const [read, tabbed, [there, barred, refused], [held, away], otherwise, [isStranger, isNameless]] =
          await Promise.all([
            plainly,
            plainly.then(async () => [...(await here.heavy()), ...(await here.looks()), ...(await here.tab())]),
            (async () => {
              const there = await abroad.visit(path, query, patience)
              const barred = [...(await abroad.barred()), ...(await abroad.cramped(true))]
              await abroad.leave()
              return [there, barred, await abroad.visit(path, query, soon, 'gone')] as const
            })(),
            (async () => [await cut.visit(path, query, soon, 'held'), await cut.cut(soon)] as const)(),
            (async () => {
              // Two more visits of each page take long.
              if (!process.env.EVERY_PAGE && visits++ % 3) return []
              await other.visit(path, query, soon, 'long')
              const found = [...(await other.looks()), ...(await other.cramped(false))].map(
                what => `with long names: ${what}`,
              )
              await other.leave()
              const { route, lines, waits } = await other.visit(path, query, soon, 'empty')
              return [
                ...found,
                ...(route === path && !lines.length ? ['says nothing where there is nothing'] : []),
                ...(waits ? ['waits for what isn’t there'] : []),
              ]
            })(),
            guest.visit(path, query, soon).then(async ({ isEmpty, lines }) => {
              const isNamed = ofNoCompany.test(path) || lines.some(line => line.includes(second.name))
              return [await guest.isStranger(), isEmpty && !isNamed]
            }),
          ])
        // Figures that change from one reading to the next, as of devices, say nothing.
        const isMoving = before?.route === path && compare('', before, read).length > 0
        const as = (reading: Reading) => (isMoving ? withoutDigits(reading) : reading)
        const plain = as(read)
        before = read
        const pressed = compare('', plain, as(away)).length ? await cut.again(patience) : away
        hasWaited ||= !!held.waits
        const lacks = (it: Reading) => (it.route === path ? missing(plain.lines, as(it)) : '')
        const said = [
          ...compare('on another day', plain, as(there)),
          ...(pressed ? compare('read again', plain, as(pressed)) : compare('without an answer', plain, as(away))),
          ...(lacks(held) && !held.waits ? [`doesn’t say that it waits for ${lacks(held)}`] : []),
          ...(lacks(refused) && !refused.lines.some(line => [gone, clockAway].includes(line))
            ? [`doesn’t say why it lacks ${lacks(refused)}`]
            : []),
          ...(isStranger ? ['keeps out who is new'] : []),
          ...(isNameless ? ['is empty, and doesn’t say for which company'] : []),
          ...[...new Set(read.alike)].map(text => `two people read the same: ${text}`),
          ...barred,
          ...otherwise,
          ...tabbed,
          ...[...users, guest].flatMap(({ errors }) => errors.splice(0)),
        ]
        await Promise.all([...users, guest].map(({ leave }) => leave()))
        return said
      }
      for (let next; (next = waiting.shift());) {
        const [path, opening] = next
        if (typeof opening === 'string') continue
        const query = await opening().catch((error: Error) => void found.push(`${path} ${error.message}`))
        if (!query) continue
        // What a first look leaves on the phone would hide from the next that the page lacks it.
        const left = await here.left()
        let said = await look(path, query, 250, left)
        // A busy phone takes longer to draw, and the clock goes on: what is wrong stays wrong.
        for (const patience of [1000, 3000]) if (said.length) said = await look(path, query, patience, left)
        found.push(...said.map(what => `${path} ${what}`))
      }
    }
    await Promise.all(Array.from({ length: 4 }, walk))
    expect(found).toEqual([])
    if (isSweep) expect(hasWaited, 'else the office was never slow').toBe(true)
  },
  patienceForPages,
)
