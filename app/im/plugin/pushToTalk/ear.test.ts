/*
 * Runs the real `ear.js` in Node by handing it the globals of an audio worklet as parameters,
 * feeds it one second of a 300 Hz tone and compares what it posts with the same tone at 16 kHz.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

test.each([8000, 16_000, 44_100, 48_000])('a microphone at %i Hz is heard as it is, in pieces of 60 ms', device => {
  const pieces: Float32Array[] = []
  class AudioWorkletProcessor {
    port = { postMessage: (piece: Float32Array) => void pieces.push(piece), onmessage() {} }
  }
  let Ear!: new () => AudioWorkletProcessor & { process(inputs: Float32Array[][]): boolean }
  const code = readFileSync('app/public/ear.js', 'utf8')
  new Function('AudioWorkletProcessor', 'registerProcessor', 'sampleRate', code)(
    AudioWorkletProcessor,
    (_: string, given: typeof Ear) => (Ear = given),
    device,
  )
  const ear = new Ear()
  const tone = (time: number) => Math.sin(2 * Math.PI * 300 * time)
  for (let at = 0; at < device; at += 100)
    expect(ear.process([[Float32Array.from({ length: 100 }, (_, next) => tone((at + next) / device))]])).toBe(true)

  // A second is 16,000 samples, and 16 pieces of 960 hold 15,360 of them. The other 640 fill no
  // piece and aren't posted.
  expect(pieces.map(({ length }) => length)).toEqual(Array(16).fill(960))
  const heard = pieces.flatMap(piece => [...piece])
  // Each sample stands for a moment of its own length.
  const shift = (1 / 16_000 - 1 / device) / 2
  // At 8000 Hz the shift is (62.5 - 125) / 2 = -31.25 µs.
  const wrong = heard.map((sample, at) => Math.abs(sample - tone(at / 16_000 + shift)))
  expect(Math.max(...wrong)).toBeLessThan(0.07)

  // Any message ends it: from then on `process` answers false.
  ear.port.onmessage()
  expect(ear.process([[]])).toBe(false)
})
