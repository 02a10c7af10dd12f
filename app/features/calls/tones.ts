/**
 * Computes two short tones as samples and loops one of them until it is stopped. playTone first
 * ends whatever sounds, fills one buffer from the notes and starts it; stopTone closes the audio
 * context and takes the listener away. Both share the one context in playing, so a new tone
 * replaces the old.
 */
type Note = [from: number, seconds: number, pitch: number]

/** Made here: there is no file to wait for. */
const tones: Record<'ring' | 'end', { seconds: number; notes: Note[] }> = {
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
}

let playing: AudioContext | undefined
/**
 * One constant function, since removeEventListener finds a listener only by the same reference.
 */
const resume = () => void playing?.resume()

export const stopTone = () => {
  removeEventListener('pointerdown', resume)
  void playing?.close()
  playing = undefined
}

/** One tone at a time, over and over. Browsers keep quiet until somebody has touched the page. */
export const playTone = (name: keyof typeof tones) => {
  stopTone()
  const { seconds, notes } = tones[name]
  const context = (playing = new AudioContext())
  // The buffer starts out silent, and what no note fills is the pause before the loop: the ring's
  // notes end at 1.3 of 3 seconds, which leaves 1.7 quiet.
  const buffer = context.createBuffer(1, seconds * context.sampleRate, context.sampleRate)
  const samples = buffer.getChannelData(0)
  for (const [from, length, pitch] of notes)
    for (let at = 0; at < length * context.sampleRate; at++) {
      const time = at / context.sampleRate
      // The second sine swells from 0 to 1 at the middle of the note and back to 0, so notes begin
      // and end without a click. Samples are set, not added: notes that overlapped would cut each
      // other off.
      samples[Math.floor(from * context.sampleRate) + at] =
        0.25 * Math.sin(2 * Math.PI * pitch * time) * Math.sin((Math.PI * time) / length)
    }
  const source = context.createBufferSource()
  Object.assign(source, { buffer, loop: true })
  source.connect(context.destination)
  source.start()
  addEventListener('pointerdown', resume)
}
