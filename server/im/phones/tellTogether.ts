import type { Store } from '~/server/core/data/database'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'

/** Collects what happens within a second, so that many changes at once are told together. */
export const tellTogether = ({ sql }: Store, tell: (all: Set<string>) => void) => {
  let all = new Set<string>()
  return (one: string) => {
    all.add(one)
    if (all.size > 1) return
    setTimeout(() => {
      const told = all
      all = new Set()
      // The office has closed within that second.
      if (!sql.open) return
      nowWorkingFor('what phones are told together')
      tell(told)
    }, 1000).unref()
  }
}
