import { nowWorkingFor } from '~/server/core/jobs/blockedThread'

/** Collects what happens within a second, so that many changes at once are told together. */
export const tellTogether = (tell: (all: Set<string>) => void) => {
  let all = new Set<string>()
  return (one: string) => {
    all.add(one)
    if (all.size > 1) return
    setTimeout(() => {
      const told = all
      all = new Set()
      nowWorkingFor('what phones are told together')
      tell(told)
    }, 1000).unref()
  }
}
