import {
  CallAddParticipantNotification,
  CallAnswerMessageContent,
  type CallByeMessageContent,
  CallModifyMessageContent,
  CallMuteVideoNotification,
  CallSignalMessageContent,
  CallStartMessageContent,
} from '~/model/im/callContents'
import { MessageContentType as Type } from '~/model/im/constants'
import { mostInCall } from '~/model/im/callLimits'
import {
  asked,
  type Call,
  type CallMessage,
  CallState,
  EndReason as Reason,
  inside,
  isOver,
  readCall,
} from '~/model/im/callMembers'
import { writtenAt } from '~/model/im/messageTimeLimits'
import { reportFault } from '~/app/frame/appFaults'
import type { PluginContext } from '../context'
import type { KnownCalls } from './knownCalls'
import type { Devices } from './microphoneAndCamera'
import { createPeers } from './peers'
import { savedSession, goneAfter, type Session } from './savedCall'

interface Parts {
  context: PluginContext
  knownCalls: KnownCalls
  devices: Devices
  ice(): RTCIceServer[]
  tell(name: string, ...values: unknown[]): void
  ended(reason: number, seconds: number): void
}

/** As the sender's reason looks from the other side. */
const fromOtherSide: Record<number, number> = {
  [Reason.Busy]: Reason.RemoteBusy,
  [Reason.Hangup]: Reason.RemoteHangup,
  [Reason.Timeout]: Reason.RemoteTimeout,
  [Reason.RemoteTimeout]: Reason.Timeout,
}

