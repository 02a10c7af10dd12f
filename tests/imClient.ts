import 'fake-indexeddb/auto'
import { afterEach, beforeEach, vi } from 'vitest'
import { QlnManager } from '~/app/im/client'
import { usePlugin } from '~/app/im/client/operations'
import type { MessagingPlugin } from '~/app/im/client/pluginInterface'
import { Config, Conversation, EventType, type MessageContent } from '~/model/im'

type Callbacks = ((...values: unknown[]) => void)[]

export const calls: [name: string, ...values: unknown[]][] = []
/** What the plugin answers; a function gets the arguments. */
export const answers: Record<string, unknown> = {}
export let tell: (name: string, ...values: unknown[]) => void
export let qln: QlnManager
/** Events of the client, with their values. */
export const events: unknown[][] = []

export const u2 = new Conversation(0, 'u2', 0)
export const conv = '{"type":0,"conversationType":0,"target":"u2","line":0}'
export const entry = (more = {}) =>
  JSON.stringify({ conversation: JSON.parse(conv), timestamp: 5, draft: '', isTop: 0, isSilent: false, ...more })
export const wire = (content: MessageContent, more = {}) => ({
  conversation: JSON.parse(conv),
  from: 'u2',
  to: [],
  content: content.encode(),
  messageId: 17,
  direction: 1,
  status: 1,
  messageUid: '9007199254740993',
  timestamp: 7,
  localExtra: '',
  ...more,
})
export const seconds = () => Date.now() / 1000
export const named = (...names: string[]) => calls.filter(([name]) => names.includes(name))
export const callbacksOf = (name: string) =>
  named(name)
    .at(-1)!
    .filter(value => typeof value === 'function') as Callbacks

/** Each test has a client of its own, above a plugin that answers what it is told to. */
export const useClients = () => {
  beforeEach(() => {
    vi.useFakeTimers()
    Config.platform = 2
    for (const name of Object.keys(answers)) delete answers[name]
    Object.assign(answers, {
      getConnectionStatus: 0,
      getUserId: 'me',
      connect: seconds(),
      getConversationInfo: entry(),
      getConversationInfos: '[]',
      getIncommingFriendRequest: '[]',
      getOutgoingFriendRequest: '[]',
    })
    const listen = (handler: (event: { args: unknown[] }) => void) => void (tell = (...args) => handler({ args }))
    usePlugin(
      new Proxy({ listen } as MessagingPlugin, {
        get: (own, name: string) =>
          name in own
            ? own[name as 'listen']
            : (...values: unknown[]) => {
                calls.push([name, ...values])
                const answer = answers[name]
                return typeof answer === 'function' ? answer(...values) : (answer ?? '')
              },
      }),
    )
    qln = new QlnManager()
    events.length = 0
    for (const name of Object.values(EventType))
      qln.eventEmitter.on(name, (...values: unknown[]) => void events.push([name, ...values]))
    qln.init()
    calls.length = 0
  })
  afterEach(() => vi.useRealTimers())
}
