import { addressBookApi } from '~/model/api'
import { type Envelope, type Id, type Page, quietly } from '~/model/api/service'
import type { EmployeeRecord, Gone } from '~/model/records/people'
import { refusalOf } from '~/app/common/errorCodes'
import { asWhole } from '~/app/common/lists/whole'
import { Refused } from '~/app/common/useRetry'
import { reportFault } from '~/app/frame/appFaults'
import { storage } from '~/app/frame/storage'
import { type Person, personOf } from './person'
import type { Picked } from './pickerPages'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    /** `total` says how many there were; earlier versions didn't. */
    colleagues: { place: string; people: EmployeeRecord[]; total?: number }
  }
}

const drawer = 'colleagues'
/** The phone has no room for more. */
const most = 1000
const place = () => `${storage.get('userId')} ${storage.get('OrganizingId')}`
const known = () => {
  const kept = storage.get(drawer)
  return kept?.place === place() ? kept : undefined
}
const lastSeen = () => {
  const { people = [], total } = known() ?? {}
  const isWhole = total === undefined ? people.length < most : people.length === total
  return { seen: people, whole: isWhole ? asWhole(people) : undefined, now: undefined }
}

/** Everybody of the present company; without a network those that were last `seen`, who are `whole` only where there was room for all. */
export const readColleagues = async (
  ask: (whom: object) => Promise<Envelope<Page<EmployeeRecord>>> = known()
    ? quietly(addressBookApi.getPeopleAll)
    : addressBookApi.getPeopleAll,
) => {
  const asked = place()
  const reply = await ask({ pageSize: -1, organizationId: storage.get('OrganizingId'), enable: 1 }).catch(error => {
    if (!known()) throw error
    reportFault(error)
  })
  if (reply?.code && !known()) throw new Refused(refusalOf(reply))
  if (!reply || reply.code) return lastSeen()
  const now = asWhole(reply.data.records)
  if (asked === place()) storage.set(drawer, { place: asked, people: now.slice(0, most), total: now.length })
  return { seen: now, whole: now, now }
}
/** Without those who have left: no row of a picker shows them, and nobody could take them out. */
export const remaining = <T extends Person>(chosen: T[], now: EmployeeRecord[]) => {
  const here = new Set(now.map(({ userId }) => String(userId)))
  return chosen.filter(person => here.has(String(personOf(person).id)))
}
/** Those of last time whom the office refuses by now. */
export const goneOf = async (chosen: Picked[], organizationId?: Id) => {
  const gone: Gone[] = []
  // An address has no room for more.
  for (let at = 0; at < chosen.length; at += 300) {
    const some = chosen.slice(at, at + 300)
    const people = some
      .map(person => [personOf(person).id, person.organizationId ?? organizationId].filter(Boolean).join('@'))
      .join()
    gone.push(...((await addressBookApi.getGone({ people }).catch(reportFault))?.data ?? []))
  }
  return gone
}
/** For those who may have to choose somebody later, where there is no network. */
export const fetchColleagues = async () => known() ?? (await readColleagues(quietly(addressBookApi.getPeopleAll)))
