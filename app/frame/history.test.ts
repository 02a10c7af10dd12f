import { afterEach, beforeEach, expect, test, vi } from 'vitest'

/** A browser's history that answers as late as it likes, or changes without a word. */
const browser = () => {
  const entries: { state: unknown; path: string }[] = [{ state: null, path: '/' }]
  const heard: ((event: object) => void)[] = []
  let tap = () => {}
  let now = 0
  const it = {
    takes: 10,
    tells: true,
    /** The user's own key, too. */
    go(steps: number) {
      const tells = it.tells
      setTimeout(() => {
        if (!entries[now + steps]) return
        now += steps
        const event = { state: entries[now].state, hasUAVisualTransition: false }
        if (tells) for (const tell of heard) tell(event)
      }, it.takes)
    },
    pushState: (state: unknown, _: string, path: string) => void entries.splice(++now, Infinity, { state, path }),
    replaceState: (state: unknown, _: string, path = entries[now].path) => void (entries[now] = { state, path }),
    get state() {
      return entries[now].state
    },
    path: () => entries[now].path,
    tap: () => tap(),
  }
  vi.stubGlobal('history', it)
  vi.stubGlobal('addEventListener', (type: string, listener: (event?: object) => void) => {
    if (type === 'popstate') heard.push(listener)
    else tap = listener
  })
  return it
}
let real: ReturnType<typeof browser>
let app: typeof import('./history')
let moved: string[]
const open = (path: string) => app.push({ page: 1, path, query: '{}' })
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)
beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  real = browser()
  app = await import('./history')
  moved = []
  app.listen((steps, mark) => (moved.push(`${steps} to ${mark?.path}`), true))
  app.begin({ page: 1, path: '/home', query: '{}' })
  for (const path of ['/list', '/form']) open(path)
  await wait(0)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a move that is told late, or never, keeps the next page’s address waiting no longer than the browser itself', async () => {
  for (const [next, takes, tells] of [
    ['/soon', 10, true],
    ['/late', 900, true],
    ['/untold', 10, false],
  ] as const) {
    Object.assign(real, { takes, tells })
    app.back(1)
    open(next)
    await wait(takes - 1)
    expect(real.path()).not.toBe(next)
    await wait(60)
    expect([real.path(), app.place(), moved]).toEqual([next, 2, []])
  }
  // One that the browser never makes.
  real.takes = 1e9
  app.back(1)
  open('/last')
  await wait(3100)
  expect(real.path()).toBe('/last')
})

test('whoever turns back while a page closes by itself gets one page further', async () => {
  app.back(1)
  await wait(5)
  real.go(-1)
  await wait(50)
  expect([real.path(), app.place(), moved]).toEqual(['/home', 0, ['1 to /home']])
})

test('no key leads forward to a form that was sent; one that goes on with the next is a page like any other', async () => {
  app.finish()
  app.back(1)
  await wait(50)
  real.go(1)
  await wait(50)
  expect([real.path(), moved]).toEqual(['/list', []])

  open('/form')
  app.finish()
  app.finish(false)
  app.back(1)
  await wait(50)
  real.go(1)
  await wait(50)
  expect([real.path(), moved]).toEqual(['/form', ['-1 to /form']])
})

test('back from a page that came long after the last tap leads to the one below it, whatever the engine leaves out', async () => {
  real.tap()
  await wait(12_000)
  open('/scanned')
  await wait(0)
  real.go(-2)
  await wait(50)
  expect([real.path(), app.place(), moved]).toEqual(['/form', 2, ['1 to /form']])

  // Whoever opened it by a tap may choose a page further down.
  real.tap()
  open('/tapped')
  await wait(0)
  real.go(-2)
  await wait(50)
  expect([real.path(), moved.at(-1)]).toEqual(['/list', '2 to /list'])
})
