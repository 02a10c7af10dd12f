import { expect, test, vi } from 'vitest'

test('where the browser lets no worker in, as without a trusted certificate, whoever waits for the kept app goes on', async () => {
  vi.stubEnv('PROD', true)
  const register = vi.fn(() =>
    Promise.reject(new Error('Failed to register a ServiceWorker: An SSL certificate error occurred')),
  )
  vi.stubGlobal('navigator', { serviceWorker: { register, ready: new Promise(() => {}) } })
  const { keepApp } = await import('./keepApp')
  await keepApp()
  expect(register).toHaveBeenCalledOnce()
})

/** A phone without a network: what the worker says of itself, and what comes through it. */
const phone = async <T>(
  { registration, comes = false }: { registration: () => Promise<unknown>; comes?: boolean },
  ask: (app: typeof import('./keepApp')) => Promise<T>,
) => {
  vi.resetModules()
  vi.stubEnv('PROD', true)
  vi.stubGlobal('navigator', { serviceWorker: { controller: {}, getRegistration: registration } })
  vi.stubGlobal('fetch', () => (comes ? Promise.resolve({ ok: true }) : Promise.reject(new TypeError('Load failed'))))
  vi.stubGlobal('document', { head: { innerHTML: '<script type="module" src="/assets/index.js"></script>' } })
  const app = await import('./keepApp')
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const found = ask(app)
  // Its answer travels.
  for (let turns = 0; turns < 10; turns++) await new Promise(setImmediate)
  await vi.advanceTimersByTimeAsync(11_000)
  return found
}
const says = (answer: unknown) => () =>
  Promise.resolve({
    active: { postMessage: (_: string[], [port]: MessagePort[]) => port.postMessage(answer) },
  })

test.each([
  ['has all, and nothing of it reaches the page', { registration: says(true) }, true],
  ['is awake by now', { registration: says(true), comes: true }, false],
  ['lacks what a start needs', { registration: says(false) }, false],
  ['is one of before', { registration: says('kept') }, false],
  ['never answers', { registration: () => new Promise(() => {}) }, false],
  ['can’t be asked', { registration: () => Promise.reject(new Error('InvalidStateError')) }, false],
])('a worker that %s', async (_, worker, isPast) => {
  expect(await phone(worker, ({ isPastWorker }) => isPastWorker())).toBe(isPast)
})

test('code that was asked for before the page found the way to its worker comes once it does', async () => {
  const load = vi.fn(() => Promise.resolve('the page'))
  for (let tries = 0; tries < 2; tries++) load.mockRejectedValueOnce(new TypeError('Importing a module script failed.'))
  expect(await phone({ registration: says(true), comes: true }, ({ fromWorker }) => fromWorker(load))).toBe('the page')
})
