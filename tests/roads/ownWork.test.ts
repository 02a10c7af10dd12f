import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { askByFetch, onlyRead } from '../askByFetch'
import { equip, type Maker } from '../fillIn'
import { openingsFor, phones, someOf } from '../phone'

const { as } = phones()
const home = '/pages/my/my'
const count = 4

const windowOf = async (page: Page) => {
  const start = async () => {
    await page.goto(home)
    await page.getByText('个人中心').first().waitFor()
  }
  await start()
  const ask =
    <Name extends keyof Maker>(name: Name) =>
    (...given: Parameters<Maker[Name]>) =>
      page.evaluate(
        ([name, given]) =>
          (window as unknown as { maker: Record<string, (...given: unknown[]) => unknown> }).maker[name](...given),
        [name, given] as [string, unknown[]],
      ) as ReturnType<Maker[Name]>
  const [back, visit, make] = [ask('back'), ask('visit'), ask('make')]
  return {
    page,
    visit,
    read: ask('read'),
    send: ask('send'),
    write: ask('write'),
    visitChanged: ask('visitChanged'),
    hide: ask('hide'),
    sendElsewhere: ask('sendElsewhere'),
    back,
    /** Settings of an attendance rule change what lies in its editor, which stays open below. */
    async make({ path, query }: Opening, text: string) {
      const { id } = query as { id?: number }
      const isSetting = path.startsWith('/subpkg2/pages/clock/') && !!id
      const editor = isSetting && (await visit('/subpkg1/pages/clockRule/setclockRule', { type: 'put', id, path }))
      const whole = editor ? { ...query, workOf: editor.page } : query
      const made = await make(path, whole, text)
      if (!made && editor) await back()
      return made && { ...made, query: whole, isSetting }
    },
    /** Closes what was made, with its editor. */
    async close({ isSetting }: { isSetting: boolean }) {
      const below = await back()
      return isSetting ? back() : below
    },
  }
}
type Window = Awaited<ReturnType<typeof windowOf>>
interface Opening {
  path: string
  query: object
}

/** Several windows of one person, each with its share of all pages, for one record of each kind and for another one. */
const openAll = async () => {
  const first = await as('13800000001')
  const context = first.context()
  const all = async (isOther: boolean) => {
    const pages = someOf(await openingsFor(first, isOther), 8).map(async ([path, opening]) =>
      typeof opening === 'string' ? [] : [{ path, query: await opening() }],
    )
    return (await Promise.all(pages)).flat()
  }
  const [ones, others] = [await all(false), await all(true)]
  await context.addInitScript(askByFetch)
  await context.addInitScript(onlyRead)
  await context.addInitScript(equip)
  const windows = await Promise.all(Array.from({ length: count }, async () => windowOf(await context.newPage())))
  const share = <T>(list: T[], at: number) => list.filter((_, place) => place % count === at % count)
  /** What each window does with its share; all begin together. */
  return <T>(work: (window: Window, pages: Opening[], others: Opening[], at: number) => Promise<T>) =>
    Promise.all(windows.map((window, at) => work(window, share(ones, at), share(others, at + 1), at)))
}

/** What stood there and doesn't any more, and what stands in its place. */
const changed = (before: string[], now: string[]) => {
  const without = (all: string[], others: string[]) => {
    const left = [...others]
    return all.filter(it => !left.includes(it) || !left.splice(left.indexOf(it), 1))
  }
  const gone = without(before, now)
  return gone.length
    ? [`${without(now, before).slice(0, 4).join(' | ') || 'nothing'} instead of ${gone.slice(0, 4).join(' | ')}`]
    : []
}
/** What begins anew on purpose. */
const personal = 'what somebody tells of themselves lies on no phone'
const sample = 'shows what such a form looks like'
const forgotten: Record<string, string> = {
  '/subpkg1/pages/Partybuilding/curriculumSystem/detail': sample,
  '/subpkg2/pages/clock/workingPeriod': sample,
  '/subpkg/pages/userInfo/putuserinfo': personal,
  '/subpkg/pages/personnel/addpayroll': 'nor does anybody’s pay, once its page is closed',
  '/subpkg1/pages/statisticsExl/index': 'an export changes nothing',
}

