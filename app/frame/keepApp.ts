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

/** The phone holds the page and all that it has loaded so far: from then on they open without a network. */
export const keepApp = async () => {
  if (!workers || !(await register())) return
  const { active } = await workers.ready
  const { port1, port2 } = new MessageChannel()
  const done = new Promise(resolve => (port1.onmessage = resolve))
  active?.postMessage(['/', ...loaded()], [port2])
  await done
}

/** On a first visit people may still load the page anew, and WebKit never ends an installation that its page has left. */
export const keepAppSoon = () => {
  if (!workers) return
  if (workers.controller) void register()
  setTimeout(() => void keepApp(), 3000)
}
