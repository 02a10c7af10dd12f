import 'fake-indexeddb/auto'
import { expect, vi } from 'vitest'
import { WebSocket } from 'ws'
import { lasting } from '~/app/frame/storage'
import { createPlugin, type MessagingPlugin } from '~/app/im/plugin'
import { openTestOffice } from './office'
import { phoneStorage } from './phoneStorage'

/** The network of this process: a test may take it away, or swallow what the office answers. */
export const network = { isOffline: false, isDeaf: false }
let sockets: WebSocket[] = []

class BrittleSocket extends WebSocket {
  constructor(address: string) {
    super(network.isOffline ? 'ws://127.0.0.1:1' : address)
    sockets.push(this)
  }
  override emit(name: string, ...values: unknown[]) {
    return name === 'message' && network.isDeaf ? true : super.emit(name, ...values)
  }
}
/** A socket that is being closed looks open for a while. */
export const closeAll = () => sockets.forEach(socket => socket.close())
export const breakAll = () => {
  for (const socket of sockets) socket.terminate()
  sockets = []
}

export const pause = (ms = 100) => new Promise(resolve => setTimeout(resolve, ms))

/** An office with phones that share one browser storage. */
export const openDevices = async () => {
  vi.stubGlobal('localStorage', phoneStorage())
  vi.stubGlobal('WebSocket', BrittleSocket)
  const office = await openTestOffice()

  /** `isAway`: this one alone has no network. */
  const make = (isAway = () => false, renew?: () => Promise<string>) =>
    createPlugin(() => (isAway() ? 'http://127.0.0.1:1' : office.address), renew)
  const token = (mobile: string, clientId: string) =>
    office.office.im.tokens.issue(office.account(mobile).id, clientId, 2)
  const connect = (plugin: MessagingPlugin, mobile: string, given = token(mobile, plugin.getClientId())) =>
    plugin.connect('', office.account(mobile).imId, given)
  return {
    make,
    token,
    connect,
    connected,
    account: office.account,
    close: () => office.close(),
    async device(mobile: string) {
      const plugin = make()
      connect(plugin, mobile)
      await connected(plugin)
      return plugin
    },
    /** The goodbye ends the tokens of this device: only then can it be given the next one. */
    async logOut(plugin: MessagingPlugin) {
      const { id } = office.office.staff.accounts.first({ imId: plugin.getUserId() })!
      plugin.disconnect(true, true)
      await vi.waitFor(() => expect(office.office.im.tokens.isGood(id, plugin.getClientId())).toBe(false))
    },
    /** The page goes away and comes back: another engine over the same database. */
    async reload(plugin: MessagingPlugin) {
      await pause()
      plugin.disconnect(false, false)
      lasting.set('imUser', plugin.getUserId())
      const next = make()
      await next.openLast()
      return next
    },
  }
}
const connected = (plugin: MessagingPlugin) => vi.waitFor(() => expect(plugin.getConnectionStatus()).toBe(1))

export const single = (target: string) => JSON.stringify({ type: 0, conversationType: 0, target, line: 0 })
export const send = (plugin: MessagingPlugin, conversation: string, words: string) =>
  new Promise<string>((resolve, reject) =>
    plugin.sendMessage(
      conversation,
      JSON.stringify({ type: 1, searchableContent: words }),
      [],
      0,
      undefined,
      undefined,
      ([uid]: [string]) => resolve(uid),
      reject,
    ),
  )

interface Read {
  messageId: number
  messageUid: string
  status: number
  content: { searchableContent: string; binaryContent?: string; localMediaPath?: string }
}
export const messages = (plugin: MessagingPlugin, conversation: string): Read[] =>
  JSON.parse(plugin.getMessages(conversation, [], 0, true, 1000, ''))
export const words = (list: Read[]) => list.map(({ content }) => content.searchableContent)
