import type { ChannelInfo, GroupInfo, UserInfo } from './records'

/**
 * What records and notices ask of the running client: names change, so texts are made anew each
 * time they are shown. The client fills this in when it starts.
 */
export interface Directory {
  getUserId(): string
  getUserInfo(userId: string, refresh?: boolean, groupId?: string): UserInfo
  getUserInfos(userIds: string[], groupId?: string): UserInfo[]
  getUserDisplayName(userId: string): string
  getGroupMemberDisplayName(groupId: string, userId: string): string
  getGroupInfo(groupId: string, refresh?: boolean): GroupInfo
  getChannelInfo(channelId: string, refresh?: boolean): ChannelInfo
  getSecretChatInfo?(target: string): { state: number } | undefined
  /** Keeps a text as a file of this device, at once. */
  writeFile(name: string, text: string): { path: string; name: string; size: number }
}

export const directory = {} as Directory
export const useDirectory = (client: Directory) => void Object.assign(directory, client)
