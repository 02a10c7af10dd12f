import { UserSettingScope as Scope } from '~/model/im/constants'
import type { WireSetting } from '~/model/im/wire'
import { reportFault } from '~/app/frame/appFaults'
import type { Done, PluginContext } from './context'
import type { KeptChat } from './localRecords'

const longestDraft = 15_000

/**
 * Settings, drafts and read marks of the user: true here at once, also without a connection; the
 * office, and through it the other devices, hear of them as soon as it can be reached.
 */
export const createUserSettings = ({ local, connection, call }: PluginContext) => {
  const { line } = connection

  // What fails stays untold until the next connection.
  const tellSetting = async ({ scope, key, value }: WireSetting) => {
    if (
      scope === Scope.ConversationDraft &&
      (local.setting(Scope.DisableSyncDraft) === '1' || value.length > longestDraft)
    )
      return
    await line.ask('setting', { scope, key, value })
    if (local.setting(scope, key) === value) local.putSetting({ scope, key, value })
  }
  const tellRead = async (chat: KeptChat) => {
    const { key, readTime } = chat
    await line.ask('read', { conversation: key, time: readTime })
    if (chat.readTime === readTime) local.updateChat(chat, { untold: undefined })
  }

  const put = (scope: number, key: string, value: string, success?: Done) => {
    if (local.setting(scope, key) !== value) {
      local.putSetting({ scope, key, value, untold: true })
      tellSetting({ scope, key, value }).catch(reportFault)
    }
    call(success)
  }
  /** An earlier time makes the conversation unread again. */
  const readUntil = (chat: KeptChat, readTime: number) => {
    if (chat.readTime === readTime && !chat.beyond) return
    local.updateChat(chat, { readTime, beyond: undefined, untold: true })
    tellRead(chat).catch(reportFault)
  }

  return {
    put,
    readUntil,
    readAll: (chat: KeptChat) =>
      readUntil(chat, Math.max(chat.readTime, chat.list.findLast(kept => kept.uid)?.time ?? 0)),
    isOn: (scope: number, key = '') => local.setting(scope, key) === '1',
    keysOn: (scope: number) =>
      JSON.stringify(
        local
          .settingsOf(scope)
          .filter(({ value }) => value === '1')
          .map(({ key }) => key),
      ),
    tellAll() {
      for (const setting of local.settings.values()) if (setting.untold) tellSetting(setting).catch(reportFault)
      for (const chat of local.chats.values()) if (chat.untold) tellRead(chat).catch(reportFault)
    },
  }
}

export type UserSettings = ReturnType<typeof createUserSettings>
