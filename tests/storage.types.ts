import { lasting, storage, type StorageKeys, tabStorage } from '~/app/frame/storage'

/** Never run: the compiler must refuse each line under its mark, or the types check fails. */
export const refused = () => {
  storage.get('Organizing')?.name.trim()
  // @ts-expect-error nobody has named it
  storage.get('Organizings')
  // @ts-expect-error another type than its reader expects
  storage.set('OrganizingId', { id: 1 })
  // @ts-expect-error it may be missing
  void storage.get('userdata').name
  void lasting.get(`outbox ${1}`)?.body
  // @ts-expect-error a key made at run time begins otherwise
  lasting.remove(`outbax ${1}`)
  // @ts-expect-error it lies in another drawer
  tabStorage.get('token')
}

/**
 * All that a phone keeps until the logout: facts of the session, copies of what the office has, and what outlives its page
 * on purpose. What somebody is still making belongs to their page: `pageWork`.
 */
type Session =
  | 'token'
  | 'imLoginResponse'
  | 'deviceToken'
  | 'userId'
  | 'isRealName'
  | 'ifBelongToEnterprise'
  | 'roles'
  | 'OrganizingId'
  | 'Organizing'
type Copies =
  | 'userdata'
  | 'currentRule'
  | 'chats'
  | 'colleagues'
  | 'addressList'
  | 'addressListAll'
  | 'appVersion'
  | 'appVersionSeenBy'
  | 'patrolTasks'
  | 'patrols'
  | `patrol ${string}`
type Lasting =
  | 'approver'
  | 'copyList'
  | 'reportPeople'
  | 'meetPeople'
  | 'inspectionMember'
  | 'inspectionReportMember'
  | 'inspectionMaintenanceMember'
  | 'establishTrainingMember'
  | 'fileList'
  | 'accomplishList'
  | `fileList ${string}`
  | `accomplishList ${string}`
  | 'micFileList'
  | 'recordFileList'
  | 'partyBuildingFile'
  | 'partyFormFile'
  | 'courseStudyList'
type Settings =
  | 'primarycolor'
  | 'primarytype'
  | 'versionData'
  | 'windowWidth'
  | `${string}-notification`
  | `${string}-notificationDetail`
type Others = Exclude<keyof StorageKeys, Session | Copies | Lasting | Settings>
export const others: [Others] extends [never] ? [] : Others = []
