import { onScopeDispose } from 'vue'
import type { Page } from '~/app/frame/pages'

/**
 * What somebody has typed survives a reload: phones end the browser while its camera is open. Leaving the page drops
 * it. It lies in the tab's own storage, under the page's id.
 */
const prefix = 'draft.'

export const drafts = (page: Page) => {
  const key = prefix + page.id
  let timer: ReturnType<typeof setTimeout> | undefined
  let latest: object | undefined
  let isOver = false

  const write = () => {
    clearTimeout(timer)
    if (!latest || isOver) return
    try {
      sessionStorage.setItem(key, JSON.stringify(latest))
    } catch {
      // Full: the form goes on without.
    }
    latest = undefined
  }
  const drop = () => {
    isOver = true
    clearTimeout(timer)
    sessionStorage.removeItem(key)
  }
  const hide = () => document.visibilityState === 'hidden' && write()
  document.addEventListener('visibilitychange', hide)
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', hide)
    // The page is closed; a reload disposes of nothing.
    drop()
  })

  return {
    read: (): Record<string, unknown> | undefined => JSON.parse(sessionStorage.getItem(key) ?? 'null') ?? undefined,
    write(values: object) {
      latest = values
      clearTimeout(timer)
      timer = setTimeout(write, 300)
    },
    drop,
  }
}

/** Somebody else may use this phone next. */
export const dropDrafts = () => {
  for (const key of Object.keys(sessionStorage)) if (key.startsWith(prefix)) sessionStorage.removeItem(key)
}
