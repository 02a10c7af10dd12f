import { play, soundTime, useSound } from '~/app/frame/sound'

export const sampleRate = 16_000
const ahead = 0.15
const most = 1

/** Each sample in one byte, the quiet ones finer than the loud. */
const toByte = (sample: number) => {
  const value = Math.min(32_635, Math.abs(sample * 32_767)) + 132
  const exponent = Math.floor(Math.log2(value)) - 7
  return ~((sample < 0 ? 0x80 : 0) | (exponent << 4) | ((value >> (exponent + 3)) & 15)) & 255
}
const fromByte = (byte: number) => {
  const bits = ~byte & 255
  const value = ((((bits & 15) << 3) + 132) << ((bits >> 4) & 7)) - 132
  return (bits & 0x80 ? -value : value) / 32_767
}
export const pack = (samples: Float32Array) => btoa(String.fromCharCode(...Array.from(samples, toByte)))
export const unpack = (data: string) => Float32Array.from(atob(data), letter => fromByte(letter.charCodeAt(0)))

/** As a file that this phone can play: one channel of 16 bits. */
export const toWav = (samples: Float32Array) => {
  const sound = Int16Array.from(samples, sample => sample * 32_767)
  const format = Uint32Array.of(16, 0x1_0001, sampleRate, sampleRate * 2, 0x10_0002)
  const [all, size] = [36 + sound.byteLength, sound.byteLength].map(bytes => Uint32Array.of(bytes))
  return new Blob(['RIFF', all, 'WAVEfmt ', format, 'data', size, sound], { type: 'audio/wav' })
}

/** Hands on what the microphone hears, piece by piece, until the answer is called. */
export const listen = async (hear: (piece: Float32Array) => void) => {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const { context, release } = useSound()
  let ear: AudioWorkletNode | undefined
  const stop = () => {
    for (const track of stream.getTracks()) track.stop()
    ear?.port.postMessage('stop')
    ear?.disconnect()
    release()
  }
  try {
    await context.audioWorklet.addModule('/ear.js')
    ear = new AudioWorkletNode(context, 'ear')
    ear.port.onmessage = ({ data }) => hear(data)
    context.createMediaStreamSource(stream).connect(ear)
    // It stays silent, but an engine may leave out what leads nowhere.
    ear.connect(context.destination)
    return stop
  } catch (error) {
    stop()
    throw error
  }
}

/** Plays each speaker's pieces without a gap, a little later than they come. */
export const createLoudspeaker = () => {
  const next = new Map<string, number>()
  return (speaker: string, samples: Float32Array<ArrayBuffer>) => {
    const now = soundTime()
    const known = next.get(speaker) ?? 0
    // Before the first tap, or while the phone rings, nothing sounds: it must not come all at once later.
    if (known > now + most) return
    const at = known > now ? known : now + ahead
    play(samples, sampleRate, { at })
    next.set(speaker, at + samples.length / sampleRate)
  }
}
