import { beforeAll, vi } from 'vitest'
import {
  b64_to_utf8,
  Config,
  Conversation,
  Message,
  type MessagePayload,
  type Names,
  NullGroupInfo,
  TextMessageContent,
  UserInfo,
} from '~/model/im'

const user = (uid: string) => Object.assign(new UserInfo(), { uid, displayName: `名${uid}` })
export const names: Names = {
  getUserId: () => 'me',
  getUserInfo: user,
  getUserInfos: uids => uids.map(user),
  getUserDisplayName: uid => `名${uid}`,
  getGroupMemberDisplayName: (_, uid) => `群${uid}`,
  getGroupInfo: id => new NullGroupInfo(id),
}

/** For tests whose messages say of somebody that it is oneself. */
export const readAsMe = () =>
  beforeAll(() => {
    vi.spyOn(console, 'debug').mockImplementation(() => {})
    Config.device = () => ({ platform: 'android', deviceType: 'phone' })
    Config.getUserId = names.getUserId
  })

export const again = <T>(content: { encode(): MessagePayload }, from = 'a') =>
  Message.messageContentFromMessagePayload(JSON.parse(JSON.stringify(content.encode())), from) as T

export const record = (content: { encode(): MessagePayload }) => b64_to_utf8(content.encode().binaryContent!)

export const message = (uid: bigint, text: string) =>
  Object.assign(new Message(new Conversation(0, 'b'), new TextMessageContent(text)), {
    messageUid: uid,
    from: 'a',
    timestamp: 1_700_000_000_000,
  })
