import { toMp3 } from '~/app/common/mp3'
import { decodeSound } from '~/app/frame/sound'

/** The app's one recorder: MP3, since every browser plays that. */
export interface Recording {
  /** undefined when nothing could be recorded. */
  stop(): Promise<{ file: File; duration: number } | undefined>
}

const convert = async (sound: Blob) => {
  const { samples, sampleRate } = await decodeSound(sound)
  return { file: await toMp3(samples, sampleRate), duration: samples.length / sampleRate }
}

export const record = async (longest: number, onEnd: () => void): Promise<Recording> => {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const recorder = new MediaRecorder(stream)
  const parts: Blob[] = []
  recorder.ondataavailable = ({ data }) => data.size && parts.push(data)
  const ended = new Promise<void>(resolve => (recorder.onstop = () => resolve()))
  recorder.start()
  const timer = setTimeout(onEnd, longest)
  return {
    async stop() {
      clearTimeout(timer)
      if (recorder.state !== 'inactive') recorder.stop()
      await ended
      for (const track of stream.getTracks()) track.stop()
      return parts.length ? convert(new Blob(parts, { type: recorder.mimeType })).catch(() => undefined) : undefined
    },
  }
}
