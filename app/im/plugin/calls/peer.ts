import { reportFault } from '~/app/frame/appFaults'

export interface Look {
  audioMuted: boolean
  videoMuted: boolean
}

/** What two devices of a call tell each other. */
export interface Signal {
  /** Names the connection that is being made; an offer begins a new one. */
  run: string
  look: Look
  description?: RTCSessionDescriptionInit
  candidates?: RTCIceCandidateInit[]
}

export type Kind = 'audio' | 'video'

interface Parts {
  ice: RTCIceServer[]
  send(signal: Pick<Signal, 'description' | 'candidates'>): void
  /** Kinds that this device takes part in. */
  kinds(): Kind[]
  /** What it gives now: none for a camera that is off. */
  track(kind: Kind): MediaStreamTrack | null
  heard(track: MediaStreamTrack): void
  connected(): void
}

const together = 30

/**
 * One connection to somebody. It is made once, by one offer and one answer: a broken one is replaced, since a
 * mended one may go on showing the picture at which it broke.
 */
export const createPeer = ({ ice, send, kinds, track, heard, connected }: Parts) => {
  const pc = new RTCPeerConnection({ iceServers: ice, bundlePolicy: 'max-bundle' })
  let gathered: RTCIceCandidateInit[] = []
  let packet = 0
  /** One after the other: candidates wait for the description before them. */
  let queue = Promise.resolve()
  const later = (work: () => Promise<unknown>) => {
    const begin = async () => {
      if (pc.signalingState !== 'closed') await work()
    }
    // It may be closed meanwhile.
    queue = queue.then(begin).catch(error => (pc.signalingState === 'closed' ? undefined : reportFault(error)))
  }

  pc.ontrack = it => heard(it.track)
  pc.onconnectionstatechange = () => {
    if (pc.connectionState === 'connected') connected()
  }
  pc.onicecandidate = ({ candidate }) => {
    if (!candidate || gathered.push(candidate.toJSON()) > 1) return
    setTimeout(() => {
      send({ candidates: gathered })
      gathered = []
    }, together)
  }

  const describe = async () => {
    for (const { sender, receiver } of pc.getTransceivers())
      await sender.replaceTrack(track(receiver.track.kind as Kind))
    await pc.setLocalDescription()
    send({ description: pc.localDescription! })
  }
  const lineOf = (kind: Kind) => pc.getTransceivers().find(({ receiver }) => receiver.track.kind === kind)

  return {
    offer: () =>
      later(() => {
        for (const kind of kinds()) pc.addTransceiver(kind)
        return describe()
      }),
    repeat: () => later(async () => send({ description: pc.localDescription! })),
    take: ({ description, candidates = [] }: Signal) =>
      later(async () => {
        if (description) await pc.setRemoteDescription(description)
        if (description?.type === 'offer') {
          for (const line of pc.getTransceivers())
            line.direction = kinds().includes(line.receiver.track.kind as Kind) ? 'sendrecv' : 'inactive'
          await describe()
        }
        for (const candidate of candidates) await pc.addIceCandidate(candidate)
      }),

    isAnswered: () => !!pc.currentRemoteDescription,
    /** Whether sound has come since it was last asked; a muted microphone sends silence. */
    hears() {
      const latest = Math.max(
        0,
        ...pc
          .getReceivers()
          .flatMap(receiver => receiver.getSynchronizationSources().map(({ timestamp }) => timestamp)),
      )
      const isNew = latest !== packet
      packet = latest
      return isNew
    },

    put: (kind: Kind) => later(async () => lineOf(kind)?.sender.replaceTrack(track(kind))),
    limit(kind: Kind, maxBitrate: number) {
      const sender = lineOf(kind)?.sender
      const parameters = sender?.getParameters()
      if (!parameters?.encodings.length || parameters.encodings[0].maxBitrate === maxBitrate) return
      parameters.encodings[0].maxBitrate = maxBitrate
      // The connection may be over by now.
      sender!.setParameters(parameters).catch(reportFault)
    },
    close: () => pc.close(),
  }
}

export type Peer = ReturnType<typeof createPeer>
