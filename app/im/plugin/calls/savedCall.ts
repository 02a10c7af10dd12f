import type { ConversationKey } from '~/model/im/wire'
import { CallState } from '~/model/im/callMembers'
import { tabStorage } from '~/app/frame/storage'

/** A call of this device, as its page is told of it. */
export interface Session {
  callId: string
  initiator: string
  inviter: string
  /** 0 over, 1 calling, 2 called, 3 connecting, 4 connected */
  state: number
  startTime: number
  connectedTime: number
  endTime: number
  conversation: ConversationKey
  audioOnly: boolean
  endReason: number
  multiCall: boolean
  conference: boolean
  audioMuted: boolean
  videoMuted: boolean
  isLoud: boolean
}

export const newSession = (
  given: Pick<Session, 'callId' | 'state' | 'conversation' | 'audioOnly' | 'initiator' | 'inviter'>,
): Session => ({
  multiCall: given.conversation.type === 1,
  ...{ startTime: Date.now(), connectedTime: 0, endTime: 0, endReason: 0 },
  ...{ conference: false, audioMuted: false, videoMuted: false, isLoud: false },
  ...given,
})

/** Who is silent for so long is gone. */
export const goneAfter = 20_000

declare module '~/app/frame/storage' {
  interface TabKeys {
    call: Session & { at: number }
  }
}
const place = 'call'
/** A reload ends no call: the page comes back into it. */
export const savedSession = {
  put: (session: Session) => tabStorage.set(place, { ...session, at: Date.now() }),
  take(): Session | undefined {
    const saved = tabStorage.get(place)
    if (!saved) return
    savedSession.drop()
    const { at, startTime: _, state, ...session } = saved
    return Date.now() - at > goneAfter
      ? undefined
      : newSession({ ...session, state: Math.min(state, CallState.STATUS_CONNECTING) })
  },
  drop: () => tabStorage.remove(place),
}
