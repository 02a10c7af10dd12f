import { checkCurrentTimeStatus } from '~/model/rules/attendance/currentTimeStatus'
import * as coordinates from '~/model/rules/coordinates'
import * as dates from '~/model/rules/dates'
import { queryText } from '~/model/rules/queryText'
import * as tree from '~/model/rules/departmentTree'
import { appProjectId, isOA, pictureUrl, serverUrl } from './buildSettings'
import { refreshToken } from './refreshToken'
import { hasRole } from './hasRole'
import * as utilDates from './utilDates'

/** For code from outside, which finds all of this under these names; the app itself imports each from its place. */
export const util = {
  ...dates,
  getDate: dates.nowText,
  formatTimestamp: dates.dayOf,
  ...tree,
  ...coordinates,
  checkCurrentTimeStatus,
  serialize: queryText,
  BASE_URL: serverUrl,
  BASEImage_URL: pictureUrl,
  projectId: appProjectId,
  currentProject: isOA ? 'OA' : 'PROJECT',
  accessControl: hasRole,
  refresh: refreshToken,
  ...utilDates,
}
