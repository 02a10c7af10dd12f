import { createEncoder } from 'wasm-media-encoders'
import encoderFile from 'wasm-media-encoders/wasm/mp3?url'
import { fetchCode } from '~/app/frame/appVersion'
import { fetchFile, TransferError } from '~/app/frame/http'
import { decodeSound } from '~/app/frame/sound'

let encoder: Promise<ArrayBuffer> | undefined
/** Also before anybody speaks: there may be no network when they have. */
export const fetchEncoder = () =>
  (encoder ??= fetchCode(async () => {
    const { status, data } = await fetchFile(encoderFile, { silence: 10_000 })
    if (status !== 200) throw new TransferError('network')
    return data.arrayBuffer()
  }).catch(error => {
    encoder = undefined
    throw error
  }))

const type = 'audio/mpeg'
/** What a recorder has written, as every browser plays it. */
export const toMp3 = async (sound: File) => {
  if (sound.type === type) return sound
  const [bytes, { samples, sampleRate }] = await Promise.all([fetchEncoder(), decodeSound(sound)])
  const mp3 = await createEncoder(type, bytes)
  mp3.configure({ sampleRate, channels: 1, bitrate: 64 })
  const parts: Uint8Array<ArrayBuffer>[] = []
  // A second at a time: the phone answers taps in between.
  for (let at = 0; at < samples.length; at += sampleRate) {
    parts.push(mp3.encode([samples.subarray(at, at + sampleRate)]).slice())
    await new Promise(resolve => setTimeout(resolve))
  }
  parts.push(mp3.finalize().slice())
  return new File(parts, `voice-${Date.now()}.mp3`, { type })
}
