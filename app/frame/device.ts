/** Beside a computer the phone stays logged in. */
const computers = { Windows: 'windows', Macintosh: 'mac', X11: 'linux' } as const

/** What the browser tells of the device; a phone may ask for pages as a computer does. */
export const systemInfo = () => {
  const { userAgent, maxTouchPoints } = navigator
  // Newer pads say that they are a Macintosh.
  const apple = /iPhone|iPad|iPod/.test(userAgent) || (/Macintosh/.test(userAgent) && maxTouchPoints > 1)
  const system = /Windows|Macintosh|X11/.exec(userAgent)?.[0] as keyof typeof computers | undefined
  const pad = !maxTouchPoints || Math.min(screen.width, screen.height) >= 600
  return {
    platform: apple ? 'ios' : pad && system ? computers[system] : 'android',
    deviceType: pad ? 'pad' : 'phone',
  } as const
}

/** Not opened from the home screen: on Apple's phones neither knows what the other keeps. */
export const inTab = () => !globalThis.matchMedia?.('(display-mode: standalone)').matches
/** Apple's phones bring notices and calls only to an app that was opened from the home screen. */
export const needsHomeScreen = () => systemInfo().platform === 'ios' && inTab()

/**
 * The app comes to the foreground and leaves it. A camera, file chooser or share sheet that the app
 * opened itself hides it too, but is no leaving.
 */
export const watchVisibility = (onShow: () => void, onHide: () => void) =>
  document.addEventListener('visibilitychange', () => {
    if (choosing) return
    if (document.visibilityState === 'visible') onShow()
    else onHide()
  })

let choosing = false

/** Asks for files; an empty list when the user picks none. */
export const pickFiles = (accept = '', { several = false, camera = false } = {}) =>
  new Promise<File[]>(resolve => {
    // WebKit throws away one that hangs nowhere while people still choose.
    const input = Object.assign(document.createElement('input'), {
      type: 'file',
      accept,
      multiple: several,
      hidden: true,
    })
    document.body.append(input)
    if (camera) input.setAttribute('capture', 'environment')
    choosing = true
    const end = (files: File[]) => {
      setTimeout(() => (choosing = false), 500)
      input.remove()
      resolve(files)
    }
    input.onchange = () => end([...(input.files ?? [])])
    input.oncancel = () => end([])
    input.click()
  })