test('what somebody makes on a page stays with it, whatever opens above it or in a second window', async () => {
  const each = await openAll()
  const makers = new Set<string>()
  const made = await each(async (window, pages) => {
    const found = []
    for (const opening of pages) {
      const made = await window.make(opening, '灯光')
      if (made) found.push(made)
      if (made) makers.add(made.path)
    }
    return found
  })
  expect(made.flat().length, 'else nothing was filled in').toBeGreaterThan(0)
  await each(async (window, _, others) => {
    for (const opening of others) {
      const made = makers.has(opening.path) && (await window.make(opening, '一号音响'))
      if (made) await window.close(made)
      else await window.visit(opening.path, opening.query).then(window.back)
    }
  })
  const wrong = await each(async (window, _pages, _others, at) => {
    const found: string[] = []
    let now = await window.read()
    for (const before of made[at].toReversed()) {
      if (now.page !== before.page) return [...found, `${now.path} shows in the place of ${before.path}`]
      const sent = await window.send()
      const differs = [
        ...changed(before.typed, now.typed),
        ...changed(before.chosen, now.chosen),
        ...changed(before.sent, sent),
      ]
      found.push(...differs.map(what => `${before.path}: ${what}`))
      now = await window.close(before)
    }
    return found
  })
  expect(wrong.flat()).toEqual([])
}, 1_800_000)

test('what is typed is there after a reload, and when its page is opened again; none of it arrives in another company', async () => {
  const each = await openAll()
  const wrong = await each(async (window, pages) => {
    const found: string[] = []
    const made = []
    for (const opening of pages) {
      const it = await window.make(opening, '灯光')
      if (!it) continue
      if (!it.changes) {
        await window.close(it)
        continue
      }
      made.push(it)
      const sent = await window.sendElsewhere()
      if (sent.length) found.push(`${it.path} sends to another company: ${sent.join()}`)
    }
    await window.page.reload()
    await window.page.locator('.page').first().waitFor()
    let now = await window.read()
    for (const before of made.toReversed()) {
      if (now.page !== before.page) return [...found, `${now.path} shows in the place of ${before.path}`]
      const left = [...changed(before.typed, now.typed), ...changed(before.chosen, now.chosen)]
      if (forgotten[before.path] !== personal) found.push(...left.map(what => `${before.path} after a reload: ${what}`))
      await window.back()
      const again = await window.visit(before.path, before.query)
      if (!forgotten[before.path])
        found.push(...changed(before.typed, again.typed).map(what => `${before.path} opened again: ${what}`))
      now = await window.close(before)
    }
    return found
  })
  expect(wrong.flat()).toEqual([])
}, 1_800_000)

test('what is typed waits for its next form, whatever stands open beside it, and whatever colleagues change meanwhile', async () => {
  const each = await openAll()
  const text = '灯光'
  const wrong = await each(async (window, pages) => {
    const second = await windowOf(await window.page.context().newPage())
    const found: string[] = []
    for (const { path, query } of pages) {
      const empty = await window.visit(path, query)
      await window.visit(path, query)
      const before = await window.write(text)
      await window.hide()
      const beside = await second.visit(path, query)
      if (beside.typed.includes(text)) found.push(`${path} shows in a second window what the first still holds`)
      await window.back()
      if ((await window.back()).page === empty.page) found.push(`${path} stays open`)
      await second.hide()
      await second.back()
      if (before === undefined || forgotten[path]) continue
      if (!(await window.visit(path, query)).typed.includes(text)) found.push(`${path} has lost it to an empty one`)
      await window.back()
      const later = await window.visitChanged(path, query, before)
      if (!later.typed.includes(text)) found.push(`${path} has lost it to other changes`)
      await window.back()
    }
    return found
  })
  expect(wrong.flat()).toEqual([])
}, 1_800_000)
