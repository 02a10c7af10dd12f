import type { Duplex } from 'node:stream'
import { gzipSync } from 'node:zlib'
import type { WebSocket } from 'ws'
import type { Say } from '~/model/im/wire'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'
import { openPresence } from './presence'
import type { ImToken } from './tokens'

/** One connected device. */
export interface Device extends Omit<ImToken, 'until'> {
  socket: WebSocket
  /** What the socket writes to. */
  line: Duplex
  person: string
  token: string
  lastHeard: number
  /** Still being told what it missed: live messages wait. */
  isCatchingUp: boolean
  /** Of somebody without a company: it only hears when that changes. */
  isStranger: boolean
  /** Since when nobody looks at it: a locked phone stays connected for a while. */
  hidden?: number
  unpacks: boolean
}

/** Packing costs time: small frames travel as they are. */
const large = 4000

/** A frame, written and packed once for all who are told. */
export class Written {
  readonly text: string | Buffer
  #packed?: Buffer
  constructor(frame: Say | string) {
    this.text = typeof frame === 'string' ? frame : Buffer.from(JSON.stringify(frame))
  }
  packed = () => (this.#packed ??= gzipSync(this.text, { level: 3 }))
}

/** So many ms of a turn go into what many are told; the rest of them hear it in the next ones. */
const longestTelling = 10
const silence = 65_000
/** Whoever takes nothing any more comes again and catches up. */
const mostUnsent = 16_000_000

/** Who is connected, and how they are told. */
export const openConnectedPhones = (friends: () => readonly string[]) => {
  const all = new Map<string, Set<Device>>()
  /** Lines that are told several things in this round: they leave in one write. */
  const held = new Set<Duplex>()
  let isRound = false

  const send = ({ socket, line, unpacks }: Device, frame: Say | string | Written, left?: () => void) => {
    if (socket.bufferedAmount > mostUnsent) return socket.terminate()
    if (socket.readyState !== 1) return
    if (isRound && !held.has(line)) {
      line.cork()
      held.add(line)
    }
    const written =
      frame instanceof Written ? frame : new Written(typeof frame === 'string' ? frame : JSON.stringify(frame))
    const binary = unpacks && written.text.length > large
    socket.send(binary ? written.packed() : written.text, { binary }, left)
  }

  /** What devices are still to hear. */
  const waiting = new Map<Device, Written[]>()
  const sendWaiting = (device: Device) => {
    const frames = waiting.get(device)
    if (!frames) return
    waiting.delete(device)
    device.line.cork()
    for (const frame of frames) send(device, frame)
    device.line.uncork()
  }
  const goOn = () => {
    nowWorkingFor('what many phones are told')
    const begun = performance.now()
    for (const device of waiting.keys()) {
      if (performance.now() > begun + longestTelling) return void setImmediate(goOn)
      sendWaiting(device)
    }
  }
  const tell = (device: Device, frame: Say | string | Written, left?: () => void) => {
    sendWaiting(device)
    send(device, frame, left)
  }
  const tellInTurn = (device: Device, frame: Written) => {
    if (!waiting.size) setImmediate(goOn)
    const frames = waiting.get(device)
    if (frames) frames.push(frame)
    else waiting.set(device, [frame])
  }
  const presence = openPresence({ devices: all, friends, tell: tellInTurn, write: frame => new Written(frame) })

  const devices = {
    tell,
    /** One of many who hear the same: nobody else waits for that. */
    tellInTurn,
    /** Safe to go through while some of them are closed. */
    of: (person: string): Device[] => [...(all.get(person) ?? [])],
    state: presence.state,

    tellPerson(person: string, frame: Say, except?: Device) {
      const text = new Written(JSON.stringify(frame))
      for (const device of all.get(person) ?? []) if (device !== except) tell(device, text)
    },
    tellEach(people: Iterable<string>, frame: Say) {
      const text = new Written(frame)
      for (const person of people) for (const device of all.get(person) ?? []) tellInTurn(device, text)
    },
    /** What only shows: the radio of a phone in a pocket would stay awake for it. They hear it later, by `woke`. */
    tellWhoLooks(people: Iterable<string>, frame: Say) {
      const text = new Written(frame)
      for (const person of people)
        for (const device of all.get(person) ?? []) if (!device.hidden) tellInTurn(device, text)
    },
    woke: presence.woke,
    /** Frame by frame, each once the one before has left; others are served in between. */
    tellInParts(device: Device, frames: Iterator<Say | Written>) {
      const next = () => {
        if (device.socket.readyState !== 1) return
        try {
          const { value, done } = frames.next()
          if (!done) tell(device, value, () => setImmediate(next))
        } catch (error) {
          console.error('im', error)
          device.socket.terminate()
        }
      }
      next()
    },
    together(work: () => void) {
      isRound = true
      work()
      isRound = false
      for (const line of held) line.uncork()
      held.clear()
    },

    add(device: Device) {
      all.set(device.person, (all.get(device.person) ?? new Set()).add(device))
      presence.came(device)
    },
    close(device: Device, status?: number) {
      const own = all.get(device.person)
      if (!own?.delete(device)) return
      if (!own.size) all.delete(device.person)
      if (status !== undefined) tell(device, { say: 'bye', status })
      waiting.delete(device)
      device.socket.close()
      presence.left(device)
    },
  }

  const sweep = setInterval(() => {
    const old = Date.now() - silence
    for (const connected of [...all.values()])
      for (const device of [...connected]) if (device.lastHeard < old) devices.close(device)
  }, 20_000)
  sweep.unref()
  return devices
}

export type ConnectedPhones = ReturnType<typeof openConnectedPhones>
