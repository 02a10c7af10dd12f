import { shallowRef } from 'vue'
import { personnelApi, userApi } from '~/model/api'
import type { PersonRecord } from '~/model/records/people'
import { login } from '~/app/features/login'
import { reportFault } from '~/app/frame/appFaults'
import { topPage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { takeChangeSignal, whenChanged } from './changeSignals'
import { isLoggedIn, refreshed } from './session'
import { refreshToken } from './refreshToken'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    /** As they were last, for a bad line. */
    userdata: PersonRecord
  }
}

/** Who uses this phone; asked for when no page has done so since the login. */
export const useCurrentUser = () => {
  const me = shallowRef(storage.get('userdata'))
  const read = async () => {
    const { code, data } = await personnelApi.queryperson()
    if (!code) storage.set('userdata', (me.value = data))
  }
  if (!me.value) read().catch(reportFault)
  return me
}

/** Whoever belongs to one company works there from now on; answers to how many they belong. */
export const enterOnlyCompany = async () => {
  const { code, data } = await userApi.getOrganization()
  if (code || data.length !== 1) return code ? 0 : data.length
  const renewed = await refreshToken(data[0].id)
  if (renewed.code) return 0
  refreshed(renewed.data, data[0])
  return 1
}

/** A name check has passed, or somebody got a role: what this phone may show changes without a new login. */
const renew = async () => {
  if (!isLoggedIn()) return
  const token = storage.get('token')
  const [person, session] = await Promise.all([personnelApi.queryperson(), refreshToken()])
  // Meanwhile the user may have gone to another organization.
  if (storage.get('token') !== (session.code ? token : session.data.token)) return
  if (!person.code) storage.set('isRealName', person.data.isRealName === 1)
  if (session.code) return
  refreshed(session.data)
  takeChangeSignal(['roles'])
}
// A login takes care of that itself.
whenChanged('me', () => renew().catch(reportFault), { isShown: () => topPage()?.route.path !== login.path })
