export const sampleRate = 16_000
const ahead = 0.15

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

/** Hands on what the microphone hears, piece by piece, until the answer is called. */
export const listen = async (hear: (piece: Float32Array) => void) => {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const context = new AudioContext({ sampleRate })
  const stop = () => {
    for (const track of stream.getTracks()) track.stop()
    void context.close()
  }
  try {
    await context.audioWorklet.addModule('/ear.js')
    const node = new AudioWorkletNode(context, 'ear')
    node.port.onmessage = ({ data }) => hear(data)
    context.createMediaStreamSource(stream).connect(node)
    return stop
  } catch (error) {
    stop()
    throw error
  }
}

/** Plays each speaker's pieces without a gap, a little later than they come. */
export const createLoudspeaker = () => {
  let context: AudioContext | undefined
  const next = new Map<string, number>()
  return (speaker: string, samples: Float32Array<ArrayBuffer>) => {
    if (!context) {
      context = new AudioContext()
      // Browsers keep quiet until somebody has touched the page.
      addEventListener('pointerdown', () => void context!.resume())
    }
    if (context.state !== 'running') return
    const buffer = context.createBuffer(1, samples.length, sampleRate)
    buffer.copyToChannel(samples, 0)
    const source = context.createBufferSource()
    source.buffer = buffer
    source.connect(context.destination)
    const known = next.get(speaker) ?? 0
    const at = known > context.currentTime ? known : context.currentTime + ahead
    source.start(at)
    next.set(speaker, at + buffer.duration)
  }
}
