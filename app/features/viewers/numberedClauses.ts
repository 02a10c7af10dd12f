/** Of a document's lists, as its reader has them. */
export interface Lists {
  numberings: { id: string; abstractId: string; overrides: { level: number; start?: number }[] }[]
  domNumberings: { id: string; level: number; start: number }[]
}

/**
 * Word goes on counting where a list of the same kind has ended, and begins all lower levels anew.
 * The package counts each list alone; its counters are set to what they must say.
 */
export const countClauses = (document: Element[], { numberings, domNumberings }: Lists) => {
  const lists = new Map(
    numberings.map(list => [list.id, { ...list, levels: domNumberings.filter(({ id }) => id === list.id) }]),
  )
  const counts = new Map<string, number[]>()
  const begun = new Set<string>()
  for (const clause of document.flatMap(part => [...part.querySelectorAll<HTMLElement>('[class*=docx-num-]')])) {
    const [, id, at] = /docx-num-(\d+)-(\d+)/.exec(clause.className) ?? []
    const list = lists.get(id)
    if (!list) continue
    const starts = list.levels.map(({ start }) => start)
    const count = counts.get(list.abstractId) ?? starts.map(start => start - 1)
    counts.set(list.abstractId, count)
    if (!begun.has(id)) for (const { level, start } of list.overrides) if (start !== undefined) count[level] = start - 1
    begun.add(id)
    const level = Number(at)
    count.forEach((now, each) => {
      if (each < level) count[each] = Math.max(now, starts[each])
      if (each === level) count[each]++
      if (each > level) count[each] = starts[each] - 1
    })
    // The clause itself adds one.
    clause.style.counterSet = count
      .map((now, each) => `docx-num-${id}-${each} ${now - Number(each === level)}`)
      .join(' ')
  }
}
