import {
  ArticlesMessageContent,
  CompositeMessageContent,
  Conversation,
  ConversationType as Kind,
  FileMessageContent,
  GroupType,
  ImageMessageContent,
  Message,
  type PickedFile,
  RichNotificationMessageContent,
  TextMessageContent,
  VideoMessageContent,
} from '~/model/im'
import { longestText, refusal } from '~/model/im/wire'
import { largestInChat } from '~/model/rules/uploadLimits'
import { toast } from '~/app/frame/dialogs'
import { switchTab, topPage } from '~/app/frame/pages'
import qln from '../client'
import { groupChat, isOpen, single } from './conversations'
import { formatUtil } from './format'
import { setCurrentConversationInfo, setCurrentConversation } from './currentChat'
import { getUserInfos } from './people'
import { state } from './state'

// What is sent, forwarded, founded and left.

const { conversation: chats } = state

export const ForwardType = { NORMAL: 0, ONE_BY_ONE: 1, COMPOSITE: 2 } as const

/** Says so, too. */
export const isTooLong = (text: string) => {
  const is = text.length > longestText
  if (is) toast('文字过长，请以文件形式发送')
  return is
}

/** true: too big. */
export const sendFile = async (
  conversation: Conversation,
  file: string | PickedFile,
  duration = 0,
): Promise<boolean | undefined> => {
  if (typeof file !== 'string' && file.size > largestInChat && !qln.isSupportBigFilesUpload()) return true
  const name = typeof file === 'string' ? file.slice(file.lastIndexOf('/') + 1) : file.name
  const kind = formatUtil.getMediaType(name.slice(name.lastIndexOf('.') + 1))
  const content =
    kind === 'pic'
      ? new ImageMessageContent(file)
      : kind === 'video'
        ? new VideoMessageContent(file, undefined, '', duration)
        : new FileMessageContent(file)
  qln.sendMessage(new Message(conversation, content))
}

/** With one person the chat with them, with several a new group; `isHere`: the user hasn't gone elsewhere meanwhile. */
const provideConversation = (ids: string[], provided: (conversation: Conversation, isHere: boolean) => void) => {
  const page = topPage()
  const provide = (conversation: Conversation) => provided(conversation, topPage() === page)
  if (ids.length === 1) return provide(single(ids[0]))
  const name = [qln.getUserId(), ...ids.slice(0, 4)].map(id => qln.getUserInfo(id).displayName).join('、')
  qln.createGroup(
    null,
    GroupType.Restricted,
    name,
    '',
    null,
    ids,
    null,
    [0],
    undefined,
    (id: string) => provide(groupChat(id)),
    // Of a line that died the office may have heard all the same: a second group would stand beside the first.
    (code: number) =>
      toast(
        code === refusal.timeout || code === refusal.notConnected
          ? '网络不稳定，若群聊未出现请重试'
          : '创建群聊失败，请重试',
      ),
  )
}

export const createConversation = (ids: string[], success?: (conversation: Conversation) => void) =>
  provideConversation(ids, (conversation, isHere) => {
    // What they write in another chat would go to this one.
    if (!isHere) return
    setCurrentConversation(conversation)
    success?.(conversation)
  })

/** Whom a text calls, and what it answers, stays in its own chat. What looks like the office's own goes on as somebody's words. */
const contentsOf = ({ messageContent: content }: Message) => {
  if (content instanceof ArticlesMessageContent) return content.toLinkMessageContent()
  if (content instanceof RichNotificationMessageContent) {
    const { title, desc, datas = [], exUrl } = content
    const rows = datas.map(({ key, value }) => `${key}：${value}`)
    return [new TextMessageContent([title, desc, ...rows, exUrl].filter(Boolean).join('\n'))]
  }
  return [content instanceof TextMessageContent ? new TextMessageContent(content.content) : content!]
}

export const forwardMessage = (mode: number, targets: Conversation[], messages: Message[], extra = '') => {
  for (const target of targets) {
    if (mode === ForwardType.COMPOSITE) {
      const record = new CompositeMessageContent()
      const { type, target: peer } = messages[0].conversation
      const names =
        type === Kind.Single ? getUserInfos([qln.getUserId(), peer], '').map(user => user._displayName) : undefined
      record.title = names ? `${names.join('和')}的聊天记录` : '群的聊天记录'
      record.setMessages(messages)
      qln.sendConversationMessage(target, record)
    } else for (const content of messages.flatMap(contentsOf)) qln.sendConversationMessage(target, content)
    if (extra) qln.sendConversationMessage(target, new TextMessageContent(extra))
  }
}

export const forwardByCreateConversation = (mode: number, ids: string[], messages: Message[], extra = '') => {
  const begun = Date.now()
  provideConversation(ids, (conversation, isHere) => {
    // Later they may be writing in the chat from which they came.
    if (isHere && Date.now() - begun < 1000) setCurrentConversation(conversation)
    forwardMessage(mode, [conversation], messages, extra)
  })
}

/** Whoever has opened another chat before the office answered stays there. */
const leaveGroup = (groupId: string) => {
  if (!isOpen(groupChat(groupId))) return
  setCurrentConversationInfo(null)
  void switchTab('/pages/index/index')
}

export const quitGroup = (groupId: string, fail?: (code: number) => void) => {
  qln.quitGroup(groupId, [0], undefined, () => leaveGroup(groupId), fail)
}

export const dismissGroup = (groupId: string, fail?: (code: number) => void) => {
  qln.dismissGroup(
    groupId,
    [0],
    undefined,
    () => {
      leaveGroup(groupId)
      chats.conversationInfoList = chats.conversationInfoList.filter(
        ({ conversation }) => !conversation.equal(groupChat(groupId)),
      )
    },
    fail,
  )
}
