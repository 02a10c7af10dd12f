/** Gathers what the microphone hears in pieces of 60 ms at 16 kHz. */
registerProcessor(
  'ear',
  class extends AudioWorkletProcessor {
    piece = new Float32Array(960)
    at = 0
    process([[input = []]]) {
      for (const sample of input) {
        this.piece[this.at++] = sample
        if (this.at < this.piece.length) continue
        this.port.postMessage(this.piece.slice())
        this.at = 0
      }
      return true
    }
  },
)
