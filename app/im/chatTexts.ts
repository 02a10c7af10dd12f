/** What the chat screens say, in three languages. */
const texts = {
  'common.add': ['添加', '新增', 'Add'],
  'common.back': ['返回', '返回', 'Back'],
  'common.confirm': ['确认', '確認', 'Confirm'],
  'common.contact': ['联系人', '聯絡人', 'Contacts'],
  'common.draft': ['草稿', '草稿', 'Draft'],
  'common.remove': ['移除', '移除', 'Remove'],
  'common.search': ['搜索', '搜尋', 'Search'],
  'common.send': ['发送', '傳送', 'Send'],
  'contact.group': ['群聊', '群聊', 'Groups'],
  'conversation.create_group': ['创建群聊', '建立群聊', 'New group'],
  'conversation.forward_composite': ['合并转发', '合併轉發', 'Combined'],
  'conversation.forward_extra': ['给朋友留言', '給朋友留言', 'Leave a message'],
  'conversation.forward_one_by_one': ['逐条转发', '逐條轉發', 'One by one'],
  'conversation.forward_title': ['分别发送给', '分別傳送給', 'Send to'],
  'conversation.group_message_records': ['群聊的聊天记录', '群聊的聊天記錄', 'Chat history of the group'],
  'conversation.not_select_conversation': ['未选择聊天', '未選擇聊天', 'No chat selected'],
  'conversation.picked_contact': ['已选择联系人', '已選擇聯絡人', 'Selected contacts '],
  'conversation.recent_conversation': ['最近聊天', '最近聊天', 'Recent chats'],
  'conversation.select_conversation_desc': ['已选择{0}个聊天', '已選擇{0}個聊天', '{0} chats selected'],
  'conversation.user_message_records': ['{0}的聊天记录', '{0}的聊天記錄', 'Chat history of {0}'],
  'message.records': ['聊天记录', '聊天記錄', 'Chat history'],
  'message.records_by': ['由{0}转发', '由{0}轉發', 'Forwarded by {0}'],
  'pick.picked_contact': ['已选择联系人', '已選擇聯絡人', 'Selected contacts '],
  'search.scope': ['仅搜索本机已加载的消息', '僅搜尋本機已載入的訊息', 'Only messages on this phone are searched'],
  'search.view_all': ['查看全部', '檢視全部', 'View all '],
  'voip.desc': ['音视频通话', '音視訊通話', 'Call'],
  'voip.duration': ['通话时长', '通話時長', 'Duration'],
  'voip.missed': ['未接听', '未接聽', 'Missed'],
  'voip.not_answer': ['对方未接听', '對方未接聽', 'No answer'],
  'voip.ongoing': ['通话中', '通話中', 'On a call'],
} satisfies Record<string, [string, string, string]>

/**
 * The order is that of the columns in `texts`, as a locale's index here picks the wording. Another
 * language therefore needs its place here, a column in each entry, and a fourth string in the
 * tuple after `satisfies`.
 */
const locales = ['zh-CN', 'zh-TW', 'en'] as const
/**
 * Index 0, so the first column is shown. The type admits only members of the list: for any other,
 * `indexOf` would give -1, and `t` would throw on the missing text.
 */
const locale: (typeof locales)[number] = 'zh-CN'

/**
 * `{0}` takes the first value after the key: `t('conversation.select_conversation_desc', 3)` gives
 * 已选择3个聊天. A missing value leaves nothing, while 0 is shown as it is. Because a function supplies
 * the replacement, a `$&` in somebody's name stays as typed. Placeholders have one digit, so ten
 * values are the limit.
 */
export const t = (key: keyof typeof texts, ...values: (string | number)[]) =>
  texts[key][locales.indexOf(locale)].replace(/\{(\d)\}/g, (_, at) => String(values[at] ?? ''))
