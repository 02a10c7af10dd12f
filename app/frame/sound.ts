import { whenIdle } from './afterPaint'

/**
 * The app has one audio context: an iPhone lets one run only once it was resumed within a tap, and what rings later has
 * none. It rests while nothing sounds, or it would keep the phone awake.
 */
let context: AudioContext | undefined
let mayRun = false
const uses = new Set<object>()

/** Not between two words of a speaker. */
const rest = () =>
  setTimeout(() => {
    if (!uses.size && mayRun) void context!.suspend()
  }, 3000)
const wake = () => {
  context ??= new AudioContext()
  context.resume().then(
    () => {
      mayRun = true
      rest()
    },
    error => console.debug('no sound', error),
  )
  return context
}

/**
 * An iPhone may take half a second to wake it: what was tapped comes first. So soon after a tap it still counts as a part
 * of it, but to older ones only straight from a timer.
 */
const wakeSoon = () => {
  if (!mayRun || uses.size) setTimeout(() => whenIdle(wake), 500)
}
/** For a finger, `pointerdown` is no tap yet. A phone call takes the sound away, also from what already ran. */
export const wakeSound = () => {
  for (const tap of ['click', 'touchend']) addEventListener(tap, wakeSoon, { capture: true, passive: true })
}

/** The context runs, or will from the next tap on, until the answer's `release` is called. */
export const useSound = () => {
  const use = {}
  uses.add(use)
  return {
    context: wake(),
    release() {
      if (uses.delete(use)) rest()
    },
  }
}

/** Plays what was worked out here, `at` a time of the context or over and over; the answer stops it. */
export const play = (samples: Float32Array<ArrayBuffer>, sampleRate: number, { at = 0, loop = false } = {}) => {
  const { context, release } = useSound()
  const buffer = context.createBuffer(1, samples.length, sampleRate)
  buffer.copyToChannel(samples, 0)
  const source = Object.assign(context.createBufferSource(), { buffer, loop, onended: release })
  source.connect(context.destination)
  source.start(at)
  return () => {
    source.stop()
    source.disconnect()
    release()
  }
}
/** The context's own clock, which stands still while it rests. */
export const soundTime = () => context?.currentTime ?? 0

/** What a recorder has written, as samples at 44.1 kHz. It needs neither a tap nor a loudspeaker. */
export const decodeSound = async (sound: Blob) => {
  const buffer = await new OfflineAudioContext(1, 1, 44_100).decodeAudioData(await sound.arrayBuffer())
  return { samples: buffer.getChannelData(0), sampleRate: buffer.sampleRate }
}

/** An iPhone leaves how loud something is to its own buttons. */
export const hasVolume = () => Object.assign(new Audio(), { volume: 0.5 }).volume < 1
