import { type Names, NullGroupInfo, NullUserInfo } from '~/model/im'
import { friendAliasScope } from '~/model/im/constants'
import type { GroupStore } from '../groups/groupStore'
import type { People } from './people'
import type { UserSettings } from './userSettings'

interface Parts {
  people: People
  groupStore: GroupStore
  userSettings: UserSettings
}

/** How somebody calls the others; without a person, how the office does. */
export const openNames =
  ({ people, groupStore, userSettings }: Parts) =>
  (person = ''): Names => {
    const getUserDisplayName = (other: string) =>
      userSettings.value(person, friendAliasScope, other) || people.find(other)?.displayName || '用户'
    const getUserInfo = (id: string) => Object.assign(new NullUserInfo(id), { displayName: getUserDisplayName(id) })
    return {
      getUserId: () => person,
      getUserInfo,
      getUserInfos: ids => ids.map(getUserInfo),
      getUserDisplayName,
      getGroupMemberDisplayName: (_, id) => getUserDisplayName(id),
      getGroupInfo: id => Object.assign(new NullGroupInfo(id), groupStore.find(id)),
    }
  }

export type NamesOf = ReturnType<typeof openNames>
