import { friendAliasScope, GroupMemberType, UserSettingScope as Scope } from '~/model/im/constants'
import { type AskName, type Question, refusal } from '~/model/im/wire'
import { isFound } from '~/model/rules/nameSearch'
import { soughtNumber } from '~/model/rules/phoneNumber'
import type { Done, PluginContext } from './context'
import { fetchUnknown } from './unknownPeople'
import type { UserSettings } from './userSettings'

/** An own scope of this office: whom the user doesn't want to hear. */
const blackListScope = 1002

type Finish = [lines: number[], notice: string, success?: Done, fail?: Done]

/** The operations on people, groups and the user's settings. */
export const peopleOperations = (
  { local, inbox, connection, emit, call, ask }: PluginContext,
  userSettings: UserSettings,
  notSupported: Done,
) => {
  const json = JSON.stringify
  const { line } = connection
  const missingUser = fetchUnknown(local, 'users', ids =>
    line.ask('users', { ids }).then(({ users }) => inbox.takeUsers(users)),
  )
  const missingGroup = fetchUnknown(local, 'groups', ids =>
    line.ask('groups', { ids }).then(({ groups }) => inbox.said({ say: 'groups', groups }, false)),
  )
  const missingMembers = fetchUnknown(local, 'members', ids =>
    Promise.all(
      ids.map(groupId =>
        line.ask('members', { groupId }).then(({ members }) => inbox.said({ say: 'members', groupId, members }, false)),
      ),
    ),
  )

  const findUser = (id: string, groupId = '') => {
    const user = local.userOf(id, groupId)
    if (!user) missingUser(id)
    return user
  }
  const findGroup = (id: string) => {
    const group = local.groupOf(id)
    if (!group) missingGroup(id)
    return group
  }
  const findMembers = (id: string) => {
    if (!local.members.has(id)) missingMembers(id)
    return local.membersOf(id)
  }
  /** The office writes the notices of a group itself, so lines and notice end here. */
  const change = <Name extends AskName>(name: Name, question: Question<Name>, [, , success, fail]: Finish) =>
    ask(name, question, () => success?.(), fail)
  const setType = (groupId: string, members: string[], role: number, finish: Finish) =>
    change('setMemberType', { groupId, members, role }, finish)
  const onOff = (scope: number) => (key: string, on: boolean, success?: Done, _fail?: Done) =>
    userSettings.put(scope, key, on ? '1' : '', success)
  const contains = (word: string) => (text?: string) => isFound(text, word)

  return {
    // Changes come by themselves: what is here is fresh, with or without a refresh.
    getUserInfo(id: string, _refresh: boolean, groupId: string) {
      const user = findUser(id, groupId)
      return user ? json(user) : ''
    },
    getUserInfos: (ids: string[], groupId: string) => json(ids.flatMap(id => findUser(id, groupId) ?? [])),
    getUserInfoEx: (id: string, _refresh: boolean, success?: Done, fail?: Done) =>
      ask(
        'users',
        { ids: [id] },
        ({ users }) => {
          inbox.takeUsers(users)
          if (users.length) success?.(json(local.userOf(id)))
          else fail?.(refusal.notFound)
        },
        fail,
      ),
    searchUser: (word: string, type: number, page: number, success?: Done, fail?: Done) =>
      ask('searchUsers', { word, type, page }, ({ users }) => success?.(word, json(users)), fail),
    modifyMyInfo: (field: number, value: string, success?: Done, fail?: Done) =>
      ask('modifyMe', { field, value }, () => success?.(), fail),

    getMyFriendList: (_refresh: boolean) => json(local.friends),
    getFriendList: (_refresh: boolean) => json(local.friends),
    isMyFriend: (id: string) => local.friends.includes(id),
    searchFriends(word: string) {
      const matches = contains(soughtNumber(word))
      return json(
        local.friends
          .flatMap(id => local.userOf(id) ?? [])
          .filter(user => [user.displayName, user.friendAlias, user.mobile].some(matches)),
      )
    },
    getFriendAlias: (id: string) => local.setting(friendAliasScope, id),
    setFriendAlias(id: string, alias: string, success?: Done, _fail?: Done) {
      userSettings.put(friendAliasScope, id, alias, success)
      // They have another name everywhere.
      if (local.users.has(id)) emit('onUserInfoUpdate', json([local.userOf(id)]))
    },
    getFavUsers: () => userSettings.keysOn(Scope.FavoriteUser),
    isFavUser: (id: string) => userSettings.isOn(Scope.FavoriteUser, id),
    setFavUser: onOff(Scope.FavoriteUser),
    getBlackList: () => userSettings.keysOn(blackListScope),
    isBlackListed: (id: string) => userSettings.isOn(blackListScope, id),
    setBlackList: onOff(blackListScope),
    // Colleagues are friends by rule: nobody has to ask.
    getIncommingFriendRequest: () => '[]',
    getOutgoingFriendRequest: () => '[]',
    getFriendRequest: (_id: string, _incoming: boolean) => 'null',
    loadFriendRequestFromRemote() {},
    getUnreadFriendRequestStatus: () => 0,
    clearUnreadFriendRequestStatus() {},
    sendFriendRequest: notSupported,
    handleFriendRequest: (_id: string, _accept: boolean, _success?: Done, fail?: Done, _extra?: string) =>
      notSupported(fail),
    deleteFriend: notSupported,

    getUserSetting: (scope: number, key: string) => local.setting(scope, key),
    getUserSettings: (scope: number) => json(local.settingsOf(scope).map(({ key, value }) => ({ key, value }))),
    setUserSetting: (scope: number, key: string, value: string, success?: Done, _fail?: Done) =>
      userSettings.put(scope, key, value, success),
    isReceiptEnabled: () => connection.greeted().receipts,
    isUserReceiptEnabled: () => !userSettings.isOn(Scope.DisableReceipt),
    setUserReceiptEnable: (on: boolean, success?: Done, _fail?: Done) =>
      userSettings.put(Scope.DisableReceipt, '', on ? '' : '1', success),
    isGlobalSlient: () => userSettings.isOn(Scope.GlobalSilent),
    setGlobalSlient: (on: boolean, success?: Done, _fail?: Done) =>
      userSettings.put(Scope.GlobalSilent, '', on ? '1' : '', success),
    isHiddenNotificationDetail: () => userSettings.isOn(Scope.HiddenNotificationDetail),
    setHiddenNotificationDetail: (on: boolean, success?: Done, _fail?: Done) =>
      userSettings.put(Scope.HiddenNotificationDetail, '', on ? '1' : '', success),
    isGlobalDisableSyncDraft: () => false,

    getGroupInfo(id: string, _refresh: boolean) {
      const group = findGroup(id)
      return group ? json(group) : ''
    },
    getGroupInfos: (ids: string[], _refresh: boolean) => json(ids.flatMap(id => findGroup(id) ?? [])),
    getGroupInfoEx(id: string, _refresh: boolean, success?: Done, fail?: Done) {
      const group = findGroup(id)
      if (group) call(success, json(group))
      else call(fail, refusal.notFound)
    },
    getGroupMembers: (id: string, _refresh: boolean) => json(findMembers(id)),
    getGroupMember: (id: string, member: string) => json(local.members.get(id)?.get(member) ?? {}),
    getGroupMembersByType: (id: string, type: number) => json(findMembers(id).filter(member => member.type === type)),
    getGroupMembersEx: (groupId: string, _refresh: boolean, success?: Done, fail?: Done) =>
      ask('members', { groupId }, ({ members }) => success?.(json(members)), fail),
    searchGroups(word: string) {
      const matches = contains(word)
      return json(
        [...local.groups.values()].flatMap(({ target, name }) => {
          if (!local.isMember(target)) return []
          const names = local.membersOf(target).flatMap(({ memberId }) => local.users.get(memberId)?.displayName ?? [])
          const marchedMemberNames = names.filter(matches)
          const byName = matches(name)
          return byName || marchedMemberNames.length
            ? { groupInfo: local.groupOf(target), marchedType: byName ? 0 : 1, marchedMemberNames }
            : []
        }),
      )
    },
    getFavGroups: () => userSettings.keysOn(Scope.FavoriteGroup),
    isFavGroup: (id: string) => userSettings.isOn(Scope.FavoriteGroup, id),
    setFavGroup: onOff(Scope.FavoriteGroup),

    createGroup: (
      _id: string,
      type: number,
      name: string,
      portrait: string,
      extra: string,
      members: string[],
      _memberExtra: string,
      ...[, , success, fail]: Finish
    ) => ask('createGroup', { type, name, portrait, extra, members }, ({ groupId }) => success?.(groupId), fail),
    addMembers: (groupId: string, members: string[], extra: string, ...finish: Finish) =>
      change('addMembers', { groupId, members, extra }, finish),
    kickoffMembers: (groupId: string, members: string[], ...finish: Finish) =>
      change('removeMembers', { groupId, members }, finish),
    quitGroup: (groupId: string, ...finish: Finish) => change('quitGroup', { groupId }, finish),
    dismissGroup: (groupId: string, ...finish: Finish) => change('dismissGroup', { groupId }, finish),
    modifyGroupInfo: (groupId: string, field: number, value: string, ...finish: Finish) =>
      change('modifyGroup', { groupId, field, value: String(value) }, finish),
    modifyGroupAlias: (groupId: string, alias: string, ...finish: Finish) =>
      change('memberAlias', { groupId, memberId: local.userId, alias }, finish),
    modifyGroupMemberAlias: (groupId: string, memberId: string, alias: string, ...finish: Finish) =>
      change('memberAlias', { groupId, memberId, alias }, finish),
    modifyGroupMemberExtra: (groupId: string, memberId: string, extra: string, ...finish: Finish) =>
      change('memberAlias', { groupId, memberId, extra }, finish),
    transferGroup: (groupId: string, owner: string, ...finish: Finish) =>
      change('transferGroup', { groupId, owner }, finish),
    setGroupManager: (groupId: string, on: boolean, ids: string[], ...finish: Finish) =>
      setType(groupId, ids, on ? GroupMemberType.Manager : 0, finish),
    muteGroupMember: (groupId: string, on: boolean, ids: string[], ...finish: Finish) =>
      setType(groupId, ids, on ? GroupMemberType.Muted : 0, finish),
    allowGroupMember: (groupId: string, on: boolean, ids: string[], ...finish: Finish) =>
      setType(groupId, ids, on ? GroupMemberType.Allowed : 0, finish),

    watchOnlineState: (type: number, targets: string[], seconds: number, success?: Done, fail?: Done) =>
      ask(
        'watch',
        { users: type ? [] : targets, groups: type ? targets : [], seconds },
        ({ states }) => success?.(json(states)),
        fail,
      ),
    unwatchOnlineState: (type: number, targets: string[], success?: Done, fail?: Done) =>
      ask('watch', { users: type ? [] : targets, groups: type ? targets : [], seconds: 0 }, () => success?.(), fail),
    isEnableUserOnlineState: () => true,
  }
}
