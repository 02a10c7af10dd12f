import type { Kind } from './peer'
import { reportFault } from '~/app/frame/appFaults'

/** By how many take part: the camera's picture, and kbit/s for picture and sound to each of the others. */
const sizes = [
  { people: 2, width: 1280, height: 720, frameRate: 24, video: 1200 },
  { people: 4, width: 640, height: 480, frameRate: 20, video: 600 },
  { people: 9, width: 320, height: 240, frameRate: 15, video: 150 },
]
export const sound = 32
export const sizeFor = (people: number) => sizes.find(size => people <= size.people) ?? sizes[sizes.length - 1]

/** Microphone and camera of this device: open as long as a call needs them, and never longer. */
export const createDevices = () => {
  const tracks: Partial<Record<Kind, MediaStreamTrack>> = {}
  /** What a page shows of the own camera, whichever it is. */
  const picture = 'MediaStream' in globalThis ? new MediaStream() : (undefined as unknown as MediaStream)
  let facing = 'user'
  /** Whoever closes the devices makes void what is still opening. */
  let closings = 0
  let unused: ReturnType<typeof setTimeout> | undefined

  const drop = (kind: Kind) => {
    tracks[kind]?.stop()
    if (kind === 'video') for (const old of picture?.getTracks() ?? []) picture.removeTrack(old)
    delete tracks[kind]
  }
  const keep = (stream: MediaStream) => {
    for (const track of stream.getTracks()) {
      drop(track.kind as Kind)
      tracks[track.kind as Kind] = track
      if (track.kind === 'video') picture.addTrack(track)
    }
  }
  const camera = (more: MediaTrackConstraints = { facingMode: facing }) => {
    const { width, height, frameRate } = sizes[0]
    return { width, height, frameRate, ...more }
  }

  const ask = async (wanted: MediaStreamConstraints) => {
    const before = closings
    if (!navigator.mediaDevices) throw new DOMException('no https', 'NotAllowedError')
    const stream = await navigator.mediaDevices.getUserMedia(wanted)
    if (before === closings) return keep(stream)
    for (const track of stream.getTracks()) track.stop()
  }

  const devices = {
    picture,
    track: (kind: Kind) => tracks[kind] ?? null,

    /** Opens what isn't open yet. */
    async open(wantsVideo: boolean) {
      clearTimeout(unused)
      const [audio, video] = [tracks.audio?.readyState !== 'live', wantsVideo && tracks.video?.readyState !== 'live']
      if (audio || video) await ask({ audio, video: video && camera() })
    },
    close() {
      clearTimeout(unused)
      closings++
      drop('audio')
      drop('video')
    },
    /** Whether the user lets us; a call that follows at once finds the devices open. */
    async check(wantsVideo: boolean, isNeeded: () => boolean, patience = 3000) {
      try {
        await devices.open(wantsVideo)
        return true
      } catch (error) {
        reportFault(error)
        return false
      } finally {
        unused = setTimeout(() => {
          if (!isNeeded()) devices.close()
        }, patience)
      }
    },

    mute: (kind: Kind, muted: boolean) => tracks[kind] && (tracks[kind].enabled = !muted),
    /** Its light goes out too. */
    cameraOff: () => drop('video'),
    cameraOn: () => ask({ video: camera() }),
    /** Phones open one camera at a time. */
    async switchCamera() {
      const before = tracks.video?.getSettings().deviceId
      drop('video')
      const openOther = () => {
        facing = facing === 'user' ? 'environment' : 'user'
        return ask({ video: camera() })
      }
      try {
        await openOther()
      } catch {
        // Another app may hold that one.
        return openOther()
      }
      if (!before || devices.track('video')?.getSettings().deviceId !== before) return
      const cameras = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'videoinput')
      const next = cameras[(cameras.findIndex(({ deviceId }) => deviceId === before) + 1) % cameras.length]
      if (next && next.deviceId !== before) {
        drop('video')
        await ask({ video: camera({ deviceId: next.deviceId }) })
      }
    },
    fit(people: number) {
      const { width, height, frameRate } = sizeFor(people)
      tracks.video?.applyConstraints({ width, height, frameRate }).catch(reportFault)
    },
  }
  return devices
}

export type Devices = ReturnType<typeof createDevices>
