import { afterEach, expect, test, vi } from 'vitest'
import { failureText, messageOf, NoFault, reportFault, watchFaults } from './appFaults'

afterEach(() => vi.restoreAllMocks())

/** As engines say it. */
const failing = (work: () => unknown) => {
  try {
    work()
  } catch (error) {
    return error
  }
}

test('what is said of a fault holds nothing that people wrote', () => {
  const written = 'Wang Wei 13800000001'
  const record = { people: {} as Record<string, { name: string }> }
  for (const [work, message] of [
    [() => record.people[written].name, 'TypeError: Cannot read properties of undefined'],
    [() => (record.people as never)[written][written], 'TypeError: Cannot read properties of undefined'],
    [() => JSON.parse(written), 'SyntaxError: Unexpected token'],
    [() => JSON.parse(`{"name": "${written}`), 'SyntaxError: Unterminated string'],
    [() => new RegExp(`(${written}`), 'SyntaxError: Invalid regular expression'],
    [() => 'length' in (written as never), 'TypeError: Cannot use'],
    [() => new URL(written), 'TypeError: Invalid URL'],
    [() => (record as never as { save(): void }).save(), 'TypeError: record.save is not a function'],
  ] as const)
    expect(messageOf(failing(work))).toBe(message)
  for (const [told, message] of [
    // Firefox and WebKit.
    [`URL constructor: ${written} is not a valid URL.`, 'TypeError: URL constructor'],
    [`can't access property "${written}", e is undefined`, "TypeError: can't access property"],
    [`undefined is not an object (evaluating 'e.${written}')`, 'TypeError: undefined is not an object'],
    [
      `Failed to execute 'open' on 'XMLHttpRequest': ${written}`,
      "TypeError: Failed to execute 'open' on 'XMLHttpRequest'",
    ],
    [`"${written}" cannot be parsed as a URL.`, 'TypeError: '],
  ])
    expect(messageOf(new TypeError(told))).toBe(message)
  expect(messageOf(written)).toBe('thrown: string')
  expect(messageOf({ name: written, message: written })).toBe('thrown: object')
})

test('a lost network, a refusal and a user who has left are no faults; a slip is one, and its user reads so', async () => {
  const heard = vi.fn()
  const listeners: Record<string, (event: object) => void> = {}
  vi.stubGlobal('addEventListener', (name: string, listener: () => void) => (listeners[name] = listener))
  vi.spyOn(console, 'error').mockReturnValue()
  watchFaults(heard)
  const preventDefault = vi.fn()
  const noFaults = [
    new NoFault('cancelled'),
    new TypeError('Failed to fetch dynamically imported module: https://office/assets/a.js'),
    new TypeError('Load failed'),
    new TypeError('Script https://office/worker.js fetch resulted in error: The network connection was lost.'),
    new TypeError('Script https://office/worker.js load failed'),
    new TypeError('network error'),
    new DOMException('The user aborted a request.', 'AbortError'),
    new DOMException('Requested device not found', 'NotFoundError'),
    new TypeError('NotReadableError'),
    new TypeError('NotReadableError: the file is gone'),
  ]
  for (const error of noFaults) {
    expect(reportFault(error)).toBeUndefined()
    expect(failureText(error)).toBe('网络错误，请稍后重试！')
    listeners.unhandledrejection({ reason: error, preventDefault })
  }
  listeners.error({ error: null, message: 'ResizeObserver loop completed with undelivered notifications.' })
  expect(heard).not.toHaveBeenCalled()
  expect(preventDefault).toHaveBeenCalledTimes(noFaults.length)
  const slip = new TypeError('e.fetchParts is not a function')
  expect(failureText(slip)).toBe('程序出错，请稍后再试')
  listeners.unhandledrejection({ reason: slip, preventDefault })
  listeners.error({ error: slip })
  const gone = new DOMException("Failed to execute 'insertBefore' on 'Node': it isn't a child", 'NotFoundError')
  reportFault(gone)
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(4))
  expect(heard.mock.calls.flat().filter(error => error !== slip)).toEqual([gone])
})
