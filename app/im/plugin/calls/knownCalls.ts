import { type CallAddParticipantNotification, CallByeMessageContent } from '~/model/im/callContents'
import type { MessageContent } from '~/model/im/content'
import { type Call, type CallMessage, type Calls, follow, readCall } from '~/model/im/callMembers'
import type { PluginContext } from '../context'
import type { Session } from './savedCall'

export type Post = (
  conversation: string,
  payload: string,
  to: string[],
  zero: number,
  prepared: undefined,
  progress: undefined,
  success: (sent: [uid: string, time: number, clock?: number]) => void,
  fail: (code: number) => void,
) => void
type Named = Pick<Session, 'conversation' | 'callId'>

/** The calls that this device knows of, read from their messages, and what it says in them. */
export const createKnownCalls = ({ local }: PluginContext, post: Post) => {
  const calls: Calls = new Map()
  /** Done with on this device, though the office may not know it yet; and the last message of it that counted. */
  const done = new Map<string, bigint>()

  /** What this device sends isn't told to it again: it counts once the office has it. */
  const send = ({ conversation, callId }: Named, message: MessageContent, fields: object, to: string[] = []) =>
    new Promise<void>((resolve, reject) => {
      const content = Object.assign(message, { callId }, fields).encode()
      const sent: Parameters<Post>[6] = ([uid, time, clock]) => {
        follow(calls, { uid, from: local.userId, conversation, content, time, clock })
        resolve()
      }
      post(JSON.stringify(conversation), JSON.stringify(content), to, 0, undefined, undefined, sent, reject)
    })
  const say = (...given: Parameters<typeof send>) => send(...given).catch(code => console.debug('call', code))
  const forget = (callId: string) => {
    done.set(callId, calls.get(callId)?.last ?? 0n)
    calls.delete(callId)
  }

  return {
    calls,
    send,
    say,
    forget,
    /** At once it counts no more here; the office may hear of it later. */
    leave(call: Named, reason: number) {
      forget(call.callId)
      return say(call, new CallByeMessageContent(), { reason })
    },
    /** Gives the call that the message has changed. */
    hear(message: CallMessage): Call | undefined {
      const callId = message.content.content ?? ''
      const left = done.get(callId)
      if (left !== undefined) {
        const isAsked = readCall<CallAddParticipantNotification>(message)?.participants?.includes(local.userId)
        if (!isAsked || BigInt(message.uid) <= left) return
        done.delete(callId)
      }
      return follow(calls, message)
    },
  }
}

export type KnownCalls = ReturnType<typeof createKnownCalls>
