import type { MqttClient } from 'mqtt'
import { readJson } from '~/model/records/json'
import { type Ears, type Said, type StoredDevice, topicOf } from './storedDevices'

export interface Broker {
  url: string
  user?: string
  password?: string
}

const longest = 8192
const minute = 60_000
/** How long a topic rests at which the broker has ended the line twice, or which it has refused twice. */
const rest = 60 * minute

/** Devices that speak through a company's broker. */
export const overBroker = ({ url, user, password }: Broker, { hear, away }: Ears) => {
  let client: MqttClient | undefined
  let isClosed = false
  let byTopic = new Map<string, StoredDevice[]>()
  /** How many hear on a topic. */
  let hearers = new Map<string, number>()
  /** Topics on which devices name their numbers. */
  const numbered = new Set<string>()
  const subscribed = new Set<string>()
  const failed = new Map<string, { times: number; until: number }>()
  /** Where a device hears and speaks on one topic, the office would take its own wish for an answer. */
  const wished = new Set<string>()

  const told = new Set<string>()
  /** Whoever connects a device sees here why nothing comes of it. */
  const complain = (topic: string, trouble: string, text = '') => {
    if (told.has(topic) || told.size > 10_000) return
    told.add(topic)
    console.error(`devices, topic ${JSON.stringify(topic)}: ${trouble}`, text && JSON.stringify(text.slice(0, 200)))
  }

  let absence: NodeJS.Timeout | undefined
  const miss = () => {
    if (!isClosed) absence ??= setTimeout(() => away([...byTopic.values()].flat()), minute).unref()
  }
  const find = () => {
    clearTimeout(absence)
    absence = undefined
  }

  const take = (topic: string) =>
    new Promise<string>(resolve => {
      const patience = setTimeout(resolve, 10_000, 'no answer').unref()
      client!.subscribe(topic, { qos: 0 }, error => {
        clearTimeout(patience)
        resolve(error?.message ?? '')
      })
    })
  const next = () => {
    const now = Date.now()
    const open = [...byTopic.keys()].filter(topic => !subscribed.has(topic) && now >= (failed.get(topic)?.until ?? 0))
    return open.find(topic => !failed.has(topic)) ?? open[0]
  }
  let isBusy = false
  /** One by one, what has failed before at last: a topic that the broker doesn't like keeps no other device away. */
  const subscribe = async () => {
    if (isBusy) return
    isBusy = true
    for (let topic = next(); topic !== undefined && client?.connected; topic = next()) {
      const trouble = await take(topic)
      if (trouble) {
        const before = failed.get(topic)?.times ?? 0
        // Where nothing else was granted, the broker itself is in trouble.
        const times = subscribed.size ? before + 1 : 1
        failed.set(topic, { times, until: times > 1 ? Date.now() + rest : 0 })
        if (times > 1) complain(topic, `the broker doesn't take it (${trouble})`)
        if (before && !subscribed.size) break
      } else {
        failed.delete(topic)
        subscribed.add(topic)
      }
    }
    isBusy = false
    if (client?.connected && (subscribed.size || !byTopic.size)) find()
  }
  const again = setInterval(() => void subscribe(), minute).unref()

  const read = (topic: string, bytes: Buffer) => {
    const text = bytes.toString()
    const said = readJson(bytes) as Said | undefined
    if (!said || typeof said !== 'object' || Array.isArray(said) || said.number instanceof Object)
      return complain(topic, 'this is no message of a device', text)
    const devices = byTopic.get(topic) ?? []
    if (said.number === undefined) numbered.delete(topic)
    else numbered.add(topic)
    // Many may speak through one controller, each with its number.
    const meant = said.number === undefined ? devices : devices.filter(({ number }) => number === String(said.number))
    if (devices.length && !meant.length) complain(topic, 'no device has this number', text)
    for (const device of meant)
      if (!hear(device, said)) complain(topic, `of this ${device.name} says nothing that can be read`, text)
  }

  miss()
  void import('mqtt').then(({ connect }) => {
    if (isClosed) return
    // A command that waits for a broker would open a door hours later, and one on a line that hangs as soon as it goes on: such a line is given up after some seconds.
    client = connect(url, {
      username: user,
      password,
      reconnectPeriod: 3000,
      reconnectOnConnackError: true,
      connectTimeout: 10_000,
      keepalive: 5,
      queueQoSZero: false,
      clean: true,
      resubscribe: false,
    })
    let isTold = false
    client.on('connect', () => {
      isTold = false
      subscribed.clear()
      wished.clear()
      void subscribe()
    })
    client.on('close', miss)
    client.on('error', ({ message }) => {
      if (!isTold) console.error('the devices’ broker:', message.replace(/\/\/[^/@]*@/g, '//'))
      isTold = true
    })
    client.on('message', (topic, bytes, { retain }) => {
      // What the broker has kept was said at some time before: its device may be away, its alarm seen to.
      if (retain || wished.delete(`${topic} ${bytes.toString()}`)) return
      if (bytes.length > longest) complain(topic, 'too long a message')
      else read(topic, bytes)
    })
  })

  return {
    /** From now on these are listened to. */
    hear(devices: readonly StoredDevice[]) {
      byTopic = new Map()
      hearers = new Map()
      for (const device of devices) {
        if (device.isSimulated) continue
        const topic = topicOf(device)
        // Earlier versions took numbers of cameras that would hear all others.
        if (topic && !/[+#\0]/.test(topic)) byTopic.set(topic, [...(byTopic.get(topic) ?? []), device])
        if (device.subTopic) hearers.set(device.subTopic, (hearers.get(device.subTopic) ?? 0) + 1)
      }
      const gone = [...subscribed].filter(topic => !byTopic.has(topic))
      if (client?.connected && gone.length) client.unsubscribe(gone)
      for (const topic of gone) subscribed.delete(topic)
      void subscribe()
    },
    /** Whether it has left; what comes of it, the device says itself. */
    wish({ subTopic, pubTopic, number }: StoredDevice, state: Record<string, unknown>): boolean {
      if (!client?.connected || !subTopic) return false
      const isShared = hearers.get(subTopic)! > 1 || numbered.has(pubTopic)
      const wish = JSON.stringify(isShared ? { ...state, number } : state)
      if (byTopic.has(subTopic)) wished.add(`${subTopic} ${wish}`)
      client.publish(subTopic, wish, { qos: 0, retain: false })
      return true
    },
    close() {
      isClosed = true
      find()
      clearInterval(again)
      client?.end(true)
    },
  }
}
