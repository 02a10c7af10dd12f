import {
  CallAddParticipantNotification,
  CallAnswerMessageContent,
  CallByeMessageContent,
  CallModifyMessageContent,
  CallMuteVideoNotification,
  CallSignalMessageContent,
  CallStartMessageContent,
} from '~/model/im/calls'
import { MessageContentType as Type } from '~/model/im/constants'
import type { MessageContent } from '~/model/im/content'
import { asked, type Call, type CallMessage, type Calls, EndReason as Reason, follow, inside, isOver, mostInCall, readCall } from '~/model/im/roster'
import type { ConversationKey, Welcome } from '~/model/im/wire'
import type { Engine } from '../engine'
import { createMedia, sizeFor, sound } from './media'
import { createPeer, type Look, type Peer, type Signal } from './peer'

interface Session {
  callId: string
  initiator: string
  inviter: string
  /** 0 over, 1 calling, 2 called, 3 connecting, 4 connected */
  state: number
  startTime: number
  connectedTime: number
  endTime: number
  conversation: ConversationKey
  audioOnly: boolean
  endReason: number
  multiCall: boolean
  conference: boolean
  audioMuted: boolean
  videoMuted: boolean
  isLoud: boolean
}

/** Somebody else in the call. */
interface Person {
  look: Look
  peer?: Peer
  /** Of the connection, and when it was begun. */
  run?: string
  begun: number
  /** When sound last came. */
  heard: number
  voice: HTMLAudioElement
  picture: MediaStream
  /** While a connection is replaced, their last picture stays. */
  isSeen?: boolean
  /** Their connection is gone for good; coming in again counts anew. */
  isLost?: boolean
}

type Post = (conversation: string, payload: string, to: string[], zero: number, prepared: undefined, progress: undefined, success: (sent: [uid: string, time: number]) => void, fail: (code: number) => void) => void
export type CallHandler = (event: { args: unknown[] }) => void

/** As the sender's reason looks from the other side. */
const turned: Record<number, number> = { [Reason.Busy]: Reason.RemoteBusy, [Reason.Hangup]: Reason.RemoteHangup, [Reason.Timeout]: Reason.RemoteTimeout, [Reason.RemoteTimeout]: Reason.Timeout }
const lost = 20_000
/** Without sound for so long a connection is broken; a new one gets so long to stand. */
const patience = 1500
const grace = 4000
const kept = 'call'
const quiet = 0.5

const addressesOf = (all: Welcome['ice']): RTCIceServer[] => all.filter(({ uri }) => uri).map(({ uri, userName, password }) => ({ urls: uri, username: userName, credential: password }))

/**
 * The calls of this device, one at a time. Who is in a call follows from its messages, which all phones
 * and the office read alike; here are this device's part in it, its media, and the connections to the others.
 */
