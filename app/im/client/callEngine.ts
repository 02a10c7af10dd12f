/*
 * Turns the calling plugin's JSON texts and named events into records and typed callbacks. Calls
 * go straight to the plugin, and the texts it answers with become CallSession or
 * ParticipantProfile objects. The other way, init subscribes two listeners: one passes events to
 * avengineCallback for the call screens, the other to sessionCallback for the open call page. use
 * has to come before init and the call methods, because they reach the plugin through a getter
 * that takes its presence for granted. One instance is exported, so its importers share both
 * callback slots.
 */
import { Config, type Conversation } from '~/model/im'
import { CallState, EndReason } from '~/model/im/callMembers'
import type { CallPlugin } from '../plugin/calls/callPlugin'

export { CallState }
export const VideoType = { NONE: 0, BIG_STREAM: 1, SMALL_STREAM: 2 } as const

/** A call as the plugin reports it; keys that aren't named here stay too. */
export class CallSession {
  static readonly EndReason = EndReason
  callId!: string
  title?: string
  desc?: string
  initiator!: string
  inviter!: string
  state!: number
  startTime!: number
  /** Unset or 0 until the first one is connected. */
  connectedTime!: number
  endTime!: number
  conversation!: Pick<Conversation, 'type' | 'target' | 'line'>
  audioOnly!: boolean
  endReason!: number
  conference!: boolean
  audience?: boolean
  advanced?: boolean
  multiCall!: boolean
  videoMuted!: boolean
  audioMuted!: boolean
  /** The loudspeaker is on. */
  isLoud?: boolean
}

export class ParticipantProfile {
  userId!: string
  callExtra?: string
  state!: number
  joinTime = 0
  acceptTime = 0
  audioMuted = false
  videoMuted = false
  audience = false
  screenSharing = false
}

/** What a call page hears of its call: it gives those that it needs. */
export interface CallSessionCallback {
  didCallEndWithReason?(reason: number): void
  didChangeState?(state: number): void
  didParticipantJoined?(userId: string, screenSharing: boolean): void
  didParticipantLeft?(userId: string, reason: number, screenSharing: boolean): void
  didChangeMode?(audioOnly: boolean): void
  didCreateLocalVideoTrack?(screenSharing: boolean): void
  didReceiveRemoteVideoTrack?(userId: string, screenSharing: boolean): void
  didVideoMuted?(userId: string, muted: boolean): void
  didMuteStateChanged?(userIds: string[]): void
}

/** What the call screens do at the engine's word; they register themselves. */
export interface AvengineCallback {
  /**
   * From resumeVoipPage comes a CallSession; the listener that init sets up for the screens hands
   * over the plugin's value unchanged, hence the string.
   */
  onReceiveCall(session: CallSession | string): void
  didMinimize(): void
  didCallEnded(reason: number, seconds: number): void
}

/**
 * Lets a callback object be looked up by event name; the undefined makes callers allow for a name
 * without a method.
 */
type Named = Record<string, ((...values: unknown[]) => void) | undefined>
/**
 * Keys go onto a new CallSession, including ones the class doesn't declare. An empty text gives
 * null: no call.
 */
const sessionOf = (text: string) => (text ? Object.assign(new CallSession(), JSON.parse(text)) : null)
/**
 * Defaults such as joinTime 0 hold for keys that the JSON leaves out.
 */
const profileOf = (json: object) => Object.assign(new ParticipantProfile(), json)

/** The calls of this app: records in and out, texts to the plugin. */
export class AVEngineKit {
  avengineCallback: AvengineCallback | null = null
  sessionCallback: CallSessionCallback | null = null
  #plugin?: CallPlugin
  get plugin() {
    return this.#plugin!
  }

