import { computed, shallowRef } from 'vue'
import type { Person } from '~/app/common/people/person'
import { type PickName, pickerAt, picking, lineOf } from '~/app/common/people/pickerPages'
import { onPageShow } from '~/app/frame/pageEvents'
import { backPages, type Route, usePage } from '~/app/frame/pages'

/** The choice that this page serves, with what is ticked on all its levels. */
export const usePicking = <T extends Person>() => {
  const { route, query } = usePage()
  const name: PickName = pickerAt(route.path, query)
  const selection = shallowRef(picking.ticked(name) as T[])
  onPageShow(() => (selection.value = picking.ticked(name) as T[]))
  return {
    name,
    line: lineOf(name),
    selection: computed(() => selection.value),
    tick(now: T[]) {
      selection.value = now
      picking.tick(name, now)
    },
    /** Closes the picker with all its levels. */
    done(chosen: T[], levels: number) {
      picking.done(name, chosen)
      backPages(levels)
    },
  }
}

/** Approvals and projects have people and organizations each at their own address. */
export const rootOf = ({ path }: Route) => path.split('/')[1] as 'subpkgApprove' | 'subpkgProject'
