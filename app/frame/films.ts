/** Where those stood that load anew: until they have come they say 0. */
const places = new WeakMap<HTMLMediaElement, number>()

/** It goes on where it stood, or stands there still. */
export const playAnew = (film: HTMLMediaElement, plays = !film.paused) => {
  const { readyState, currentTime, playbackRate } = film
  const at = readyState ? currentTime : (places.get(film) ?? 0)
  places.set(film, at)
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
      playAnew(film, isSeen && (film.autoplay || film.currentTime > 0))
    }
}
