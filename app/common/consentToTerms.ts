import { lasting } from '~/app/frame/storage'

/** The answer outlives every logout and clearing of the session. */
declare module '~/app/frame/storage' {
  interface LastingKeys {
    consent: boolean
  }
}

export const hasConsent = () => lasting.get('consent') === true
export const giveConsent = () => lasting.set('consent', true)
