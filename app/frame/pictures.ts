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

export const scaledDown = (
  source: CanvasImageSource,
  { width, height, most }: { width: number; height: number; most: number },
) => {
  const scale = Math.min(1, most / Math.max(width, height))
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.round(width * scale) || 1,
    height: Math.round(height * scale) || 1,
  })
  const context = canvas.getContext('2d')!
  // JPEG knows no transparency: it would turn black.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(source, 0, 0, canvas.width, canvas.height)
  return canvas
}

/** As many dots as 2000 × 1500: a long screenshot keeps a width at which it can be read. */
const mostDots = 3e6
const lightEnough = 1_500_000
const readEverywhere = ['image/jpeg', 'image/png', 'image/gif', 'image/webp']

/** Big photos are scaled and stand upright, whoever shows them; rejects when this browser can't read it. */
export const makeSmaller = async (file: File) => {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' })
  const { width, height } = bitmap
  const most = Math.max(width, height) * Math.sqrt(mostDots / (width * height))
  const canvas = scaledDown(bitmap, { width, height, most })
  bitmap.close()
  const goesAsItIs =
    file.type === 'image/gif' ||
    (readEverywhere.includes(file.type) && canvas.width === width && file.size < lightEnough)
  const blob = goesAsItIs ? null : await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.85))
  if (!blob) return { light: file, canvas, width, height }
  return {
    light: new File([blob], `${file.name.replace(/\.\w+$/, '')}.jpg`, { type: 'image/jpeg' }),
    canvas,
    width: canvas.width,
    height: canvas.height,
  }
}

/** A photo as it travels; one that this browser can't read goes as it is. */
export const lighten = (file: File) =>
  makeSmaller(file).then(
    ({ light }) => light,
    () => file,
  )
