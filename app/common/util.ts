import { checkCurrentTimeStatus } from '~/model/rules/attendance/clockWindow'
import * as coordinates from '~/model/rules/coordinates'
import * as days from '~/model/rules/dates'
import { serialize } from '~/model/rules/queryText'
import * as tree from '~/model/rules/departmentTree'
import { storage } from '~/app/frame/storage'
import { edition } from './edition'
import { refreshToken } from './refreshToken'

/** What pages of all features share: this build's addresses and edition, the rules, and the session's rights. */
export const util = {
  ...days,
  ...tree,
  ...coordinates,
  checkCurrentTimeStatus,
  serialize,
  ...edition,
  refresh: refreshToken,

  /** Holds the user one of these roles, where they are now? */
  accessControl: (roles: string[]) => (storage.get<string[]>('roles') ?? []).some(role => roles.includes(role)),
}
