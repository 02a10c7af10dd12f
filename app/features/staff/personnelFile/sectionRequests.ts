/*
 * Picks the four requests of a section from `userApi` by the names listed in `sections`.
 */
import { userApi } from '~/model/api'
import type { StaffEntry } from '~/model/api/people'
import type { Envelope, Id } from '~/model/api/service'
import { type SectionName, sections } from '~/model/rules/personnelFileFields'

type Call = (...given: unknown[]) => Promise<Envelope<never>>

/** The requests of a list in one's file, by what they do. */
export const callsOf = (name: SectionName) => {
  // The place in `calls` decides the role: read, add, change, delete. The cast hides a wrong order
  // from the compiler.
  const [own, add, put, del] = sections[name].calls.map(call => (userApi as unknown as Record<string, Call>)[call])
  return {
    own: own as () => Promise<Envelope<StaffEntry[]>>,
    save: (id: Id | undefined, values: object): Promise<Envelope<{ id: Id } | null>> =>
      id === undefined ? add(values) : put(id, values),
    del: del as (id: Id) => Promise<Envelope>,
  }
}
