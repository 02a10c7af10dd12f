import { storage } from '~/app/frame/storage'
import { hasConsent } from './consentToTerms'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    versionData: { count: number; lastCalledDate: string }
  }
}

/** Counts the app's shows per UTC day: the first of a day is 0. */
export const countOpening = () => {
  if (!hasConsent()) return
  const today = new Date().toISOString().slice(0, 10)
  const { count, lastCalledDate } = storage.get('versionData') ?? {
    count: 0,
    lastCalledDate: '',
  }
  storage.set(
    'versionData',
    lastCalledDate === today ? { count: count + 1, lastCalledDate } : { count: 0, lastCalledDate: today },
  )
}
