import { afterAll, expect, test, vi } from 'vitest'

const openWindow = async (save = () => Promise.resolve()) => {
  const letGo = vi.fn(save)
  vi.resetModules()
  const { createActiveWindow, otherWindow } = await import('./activeWindow')
  const window = createActiveWindow({ back() {}, letGo, isBusy: () => false })
  await window.claim()
  return { ...window, letGo, has: () => !otherWindow.isActive }
}
/** As browsers have them: one holder, and whoever steals ends the last one. */
const createLocks = () => {
  let held: { reject(error: Error): void } | undefined
  const queue: (() => void)[] = []
  const request = (_: string, options: LockOptions, granted: (lock: object | null) => unknown) =>
    new Promise<unknown>((resolve, reject) => {
      const grant = () => {
        const mine = (held = { reject })
        void Promise.resolve({})
          .then(granted)
          .then(() => {
            if (held === mine) held = undefined
            if (!held) queue.shift()?.()
            resolve(undefined)
          })
      }
      if (options.steal) held?.reject(new Error('stolen'))
      if (options.steal || !held) grant()
      else if (options.ifAvailable) resolve(granted(null))
      else queue.push(grant)
    })
  return { request }
}
vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false, createElement: () => ({}) }))
vi.stubGlobal('navigator', { locks: createLocks() })
afterAll(() => vi.unstubAllGlobals())

test('who writes while the messages are leaving this window writes beside them, and has them back at once', async () => {
  let save = () => {}
  const one = await openWindow(() => new Promise(resolve => (save = resolve)))
  const other = await openWindow()
  expect([one.has(), other.has()]).toEqual([true, false])
  other.bringHere()
  await vi.waitFor(() => expect(one.has()).toBe(false))
  one.bringHere()
  save()
  // Asked, and then ended: taken by force it would only have ended.
  await vi.waitFor(() => expect([one.has(), other.has(), other.letGo.mock.calls.length]).toEqual([true, false, 2]))
})
