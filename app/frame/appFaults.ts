/** Whoever waits for it knows what to do: a lost network, a refusal. Nobody has to mend the app. */
export class NoFault extends Error {}

/** So a browser tells of a network that broke before code or a file had come, or in the middle of a film. */
const lost =
  /^(Failed to fetch|Load failed|network error|NetworkError|Error in input stream|error loading dynamic|Importing a module|Failed to register a ServiceWorker|Unable to preload|Script \S+ (fetch resulted in error|load failed))/
/**
 * Given up, too late, not allowed by the user, nothing that this device can show, has or has room for, or what its
 * browser itself has lost.
 */
const fromOutside = [
  'AbortError',
  'TimeoutError',
  'NotAllowedError',
  'NotFoundError',
  'NotReadableError',
  'EncodingError',
  'OverconstrainedError',
  'QuotaExceededError',
  'NetworkError',
  'UnknownError',
]
/** Such a call misses no camera: it names a node or a shelf that our code has taken away. */
const ourOwn = /^Failed to execute '(insertBefore|appendChild|removeChild|replaceChild|transaction|objectStore)'/

const isFault = (error: unknown) => {
  const { name = '', message = '' } = (error ?? {}) as Partial<Error>
  // WebKit says of a file that it can't read: "TypeError: NotReadableError", and at times why.
  const isOutside = fromOutside.includes(name) || fromOutside.includes(message.split(/\W/)[0])
  return ourOwn.test(message) || !(error instanceof NoFault || lost.test(message) || isOutside)
}

let hear: (error: unknown) => void = () => {}

/** `ask().catch(reportFault)` answers undefined where no answer came; a slip of our own is said to those who can mend it. */
export const reportFault = (error: unknown): undefined => {
  if (!isFault(error)) return
  console.error(error)
  hear(error)
}

/** What its user reads: a slip of ours is no lost network, for which people would wait. */
export const failureText = (error: unknown, lost = '网络错误，请稍后重试！') => {
  reportFault(error)
  return isFault(error) ? '程序出错，请稍后再试' : lost
}

/** From now on `listener` hears of all that goes wrong in the app, also of what nobody has caught. */
export const watchFaults = (listener: typeof hear) => {
  hear = listener
  addEventListener('unhandledrejection', event => {
    if (!isFault(event.reason)) return event.preventDefault()
    // Others who listen may know why.
    setTimeout(() => event.defaultPrevented || hear(event.reason))
  })
  // Without an error it is about a script of somebody else, or no more than a remark.
  addEventListener('error', ({ error }) => error && isFault(error) && hear(error))
}

/** Engines begin with what went wrong, and go on with what they stumbled over: that may be what people wrote, so it stays here. */
export const messageOf = (error: unknown) => {
  if (!(error instanceof Error)) return `thrown: ${typeof error}`
  // The browser names what it offers, such as 'transaction' on 'IDBDatabase'.
  const [begun] =
    /^Failed to execute '\w+' on '\w+'/.exec(error.message) ?? error.message.split(/ from | in |[:/({<"`]|(?<!\w)'/)
  return `${error.name}: ${begun.trim()}`
}
