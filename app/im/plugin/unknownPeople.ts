import { reportFault } from '~/app/frame/appFaults'
import type { LocalRecords } from './localRecords'

const most = 500

/**
 * Fetches behind the reads what the app shows and this device lacks: everything that is missed within
 * 50 ms at once, and nothing twice, or each answer would start the next round of reads.
 */
export const fetchUnknown = (
  local: LocalRecords,
  kind: keyof LocalRecords['asked'],
  fetch: (ids: string[]) => Promise<unknown>,
) => {
  // They go with the records, at a logout.
  const asked = () => local.asked[kind]
  const gathered: string[] = []
  return (id: string) => {
    if (!id || asked().has(id)) return
    asked().add(id)
    gathered.push(id)
    if (gathered.length > 1) return
    setTimeout(() => {
      while (gathered.length) {
        const ids = gathered.splice(0, most)
        fetch(ids).catch(error => {
          reportFault(error)
          for (const missed of ids) asked().delete(missed)
        })
      }
    }, 50)
  }
}
