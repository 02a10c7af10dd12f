import type { RecordId, UserId } from '~/model/records/ids'
import type { Staff } from '../people/staff'
import type { Store } from './database'
import type { Stored } from './records'
import type { Attachment } from './attachment'
import { companyOf, holding, isFileIn } from './whatShowsFiles'

/** Files of a kind that open by a right of their own. */
interface Business {
  opens(file: Stored<Attachment>, userId: UserId): boolean
  /** Whether one that no record shows is still needed. Such files end with what needs them, and a right to them never does. */
  keeps?(key: string): boolean
}

export const fileRights = ({ store, staff }: { store: Store; staff: Staff }) => {
  const businesses = new Map<string, Business>()
  const rights = {
    businesses,
    /** Its right may end, with what needs it or before. */
    mayEnd: ({ bizCode }: Attachment) => businesses.has(bizCode) && !businesses.get(bizCode)!.keeps,
    /** Whom the cookies that a browser sends along name. */
    visitor: (_cookies: string): number | undefined => undefined,
    business: (code: string, business: Business) => void businesses.set(code, business),
    /** Portraits are for everybody. */
    isPortrait: ({ key }: Pick<Attachment, 'key'>) =>
      isFileIn(store, key, { table: staff.accounts.table, field: 'avatar' }),
    /** Whether somebody reads a record that isn't for every colleague of a sister company; undefined for all others. */
    readers: [] as ((userId: UserId, id: RecordId) => boolean | undefined)[],
    reads: (userId: UserId, id: RecordId) =>
      rights.readers.map(reads => reads(userId, id)).find(answer => answer !== undefined),
    /** Besides whom a signed address lets in: files of forms are for colleagues, as long as they may read what holds them. */
    mayOpen(file: Stored<Attachment>, cookies: string): boolean {
      if (!file.secret && rights.isPortrait(file)) return true
      const userId = rights.visitor(cookies)
      if (!userId || !staff.isActive(userId)) return false
      if (file.secret) return !!businesses.get(file.bizCode)?.opens(file, userId)
      if (file.userId === userId) return true
      if (!staff.worksHere(userId)) return false
      const isOpen = (id?: RecordId) => staff.isOpenTo(userId, (id && companyOf(store, id)) || file.organizationId)
      const records = holding(store, file.key)
      return records.length ? records.some(id => rights.reads(userId, id) ?? isOpen(id)) : isOpen()
    },
    /** Forms take back what they have brought. */
    mayDelete: (file: Attachment) => !file.secret || rights.mayEnd(file),
  }
  return rights
}
export type FileRights = ReturnType<typeof fileRights>
