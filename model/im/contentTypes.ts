import * as calls from './callContents'
import * as cards from './cards'
import { flagOf, MessageContentType as Type } from './constants'
import { type MessageContent, UnknownMessageContent } from './content'
import * as contents from './textsAndMedia'
import * as groups from './groupNotices'
import * as notices from './notices'
import { MessageContents } from './readContent'

const row = (name: string, type: number, contentClazz: new () => MessageContent) => ({
  name,
  flag: flagOf(type),
  type,
  contentClazz,
})

/** Every content type by name. */
MessageContents.push(
  row('unknown', Type.Unknown, UnknownMessageContent),
  row('text', Type.Text, contents.TextMessageContent),
  row('ptext', Type.P_Text, contents.PTextMessageContent),
  row('voice', Type.Voice, contents.SoundMessageContent),
  row('image', Type.Image, contents.ImageMessageContent),
  row('location', Type.Location, contents.LocationMessageContent),
  row('file', Type.File, contents.FileMessageContent),
  row('video', Type.Video, contents.VideoMessageContent),
  row('sticker', Type.Sticker, contents.StickerMessageContent),
  row('link', Type.Link, contents.LinkMessageContent),
  row('userCard', Type.UserCard, cards.UserCardMessageContent),
  row('compositeMessage', Type.Composite_Message, cards.CompositeMessageContent),
  row('tip', Type.Tip_Notification, notices.TipNotification),
  row('typing', Type.Typing, notices.TypingMessageContent),
  row('friendGreeting', Type.Friend_Greeting, notices.FriendGreetingNotification),
  row('friendAdded', Type.Friend_Added, notices.FriendAddedNotification),
  row('addGroupMemberNotification', Type.AddGroupMember_Notification, groups.AddGroupMemberNotification),
  row('changeGroupNameNotification', Type.ChangeGroupName_Notification, groups.ChangeGroupNameNotification),
  row('changeGroupPortraitNotification', Type.ChangeGroupPortrait_Notification, groups.ChangeGroupPortraitNotification),
  row('createGroupNotification', Type.CreateGroup_Notification, groups.CreateGroupNotification),
  row('dismissGroupNotification', Type.DismissGroup_Notification, groups.DismissGroupNotification),
  row('kickoffGroupMemberNotification', Type.KickOffGroupMember_Notification, groups.KickoffGroupMemberNotification),
  row(
    'kickoffGroupMemberVisiableNotification',
    Type.KickOffGroupMember_Visible_Notification,
    groups.KickoffGroupMemberVisibleNotification,
  ),
  row('modifyGroupAliasNotification', Type.ModifyGroupAlias_Notification, groups.ModifyGroupAliasNotification),
  row('modifyGroupExtraNotification', Type.ModifyGroupExtra_Notification, groups.ModifyGroupExtraNotification),
  row(
    'modifyGroupMemberExtraNotification',
    Type.ModifyGroupMemberExtra_Notification,
    groups.ModifyGroupMemberExtraNotification,
  ),
  row('quitGroupNotification', Type.QuitGroup_Notification, groups.QuitGroupNotification),
  row('quitGroupVisiableNotification', Type.QuitGroup_Visible_Notification, groups.QuitGroupVisibleNotification),
  row('transferGroupOwnerNotification', Type.TransferGroupOwner_Notification, groups.TransferGroupOwnerNotification),
  row('groupJoinTypeNotificationContent', Type.ChangeJoinType_Notification, groups.GroupJoinTypeNotificationContent),
  row('groupMuteNotificationContent', Type.MuteGroup_Notification, groups.GroupMuteNotificationContent),
  row(
    'groupPrivateChatNotificationContent',
    Type.ChangePrivateChat_Notification,
    groups.GroupPrivateChatNotificationContent,
  ),
  row(
    'groupSetManagerNotificationContent',
    Type.SetGroupManager_Notification,
    groups.GroupSetManagerNotificationContent,
  ),
  row(
    'muteGroupMemberNotificationContent',
    Type.MuteGroupMember_Notification,
    groups.MuteGroupMemberNotificationContent,
  ),
  row(
    'allowGroupMemberNotificationContent',
    Type.AllowGroupMember_Notification,
    groups.AllowGroupMemberNotificationContent,
  ),
  row('recall', Type.RecallMessage_Notification, notices.RecallMessageNotification),
  row('delete', Type.DeleteMessage_Notification, notices.DeleteMessageNotification),
  row('streamingTextGenerating', Type.Streaming_Text_Generating, contents.StreamingTextGeneratingMessageContent),
  row('streamingTextGenerated', Type.Streaming_Text_Generated, contents.StreamingTextGeneratedMessageContent),
  row('callStartMessageContent', Type.VOIP_CONTENT_TYPE_START, calls.CallStartMessageContent),
  row('callAnswerMessageContent', Type.VOIP_CONTENT_TYPE_ACCEPT, calls.CallAnswerMessageContent),
  row('callAnswerTMessageContent', Type.VOIP_CONTENT_TYPE_ACCEPT_T, calls.CallAnswerTMessageContent),
  row('callByeMessageContent', Type.VOIP_CONTENT_TYPE_END, calls.CallByeMessageContent),
  row('callSignalMessageContent', Type.VOIP_CONTENT_TYPE_SIGNAL, calls.CallSignalMessageContent),
  row('callModifyMessageContent', Type.VOIP_CONTENT_TYPE_MODIFY, calls.CallModifyMessageContent),
  row('callAddParticipant', Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT, calls.CallAddParticipantNotification),
  row('callMuteVideo', Type.VOIP_CONTENT_TYPE_MUTE_VIDEO, calls.CallMuteVideoNotification),
  row('conferenceInvite', Type.CONFERENCE_CONTENT_TYPE_INVITE, calls.ConferenceInviteMessageContent),
  row('conferenceChangeMode', Type.CONFERENCE_CONTENT_TYPE_CHANGE_MODE, calls.ConferenceChangeModeMessageContent),
  row(
    'conferenceKickoffMember',
    Type.CONFERENCE_CONTENT_TYPE_KICKOFF_MEMBER,
    calls.ConferenceKickoffMemberMessageContent,
  ),
  row('multiCallOngoing', Type.VOIP_Multi_Call_Ongoing, calls.MultiCallOngoingMessageContent),
  row('joinCallRequest', Type.VOIP_Join_Call_Request, calls.JoinCallRequestMessageContent),
  row('markUnreadMessage', Type.Mark_Unread_Sync, notices.MarkUnreadMessageContent),
  row('pcLoginRequest', Type.PC_Login_Request, notices.PCLoginRequestMessageContent),
  row('startSecretChat', Type.StartSecretChat_Notification, notices.StartSecretChatNotification),
  row('richNotification', Type.Rich_Notification, cards.RichNotificationMessageContent),
  row('articlesMessageContent', Type.Articles, cards.ArticlesMessageContent),
  row('channelMenuEventMessageContent', Type.Channel_Menu_Event, notices.ChannelMenuEventMessageContent),
  row('enterChannelChatMessageContent', Type.Enter_Channel_Chat, notices.EnterChannelChatMessageContent),
  row('leaveChannelChatMessageContent', Type.Leave_Channel_Chat, notices.LeaveChannelChatMessageContent),
  row('conferenceCommandMessageContent', Type.CONFERENCE_CONTENT_TYPE_COMMAND, calls.ConferenceCommandMessageContent),
)
