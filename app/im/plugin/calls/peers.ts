import { EndReason as Reason } from '~/model/im/callMembers'
import { reportFault } from '~/app/frame/appFaults'
import type { Connection } from '../connection'
import { type Devices, sizeFor, sound } from './microphoneAndCamera'
import { createPeer, type Look, type Peer, type Signal } from './peer'
import { goneAfter, type Session } from './savedCall'

/** Somebody else in the call. */
interface Person {
  look: Look
  peer?: Peer
  /** Of the connection, and when it was begun. */
  run?: string
  isOurs?: boolean
  begun: number
  /** When sound last came, and how many connections have been given up since. */
  heard: number
  vain: number
  voice: HTMLAudioElement
  picture: MediaStream
  /** While a connection is replaced, their last picture stays. */
  isSeen?: boolean
  /** Their connection is gone for good; coming in again counts anew. */
  isLost?: boolean
}

interface Parts {
  /** This device's side. */
  session: Session
  devices: Devices
  connection: Connection
  me(): string
  ice(): RTCIceServer[]
  signal(payload: string, to: string): void
  connected(): void
  tell(name: string, ...values: unknown[]): void
}

/** Without sound for so long a connection is broken; a new one gets so long to stand, and the next one longer. */
const patience = 1500
const grace = 4000
const quiet = 0.5

/** The connections to everybody else in one call. */
export const createPeers = ({ session, devices, connection, me, ice, signal, connected, tell }: Parts) => {
  const people = new Map<string, Person>()
  const peers = () => [...people].flatMap(([id, { peer }]) => (peer ? { id, peer } : []))

  const personOf = (id: string) => {
    const known = people.get(id)
    if (known) return known
    const voice = Object.assign(new Audio(), { autoplay: true, srcObject: new MediaStream() })
    const person: Person = {
      look: { audioMuted: false, videoMuted: false },
      begun: 0,
      heard: Date.now(),
      vain: 0,
      voice,
      picture: new MediaStream(),
    }
    people.set(id, person)
    return person
  }
  const disconnect = (person: Person) => {
    person.peer?.close()
    person.peer = undefined
    person.voice.srcObject = null
  }
  /** Two slow phones that gave up at the same time would undo each other's next try: one of them waits longer. */
  const graceOf = (id: string) => grace * 2 ** personOf(id).vain * (me() > id ? 1 : 1.5)
  const isNow = (id: string, run: string) => people.get(id)?.run === run

  /** Begins a new connection, ours unless somebody else has named it. */
  const connect = (id: string, theirs?: string) => {
    const run = theirs ?? crypto.randomUUID()
    const person = personOf(id)
    disconnect(person)
    Object.assign(person, { run, isOurs: !theirs, begun: Date.now(), isLost: false })
    return (person.peer = createPeer({
      ice: ice(),
      send(said) {
        const { audioMuted, videoMuted, audioOnly } = session
        const look = { audioMuted, videoMuted: videoMuted || audioOnly }
        if (isNow(id, run)) signal(JSON.stringify({ run, look, ...said } satisfies Signal), id)
      },
      kinds: () => (session.audioOnly ? ['audio'] : ['audio', 'video']),
      track: devices.track,
      connected() {
        person.isSeen = true
        others.fit()
        if (isNow(id, run)) connected()
      },
      heard(track) {
        if (track.kind === 'audio') {
          person.voice.srcObject = new MediaStream([track])
          person.voice.volume = session.isLoud ? 1 : quiet
          // A page that uses the microphone may play without a touch.
          return void person.voice.play().catch(reportFault)
        }
        for (const old of person.picture.getTracks()) person.picture.removeTrack(old)
        person.picture.addTrack(track)
        tell('didReceiveRemoteVideoTrack', id, false)
      },
    }))
  }

  const others = {
    of: (id: string) => people.get(id),
    call: (id: string) => connect(id).offer(),
    /** Pictures and sound in the size that so many can carry. */
    fit() {
      const count = peers().length + 1
      devices.fit(count)
      for (const { peer } of peers()) {
        peer.limit('video', sizeFor(count).video * 1000)
        peer.limit('audio', sound * 1000)
      }
    },
    /** Gives them the camera as it is now. */
    film() {
      for (const { peer } of peers()) peer.put('video')
    },
    setLoud() {
      for (const { voice } of people.values()) voice.volume = session.isLoud ? 1 : quiet
    },
    /** Makes all connections anew, or only those that have gone silent. */
    renew(onlySilent = false) {
      for (const { id } of peers()) if (!onlySilent || Date.now() - people.get(id)!.heard > patience) others.call(id)
    },

    came(id: string, videoMuted: boolean) {
      const person = personOf(id)
      person.look.videoMuted = videoMuted
      person.isLost = false
    },
    showed(id: string, videoMuted: boolean) {
      personOf(id).look.videoMuted = videoMuted
      tell('didVideoMuted', id, videoMuted)
    },
    drop(id: string, reason: number) {
      const person = people.get(id)
      if (person) disconnect(person)
      people.delete(id)
      others.fit()
      tell('didParticipantLeft', id, reason, false)
    },

    /** What somebody's device says to ours. */
    take(from: string, payload: string) {
      let said: Signal
      let videoMuted: boolean
      try {
        said = JSON.parse(payload)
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
      // An offer begins a connection, unless it is said again; all else belongs to one.
      if (isOffer === (said.run === person.run)) return
      // Both offer at once: of two people the same one always gives way. Ours may have reached a page that is gone.
      if (isOffer && person.isOurs && person.peer && !person.peer.isAnswered() && me() > from)
        return person.peer.repeat()
      if (videoMuted !== person.look.videoMuted) tell('didVideoMuted', from, videoMuted)
      person.look = said.look
      const peer = isOffer ? connect(from, said.run) : person.peer
      peer?.take(said)
    },

    /** Makes a new connection in place of a broken one, and gives up in the end. */
    tend(id: string, since: number) {
      const person = personOf(id)
      const time = Date.now()
      if (person.isLost) return
      if (person.peer?.hears()) Object.assign(person, { heard: time, vain: 0 })
      if (time - person.heard > goneAfter) {
        others.drop(id, Reason.RemoteNetworkError)
        personOf(id).isLost = true
      } else if (
        time - person.heard > patience &&
        time - person.begun > graceOf(id) &&
        connection.now() - since > grace
      ) {
        if (connection.status() === 1) {
          person.vain++
          others.call(id)
        }
        connection.line.check(2000)
      }
    },

    close() {
      for (const person of people.values()) disconnect(person)
      people.clear()
    },
  }
  return others
}
