import { reload } from './history'
import { reportFault } from './appFaults'
import { insist } from './deadLines'
import { firstScript, fromWorker, isPastWorker, ownBuild } from './keepApp'

/** The build that the office has now; undefined when it can't be asked. */
export const servedBuild = async () => {
  const ask = () => fetch('/', { cache: 'no-store', signal: AbortSignal.timeout(5000) })
  const reply = await insist(ask).catch(reportFault)
  return reply?.ok ? firstScript.exec(await reply.text())?.[1] : undefined
}

/** The office has another build than this phone; said once of each, so that nobody reloads for ever. */
export const isOutdated = async () => {
  const build = await servedBuild()
  const isNews = !!build && build !== ownBuild() && sessionStorage.getItem('build') !== build
  if (isNews) sessionStorage.setItem('build', build)
  return isNews
}

/** Code that is likely to be wanted soon. Nobody waits for it: a slow line isn't cut off for its sake. */
export const fetchEarly = (...loads: (() => Promise<unknown>)[]) =>
  Promise.all(loads.map(load => load().catch(reportFault)))

/** What can't be had after a reload either must not lead to the next one: the page would never stand. */
const mayReload = () => {
  const before = Number(sessionStorage.getItem('reloaded'))
  const may = Date.now() - before > 30_000
  if (may) sessionStorage.setItem('reloaded', String(Date.now()))
  return may
}
/** No network, and what this phone has doesn't reach the page either: that comes after a reload. */
export const needsNewStart = async () => (await isPastWorker()) && mayReload()

const missed = new Set<string>()
/**
 * Code that comes when somebody needs it. The second time that it doesn't, though the office is there, a release has taken
 * it away, or the browser clings to the first failure: the app goes on here after a reload.
 */
export const fetchCode = async <T>(load: () => Promise<T>): Promise<T> => {
  try {
    return await insist(() => fromWorker(load))
  } catch (error) {
    const name = String(load)
    const isGone = missed.has(name) && (await servedBuild()) && mayReload()
    if (isGone || (await needsNewStart())) reload()
    missed.add(name)
    throw error
  }
}
