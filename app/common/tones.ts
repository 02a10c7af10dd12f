import { play } from '~/app/frame/sound'

type Note = [from: number, seconds: number, pitch: number]

/** Made here: there is no file to wait for. */
const tones: Record<'ring' | 'end' | 'alarm', { seconds: number; notes: Note[] }> = {
  ring: {
    seconds: 3,
    notes: [
      [0, 0.35, 587],
      [0.35, 0.35, 740],
      [0.7, 0.6, 880],
    ],
  },
  end: {
    seconds: 1.2,
    notes: [
      [0, 0.18, 480],
      [0.3, 0.18, 480],
      [0.6, 0.18, 480],
    ],
  },
  alarm: {
    seconds: 1.4,
    notes: [
      [0, 0.3, 988],
      [0.35, 0.3, 784],
      [0.7, 0.3, 988],
      [1.05, 0.3, 784],
    ],
  },
}

const sampleRate = 24_000
const samplesOf = ({ seconds, notes }: (typeof tones)['ring']) => {
  const samples = new Float32Array(seconds * sampleRate)
  for (const [from, length, pitch] of notes)
    for (let at = 0; at < length * sampleRate; at++) {
      const time = at / sampleRate
      samples[Math.floor(from * sampleRate) + at] =
        0.25 * Math.sin(2 * Math.PI * pitch * time) * Math.sin((Math.PI * time) / length)
    }
  return samples
}

let stop: (() => void) | undefined
export const stopTone = () => {
  stop?.()
  stop = undefined
}
/** One tone at a time, over and over. */
export const playTone = (name: keyof typeof tones) => {
  stopTone()
  stop = play(samplesOf(tones[name]), sampleRate, { loop: true })
}
/** Once, whatever else sounds. */
export const playOnce = (name: keyof typeof tones) => void play(samplesOf(tones[name]), sampleRate)
