import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { Say } from '~/model/im/wire'
import { openPresence } from './presence'

/** One connected device. */
export interface Device {
  socket: WebSocket
  /** What the socket writes to. */
  line: Duplex
  person: string
  userId: number
  clientId: string
  platform: number
  token: string
  heard: number
  /** Still being told what it missed: live messages wait their turn. */
  catching: boolean
  watched: Map<string, number>
}

const silence = 65_000
/** Whoever takes nothing any more comes again and catches up. */
const mostUnsent = 64 * 1024 * 1024

/** Who is connected, and how they are told. */
export const openDevices = (isColleague: (person: string) => boolean) => {
  const all = new Map<string, Set<Device>>()
  /** Lines that are told several things in this round: they leave in one write. */
  const held = new Set<Duplex>()
  let isRound = false

  /** What many are told is encoded once for all. */
  const tell = ({ socket, line }: Device, frame: Say | string | Buffer) => {
    if (socket.bufferedAmount > mostUnsent) return socket.terminate()
    if (socket.readyState !== 1) return
    if (isRound && !held.has(line)) {
      line.cork()
      held.add(line)
    }
    socket.send(typeof frame === 'string' || frame instanceof Buffer ? frame : JSON.stringify(frame), { binary: false })
  }
  const presence = openPresence({ devices: all, isColleague, tell })

  const devices = {
    all,
    tell,
    /** Safe to go through while some of them are closed. */
    of: (person: string): Device[] => [...(all.get(person) ?? [])],
    state: presence.state,

    tellPerson(person: string, frame: Say, except?: Device) {
      const text = JSON.stringify(frame)
      for (const device of all.get(person) ?? []) if (device !== except) tell(device, text)
    },
    tellEach(people: Iterable<string>, frame: Say) {
      const text = Buffer.from(JSON.stringify(frame))
      for (const person of people) for (const device of all.get(person) ?? []) tell(device, text)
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
      device.socket.close()
      presence.left(device)
    },
  }

  const sweep = setInterval(() => {
    const old = Date.now() - silence
    for (const connected of [...all.values()]) for (const device of [...connected]) if (device.heard < old) devices.close(device)
  }, 20_000)
  sweep.unref()
  return devices
}

export type Devices = ReturnType<typeof openDevices>
