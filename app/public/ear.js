/** Gathers what the microphone hears in pieces of 60 ms at 16 kHz, whatever the rate of the device. */
const rate = 16_000
const ratio = sampleRate / rate

registerProcessor(
  'ear',
  class extends AudioWorkletProcessor {
    piece = new Float32Array(0.06 * rate)
    at = 0
    /** What has been heard of the next sample, and how much of it. */
    sum = 0
    heard = 0
    isOver = false
    constructor() {
      super()
      this.port.onmessage = () => (this.isOver = true)
    }
    process([[input = []]]) {
      for (const sample of input) {
        let rest = 1
        while (this.heard + rest >= ratio) {
          const part = ratio - this.heard
          this.push((this.sum + sample * part) / ratio)
          rest -= part
          this.sum = this.heard = 0
        }
        this.sum += sample * rest
        this.heard += rest
      }
      return !this.isOver
    }
    push(sample) {
      this.piece[this.at++] = sample
      if (this.at < this.piece.length) return
      this.port.postMessage(this.piece.slice())
      this.at = 0
    }
  },
)
