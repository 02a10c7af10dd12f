/*
 * Compares the text of each group notice as others caused it and as the user did. The table holds
 * one notice per row with both expected texts, and each notice is read twice with a different
 * sender.
 */
import { expect, test } from 'vitest'
import { again, names, readAsMe } from '~/tests/messageContents'
import * as groups from './groupNotices'

readAsMe()

test.each([
  [new groups.AddGroupMemberNotification('x', ['x']), '群x 加入了群组', '您加入了群组'],
  [new groups.AddGroupMemberNotification('x', ['x', 'y']), '群x邀请: 名x 名y加入了群组', '您邀请: 名x 名y加入了群组'],
  [new groups.KickoffGroupMemberNotification('x', ['y', 'me']), '群x把  名y 您 移除了群组', '您把  名y 您 移除了群组'],
  [new groups.GroupMuteNotificationContent('x', 0), '群x 关闭了全员禁言', '您 关闭了全员禁言'],
  [new groups.GroupJoinTypeNotificationContent('x', 3), '群x', '您'],
  [
    new groups.GroupSetManagerNotificationContent('x', 1, ['y']),
    '群x把  群y 设置为了管理员',
    '您把  群y 设置为了管理员',
  ],
  [
    new groups.AllowGroupMemberNotificationContent('x', 0, ['y']),
    '群x把 群y取消群禁言时发言权限',
    '您把 群y取消群禁言时发言权限',
  ],
  [new groups.ModifyGroupAliasNotification('x', '小x'), '名x修改群昵称为小x', '你修改群昵称为小x'],
])('group notices read as they should', (content, others, self) => {
  // No constructor takes the group id, and member names are looked up with it.
  content.groupId = 'g'
  // With 'me' as the sender the actor turns into 您 or 你. Join type 3 has no text of its own, so
  // just the actor is left.
  expect([
    again<typeof content>(content, 'x').digest(undefined, names),
    again<typeof content>(content, 'me').digest(undefined, names),
  ]).toEqual([others, self])
})
