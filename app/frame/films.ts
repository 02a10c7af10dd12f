/** Where each stood: what has failed or loads anew says 0. */
const places = new WeakMap<EventTarget, number>()
const notePlace = ({ target }: Event) => {
  const { readyState, error, currentTime } = target as HTMLMediaElement
  if (readyState && !error) places.set(target!, currentTime)
}
globalThis.document?.addEventListener('timeupdate', notePlace, true)

/** It goes on where it stood, or stands there still. */
export const playAnew = (film: HTMLMediaElement, plays = !film.paused) => {
  const { playbackRate } = film
  const at = places.get(film)
  film.load()
  film.playbackRate = playbackRate
  // Told earlier, browsers would count all before it as played.
  if (at) film.addEventListener('loadedmetadata', () => (film.currentTime = at), { once: true })
  // What fails is told by its own event.
  if (plays) film.play().catch(() => undefined)
  // Else it would begin by itself, also under another page.
  else film.pause()
}

const fromOffice = () =>
  [...(globalThis.document?.querySelectorAll<HTMLMediaElement>('audio, video') ?? [])].filter(({ currentSrc }) =>
    currentSrc.startsWith('http'),
  )
const whenDry = ({ currentTarget }: Event) => playAnew(currentTarget as HTMLMediaElement)
/** Their line has died: those that have something left play it first. */
export const renewFilms = () => {
  for (const film of fromOffice())
    if (film.readyState > HTMLMediaElement.HAVE_CURRENT_DATA) film.addEventListener('waiting', whenDry, { once: true })
    else playAnew(film)
}
/** The network is back: browsers have stopped what failed, and whoever still looks at it wants to see more. */
export const renewFailedFilms = () => {
  for (const film of fromOffice())
    if (film.error) {
      const isSeen = !!film.parentElement?.getClientRects().length
      playAnew(film, isSeen && (film.autoplay || places.has(film)))
    }
}
