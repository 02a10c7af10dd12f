import { lasting } from '~/app/frame/storage'

/** The answer outlives every logout and clearing of the session. */
export const hasConsent = () => lasting.get<boolean>('consent') === true
export const giveConsent = () => lasting.set('consent', true)
