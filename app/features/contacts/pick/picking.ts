import { computed, shallowRef } from 'vue'
import type { Person } from '~/app/common/people/person'
import { lineOf, pickerAt, picking, type PickName, queryOf } from '~/app/common/people/pickerPages'
import { onPageShow } from '~/app/frame/pageEvents'
import { backPages, type Route, usePage, useWorkOwner } from '~/app/frame/pages'

/** The choice that this page serves, with what is ticked on all its levels. */
export const usePicking = <T extends Person>() => {
  const { route, query } = usePage()
  const name: PickName = pickerAt(route.path, query)
  const workOf = useWorkOwner()
  const choice = picking(name, workOf)
  const selection = shallowRef(choice.ticked() as T[])
  onPageShow(() => (selection.value = choice.ticked() as T[]))
  return {
    /** For its other levels. */
    query: { ...queryOf(name), workOf },
    line: lineOf(name),
    selection: computed(() => selection.value),
    tick(now: T[]) {
      selection.value = now
      choice.tick(now)
    },
    /** Closes the picker with all its levels. */
    done(chosen: T[], levels: number) {
      choice.done(chosen)
      backPages(levels)
    },
  }
}

/** Approvals and projects have people and organizations each at their own address. */
export const rootOf = ({ path }: Route) => path.split('/')[1] as 'subpkgApprove' | 'subpkgProject'
