const [rate, beat] = [8000, 0.42]
/** How high above the middle C, and how many beats long: the first line of a folk song. */
const notes: [halfTones: number, beats: number][] = [
  [4, 1],
  [4, 0.5],
  [7, 0.5],
  [9, 0.5],
  [12, 0.5],
  [12, 0.5],
  [9, 0.5],
  [7, 1],
  [7, 0.5],
  [9, 0.5],
  [7, 2],
]

/** Somebody plays it on the piano: a voice message for all phones, with its length in seconds. */
export const melody = (): { bytes: Buffer; seconds: number } => {
  const seconds = notes.reduce((sum, [, beats]) => sum + beats * beat, 0) + 0.6
  const sound = new Float32Array(Math.ceil(seconds * rate))
  let begins = 0
  for (const [halfTones, beats] of notes) {
    const pitch = 261.63 * 2 ** (halfTones / 12)
    for (let at = 0; at < rate && begins + at < sound.length; at++) {
      const time = at / rate
      const strength = Math.min(1, time * 200) * Math.exp(-time * 4)
      for (const [part, loud] of [1, 0.4, 0.15].entries())
        sound[begins + at] += loud * strength * Math.sin(2 * Math.PI * pitch * (part + 1) * time)
    }
    begins += Math.round(beats * beat * rate)
  }
  const bytes = Buffer.alloc(44 + sound.length * 2)
  bytes.write('RIFF', 0)
  bytes.writeUInt32LE(bytes.length - 8, 4)
  bytes.write('WAVEfmt ', 8)
  bytes.writeUInt32LE(16, 16)
  bytes.writeUInt16LE(1, 20)
  bytes.writeUInt16LE(1, 22)
  bytes.writeUInt32LE(rate, 24)
  bytes.writeUInt32LE(rate * 2, 28)
  bytes.writeUInt16LE(2, 32)
  bytes.writeUInt16LE(16, 34)
  bytes.write('data', 36)
  bytes.writeUInt32LE(sound.length * 2, 40)
  sound.forEach((value, at) =>
    bytes.writeInt16LE(Math.round(Math.max(-1, Math.min(1, value * 0.5)) * 32_000), 44 + at * 2),
  )
  return { bytes, seconds: Math.round(seconds) }
}
