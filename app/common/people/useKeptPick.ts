import { watch } from 'vue'
import { usePage } from '~/app/frame/pages'
import { pageWork } from '~/app/frame/pageWork'
import type { Picked, PickName } from './pickerPages'
import { usePick } from './usePick'

declare module '~/app/frame/pageWork' {
  interface PageWork {
    /** Who stands on a page without a form. */
    chosen: Picked[]
  }
}

/** For a page without a form, which would keep them: who is chosen there outlives a reload. */
export const useKeptPick = (name: PickName) => {
  const pick = usePick(name)
  const kept = pageWork('chosen', usePage().id)
  if (kept.value) pick.fill(kept.value)
  watch(pick.people, now => (kept.value = now))
  return pick
}