export const createCalls = ({ mirror, sync, connection }: Engine, post: Post) => {
  const calls: Calls = new Map()
  /** Done with on this device, though the office may not know it yet; and the last message of it that counted. */
  const done = new Map<string, bigint>()
  const people = new Map<string, Person>()
  const media = createMedia()
  const added: Welcome['ice'] = []
  let ice: Welcome['ice'] = []
  let current: Session | undefined
  /** Since when our answer is on its way; another device's may be faster. */
  let answering = 0
  let rounds: ReturnType<typeof setInterval> | undefined
  let toEngine: CallHandler = () => {}
  let toPage: CallHandler = () => {}

  const tell = (name: string, ...values: unknown[]) => queueMicrotask(() => toPage({ args: [name, ...values] }))
  const me = () => mirror.userId
  const now = () => connection.now()
  const roster = () => (current ? calls.get(current.callId) : undefined)
  const isIn = () => !answering && roster()?.people.get(me())?.state === 'in'
  const text = () => (current ? JSON.stringify(current) : '')

  /** What this device sends isn't told to it again: it counts once the office has it. */
  const send = ({ conversation, callId }: Pick<Session, 'conversation' | 'callId'>, message: MessageContent, fields: object, to: string[] = []) =>
    new Promise<void>((resolve, reject) => {
      const content = Object.assign(message, { callId }, fields).encode()
      const sent = ([uid, time]: [string, number]) => {
        follow(calls, { uid, from: me(), conversation, content, time })
        resolve()
      }
      post(JSON.stringify(conversation), JSON.stringify(content), to, 0, undefined, undefined, sent, reject)
    })
  const say = (...given: Parameters<typeof send>) => send(...given).catch(code => console.debug('call', code))
  const forget = (callId: string) => {
    done.set(callId, calls.get(callId)?.last ?? 0n)
    calls.delete(callId)
  }
  /** At once it counts no more here; the office may hear of it later. */
  const leave = (call: Pick<Session, 'conversation' | 'callId'>, reason: number) => {
    forget(call.callId)
    return say(call, new CallByeMessageContent(), { reason })
  }

  // ——— The others

  const limits = () => {
    const count = [...people.values()].filter(({ peer }) => peer).length + 1
    media.fit(count)
    for (const { peer } of people.values()) {
      peer?.limit('video', sizeFor(count).video * 1000)
      peer?.limit('audio', sound * 1000)
    }
  }
  const personOf = (id: string) => {
    const known = people.get(id)
    if (known) return known
    const voice = Object.assign(new Audio(), { autoplay: true, srcObject: new MediaStream() })
    const person: Person = { look: { audioMuted: false, videoMuted: false }, begun: 0, heard: Date.now(), voice, picture: new MediaStream() }
    people.set(id, person)
    return person
  }
  const part = (person: Person) => {
    person.peer?.close()
    person.peer = undefined
    person.voice.srcObject = null
  }
  const drop = (id: string, reason: number) => {
    const person = people.get(id)
    if (person) part(person)
    people.delete(id)
    limits()
    tell('didParticipantLeft', id, reason, false)
  }

  /** Begins a new connection, ours unless somebody else has named it. */
  const connect = (id: string, run: string = crypto.randomUUID()) => {
    const person = personOf(id)
    const own = current!
    part(person)
    Object.assign(person, { run, begun: Date.now(), isLost: false })
    return (person.peer = createPeer({
      ice: addressesOf([...added, ...ice]),
      send(said) {
        const { audioMuted, videoMuted, audioOnly } = own
        const payload = JSON.stringify({ run, look: { audioMuted, videoMuted: videoMuted || audioOnly }, ...said } satisfies Signal)
        if (own === current && run === person.run) void say(own, new CallSignalMessageContent(), { payload }, [id])
      },
      kinds: () => (own.audioOnly ? ['audio'] : ['audio', 'video']),
      track: media.track,
      connected() {
        person.isSeen = true
        limits()
        if (own.state === 4 || own !== current) return
        own.connectedTime ||= Date.now()
        change(4)
      },
      heard(track) {
        if (track.kind === 'audio') {
          person.voice.srcObject = new MediaStream([track])
          person.voice.volume = own.isLoud ? 1 : quiet
          // A page that uses the microphone may play without a touch.
          return void person.voice.play().catch(error => console.debug('call', error))
        }
        for (const old of person.picture.getTracks()) person.picture.removeTrack(old)
        person.picture.addTrack(track)
        tell('didReceiveRemoteVideoTrack', id, false)
      },
    }))
  }
  const call = (id: string) => connect(id).offer()

  // ——— This device's part

  const change = (state: number) => {
    current!.state = state
    tell('didChangeState', state)
  }
  const begin = (session: Pick<Session, 'callId' | 'state' | 'conversation' | 'audioOnly' | 'initiator' | 'inviter'>) => {
    const more = { startTime: Date.now(), connectedTime: 0, endTime: 0, endReason: 0, conference: false, audioMuted: false, videoMuted: false, isLoud: false }
    current = { ...session, multiCall: session.conversation.type === 1, ...more }
    rounds ??= setInterval(round, 1000)
    return current
  }

  /** Ends this device's part; the others hear of it when there is a reason to tell. */
  const end = async (reason: number, told?: number) => {
    const ended = current
    if (!ended) return
    clearInterval(rounds)
    rounds = undefined
    current = undefined
    answering = 0
    for (const person of people.values()) part(person)
    people.clear()
    media.close()
    sessionStorage.removeItem(kept)
    const seconds = ended.connectedTime ? Math.floor((Date.now() - ended.connectedTime) / 1000) : 0
    tell('didChangeState', 0)
    tell('didCallEndWithReason', reason)
    queueMicrotask(() => toEngine({ args: ['didCallEnded', reason, seconds] }))
    if (told !== undefined) return leave(ended, told)
    // Answered on another device it goes on: there we are busy.
    if (reason === Reason.AcceptByOtherClient) return
    forget(ended.callId)
  }

  /** What was off before a reload stays off. */
  const openMedia = async ({ audioOnly, videoMuted, audioMuted }: Session) => {
    await media.open(!audioOnly && !videoMuted)
    media.mute('audio', audioMuted)
  }

  const start = (conversation: ConversationKey, targetIds: string[], audioOnly: boolean) => {
    // They were quicker.
    if (current?.state === 2 && conversation.type === 0 && !current.multiCall && conversation.target === current.conversation.target) {
      answer(audioOnly || current.audioOnly)
      return text()
    }
    if (current || connection.status() !== 1 || !targetIds.length || targetIds.length >= mostInCall) return ''
    const own = begin({ callId: crypto.randomUUID(), state: 1, conversation, audioOnly, initiator: me(), inviter: me() })
    const { callId } = own
    const isHere = () => current?.callId === callId
    const invite = async () => {
      limits()
      await send({ conversation, callId }, new CallStartMessageContent(), { targetIds, audioOnly })
      // Taken back meanwhile, or theirs came first.
      if (!isHere()) void leave({ conversation, callId }, Reason.Hangup)
    }
    openMedia(own).then(
      () => void (isHere() && invite().catch(() => void (isHere() && end(Reason.SignalError)))),
      () => void (isHere() && end(Reason.MediaError)),
    )
    return text()
  }

  /** Goes in: whoever comes later offers, so all who are there hear from us. */
  const enter = async () => {
    const own = current!
    const { callId, audioOnly, conversation } = own
    const isHere = () => current === own && own.callId === callId
    try {
      await openMedia(own)
    } catch {
      return void (isHere() && end(Reason.MediaError, Reason.Hangup))
    }
    if (!isHere()) return
    answering = Date.now()
    try {
      await send({ conversation, callId }, new CallAnswerMessageContent(), { audioOnly, inviteMessageUid: BigInt(roster()?.uid ?? 0) })
    } catch {
      return void (isHere() && end(Reason.SignalError))
    }
    if (!isHere()) return
    answering = 0
    if (!isIn()) return void end(Reason.Timeout)
    for (const id of inside(roster()!)) if (id !== me()) call(id)
    limits()
  }
  const answer = (audioOnly: boolean) => {
    if (current?.state !== 2) return
    if (audioOnly !== current.audioOnly) toVoice()
    change(3)
    void enter()
  }

  const toVoice = () => {
    if (!current || current.audioOnly) return
    Object.assign(current, { audioOnly: true, videoMuted: true })
    media.cameraOff()
    for (const { peer } of people.values()) peer?.put('video')
    tell('didChangeMode', true)
  }

  const camera = async (work: () => Promise<void>) => {
    const own = current
    await work().catch(error => console.debug('no camera', error))
    if (!own || own !== current) return
    // Switched off again while it opened.
    if (own.videoMuted) media.cameraOff()
    limits()
    for (const { peer } of people.values()) peer?.put('video')
    tell('didCreateLocalVideoTrack', false)
  }

  /** Who came into a group's video call by voice may still show themselves. */
  const isFilmed = ({ multiCall }: Session) => multiCall && roster()?.audioOnly === false
  const film = async (own: Session) => {
    own.audioOnly = false
    tell('didChangeMode', false)
    await camera(media.cameraOn)
    // The connections so far have no place for a picture.
    if (own === current) for (const [id, { peer }] of people) if (peer) call(id)
  }

  // ——— What is heard

  /** Lets a call ring that asks for this user, unless they are in one. */
  const judge = () => {
    for (const call of [...calls.values()]) {
      const { callId, conversation, audioOnly, initiator } = call
      if (callId === current?.callId) continue
      if (isOver(call, now())) {
        calls.delete(callId)
        continue
      }
      if (!asked(call, now()).includes(me())) continue
      if (current?.state === 1 && !current.multiCall && conversation.type === 0 && initiator === current.conversation.target) meet(call)
      else if (current) void leave(call, Reason.Busy)
      else if (![...calls.values()].some(other => other.people.get(me())?.state === 'in' && !isOver(other, now()))) {
        begin({ callId, state: 2, conversation, audioOnly, initiator, inviter: call.inviter })
        toEngine({ args: ['onReceiveCall', text()] })
      }
    }
  }
  /** Two call each other: the earlier call stands, and whose is later goes into it. */
  const meet = (call: Call) => {
    const own = roster()
    if (own && BigInt(own.uid) < BigInt(call.uid)) return forget(call.callId)
    if (own) void leave(own, Reason.Hangup)
    Object.assign(current!, { callId: call.callId, initiator: call.initiator, inviter: call.initiator })
    if (call.audioOnly) toVoice()
    change(3)
    void enter()
  }

  /** Tells the page what a message has changed in the call under way. */
  const react = (message: CallMessage, call: Call, before: string[]) => {
    const { from, content, time } = message
    const own = current!
    if (content.type === Type.VOIP_CONTENT_TYPE_ACCEPT) {
      if (from === me()) return void ((own.state === 2 || answering) && !sync.isOwn(message) && end(Reason.AcceptByOtherClient))
      const byVoice = !!readCall<CallAnswerMessageContent>({ content })?.audioOnly
      personOf(from).look.videoMuted = byVoice
      personOf(from).isLost = false
      if (!own.multiCall && byVoice) toVoice()
      if (!before.includes(from)) tell('didParticipantJoined', from, false)
      if (own.state === 1) change(3)
    } else if (content.type === Type.VOIP_CONTENT_TYPE_END) {
      const reason = readCall<CallByeMessageContent>({ content })?.reason ?? 0
      if (from === me()) return void end(reason)
      drop(from, reason)
      if (isOver(call, time)) void end(own.multiCall ? Reason.AllLeft : (turned[reason] ?? reason))
    } else if (content.type === Type.VOIP_CONTENT_TYPE_MODIFY && call.audioOnly) toVoice()
    else if (content.type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT) {
      for (const id of others()) if (!before.includes(id)) tell('didParticipantJoined', id, false)
    } else if (content.type === Type.VOIP_CONTENT_TYPE_MUTE_VIDEO) {
      const videoMuted = !!readCall<CallMuteVideoNotification>({ content })?.videoMuted
      personOf(from).look.videoMuted = videoMuted
      tell('didVideoMuted', from, videoMuted)
    }
  }

  const takeSignal = ({ from, content }: CallMessage) => {
    // Everybody in the group knows the call's id, and could listen.
    if (content.content !== current?.callId || !isIn() || !inside(roster()!).includes(from)) return
    let said: Signal
    let videoMuted: boolean
    try {
      said = JSON.parse(readCall<CallSignalMessageContent>({ content })!.payload)
      videoMuted = said.look.videoMuted
    } catch {
      return
    }
    const person = personOf(from)
    if (person.isLost) {
      person.isLost = false
      tell('didParticipantJoined', from, false)
    }
    const isOffer = said.description?.type === 'offer'
    if (said.run !== person.run && !isOffer) return
    // Both offer at once: of two people the same one always gives way.
    if (isOffer && person.peer && !person.peer.isAnswered() && me() > from && Date.now() - person.begun < patience) return
    if (videoMuted !== person.look.videoMuted) tell('didVideoMuted', from, videoMuted)
    person.look = said.look
    const peer = isOffer ? connect(from, said.run) : person.peer
    peer?.take(said)
  }

  const hear = (message: CallMessage) => {
    const { content } = message
    if (content.type === Type.VOIP_CONTENT_TYPE_SIGNAL) return takeSignal(message)
    const left = done.get(content.content ?? '')
    if (left !== undefined) {
      const isAsked = readCall<CallAddParticipantNotification>(message)?.participants?.includes(me())
      if (!isAsked || BigInt(message.uid) <= left) return
      done.delete(content.content!)
    }
    const before = others()
    const call = follow(calls, message)
    if (!call) return
    if (call.callId === current?.callId) react(message, call, before)
    if (isSettled) judge()
  }

  // ——— Time

  /** Whom the page shows beside the user. */
  const others = () => {
    const call = roster()
    return call ? [...inside(call), ...asked(call, now())].filter(id => id !== me() && !people.get(id)?.isLost) : []
  }
  let shown: string[] = []

  /** Once a second: whoever doesn't answer goes, and what got lost on the line is said again. */
  const round = () => {
    const call = roster()
    const own = current!
    if (!call) {
      // Its messages may still be on their way; a page that waits for ever would be a trap.
      if (Date.now() - own.startTime > lost && own.state !== 1) void end(Reason.RemoteNetworkError)
      return
    }
    // The office tells the others.
    if (own.multiCall && mirror.members.get(own.conversation.target)?.has(me()) === false) return void end(Reason.RoomDestroyed)
    const before = shown
    shown = others()
    for (const id of before) if (!shown.includes(id) && call.people.get(id)?.state === 'asked') drop(id, Reason.Timeout)
    if (own.state === 2 && !asked(call, now()).includes(me())) return void end(Reason.Timeout)
    if (isOver(call, now())) return void end(own.state > 1 && own.multiCall ? Reason.AllLeft : Reason.RemoteTimeout, Reason.RemoteTimeout)
    if (answering && Date.now() - answering > lost) return void end(Reason.RemoteNetworkError, Reason.Hangup)
    if (!isIn()) return
    for (const id of inside(call)) if (id !== me()) tend(id, call.people.get(id)!.since)
    if (own.state > 2 && !others().length) void end(Reason.RemoteNetworkError, Reason.RemoteNetworkError)
  }

  /** Makes a new connection in place of a broken one, and gives up in the end. */
  const tend = (id: string, since: number) => {
    const person = personOf(id)
    const time = Date.now()
    if (person.isLost) return
    if (person.peer?.hears()) person.heard = time
    if (time - person.heard > lost) {
      drop(id, Reason.RemoteNetworkError)
      personOf(id).isLost = true
    } else if (time - person.heard > patience && time - person.begun > grace && now() - since > grace) {
      if (connection.status() === 1) call(id)
      connection.line.check(2000)
    }
  }

  // ——— The line

  let isSettled = false
  const renewIce = () =>
    connection.line.ask('ice', {}).then(
      answer => void (ice = answer.ice),
      () => {},
    )

  /** A reload ends no call: the page comes back into it. */
  const restore = () => {
    const saved = globalThis.sessionStorage?.getItem(kept)
    if (!saved) return
    sessionStorage.removeItem(kept)
    const { at, ...session } = JSON.parse(saved) as Session & { at: number }
    if (Date.now() - at > lost) return
    const { startTime: _, state, ...more } = session
    Object.assign(begin({ ...session, state: Math.min(state, 3) }), more)
    isRestored = true
  }
  let isRestored = false
  globalThis.addEventListener?.('pagehide', () => {
    if (current && isSettled) sessionStorage.setItem(kept, JSON.stringify({ ...current, at: Date.now() }))
  })
  const comeBack = () => {
    isRestored = false
    const call = roster()
    const own = call?.people.get(me())?.state
    if (!call || !own || own === 'out' || isOver(call, now())) return void end(Reason.RemoteNetworkError)
    if (own === 'asked') return
    if (inside(call).length > 1) {
      if (current!.state === 1) change(3)
      void enter()
    } else void openMedia(current!).catch(() => void end(Reason.MediaError, Reason.Hangup))
  }

  const whenCurrent =
    <Given extends unknown[]>(work: (own: Session, ...given: Given) => void) =>
    (callId: string, ...given: Given) => {
      if (current && callId === current.callId) work(current, ...given)
    }
  const profile = (id: string) => {
    const { isSeen, look } = people.get(id) ?? { look: { audioMuted: false, videoMuted: false } }
    const place = roster()?.people.get(id)
    const isInside = place?.state === 'in'
    return { userId: id, state: isSeen ? 4 : isInside ? 3 : 1, joinTime: place?.since ?? 0, acceptTime: isInside ? place.since : 0, ...look, audience: false, screenSharing: false }
  }
  const show = (view: HTMLVideoElement | null | undefined, stream?: MediaStream) => {
    if (!view || !stream || view.srcObject === stream) return
    view.srcObject = stream
    void view.play().catch(() => {})
  }

  restore()
  return {
    hear,
    /** The line has told everything that was missed. */
    settled() {
      isSettled = true
      connection.line.ask('device', { call: current?.callId ?? '' }).catch(() => {})
      if (isRestored) comeBack()
      judge()
      if (!current) return
      void renewIce()
      for (const [id, { peer, heard }] of people) if (peer && Date.now() - heard > patience) call(id)
    },
    /** Another tab takes the messages, or the user goes: nothing stays open. */
    leave: () => end(Reason.Hangup, Reason.Hangup),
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
    check: (audioOnly: boolean, patience?: number) => media.check(!audioOnly, () => !!current && current.state !== 2, patience),

    initAVEngineKit() {},
    addICEServer: (uri: string, userName: string, password: string) => void added.push({ uri, userName, password }),
    startSingleCall: (userId: string, audioOnly: boolean) => (userId === me() ? '' : start({ type: 0, target: userId, line: 0 }, [userId], audioOnly)),
    startMultiCall: (groupId: string, userIds: string[], audioOnly: boolean) => start({ type: 1, target: groupId, line: 0 }, userIds.filter(id => id !== me()), audioOnly),
    currentCallSession: text,
    answerCall: whenCurrent(({ audioOnly }, _: boolean) => answer(audioOnly)),
    endCall: whenCurrent(({ state }) => void end(Reason.Hangup, state === 1 && !roster() ? undefined : Reason.Hangup)),
    muteAudio: whenCurrent((own, muted: boolean) => {
      own.audioMuted = muted
      media.mute('audio', muted)
      tell('didMuteStateChanged', [me()])
    }),
    muteVideo: whenCurrent((own, muted: boolean) => {
      if (own.videoMuted === muted || (own.audioOnly && !isFilmed(own))) return
      own.videoMuted = muted
      void say(own, new CallMuteVideoNotification(), { videoMuted: muted, existParticipants: [] })
      tell('didVideoMuted', me(), muted)
      if (own.audioOnly) return void film(own)
      if (!muted) return void camera(media.cameraOn)
      media.cameraOff()
      for (const { peer } of people.values()) peer?.put('video')
    }),
    /** A browser has no earpiece: there the call is just quieter. */
    setSpeakerOn: whenCurrent((own, on: boolean) => {
      own.isLoud = on
      for (const { voice } of people.values()) voice.volume = on ? 1 : quiet
    }),
    switchCamera: whenCurrent(own => void (!own.audioOnly && !own.videoMuted && camera(media.switchCamera))),
    downgrade2Voice: whenCurrent(own => {
      if (own.state === 2) return answer(true)
      if (own.audioOnly) return
      const content = own.multiCall ? new CallMuteVideoNotification() : new CallModifyMessageContent()
      void say(own, content, { audioOnly: true, videoMuted: true, existParticipants: [] })
      toVoice()
    }),
    inviteNewParticipant: whenCurrent((own, userIds: string[]) => {
      const present = others()
      const participants = userIds.filter(id => !present.includes(id)).slice(0, mostInCall - 1 - present.length)
      if (!participants.length || !isIn()) return
      const existParticipants = [me(), ...present].map(id => ({ ...profile(id), state: roster()!.people.get(id)?.state === 'in' ? 4 : 1 }))
      const { initiator, audioOnly } = own
      void say(own, new CallAddParticipantNotification(), { initiator, audioOnly, participants, existParticipants }).then(() => {
        for (const id of others()) if (!present.includes(id)) tell('didParticipantJoined', id, false)
      })
    }),
    setLocalVideoView: (_callId: string, view: HTMLVideoElement | null) => show(view, media.picture),
    setRemoteVideoView: (_callId: string, userId: string, _screen: boolean, view: HTMLVideoElement | null) => show(view, people.get(userId)?.picture),
    /** Each connection carries one stream, sized for the call. */
    setParticipantVideoType(..._given: unknown[]) {},
    getParticipantProfiles: (callId: string) => (callId === current?.callId ? JSON.stringify(others().map(profile)) : ''),
    getParticipantProfile: (callId: string, userId: string, screen: boolean) => (callId === current?.callId && !screen && others().includes(userId) ? JSON.stringify(profile(userId)) : ''),
    getMyProfile: (callId: string) => (callId === current?.callId ? JSON.stringify({ ...profile(me()), state: current.state, audioMuted: current.audioMuted, videoMuted: current.videoMuted }) : ''),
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
