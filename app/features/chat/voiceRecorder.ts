export interface Recording {
  /** What was said, as this browser writes it, and for how many seconds. */
  stop(): Promise<{ sound: Blob; duration: number }>
}

/** The app's one recorder. */
export const record = async (longest: number, onEnd: () => void): Promise<Recording> => {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const recorder = new MediaRecorder(stream)
  const parts: Blob[] = []
  recorder.ondataavailable = ({ data }) => data.size && parts.push(data)
  // A phone call may have ended it before the finger.
  const ended = new Promise<number>(resolve => (recorder.onstop = () => resolve(performance.now())))
  recorder.start()
  const since = performance.now()
  const timer = setTimeout(onEnd, longest)
  return {
    async stop() {
      clearTimeout(timer)
      if (recorder.state !== 'inactive') recorder.stop()
      const duration = ((await ended) - since) / 1000
      for (const track of stream.getTracks()) track.stop()
      return { sound: new Blob(parts, { type: recorder.mimeType }), duration }
    },
  }
}
