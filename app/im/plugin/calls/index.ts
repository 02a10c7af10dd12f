import { MessageContentType as Type } from '~/model/im/constants'
import { asked, type CallMessage, EndReason as Reason, isOver, mostInCall } from '~/model/im/roster'
import type { ConversationKey, Welcome } from '~/model/im/wire'
import type { Engine } from '../engine'
import { elsewhere } from '../tabs'
import { createKnown, type Post } from './known'
import { createMedia } from './media'
import { createPart, type Part } from './part'
import { kept, newSession, type Session } from './session'

export type CallHandler = (event: { args: unknown[] }) => void

const addressesOf = (all: Welcome['ice']): RTCIceServer[] =>
  all
    .filter(({ uri }) => uri)
    .map(({ uri, userName, password }) => ({ urls: uri, username: userName, credential: password }))

/**
 * The calls of this device, one at a time. Who is in a call follows from its messages, which all phones
 * and the office read alike (`known`); this device takes its part in one of them (`part`), with a connection
 * to each of the others (`others`).
 */
export const createCalls = (engine: Engine, post: Post) => {
  const { mirror, connection } = engine
  const known = createKnown(engine, post)
  const media = createMedia()
  const added: Welcome['ice'] = []
  let current: Part | undefined
  /** All that was missed is there. */
  let isSettled = false
  let toEngine: CallHandler = () => {}
  let toPage: CallHandler = () => {}

  const tell = (name: string, ...values: unknown[]) => queueMicrotask(() => toPage({ args: [name, ...values] }))
  const me = () => mirror.userId
  const text = () => (current ? JSON.stringify(current.own) : '')

  /** Good for a day; a device may be connected for longer. */
  const renewIce = () =>
    connection.line.ask('ice', {}).then(
      ({ ice }) => void (connection.greeted().ice = ice),
      () => {},
    )

  const begin = (session: Session, isRestored = false) => {
    void renewIce()
    const ended = (reason: number, seconds: number) => {
      current = undefined
      tell('didChangeState', 0)
      tell('didCallEndWithReason', reason)
      connection.offer()
      queueMicrotask(() => toEngine({ args: ['didCallEnded', reason, seconds] }))
    }
    return (current = createPart(
      session,
      { engine, known, media, ice: () => addressesOf([...added, ...connection.greeted().ice]), tell, ended },
      isRestored,
    ))
  }

  const start = (conversation: ConversationKey, targetIds: string[], audioOnly: boolean) => {
    const own = current?.own
    // They were quicker.
    if (
      own?.state === 2 &&
      conversation.type === 0 &&
      !own.multiCall &&
      conversation.target === own.conversation.target
    ) {
      current!.answer(audioOnly || own.audioOnly)
      return text()
    }
    if (own || connection.status() !== 1 || !targetIds.length || targetIds.length >= mostInCall) return ''
    void begin(
      newSession({ callId: crypto.randomUUID(), state: 1, conversation, audioOnly, initiator: me(), inviter: me() }),
    ).invite(targetIds)
    return text()
  }

  /** Lets a call ring that asks for this user, unless they are in one. */
  const judge = () => {
    const now = connection.now()
    for (const call of [...known.calls.values()]) {
      const { callId, conversation, audioOnly, initiator, inviter } = call
      const own = current?.own
      if (callId === own?.callId) continue
      if (isOver(call, now)) {
        known.calls.delete(callId)
        continue
      }
      if (!asked(call, now).includes(me())) continue
      if (own?.state === 1 && !own.multiCall && conversation.type === 0 && initiator === own.conversation.target)
        current!.meet(call)
      else if (own) void known.leave(call, Reason.Busy)
      else if (
        ![...known.calls.values()].some(other => other.people.get(me())?.state === 'in' && !isOver(other, now))
      ) {
        begin(newSession({ callId, state: 2, conversation, audioOnly, initiator, inviter }))
        toEngine({ args: ['onReceiveCall', text()] })
      }
    }
  }

  const hear = (message: CallMessage) => {
    const { type, content: callId } = message.content
    const part = callId === current?.own.callId ? current : undefined
    if (type === Type.VOIP_CONTENT_TYPE_SIGNAL) return part?.takeSignal(message)
    const before = part?.present() ?? []
    const call = known.hear(message)
    if (!call) return
    part?.react(message, call, before)
    if (isSettled) judge()
  }

  const before = kept.take()
  if (before) begin(before, true)
  globalThis.addEventListener?.('pagehide', () => current && isSettled && kept.put(current.own))

  /** What a page asks for the call that it shows. */
  const inCall =
    <Given extends unknown[], Answer>(work: (part: Part, ...given: Given) => Answer) =>
    (callId: string, ...given: Given) =>
      current && callId === current.own.callId ? work(current, ...given) : undefined
  const show = (view: HTMLVideoElement | null | undefined, stream?: MediaStream) => {
    if (!view || !stream || view.srcObject === stream) return
    view.srcObject = stream
    void view.play().catch(() => {})
  }

  return {
    hear,
    /** The line has told everything that was missed. */
    settled() {
      isSettled = true
      connection.line.ask('device', { call: current?.own.callId ?? '' }).catch(() => {})
      current?.settled()
      judge()
    },
    isBusy: () => !!current && current.own.state !== 2,
    /** The user goes, or takes the messages to another window: nothing stays open, but what rings goes on there. */
    leave: (toWindow = false) =>
      void (toWindow && current?.own.state === 2
        ? current.end(Reason.AcceptByOtherClient)
        : current?.end(Reason.Hangup, Reason.Hangup)),
    /** Messages of running calls, which the device may not have heard. */
    catchUp(messages: CallMessage[]) {
      isSettled = false
      messages.forEach(hear)
    },

    listen(engine: CallHandler, page: CallHandler) {
      toEngine = engine
      toPage = page
    },
    /** Opens the devices for the call that follows; without one they close soon. */
    async check(audioOnly: boolean, patience?: number) {
      if (elsewhere.is) {
        connection.want()
        await connection.connected(Date.now() + 5000).catch(() => {})
      }
      return media.check(!audioOnly, () => !!current && current.own.state !== 2, patience)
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
    answerCall: inCall((part, _: boolean) => part.answer()),
    endCall: inCall(part => part.hangUp()),
    muteAudio: inCall((part, muted: boolean) => part.muteAudio(muted)),
    muteVideo: inCall((part, muted: boolean) => part.muteVideo(muted)),
    /** A browser has no earpiece: there the call is just quieter. */
    setSpeakerOn: inCall(({ own, others }, on: boolean) => {
      own.isLoud = on
      others.setLoud()
    }),
    switchCamera: inCall(part => part.switchCamera()),
    downgrade2Voice: inCall(part => part.downgrade()),
    inviteNewParticipant: inCall((part, userIds: string[]) => part.add(userIds)),
    setLocalVideoView: (_callId: string, view: HTMLVideoElement | null) => show(view, media.picture),
    setRemoteVideoView: (_callId: string, userId: string, _screen: boolean, view: HTMLVideoElement | null) =>
      show(view, current?.others.of(userId)?.picture),
    /** Each connection carries one stream, sized for the call. */
    setParticipantVideoType(..._given: unknown[]) {},
    getParticipantProfiles: (callId: string) =>
      inCall(part => JSON.stringify(part.present().map(part.profile)))(callId) ?? '',
    getParticipantProfile: (callId: string, userId: string, screen: boolean) =>
      inCall(part => (!screen && part.present().includes(userId) ? JSON.stringify(part.profile(userId)) : ''))(
        callId,
      ) ?? '',
    getMyProfile: (callId: string) =>
      inCall(({ profile, own: { state, audioMuted, videoMuted } }) =>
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