  /**
   * With ENABLE_VOIP off the plugin isn't stored and isAVEngineKitEnable stays false, so ask that
   * before using the other methods.
   */
  use(plugin: CallPlugin) {
    if (Config.ENABLE_VOIP) this.#plugin = plugin
  }
  isAVEngineKitEnable = () => !!this.#plugin
  init() {
    this.plugin.initAVEngineKit()
    // Both listeners look the callback up when an event arrives, so screens and pages may register
    // after init. Without a callback object or a method of that name, the event is dropped.
    this.plugin.listen(
      ({ args: [name, ...values] }) =>
        (this.avengineCallback as unknown as Named | null)?.[name as string]?.(...values),
      ({ args }) => this.#hear(args),
    )
  }
  #hear([name, ...values]: unknown[]) {
    // This one goes to the screens, because minimize has cleared the page's callback. The session
    // is read afresh, and nothing happens if the call is gone.
    if (name === 'resumeVoipPage') {
      const session = this.currentCallSession()
      if (session) this.avengineCallback?.onReceiveCall(session)
      return
    }
    // Number makes '4' into 4, so a strict comparison with a CallState works. For these two events
    // just the first value is passed on.
    const isNumber = name === 'didChangeState' || name === 'didCallEndWithReason'
    ;(this.sessionCallback as Named | null)?.[name as string]?.(...(isNumber ? [Number(values[0])] : values))
  }
  /**
   * There is one slot: a new page replaces the former one, and null ends the listening.
   */
  setSessionCallback = (callback: CallSessionCallback | null) => {
    this.sessionCallback = callback
  }

  addICEServer = (uri: string, userName: string, password: string) => this.plugin.addICEServer(uri, userName, password)
  startSingleCall = (userId: string, audioOnly: boolean): CallSession | null =>
    sessionOf(this.plugin.startSingleCall(userId, audioOnly))
  startMultiCall = (groupId: string, userIds: string[], audioOnly: boolean): CallSession | null =>
    sessionOf(this.plugin.startMultiCall(groupId, userIds, audioOnly))
  currentCallSession = (): CallSession | null => sessionOf(this.plugin.currentCallSession())
  answerCall = (callId: string, flag = false) => this.plugin.answerCall(callId, flag)
  endCall = (callId: string) => this.plugin.endCall(callId)
  muteAudio = (callId: string, muted: boolean) => this.plugin.muteAudio(callId, muted)
  muteVideo = (callId: string, muted: boolean) => this.plugin.muteVideo(callId, muted)
  setSpeakerOn = (callId: string, on: boolean) => this.plugin.setSpeakerOn(callId, on)
  switchCamera = (callId: string) => this.plugin.switchCamera(callId)
  downgrade2Voice = (callId: string) => this.plugin.downgrade2Voice(callId)
  inviteNewParticipant = (callId: string, userIds: string[]) => this.plugin.inviteNewParticipant(callId, userIds)
  setLocalVideoView = (callId: string, view: HTMLVideoElement | null) => this.plugin.setLocalVideoView(callId, view)
  /**
   * The plugin wants screenSharing ahead of the view; here it stands last so that it can be left
   * out.
   */
  setRemoteVideoView = (callId: string, userId: string, view: HTMLVideoElement | null, screenSharing = false) =>
    this.plugin.setRemoteVideoView(callId, userId, screenSharing, view)
  setParticipantVideoType = (callId: string, userId: string, screenSharing: boolean, type: number) =>
    this.plugin.setParticipantVideoType(callId, userId, screenSharing, type)
  /**
   * An empty answer counts as '[]', so callers can loop over the result without a null check.
   */
  getParticipantProfiles = (callId: string): ParticipantProfile[] =>
    (JSON.parse(this.plugin.getParticipantProfiles(callId) || '[]') as object[]).map(profileOf)
  getParticipantProfile(callId: string, userId: string, screenSharing: boolean): ParticipantProfile | null {
    const text = this.plugin.getParticipantProfile(callId, userId, screenSharing)
    return text ? profileOf(JSON.parse(text)) : null
  }
  getMyProfile(callId: string): ParticipantProfile | null {
    const text = this.plugin.getMyProfile(callId)
    return text ? profileOf(JSON.parse(text)) : null
  }
  isSupportMultiCall = () => this.plugin.isSupportMultiCall()
  isSupportConference = () => this.plugin.isSupportConference()
  checkOverlayPermission = () => this.plugin.checkOverlayPermission()
  /**
   * The page is unhooked before didMinimize runs, so a session callback that didMinimize sets is
   * kept. In the reverse order it would be wiped out at once.
   */
  minimize(callId: string, text = '') {
    this.plugin.minimize(callId, text)
    this.sessionCallback = null
    this.avengineCallback?.didMinimize()
  }

  /**
   * The conference methods take their arguments in the plugin's own order; an empty answer gives
   * null, as for other calls.
   */
  startConference = (...given: unknown[]) => sessionOf(this.plugin.startConference(...given))
  joinConference = (...given: unknown[]) => sessionOf(this.plugin.joinConference(...given))
  leaveConference = (id: unknown, flag = false) => this.plugin.leaveConference(id, flag)
  kickoffParticipant = (callId: unknown, userId: unknown, success?: () => void, fail?: (error: unknown) => void) =>
    this.plugin.kickoffParticipant(callId, userId, success, fail)
  switchAudience = (callId: unknown, audience: unknown) => this.plugin.switchAudience(callId, audience)
  setVideoProfile = (profile: unknown, swap = false) => this.plugin.setVideoProfile(profile, swap)
}

export const avengineKit = new AVEngineKit()
