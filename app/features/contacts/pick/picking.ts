import { computed } from 'vue'
import type { Person } from '~/app/common/people/person'
import { lineOf, pickerAt, picking, type PickName, queryOf } from '~/app/common/people/pickerPages'
import { backPages, type Route, usePage, useWorkOwner } from '~/app/frame/pages'

/** The choice that this page serves, with what is ticked on all its levels. */
export const usePicking = <T extends Person>() => {
  const { route, query } = usePage()
  const name: PickName = pickerAt(route.path, query)
  const workOf = useWorkOwner()
  const choice = picking(name, workOf)
  let isDone = false
  return {
    /** For its other levels. */
    query: { ...queryOf(name), workOf },
    line: lineOf(name),
    /** Once confirmed, the page still shows it while it slides away. */
    selection: computed<T[]>(before => (isDone ? before! : (choice.ticked() as T[]))),
    tick: (now: T[]) => choice.tick(now),
    /** Closes the picker with all its levels. */
    done(chosen: T[], levels: number) {
      isDone = true
      choice.done(chosen)
      backPages(levels)
    },
  }
}

/** Approvals and projects have people and organizations each at their own address. */
export const rootOf = ({ path }: Route) => path.split('/')[1] as 'subpkgApprove' | 'subpkgProject'
