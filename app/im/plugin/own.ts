import { UserSettingScope as Scope } from '~/model/im/constants'
import type { WireSetting } from '~/model/im/wire'
import type { Done, Engine } from './engine'
import type { Talk } from './mirror'

const longestDraft = 15_000

/**
 * Settings, drafts and read marks of the user: true here at once, also without a connection; the
 * office, and through it the other devices, hear of them as soon as it can be reached.
 */
export const createOwn = ({ mirror, connection, call }: Engine) => {
  const { line } = connection

  const tellSetting = async ({ scope, key, value }: WireSetting) => {
    if (
      scope === Scope.ConversationDraft &&
      (mirror.setting(Scope.DisableSyncDraft) === '1' || value.length > longestDraft)
    )
      return
    await line.ask('setting', { scope, key, value })
    if (mirror.setting(scope, key) === value) mirror.putSetting({ scope, key, value })
  }
  const tellRead = async (talk: Talk) => {
    const { key, readTime } = talk
    await line.ask('read', { conversation: key, time: readTime })
    if (talk.readTime === readTime) mirror.change(talk, { untold: undefined })
  }
  /** What fails stays untold until the next connection. */
  const later = () => {}

  const put = (scope: number, key: string, value: string, success?: Done) => {
    if (mirror.setting(scope, key) !== value) {
      mirror.putSetting({ scope, key, value, untold: true })
      tellSetting({ scope, key, value }).catch(later)
    }
    call(success)
  }
  /** An earlier time makes the conversation unread again. */
  const readUntil = (talk: Talk, readTime: number) => {
    if (talk.readTime === readTime && !talk.beyond) return
    mirror.change(talk, { readTime, beyond: undefined, untold: true })
    tellRead(talk).catch(later)
  }

  return {
    put,
    readUntil,
    readAll: (talk: Talk) => readUntil(talk, Math.max(talk.readTime, talk.list.findLast(kept => kept.uid)?.time ?? 0)),
    isOn: (scope: number, key = '') => mirror.setting(scope, key) === '1',
    keysOn: (scope: number) =>
      JSON.stringify(
        mirror
          .settingsOf(scope)
          .filter(({ value }) => value === '1')
          .map(({ key }) => key),
      ),
    tellAll() {
      for (const setting of mirror.settings.values()) if (setting.untold) tellSetting(setting).catch(later)
      for (const talk of mirror.talks.values()) if (talk.untold) tellRead(talk).catch(later)
    },
  }
}

export type Own = ReturnType<typeof createOwn>
