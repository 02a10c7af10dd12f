/*
 * Lets the user talk live in a conversation: it asks the office for the floor, sends each piece
 * from the microphone as it comes, plays the pieces of others and may post the whole as a voice
 * message afterwards. `begin` leads from the press to a running talk in `talking`, whose `end` is
 * called by the release, the time limit or the office. `hear` takes the office's events, keeps
 * `speakers` up to date and passes them to the handler. `initClient` has to come before a talk,
 * since limits and saving fall back on its options.
 */
import { UserSettingScope as Scope } from '~/model/im/constants'
import { PttSoundMessageContent } from '~/model/im/textsAndMedia'
import { type ConversationKey, refusal, type Say } from '~/model/im/wire'
import { reportFault } from '~/app/frame/appFaults'
import { keepFile } from '~/app/frame/files'
import type { Done, PluginContext } from '../context'
import { codeOf } from '../socketLine'
import { chatIdOf } from '../localRecords'
import type { UserSettings } from '../userSettings'
import { createLoudspeaker, listen, pack, sampleRate, toWav, unpack } from './sound'

interface Options {
  singleChatMaxSpeakerCount: number
  groupChatMaxSpeakerCount: number
  singleChatSaveVoiceMessage: boolean
  groupChatSaveVoiceMessage: boolean
  singleChatMaxSpeakTime: number
  groupChatMaxSpeakTime: number
  [more: string]: unknown
}
type Post = (conversation: string, payload: string, to: string[], zero: number) => void

