import { storage } from '~/app/frame/storage'
import { isOA } from './buildSettings'

type Theme = 'themeoa' | 'themeproject'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    /** Its colours, as a style. */
    primarycolor: string
    primarytype: Theme
  }
}

const colours: Record<Theme, string> = {
  themeoa:
    '--primary-color: #C49D62;--color-bg1: #C09A62;--color-bg2: #F0CE9D;--color-bg3: #FFF4E5;--color-bg4: #FFFCF8;--color-bg5: #FFF2DE;--color-bg6: #FFF2DE;',
  themeproject:
    '--primary-color: #4D56E7;--color-bg1: #454FFF;--color-bg2: #76D7FA;--color-bg3: #DBF1FC;--color-bg4: #ECFAFF;--color-bg5: #E7E8FF;--color-bg6: #ECEDFF;',
}

const ofEdition: Theme = isOA ? 'themeoa' : 'themeproject'
/** Keeps the theme and puts it on the page; without a choice that of the edition. */
export const setTheme = (theme = ofEdition) => {
  storage.set('primarycolor', colours[theme])
  storage.set('primarytype', theme)
}

/** The office has one theme, whatever the other edition has left on this phone. */
const chosen = <K extends 'primarycolor' | 'primarytype'>(key: K) => (isOA ? undefined : storage.get(key))
export const themeNow = () => chosen('primarytype') ?? ofEdition

/** The colour variables for a page's root element. */
export const themeStyle = () => chosen('primarycolor') ?? colours[ofEdition]

/** What lies around the pages: the phone's own bar, and questions above them. */
export const colourPhone = () => {
  document.querySelector('meta[name=theme-color]')!.setAttribute('content', themeBar().background)
  document.documentElement.classList.toggle('themeproject', themeNow() === 'themeproject')
}

/** The bar of a page that follows the theme. */
export const themeBar = () => ({
  background: themeNow() === 'themeoa' ? '#C49D62' : '#454FFF',
  light: true,
})
