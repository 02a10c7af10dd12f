import { ref, watch } from 'vue'
import { renewFailedFilms, renewFilms } from './films'

const keep = async (addresses: string[]) => {
  const workers = globalThis.navigator?.serviceWorker
  if (await workers?.getRegistration()) (await workers.ready).active!.postMessage(addresses)
  else await Promise.all(addresses.map(address => fetch(address, { mode: 'no-cors' })))
}
/**
 * They show where there is no network later. The app's worker keeps them, where there is one: loaded by the page, each
 * drawing would be a page of its own to the browser, and dozens of them slow the next start down.
 */
export const fetchPictures = (addresses: string[]) => void keep(addresses).catch(() => undefined)
/** What is still under way on a line that has died would hold the browser's few connections for minutes. */
export const fetchPicturesAnew = () => {
  for (const picture of globalThis.document?.images ?? []) {
    const address = picture.getAttribute('src')
    if (!address || picture.complete) continue
    picture.removeAttribute('src')
    // At once the browser would go on with the old request.
    setTimeout(() => picture.hasAttribute('src') || picture.setAttribute('src', address), 100)
  }
  setTimeout(renewFilms, 100)
}

const ask = (url: string, copy: string) => {
  const [address] = url.split('#')
  return address && `${address}${address.includes('?') ? '&' : '?'}${copy}=1`
}
/** The office makes small copies of each picture that was sent to it, for rows and for tiles; of any other the whole one comes. */
export const thumbnailOf = (url = '', px = 100) => ask(url, px > 64 ? 'small' : 'row')
const whole = (copy: string) => (url: string | undefined) =>
  url && /^(blob:|\/static\/[\w/-]+\.\w+$)/.test(url) ? url : ask(url ?? '', copy)
/** What shows without a tap has no more dots than its place: a chat and a page may hold many. */
export const forChat = whole('chat')
export const forPage = whole('page')
/** What somebody has tapped on: up to as many dots as a phone can hold. */
export const forScreen = whole('screen')

/** Counts how often the network, the office, or the right to see them has come back: pictures that couldn't load try again. */
export const networkReturns = ref(0)
globalThis.addEventListener?.('online', () => networkReturns.value++)
const askAgain = () => {
  for (const picture of globalThis.document?.images ?? [])
    if (picture.src && picture.complete && !picture.naturalWidth) picture.setAttribute('src', picture.src)
  renewFailedFilms()
}
watch(networkReturns, () => {
  askAgain()
  // Some were under way, and fail only now.
  setTimeout(askAgain, 3000)
})
