import { MessageContentType as Type } from '~/model/im/constants'
import { mostInCall } from '~/model/im/callLimits'
import { asked, type CallMessage, CallState, EndReason as Reason, isOver } from '~/model/im/callMembers'
import type { ConversationKey, Welcome } from '~/model/im/wire'
import { otherWindow } from '../activeWindow'
import type { PluginContext } from '../context'
import { createCurrentCall, type CurrentCall } from './currentCall'
import { createKnownCalls, type Post } from './knownCalls'
import { createDevices } from './microphoneAndCamera'
import { savedSession, newSession, type Session } from './savedCall'
import { reportFault } from '~/app/frame/appFaults'

export type CallHandler = (event: { args: unknown[] }) => void

const addressesOf = (all: Welcome['ice']): RTCIceServer[] =>
  all
    .filter(({ uri }) => uri)
    .map(({ uri, userName, password }) => ({ urls: uri, username: userName, credential: password }))

/**
 * The calls of this device, one at a time. Who is in a call follows from its messages, which all phones
 * and the office read alike (`knownCalls`); this device takes its part in one of them (`currentCall`), with a
 * connection to each of the others (`peers`).
 */
export const createCalls = (context: PluginContext, post: Post) => {
  const { local, connection } = context
  const knownCalls = createKnownCalls(context, post)
  const devices = createDevices()
  const added: Welcome['ice'] = []
  let current: CurrentCall | undefined
  /** All that was missed is there. */
  let isSettled = false
  let toEngine: CallHandler = () => {}
  let toPage: CallHandler = () => {}

  const tell = (name: string, ...values: unknown[]) => queueMicrotask(() => toPage({ args: [name, ...values] }))
  const me = () => local.userId
  const text = () => (current ? JSON.stringify(current.session) : '')

  /** Good for a day; a device may be connected for longer. */
  const renewIce = () =>
    connection.line.ask('ice', {}).then(({ ice }) => {
      connection.greeted().ice = ice
    }, reportFault)

  const begin = (session: Session, isRestored = false) => {
    void renewIce()
    const ended = (reason: number, seconds: number) => {
      current = undefined
      tell('didChangeState', 0)
      tell('didCallEndWithReason', reason)
      connection.offerToOthers()
      queueMicrotask(() => toEngine({ args: ['didCallEnded', reason, seconds] }))
    }
    return (current = createCurrentCall(
      session,
      { context, knownCalls, devices, ice: () => addressesOf([...added, ...connection.greeted().ice]), tell, ended },
      isRestored,
    ))
  }

  const start = (conversation: ConversationKey, targetIds: string[], audioOnly: boolean) => {
    const session = current?.session
    // They were quicker.
    if (
      session?.state === CallState.STATUS_INCOMING &&
      conversation.type === 0 &&
      !session.multiCall &&
      conversation.target === session.conversation.target
    ) {
      current!.answer(audioOnly || session.audioOnly)
      return text()
    }
    if (session || connection.status() !== 1 || !targetIds.length || targetIds.length >= mostInCall) return ''
    const ownCall = begin(
      newSession({
        callId: crypto.randomUUID(),
        state: CallState.STATUS_OUTGOING,
        conversation,
        audioOnly,
        initiator: me(),
        inviter: me(),
      }),
    )
    // Another call may have waited for the office's answer.
    void ownCall.invite(targetIds).then(judge)
    return text()
  }

  /** Lets a call ring that asks for this user, unless they are in one. */
  const judge = () => {
    const now = connection.now()
    for (const call of [...knownCalls.calls.values()]) {
      const { callId, conversation, audioOnly, initiator, inviter } = call
      const session = current?.session
      if (callId === session?.callId) continue
      if (isOver(call, now)) {
        knownCalls.calls.delete(callId)
        continue
      }
      if (!asked(call, now).includes(me())) continue
      if (
        session?.state === CallState.STATUS_OUTGOING &&
        !session.multiCall &&
        conversation.type === 0 &&
        initiator === session.conversation.target
      )
        current!.meet(call)
      else if (session) void knownCalls.leave(call, Reason.Busy)
      else if (
        ![...knownCalls.calls.values()].some(other => other.people.get(me())?.state === 'in' && !isOver(other, now))
      ) {
        begin(newSession({ callId, state: CallState.STATUS_INCOMING, conversation, audioOnly, initiator, inviter }))
        toEngine({ args: ['onReceiveCall', text()] })
      }
    }
  }

  const hear = (message: CallMessage) => {
    const { type, content: callId } = message.content
    const ownCall = callId === current?.session.callId ? current : undefined
    if (type === Type.VOIP_CONTENT_TYPE_SIGNAL) return ownCall?.takeSignal(message)
    const before = ownCall?.present() ?? []
    const call = knownCalls.hear(message)
    if (!call) return
    ownCall?.react(message, call, before)
    if (isSettled) judge()
  }

  const before = savedSession.take()
  if (before) begin(before, true)
  globalThis.addEventListener?.('pagehide', () => {
    if (current && isSettled) savedSession.put(current.session)
  })

  /** What a page asks for the call that it shows. */
  const inCall =
    <Given extends unknown[], Answer>(work: (ownCall: CurrentCall, ...given: Given) => Answer) =>
    (callId: string, ...given: Given) =>
      current && callId === current.session.callId ? work(current, ...given) : undefined
  const show = (view: HTMLVideoElement | null | undefined, stream?: MediaStream) => {
    if (!view || !stream || view.srcObject === stream) return
    view.srcObject = stream
    void view.play().catch(reportFault)
  }

  return {
    hear,
    /** The line has told everything that was missed. */
    settled() {
      isSettled = true
      connection.line.ask('device', { call: current?.session.callId ?? '' }).catch(reportFault)
      current?.settled()
      judge()
    },
    isBusy: () => !!current && current.session.state !== CallState.STATUS_INCOMING,
    /** The user goes, or takes the messages to another window: nothing stays open, but what rings goes on there. */
    leave(toWindow = false) {
      if (toWindow && current?.session.state === CallState.STATUS_INCOMING) current.end(Reason.AcceptByOtherClient)
      else current?.end(Reason.Hangup, Reason.Hangup)
    },
    /** Messages of running calls, which the device may not have heard. */
    catchUp(messages: CallMessage[]) {
      isSettled = false
      messages.forEach(hear)
    },

    listen(context: CallHandler, page: CallHandler) {
      toEngine = context
      toPage = page
    },
    /** Opens the devices for the call that follows; without one they close soon. */
    async check(audioOnly: boolean, patience?: number) {
      if (otherWindow.isActive) await connection.cameHere(5000).catch(reportFault)
      return devices.check(!audioOnly, () => !!current && current.session.state !== CallState.STATUS_INCOMING, patience)
    },

    initAVEngineKit() {},
    addICEServer: (uri: string, userName: string, password: string) => void added.push({ uri, userName, password }),
    startSingleCall: (userId: string, audioOnly: boolean) =>
      userId === me() ? '' : start({ type: 0, target: userId, line: 0 }, [userId], audioOnly),
    startMultiCall: (groupId: string, userIds: string[], audioOnly: boolean) =>
      start(
        { type: 1, target: groupId, line: 0 },
        userIds.filter(id => id !== me()),
        audioOnly,
      ),
    currentCallSession: text,
    answerCall: inCall((ownCall, _: boolean) => ownCall.answer()),
    endCall: inCall(ownCall => ownCall.hangUp()),
    muteAudio: inCall((ownCall, muted: boolean) => ownCall.muteAudio(muted)),
    muteVideo: inCall((ownCall, muted: boolean) => ownCall.muteVideo(muted)),
    /** A browser has no earpiece: there the call is just quieter. */
    setSpeakerOn: inCall(({ session, others }, on: boolean) => {
      session.isLoud = on
      others.setLoud()
    }),
    switchCamera: inCall(ownCall => ownCall.switchCamera()),
    downgrade2Voice: inCall(ownCall => ownCall.downgrade()),
    inviteNewParticipant: inCall((ownCall, userIds: string[]) => ownCall.add(userIds)),
    setLocalVideoView: (_callId: string, view: HTMLVideoElement | null) => show(view, devices.picture),
    setRemoteVideoView: (_callId: string, userId: string, _screen: boolean, view: HTMLVideoElement | null) =>
      show(view, current?.others.of(userId)?.picture),
    /** Each connection carries one stream, sized for the call. */
    setParticipantVideoType(..._given: unknown[]) {},
    getParticipantProfiles: (callId: string) =>
      inCall(ownCall => JSON.stringify(ownCall.present().map(ownCall.profile)))(callId) ?? '',
    getParticipantProfile: (callId: string, userId: string, screen: boolean) =>
      inCall(ownCall => (!screen && ownCall.present().includes(userId) ? JSON.stringify(ownCall.profile(userId)) : ''))(
        callId,
      ) ?? '',
    getMyProfile: (callId: string) =>
      inCall(({ profile, session: { state, audioMuted, videoMuted } }) =>
        JSON.stringify({ ...profile(me()), state, audioMuted, videoMuted }),
      )(callId) ?? '',
    isSupportMultiCall: () => true,
    isSupportConference: () => false,
    checkOverlayPermission: () => true,
    minimize(_callId: string, _text: string) {},
    /** A tap on the floating window. */
    resume: () => tell('resumeVoipPage'),

    // This office has no conferences.
    startConference: (..._given: unknown[]) => '',
    joinConference: (..._given: unknown[]) => '',
    leaveConference(..._given: unknown[]) {},
    kickoffParticipant(..._given: unknown[]) {},
    switchAudience: (..._given: unknown[]) => '',
    setVideoProfile(..._given: unknown[]) {},
  }
}

export type CallPlugin = ReturnType<typeof createCalls>
