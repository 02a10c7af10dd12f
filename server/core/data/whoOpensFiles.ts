import type { OrganizationId, RecordId, UserId } from '~/model/records/ids'
import type { Staff } from '../people/staff'
import type { Store } from './database'
import type { Kind, Stored } from './records'
import type { Attachment } from './attachment'
import { holding, isFileIn } from './whatShowsFiles'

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
    /** Whether somebody reads a record; undefined where it is of another kind. Each kind that holds files has one: else they open to nobody. */
    readers: [] as ((userId: UserId, id: RecordId) => boolean | undefined)[],
    /** All of its company read these, and colleagues of sister companies, who decide what names them. */
    forColleagues: <T extends { organizationId: OrganizationId }>(records: Pick<Kind<T>, 'get'>) =>
      void rights.readers.push((userId, id) => {
        const record = records.get(id)
        return record && staff.isOpenTo(userId, record.organizationId)
      }),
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
      const records = holding(store, file.key)
      return records.length ? records.some(id => rights.reads(userId, id)) : staff.isOpenTo(userId, file.organizationId)
    },
    /** Forms take back what they have brought. */
    mayDelete: (file: Attachment) => !file.secret || rights.mayEnd(file),
  }
  return rights
}
export type FileRights = ReturnType<typeof fileRights>