/** What this device does in one call, from its first ring to its end. */
export const createCurrentCall = (
  session: Session,
  { context: { local, inbox, connection }, knownCalls, devices, ice, tell, ended }: Parts,
  isRestored = false,
) => {
  let isEnded = false
  /** The page was reloaded: what the office tells again is history, and says only at its end whether we are still in. */
  let isComingBack = isRestored
  /** Since when our answer is on its way; another device's may be faster. */
  let answering = 0
  let shown: string[] = []
  let seconds = 0

  const me = () => local.userId
  const now = () => connection.now()
  const roster = () => knownCalls.calls.get(session.callId)
  const isIn = () => !answering && roster()?.people.get(me())?.state === 'in'
  /** Whether this is still the call for which something was begun: of two that cross, one goes into the other. */
  const watch = () => {
    const { callId } = session
    return () => !isEnded && session.callId === callId
  }
  const change = (state: number) => {
    session.state = state
    tell('didChangeState', state)
  }

  const others = createPeers({
    ...{ session, devices, connection, me, ice, tell },
    signal: (payload, to) => void knownCalls.say(session, new CallSignalMessageContent(), { payload }, [to]),
    connected() {
      if (session.state === CallState.STATUS_CONNECTED) return
      session.connectedTime ||= Date.now()
      change(CallState.STATUS_CONNECTED)
    },
  })
  /** Whom the page shows beside the user. */
  const present = () => {
    const call = roster()
    return call ? [...inside(call), ...asked(call, now())].filter(id => id !== me() && !others.of(id)?.isLost) : []
  }

  /** Ends this device's part; the others hear of it when there is a reason to tell. */
  const end = (reason: number, told?: number) => {
    if (isEnded) return
    isEnded = true
    clearInterval(rounds)
    others.close()
    devices.close()
    savedSession.drop()
    ended(reason, session.connectedTime ? Math.floor((Date.now() - session.connectedTime) / 1000) : 0)
    if (told !== undefined) void knownCalls.leave(session, told)
    // Answered on another device it goes on: there we are busy.
    else if (reason !== Reason.AcceptByOtherClient) knownCalls.forget(session.callId)
  }

  // ——— In and out

  /** What was off before a reload stays off. */
  const openMedia = async () => {
    try {
      await devices.open(!session.audioOnly && !session.videoMuted)
      devices.mute('audio', session.audioMuted)
    } catch (error) {
      reportFault(error)
      throw error
    }
  }

  /** Goes in: whoever comes later offers, so all who are there hear from us. */
  const enter = async () => {
    const isHere = watch()
    try {
      await openMedia()
    } catch {
      if (isHere()) end(Reason.MediaError, Reason.Hangup)
      return
    }
    if (!isHere()) return
    answering = Date.now()
    try {
      await knownCalls.send(session, new CallAnswerMessageContent(), {
        audioOnly: session.audioOnly,
        inviteMessageUid: BigInt(roster()?.uid ?? 0),
      })
    } catch {
      if (isHere()) end(Reason.SignalError)
      return
    }
    if (!isHere()) return
    answering = 0
    if (!isIn()) return end(Reason.Timeout)
    for (const id of inside(roster()!)) if (id !== me()) others.call(id)
    others.fit()
  }

  const comeBack = () => {
    isComingBack = false
    const call = roster()
    const place = call?.people.get(me())?.state
    if (!call || !place || place === 'out' || isOver(call, now())) return end(Reason.RemoteNetworkError)
    // The answer was given, but hadn't left yet.
    if (place === 'asked') {
      if (session.state === CallState.STATUS_CONNECTING) void enter()
      return
    }
    // It rang here when the page went.
    if (session.state === CallState.STATUS_INCOMING) return end(Reason.AcceptByOtherClient)
    if (inside(call).length > 1) {
      if (session.state === CallState.STATUS_OUTGOING) change(CallState.STATUS_CONNECTING)
      void enter()
    } else void openMedia().catch(() => end(Reason.MediaError, Reason.Hangup))
  }

  // ——— The camera

  const toVoice = () => {
    if (session.audioOnly) return
    Object.assign(session, { audioOnly: true, videoMuted: true })
    devices.cameraOff()
    others.film()
    tell('didChangeMode', true)
  }
  const camera = async (work: () => Promise<void>) => {
    await work().catch(reportFault)
    if (isEnded) return
    // Switched off again while it opened.
    if (session.videoMuted) devices.cameraOff()
    others.fit()
    others.film()
    tell('didCreateLocalVideoTrack', false)
  }
  /** Who came into a group's video call by voice may still show themselves. */
  const isFilmed = () => session.multiCall && roster()?.audioOnly === false
  const showOneself = async () => {
    session.audioOnly = false
    tell('didChangeMode', false)
    await camera(devices.cameraOn)
    // The connections so far have no place for a picture.
    if (!isEnded) others.renew()
  }

  // ——— Time

  /** Once a second: whoever doesn't answer goes, and what got lost on the line is said again. */
  const round = () => {
    // The office hangs up for whom it misses.
    if (++seconds % 2) connection.retry()
    const call = roster()
    if (!call || isComingBack) {
      // Its messages may still be on their way; a page that waits for ever would be a trap.
      if (Date.now() - session.startTime > goneAfter && (session.state !== CallState.STATUS_OUTGOING || isComingBack))
        end(Reason.RemoteNetworkError)
      return
    }
    // The office tells the others.
    if (session.multiCall && local.members.get(session.conversation.target)?.has(me()) === false)
      return end(Reason.RoomDestroyed)
    const before = shown
    shown = present()
    for (const id of before)
      if (!shown.includes(id) && call.people.get(id)?.state === 'asked') others.drop(id, Reason.Timeout)
    if (session.state === CallState.STATUS_INCOMING && !asked(call, now()).includes(me())) return end(Reason.Timeout)
    if (isOver(call, now()))
      return end(session.state > 1 && session.multiCall ? Reason.AllLeft : Reason.RemoteTimeout, Reason.RemoteTimeout)
    if (answering && Date.now() - answering > goneAfter) return end(Reason.RemoteNetworkError, Reason.Hangup)
    if (!isIn()) return
    for (const id of inside(call)) if (id !== me()) others.tend(id, call.people.get(id)!.since)
    if (session.state > 2 && !present().length) end(Reason.RemoteNetworkError, Reason.RemoteNetworkError)
  }
  const rounds = setInterval(round, 1000)

  const answer = (audioOnly = session.audioOnly) => {
    if (session.state !== CallState.STATUS_INCOMING) return
    if (audioOnly !== session.audioOnly) toVoice()
    change(CallState.STATUS_CONNECTING)
    void enter()
  }
  const profile = (id: string) => {
    const { isSeen, look } = others.of(id) ?? { look: { audioMuted: false, videoMuted: false } }
    const place = roster()?.people.get(id)
    const isInside = place?.state === 'in'
    return {
      userId: id,
      state: isSeen ? 4 : isInside ? 3 : 1,
      joinTime: place?.since ?? 0,
      acceptTime: isInside ? place.since : 0,
      ...look,
      audience: false,
      screenSharing: false,
    }
  }

  return {
    session,
    others,
    present,
    profile,
    end,
    answer,

    async invite(targetIds: string[]) {
      const { callId, conversation, audioOnly } = session
      const isHere = watch()
      try {
        await openMedia()
      } catch {
        if (isHere()) end(Reason.MediaError)
        return
      }
      if (!isHere()) return
      others.fit()
      try {
        await knownCalls.send({ callId, conversation }, new CallStartMessageContent(), { targetIds, audioOnly })
      } catch {
        if (isHere()) end(Reason.SignalError)
        return
      }
      // Taken back meanwhile.
      if (!isHere()) void knownCalls.leave({ callId, conversation }, Reason.Hangup)
    },
    hangUp: () =>
      end(Reason.Hangup, session.state === CallState.STATUS_OUTGOING && !roster() ? undefined : Reason.Hangup),
    /** Two call each other: the earlier call stands, and whose is later goes into it. */
    meet(call: Call) {
      const mine = roster()
      // Only the office knows which is earlier: its answer is on the way.
      if (!mine) return
      if (BigInt(mine.uid) < BigInt(call.uid)) return knownCalls.forget(call.callId)
      void knownCalls.leave(mine, Reason.Hangup)
      Object.assign(session, { callId: call.callId, initiator: call.initiator, inviter: call.initiator })
      if (call.audioOnly) toVoice()
      change(CallState.STATUS_CONNECTING)
      void enter()
    },

    /** Tells the page what a message has changed. */
    react(message: CallMessage, call: Call, before: string[]) {
      if (isComingBack) return
      const { from, content } = message
      if (content.type === Type.VOIP_CONTENT_TYPE_ACCEPT) {
        if (from === me()) {
          if ((session.state === CallState.STATUS_INCOMING || answering) && !inbox.isOwn(message))
            end(Reason.AcceptByOtherClient)
          return
        }
        const byVoice = !!readCall<CallAnswerMessageContent>({ content })?.audioOnly
        others.came(from, byVoice)
        if (!session.multiCall && byVoice) toVoice()
        if (!before.includes(from)) tell('didParticipantJoined', from, false)
        if (session.state === CallState.STATUS_OUTGOING) change(CallState.STATUS_CONNECTING)
      } else if (content.type === Type.VOIP_CONTENT_TYPE_END) {
        const reason = readCall<CallByeMessageContent>({ content })?.reason ?? 0
        if (from === me()) return end(reason)
        others.drop(from, reason)
        if (isOver(call, writtenAt(message)))
          end(session.multiCall ? Reason.AllLeft : (fromOtherSide[reason] ?? reason))
      } else if (content.type === Type.VOIP_CONTENT_TYPE_MODIFY && call.audioOnly) toVoice()
      else if (content.type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT) {
        for (const id of present()) if (!before.includes(id)) tell('didParticipantJoined', id, false)
      } else if (content.type === Type.VOIP_CONTENT_TYPE_MUTE_VIDEO)
        others.showed(from, !!readCall<CallMuteVideoNotification>({ content })?.videoMuted)
    },
    takeSignal({ from, content }: CallMessage) {
      // Everybody in the group knows the call's id, and could listen.
      if (isIn() && inside(roster()!).includes(from))
        others.take(from, readCall<CallSignalMessageContent>({ content })?.payload ?? '')
    },
    /** The line has told everything that was missed. */
    settled() {
      if (isComingBack) comeBack()
      else others.renew(true)
    },

    muteAudio(muted: boolean) {
      session.audioMuted = muted
      devices.mute('audio', muted)
      tell('didMuteStateChanged', [me()])
    },
    muteVideo(muted: boolean) {
      if (session.videoMuted === muted || (session.audioOnly && !isFilmed())) return
      session.videoMuted = muted
      void knownCalls.say(session, new CallMuteVideoNotification(), { videoMuted: muted, existParticipants: [] })
      tell('didVideoMuted', me(), muted)
      if (session.audioOnly) return void showOneself()
      if (!muted) return void camera(devices.cameraOn)
      devices.cameraOff()
      others.film()
    },
    switchCamera() {
      if (!session.audioOnly && !session.videoMuted) void camera(devices.switchCamera)
    },
    downgrade() {
      if (session.state === CallState.STATUS_INCOMING) return answer(true)
      if (session.audioOnly) return
      const content = session.multiCall ? new CallMuteVideoNotification() : new CallModifyMessageContent()
      void knownCalls.say(session, content, { audioOnly: true, videoMuted: true, existParticipants: [] })
      toVoice()
    },
    add(userIds: string[]) {
      const before = present()
      const participants = userIds.filter(id => !before.includes(id)).slice(0, mostInCall - 1 - before.length)
      if (!participants.length || !isIn()) return
      const existParticipants = [me(), ...before].map(id => ({
        ...profile(id),
        state: roster()!.people.get(id)?.state === 'in' ? 4 : 1,
      }))
      const { initiator, audioOnly } = session
      void knownCalls
        .say(session, new CallAddParticipantNotification(), { initiator, audioOnly, participants, existParticipants })
        .then(() => {
          for (const id of present()) if (!before.includes(id)) tell('didParticipantJoined', id, false)
        })
    },
  }
}

export type CurrentCall = ReturnType<typeof createCurrentCall>
