import { fetchCode } from '~/app/frame/appVersion'

/** Every browser plays MP3. */
export const toMp3 = async (samples: Float32Array, sampleRate: number) => {
  const { createMp3Encoder } = await fetchCode(() => import('wasm-media-encoders'))
  const encoder = await createMp3Encoder()
  encoder.configure({ sampleRate: sampleRate as 44100, channels: 1, bitrate: 64 })
  const parts = [encoder.encode([samples]).slice(), encoder.finalize().slice()]
  return new File(parts, `voice-${Date.now()}.mp3`, { type: 'audio/mpeg' })
}