/** Push-to-talk in a conversation: the office gives the floor, and what was said stays as a voice message. */
export const createPushToTalk = (
  { local, connection, call }: PluginContext,
  userSettings: UserSettings,
  post: Post,
) => {
  let options: Options
  let tell: (event: { args: unknown[] }) => void = () => {}
  const play = createLoudspeaker()
  /** Who speaks where. */
  const speakers = new Map<string, Set<string>>()
  // What was set for single conversations, by chat id. It goes before the options and lives only
  // as long as this object.
  const changed = new Map<string, { saves?: boolean; seconds?: number; isOff?: boolean }>()
  /** A release before the floor is given ends the press too. */
  let press = 0
  let talking: { chatId: string; since: number; end(): void } | undefined

  const keyOf = (conv: string) => JSON.parse(conv) as ConversationKey
  const inGroup = (conv: string) => keyOf(conv).type === 1
  const settingsOf = (conv: string) => changed.get(chatIdOf(keyOf(conv))) ?? {}
  const set = (conv: string, fields: object, success?: Done) => {
    // Merges, so that one setting doesn't wipe another: seconds 30 and then saves false leaves
    // both.
    changed.set(chatIdOf(keyOf(conv)), { ...settingsOf(conv), ...fields })
    call(success)
  }
  const speakTime = (conv: string) =>
    settingsOf(conv).seconds ?? (inGroup(conv) ? options.groupChatMaxSpeakTime : options.singleChatMaxSpeakTime)
  // `??` and not `||`, so that a false set for this conversation isn't overruled by a true in the
  // options.
  const saves = (conv: string) =>
    settingsOf(conv).saves ?? (inGroup(conv) ? options.groupChatSaveVoiceMessage : options.singleChatSaveVoiceMessage)

  const keep = (conv: string, pieces: Float32Array[]) => {
    const length = pieces.reduce((sum, piece) => sum + piece.length, 0)
    // Less than a second, that is fewer than 16,000 samples, leaves no message.
    if (!saves(conv) || length < sampleRate) return
    const samples = new Float32Array(length)
    let at = 0
    for (const piece of pieces) {
      samples.set(piece, at)
      at += piece.length
    }
    // The length is in whole seconds, rounded down: 38,400 samples last 2.4 s and count as 2.
    const said = new PttSoundMessageContent(keepFile(toWav(samples), 'voice', 'owed'), Math.floor(length / sampleRate))
    post(conv, JSON.stringify(said.encode()), [], 0)
  }

  const begin = async (conv: string, started: Done, ended: Done, amplitude: Done) => {
    // Remembers which press this is. If the release comes during one of the waits below, `press`
    // has moved from 1 to 2, say, and no longer equals `mine`.
    const mine = ++press
    const conversation = keyOf(conv)
    const free = () => void connection.line.ask('talk', { conversation, on: false }).catch(reportFault)
    const { granted } = await connection.line.ask('talk', { conversation, on: true })
    if (!granted) throw refusal.noRight
    const pieces: Float32Array[] = []
    const stop = await listen(piece => {
      pieces.push(piece)
      connection.line.ask('sound', { conversation, data: pack(piece) }).catch(reportFault)
      call(amplitude, [conv, Math.max(...piece)])
    }).catch(error => {
      // The floor is already ours here. Without this a refused microphone would leave it taken.
      free()
      throw error
    })
    // Nothing is awaited between this check and setting `talking`, so a release comes either
    // before, and is seen here, or after, and finds a talk to end. In the first case `ended` is
    // called without `started`.
    if (mine !== press) {
      stop()
      free()
      return call(ended)
    }
    const timer = setTimeout(() => talking?.end(), speakTime(conv) * 1000)
    talking = {
      chatId: chatIdOf(conversation),
      since: Date.now(),
      end() {
        // A timer left running would cut short a later talk, as it ends whichever is current.
        clearTimeout(timer)
        // Cleared before the floor is given back, so the office's `userEndTalking` for this user
        // finds nothing left to end.
        talking = undefined
        stop()
        free()
        call(ended)
        keep(conv, pieces)
      },
    }
    call(started)
  }

  return {
    listen(handler: typeof tell) {
      tell = handler
    },
    hear({ event, conversation, userId, data }: Extract<Say, { say: 'talk' }>) {
      const chatId = chatIdOf(conversation)
      const known = speakers.get(chatId) ?? new Set<string>()
      if (event === 'userStartTalking') speakers.set(chatId, known.add(userId))
      else if (event === 'userEndTalking') {
        known.delete(userId)
        // The office has taken the floor back.
        if (userId === local.userId) return talking?.chatId === chatId ? talking.end() : undefined
      } else if (data && options && !userSettings.isOn(Scope.PttSilent, chatId) && !changed.get(chatId)?.isOff)
        play(userId, unpack(data))
      // The office names the kind of conversation `type`, while the handler's JSON also carries it
      // as `conversationType`.
      const text = JSON.stringify({ ...conversation, conversationType: conversation.type })
      tell({ args: [event, text, userId, ...(event === 'receiveData' ? [data] : [])] })
    },

    initClient(given: Options) {
      options = given
    },
    requestTalk(conv: string, _priority: number, started: Done, ended: Done, failed: Done, amplitude: Done) {
      begin(conv, started, ended, amplitude).catch(error =>
        call(failed, [conv, typeof error === 'number' ? error : codeOf(error)]),
      )
    },
    releaseTalking(_conv: string) {
      // Counting up ends a press that still waits for the floor or the microphone, `end` one that
      // already talks.
      press++
      talking?.end()
    },
    getMaxSpeakCount: (conv: string) =>
      inGroup(conv) ? options.groupChatMaxSpeakerCount : options.singleChatMaxSpeakerCount,
    getMaxSpeakTime: speakTime,
    setSaveVoiceMessage: (conv: string, on: boolean, success?: Done, _fail?: Done) => set(conv, { saves: on }, success),
    setConversationMaxSpeakTime: (conv: string, seconds: number, success?: Done, _fail?: Done) =>
      set(conv, { seconds }, success),
    /** The office alone says how many may speak. */
    setConversationMaxSpeakerCount: (_conv: string, _count: number, _success?: Done, fail?: Done) =>
      call(fail, refusal.notSupported),
    // Unlike the settings in `changed`, this one goes through the user settings, where an empty
    // value stands for off.
    setConversationPttSilent: (conv: string, on: boolean, success?: Done, _fail?: Done) =>
      userSettings.put(Scope.PttSilent, chatIdOf(keyOf(conv)), on ? '1' : '', success),
    isConversationPttSilent: (conv: string) => userSettings.isOn(Scope.PttSilent, chatIdOf(keyOf(conv))),
    getTalkingStartTime: () => talking?.since ?? 0,
    getTalkingMembers: (conv: string) => JSON.stringify([...(speakers.get(chatIdOf(keyOf(conv))) ?? [])]),
    getTalkingMemberCount: (conv: string) => speakers.get(chatIdOf(keyOf(conv)))?.size ?? 0,
    setEnablePtt: (conv: string, on: boolean) => set(conv, { isOff: !on }),
  }
}

export type PushToTalkPlugin = ReturnType<typeof createPushToTalk>
