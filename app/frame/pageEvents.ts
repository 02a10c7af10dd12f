import { computed, onBeforeUnmount, onMounted, onUnmounted, watch, type WritableComputedRef } from 'vue'
import { type Page, topPage, usePage, useWorkOwner } from './pages'
import { type PageWork, pageWork, take } from './pageWork'
import { networkReturns } from './pictures'

const on = (moment: keyof Page['listeners']) => (listener: () => unknown) => {
  const { listeners } = usePage()
  listeners[moment].add(listener)
  onUnmounted(() => listeners[moment].delete(listener))
}

const onShow = on('show')
/** At the first opening, and each time the page has the screen again; at once for a part that comes later, as behind a tab. */
export const onPageShow = (listener: () => unknown) => {
  const page = usePage()
  onShow(listener)
  if (page.mounted) onMounted(() => topPage() === page && listener())
}
/** What a page above has made for this one: told once, as soon as this one has the screen again. */
export const onMade = <Name extends keyof PageWork & string>(name: Name, tell: (work: PageWork[Name]) => unknown) => {
  const work = pageWork(name, useWorkOwner())
  onPageShow(() => {
    const made = take(work)
    if (made !== undefined) tell(made)
  })
}
/** What is chosen on this page alone, also after a reload. */
export const useKept = <Name extends keyof PageWork & string, Begin extends PageWork[Name] | undefined>(
  name: Name,
  begin?: Begin,
) => {
  const work = pageWork(name, usePage().id)
  return computed({
    get: () => work.value ?? begin,
    set: now => void (work.value = now),
  }) as WritableComputedRef<PageWork[Name] | Begin>
}
export const onPageHide = on('hide')
/** It is left for good: neither covered by another nor reloaded. */
export const onPageClose = on('close')
/** Near the end of what the page shows. */
export const onPageBottom = on('bottom')
/** The button in the page's bar. */
export const onTitleButton = on('button')

const onPull = on('refresh')
/** The user pulls the page down for news; a sign stands above it until `work` ends. */
export const onPullDown = (work: () => Promise<unknown>) => {
  const page = usePage()
  page.pulls = true
  onBeforeUnmount(() => (page.pulls = false))
  onPull(work)
}

/** The network is back, or the office behind its proxy: what failed is asked for once more. */
export const onOnline = (listener: () => unknown) => void watch(networkReturns, () => listener())
