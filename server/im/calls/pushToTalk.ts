import type { ConversationKey, Say } from '~/model/im/wire'
import type { Device, ConnectedPhones } from '../phones/connectedPhones'
import { keyOf, talkOf } from '../messages/messageStore'

interface Parts {
  devices: ConnectedPhones
  peopleIn(talk: string): Iterable<string>
  mayTalk(person: string, conversation: ConversationKey): void
}
type Said = Extract<Say, { say: 'talk' }>

const speakers = { one: 1, group: 3 }
const longest = 60_000

/** Push-to-talk: the office gives the floor of a conversation and passes on what is said; it keeps nothing. */
export const openPushToTalk = ({ devices, peopleIn, mayTalk }: Parts) => {
  const floors = new Map<string, Map<Device, () => void>>()

  const tell = (talk: string, by: Device, event: Said['event'], data?: string) => {
    for (const person of peopleIn(talk))
      for (const device of devices.of(person))
        if (device !== by || event === 'userEndTalking')
          devices.tell(device, { say: 'talk', event, conversation: keyOf(person, talk), userId: by.person, data })
  }

  const give = (talk: string, device: Device) => {
    const floor = floors.get(talk) ?? new Map<Device, () => void>()
    if (floor.has(device) || floor.size >= (talk.startsWith('g ') ? speakers.group : speakers.one)) return false
    const free = () => {
      clearTimeout(timer)
      device.socket.off('close', free)
      if (!floor.delete(device)) return
      if (!floor.size) floors.delete(talk)
      tell(talk, device, 'userEndTalking')
    }
    const timer = setTimeout(free, longest).unref()
    device.socket.once('close', free)
    floors.set(talk, floor.set(device, free))
    tell(talk, device, 'userStartTalking')
    return true
  }

  return {
    talk({ conversation, on }: { conversation: ConversationKey; on: boolean }, device: Device) {
      const talk = talkOf(device.person, conversation)
      if (on) mayTalk(device.person, conversation)
      else floors.get(talk)?.get(device)?.()
      return { granted: on && give(talk, device) }
    },
    sound({ conversation, data }: { conversation: ConversationKey; data: string }, device: Device) {
      const talk = talkOf(device.person, conversation)
      if (floors.get(talk)?.has(device)) tell(talk, device, 'receiveData', data)
      return {}
    },
  }
}
