import { Config, Conversation, PersistFlag, PttSoundMessageContent } from '~/model/im'
import type { PushToTalkPlugin } from '../plugin/pushToTalk/pushToTalkPlugin'
import qln from '.'
import { createEmitter } from './eventEmitter'

export const PttEventType = {
  userStartTalking: 'userStartTalking',
  userEndTalking: 'userEndTalking',
  receiveData: 'receiveData',
  userAmplitudeUpdate: 'userAmplitudeUpdate',
} as const

/** What a speaker hears of their own talking. */
export interface TalkingCallback {
  onStartTalking?(conversation: Conversation): void
  onTalkingEnd?(conversation: Conversation): void
  onRequestFail?(conversation: Conversation, error: unknown): void
  onAmplitudeUpdate?(conversation: Conversation, amplitude: number): void
}
type Success = () => void
type Fail = (error: unknown) => void

const textOf = (conversation: Conversation) => JSON.stringify(conversation)

/** Push-to-talk; without the switch in the configuration there is no plugin, and nothing of it shows. */
export class PttClient {
  static SINGLE_CHAT_MAX_SPEAKER_COUNT = 1
  static GROUP_CHAT_MAX_SPEAKER_COUNT = 3
  static SINGLE_CHAT_SEND_VOICE_MESSAGE = true
  static GROUP_CHAT_SEND_VOICE_MESSAGE = true
  static SINGLE_CHAT_MAX_SPEAK_TIME = 60
  static GROUP_CHAT_MAX_SPEAK_TIME = 60
  static ENABLE_PRIORITY_MODE = false
  static ENABLE_GLOBAL_PTT = true
  static ENABLE_FULL_DUPLEX = false

  eventEmitter = createEmitter()
  #plugin?: PushToTalkPlugin

  use(plugin: PushToTalkPlugin) {
    if (Config.ENABLE_PTT) this.#plugin = plugin
  }
  isPttClientEnable = () => !!this.#plugin

  init() {
    this.#plugin!.initClient({
      singleChatMaxSpeakerCount: PttClient.SINGLE_CHAT_MAX_SPEAKER_COUNT,
      groupChatMaxSpeakerCount: PttClient.GROUP_CHAT_MAX_SPEAKER_COUNT,
      singleChatSaveVoiceMessage: PttClient.SINGLE_CHAT_SEND_VOICE_MESSAGE,
      groupChatSaveVoiceMessage: PttClient.GROUP_CHAT_SEND_VOICE_MESSAGE,
      singleChatMaxSpeakTime: PttClient.SINGLE_CHAT_MAX_SPEAK_TIME,
      groupChatMaxSpeakTime: PttClient.GROUP_CHAT_MAX_SPEAK_TIME,
      enablePriorityMode: PttClient.ENABLE_PRIORITY_MODE,
      enableGlobalPtt: PttClient.ENABLE_GLOBAL_PTT,
      enableFullDuplex: PttClient.ENABLE_FULL_DUPLEX,
    })
    this.#plugin!.listen(({ args: [name, text, ...values] }) =>
      this.eventEmitter.emit(name as string, Object.assign(new Conversation(), JSON.parse(text as string)), ...values),
    )
    qln.registerMessageContent('pttSoundMessage', PersistFlag.Persist_And_Count, 23, PttSoundMessageContent)
  }
  uninit() {}

  requestTalk(conversation: Conversation, priority: number, callback?: TalkingCallback) {
    this.#plugin!.requestTalk(
      textOf(conversation),
      priority,
      () => callback?.onStartTalking?.(conversation),
      () => callback?.onTalkingEnd?.(conversation),
      ([, error]: unknown[]) => callback?.onRequestFail?.(conversation, error),
      ([, amplitude]: [string, number]) => callback?.onAmplitudeUpdate?.(conversation, amplitude),
    )
  }
  releaseTalking = (conversation: Conversation) => this.#plugin!.releaseTalking(textOf(conversation))
  getMaxSpeakCount = (conversation: Conversation) => this.#plugin!.getMaxSpeakCount(textOf(conversation))
  getMaxSpeakTime = (conversation: Conversation) => this.#plugin!.getMaxSpeakTime(textOf(conversation))
  setSendVoiceMessage = (conversation: Conversation, on: unknown, success?: Success, fail?: Fail) =>
    this.#plugin!.setSaveVoiceMessage(
      textOf(conversation),
      !!on,
      () => success?.(),
      error => fail?.(error),
    )
  setConversationMaxSpeakTime = (conversation: Conversation, seconds: number, success?: Success, fail?: Fail) =>
    this.#plugin!.setConversationMaxSpeakTime(
      textOf(conversation),
      seconds,
      () => success?.(),
      error => fail?.(error),
    )
  setConversationMaxSpeakerCount = (conversation: Conversation, count: number, success?: Success, fail?: Fail) =>
    this.#plugin!.setConversationMaxSpeakerCount(
      textOf(conversation),
      count,
      () => success?.(),
      error => fail?.(error),
    )
  setConversationPttSilent = (conversation: Conversation, on: unknown, success?: Success, fail?: Fail) =>
    this.#plugin!.setConversationPttSilent(
      textOf(conversation),
      !!on,
      () => success?.(),
      error => fail?.(error),
    )
  isConversationPttSilent = (conversation: Conversation) => this.#plugin!.isConversationPttSilent(textOf(conversation))
  getTalkingStartTime = () => this.#plugin!.getTalkingStartTime()
  getTalkingMembers = (conversation: Conversation): string[] =>
    JSON.parse(this.#plugin!.getTalkingMembers(textOf(conversation)))
  getTalkingMemberCount = (conversation: Conversation) => this.#plugin!.getTalkingMemberCount(textOf(conversation))
  setEnablePtt = (conversation: Conversation, on: unknown) => this.#plugin!.setEnablePtt(textOf(conversation), !!on)
}

export const pttClient = new PttClient()
