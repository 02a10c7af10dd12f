/** The app's one recorder: MP3, since every browser plays that. */
export interface Recording {
  /** undefined when nothing could be recorded. */
  stop(): Promise<{ file: File; duration: number } | undefined>
}

const toMp3 = async (sound: Blob) => {
  const context = new AudioContext()
  try {
    const { sampleRate, duration, ...buffer } = await context.decodeAudioData(await sound.arrayBuffer()).then(it => ({
      sampleRate: it.sampleRate,
      duration: it.duration,
      samples: it.getChannelData(0),
    }))
    const { createMp3Encoder } = await import('wasm-media-encoders')
    const encoder = await createMp3Encoder()
    encoder.configure({ sampleRate: sampleRate as 44100, channels: 1, bitrate: 64 })
    const parts = [encoder.encode([buffer.samples]).slice(), encoder.finalize().slice()]
    return { file: new File(parts, `voice-${Date.now()}.mp3`, { type: 'audio/mpeg' }), duration }
  } finally {
    void context.close()
  }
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
      return parts.length ? toMp3(new Blob(parts, { type: recorder.mimeType })).catch(() => undefined) : undefined
    },
  }
}
