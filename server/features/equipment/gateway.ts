import { connect } from 'node:net'
import type { MqttClient } from 'mqtt'
import { type AlarmContent, camera } from '~/model/rules/devices'
import type { StoredDevice } from './devices'
import { simulated } from './simulator'

/** What devices say, in the words of their records. */
export interface Said extends Record<string, unknown> {
  alarm?: AlarmContent
  /** Of cameras that count people. */
  enter?: number
  leave?: number
}
export interface Heard {
  (device: StoredDevice, said: Said): void
}

export interface Broker {
  url: string
  user?: string
  password?: string
}
interface Adapter {
  /** From now on these are listened to. */
  hear(devices: readonly StoredDevice[]): void
  /** Whether it has left; what comes of it, the device says itself. */
  wish(device: StoredDevice, state: Record<string, unknown>): boolean
  close(): void
}

const longest = 8192
/** Cameras have no topics on their form, and only some have something to say. */
export const topicOf = ({ agreementType, pubTopic, number, isPassengerFlow, isThermalLmaging }: Pick<StoredDevice, 'agreementType' | 'pubTopic' | 'number' | 'isPassengerFlow' | 'isThermalLmaging'>): string =>
  agreementType === 2 ? (isPassengerFlow || isThermalLmaging ? `office/camera/${number}` : '') : pubTopic

const overBroker = ({ url, user, password }: Broker, heard: Heard): Adapter => {
  let client: MqttClient | undefined
  let isClosed = false
  let byTopic = new Map<string, StoredDevice[]>()
  const subscribed = new Set<string>()
  /** Where a device hears and speaks on one topic, the office would take its own wish for an answer. */
  const wished = new Set<string>()
  const subscribe = () => {
    const wanted = [...byTopic.keys()].filter(topic => !subscribed.has(topic))
    const gone = [...subscribed].filter(topic => !byTopic.has(topic))
    if (!client?.connected) return
    if (gone.length) client.unsubscribe(gone)
    if (wanted.length) client.subscribe(wanted, { qos: 0 })
    for (const topic of gone) subscribed.delete(topic)
    for (const topic of wanted) subscribed.add(topic)
  }

  void import('mqtt').then(({ connect }) => {
    if (isClosed) return
    // A command that waits for a broker would open a door hours later, and one on a line that hangs as soon as it goes on: such a line is given up after some seconds.
    client = connect(url, { username: user, password, reconnectPeriod: 3000, reconnectOnConnackError: true, connectTimeout: 10_000, keepalive: 5, queueQoSZero: false, clean: true })
    let isTold = false
    client.on('connect', () => {
      isTold = false
      subscribed.clear()
      wished.clear()
      subscribe()
    })
    client.on('error', ({ message }) => {
      if (!isTold) console.error('the devices’ broker:', message.replace(/\/\/[^/@]*@/g, '//'))
      isTold = true
    })
    client.on('message', (topic, bytes, { retain }) => {
      // What the broker has kept was said at some time before: its device may be away, its alarm seen to.
      if (retain || bytes.length > longest || wished.delete(`${topic} ${bytes.toString()}`)) return
      let said: Said
      try {
        said = JSON.parse(bytes.toString()) as Said
      } catch {
        return
      }
      if (!said || typeof said !== 'object' || Array.isArray(said) || said.number instanceof Object) return
      const devices = byTopic.get(topic) ?? []
      // Many may speak through one controller, each with its number.
      for (const device of said.number === undefined ? devices : devices.filter(({ number }) => number === String(said.number))) heard(device, said)
    })
  })

  return {
    hear(devices) {
      byTopic = new Map()
      for (const device of devices) {
        const topic = topicOf(device)
        if (topic && !device.isSimulated) byTopic.set(topic, [...(byTopic.get(topic) ?? []), device])
      }
      subscribe()
    },
    wish({ subTopic, number }, state) {
      if (!client?.connected || !subTopic) return false
      const wish = JSON.stringify({ ...state, number })
      if (byTopic.has(subTopic)) wished.add(`${subTopic} ${wish}`)
      client.publish(subTopic, wish, { qos: 0, retain: false })
      return true
    },
    close() {
      isClosed = true
      client?.end(true)
    },
  }
}

const round = 25_000
/** A camera says nothing of itself: it is there while its port answers. */
const knocking = (port: number, heard: Heard) => {
  let cameras: StoredDevice[] = []
  const knock = () => {
    for (const device of cameras) {
      const line = connect({ host: device.addressIP, port, timeout: 5000 })
      line.once('connect', () => void (line.destroy(), cameras.includes(device) && heard(device, {})))
      line.once('timeout', () => line.destroy()).on('error', () => {})
    }
  }
  const clock = setInterval(knock, round).unref()
  return {
    hear(devices: StoredDevice[]) {
      cameras = devices
      knock()
    },
    close: () => clearInterval(clock),
  }
}

/** The ways to all devices: those of the demo are made up, cameras are looked for, the others speak through a broker. */
export const openGateway = (broker: Broker | undefined, cameraPort: number, hear: Heard) => {
  let trouble = ''
  /** Whatever a device says, and however full the disk is: the office stays open. */
  const heard: Heard = (device, said) => {
    try {
      hear(device, said)
      trouble = ''
    } catch (error) {
      if (String(error) !== trouble) console.error('a message of the device', device.id, error)
      trouble = String(error)
    }
  }
  const real = broker && overBroker(broker, heard)
  const cameras = knocking(cameraPort, heard)
  const made = simulated(heard)
  return {
    hear(devices: readonly StoredDevice[]) {
      real?.hear(devices)
      cameras.hear(devices.filter(({ deviceType, isSimulated }) => deviceType === camera && !isSimulated))
      made.hear(devices.filter(({ isSimulated }) => isSimulated))
    },
    wish: (device: StoredDevice, state: Record<string, unknown>) => (device.isSimulated ? made.wish(device, state) : !!real?.wish(device, state)),
    close() {
      real?.close()
      cameras.close()
      made.close()
    },
  }
}
