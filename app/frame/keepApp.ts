import { reportFault } from './appFaults'

/** Only a built app has a worker, and only where browsers trust the address. */
const workers = import.meta.env.PROD ? globalThis.navigator?.serviceWorker : undefined

let registered: Promise<unknown> | undefined
const register = () =>
  (registered ??= workers!.register('/worker.js').catch(error => {
    registered = undefined
    return reportFault(error)
  }))

const loaded = () =>
  performance
    .getEntriesByType('resource')
    .map(({ name }) => name)
    .filter(name => /\/(assets|static|emoji)\//.test(name))

/** Answers whether the phone holds all of them. */
const keep = (registration: ServiceWorkerRegistration | undefined, addresses: string[]) =>
  new Promise<unknown>(resolve => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = ({ data }) => resolve(data)
    registration?.active?.postMessage(addresses, [port2])
  })

/** The phone holds the page and all that it has loaded so far: from then on they open without a network. */
export const keepApp = async () => {
  if (workers && (await register())) await keep(await workers.ready, ['/', ...loaded()])
}

/** Asks the worker of now: the one that was `ready` at the start may have gone with the phone's databases. */
const askWorker = (addresses: string[]) => {
  const tooLate = new Promise(resolve => setTimeout(resolve, 10_000))
  const answer = workers!.getRegistration().then(it => keep(it, addresses))
  return Promise.race([answer, tooLate]).catch(() => undefined)
}

/** Builds are told apart by their first script, whose name carries a hash of everything. */
export const firstScript = /<script[^>]+src="([^"]+)"/
export const ownBuild = () => firstScript.exec(document.head.innerHTML)?.[1]

/** Whether what the page asks for comes from the worker; undefined where that hasn't all that a start takes. */
const reachesWorker = async () => {
  const script = workers?.controller && ownBuild()
  if (!script || (await askWorker(['/', script])) !== true) return
  return fetch(script, { cache: 'no-store', signal: AbortSignal.timeout(10_000) }).then(
    ({ ok }) => ok,
    () => false,
  )
}
/**
 * After a locked iPhone has let go of its databases, WebKit may lead nothing that the page asks for to the worker any
 * more. A reload does, and the worker has all that it takes.
 */
export const isPastWorker = async () => (await reachesWorker()) === false

/**
 * The code of a page, or of a part of it. After a phone was locked its worker has it, and wakes up only when somebody wants
 * something; what the page asks for finds the way there a moment later.
 */
export const fromWorker = <T>(load: () => Promise<T>) =>
  load().catch(async error => {
    if (!workers?.controller || (await askWorker([])) === undefined) throw error
    return load().catch(async error => {
      if (!(await reachesWorker())) throw error
      return load()
    })
  })

/** On a first visit people may still load the page anew, and WebKit never ends an installation that its page has left. */
export const keepAppSoon = () => {
  if (!workers) return
  if (workers.controller) void register()
  setTimeout(() => void keepApp(), 3000)
}
