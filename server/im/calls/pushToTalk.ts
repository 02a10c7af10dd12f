import type { Say } from '~/model/im/wire'
import { chatIdOf, conversationOf, groupIdOf } from '../messages/chatIds'
import type { AccountLimits } from '../../core/requests/accountLimits'
import type { Messages } from '../messages/messages'
import type { ConnectedPhones, Device } from '../phones/connectedPhones'
import type { RequestHandlers } from '../phones/answerRequests'

interface Parts extends Pick<Messages, 'checkMayWrite' | 'receivers' | 'teller'> {
  accountLimits: Pick<AccountLimits, 'writes'>
  devices: ConnectedPhones
}
type Event = Extract<Say, { say: 'talk' }>['event']

/** So many speak at a time, and so long at a stretch. */
const mostSpeakers = { ofTwo: 1, ofGroup: 3 }
const longestSpeech = 60_000
/** Letters that a ms of speech takes: 16 samples of one byte, as base64. */
const perMs = 16 * (4 / 3)
/** So much of it may come at once, after a moment without a network. */
const atOnce = 5000

/** Push-to-talk: whoever may write in a chat may speak there, while the floor is free. What is said is passed on and kept by nobody. */
export const openPushToTalk = ({ accountLimits, devices, receivers, checkMayWrite, teller }: Parts) => {
  /** By chat: the devices that speak, and how each stops. */
  const speakers = new Map<string, Map<Device, () => void>>()
  /** How far what each person has sent would reach if it were heard as it came: nobody speaks faster than the clock. */
  const spokenUntil = new Map<string, number>()

  const tell = (chatId: string, by: Device, event: Event, { data }: { data?: string } = {}) => {
    const tellPerson = teller({ chatId, sender: by.person }, person => ({
      say: 'talk',
      event,
      conversation: conversationOf(person, chatId),
      userId: by.person,
      data,
    }))
    for (const person of receivers(chatId))
      tellPerson(
        person,
        devices.of(person).filter(device => device !== by || event === 'userEndTalking'),
      )
  }

  const giveFloor = (chatId: string, device: Device) => {
    const speaking = speakers.get(chatId) ?? new Map<Device, () => void>()
    const most = groupIdOf(chatId) ? mostSpeakers.ofGroup : mostSpeakers.ofTwo
    if (speaking.has(device) || speaking.size >= most) return false
    const stop = () => {
      clearTimeout(timer)
      device.socket.off('close', stop)
      if (!speaking.delete(device)) return
      if (!speaking.size) speakers.delete(chatId)
      tell(chatId, device, 'userEndTalking')
    }
    const timer = setTimeout(stop, longestSpeech).unref()
    device.socket.once('close', stop)
    speakers.set(chatId, speaking.set(device, stop))
    tell(chatId, device, 'userStartTalking')
    return true
  }

  return {
    talk({ conversation, on }, device) {
      const chatId = chatIdOf(device.person, conversation)
      if (on) {
        checkMayWrite(device.person, conversation)
        accountLimits.writes(device.userId, 0)
      } else speakers.get(chatId)?.get(device)?.()
      return { granted: on && giveFloor(chatId, device) }
    },
    sound({ conversation, data }, device) {
      const { person, userId } = device
      const chatId = chatIdOf(person, conversation)
      const stop = speakers.get(chatId)?.get(device)
      if (!stop) return {}
      const now = performance.now()
      const until = Math.max(spokenUntil.get(person) ?? 0, now - atOnce) + data.length / perMs
      if (until > now) return {}
      spokenUntil.set(person, until)
      try {
        accountLimits.writes(userId, data.length)
      } catch {
        // They hear that they are heard no more.
        stop()
        return {}
      }
      tell(chatId, device, 'receiveData', { data })
      return {}
    },
  } satisfies Partial<RequestHandlers>
}
