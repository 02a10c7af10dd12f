import type { GroupInfo, UserInfo } from './records'

/** Who is called what. Names change, so whoever shows a text hands them in each time; the client of the app has them all. */
export interface Names {
  getUserId(): string
  getUserInfo(userId: string, refresh?: boolean, groupId?: string): UserInfo
  getUserInfos(userIds: string[], groupId?: string): UserInfo[]
  getUserDisplayName(userId: string): string
  getGroupMemberDisplayName(groupId: string, userId: string): string
  getGroupInfo(groupId: string, refresh?: boolean): GroupInfo
  getSecretChatInfo?(target: string): { state: number } | undefined
}
