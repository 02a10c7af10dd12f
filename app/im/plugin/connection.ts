import { ref, watch } from 'vue'
import { ConnectionStatus } from '~/model/im/constants'
import { type Question, refusal, type Welcome } from '~/model/im/wire'
import { officeTime } from '~/app/common/officeTime'
import { reportFault } from '~/app/frame/appFaults'
import { isLookedAt } from '~/app/frame/attention'
import { cutOff, watchLine } from '~/app/frame/deadLines'
import { inTab } from '~/app/frame/device'
import { networkReturns } from '~/app/frame/pictures'
import { lasting, ownId } from '~/app/frame/storage'
import { createActiveWindow, otherWindow } from './activeWindow'
import { unsubscribe } from './deviceNotices'
import { createFilesPass } from './filesPass'
import type { Inbox } from './inbox'
import { codeOf, createLine, LineError } from './socketLine'
import type { LocalDatabase } from './localDatabase'
import type { LocalRecords } from './localRecords'
import { createPatience } from './patience'
import { createRetries, mostTries } from './retries'

interface Parts {
  local: LocalRecords
  localDatabase: LocalDatabase
  inbox: Inbox
  origin(): string
  emit(name: string, ...values: unknown[]): void
  /** The office knows this device again. */
  greeted(welcome: Welcome): void
  /** Connected, and everything that was missed is there. */
  settled(): void
  /** The messages leave this page, for good or for another window. */
  leaving(toWindow?: boolean): void
  isBusy(): boolean
  /** Asks the office for a new token; undefined while it gives none. */
  renew(): Promise<string | undefined>
}

declare module '~/app/frame/storage' {
  interface LastingKeys {
    imUser: string
  }
}
const lastUser = 'imUser'
/** Logins and tokens name it too. */
const clientId = () => ownId('clientId')

const {
  ConnectionStatusUnconnected: gone,
  /** A server answers. */
  ConnectionStatusConnecting: greeting,
  /** Messages are missing. */
  ConnectionStatusReceiveing: receiving,
  ConnectionStatusConnected: complete,
} = ConnectionStatus

/** Owns the line: connects as the user whom the app names, tries again for as long as they are logged in, and tells the app how it stands. */
export const createConnection = ({
  local,
  localDatabase,
  inbox,
  origin,
  emit,
  settled,
  leaving,
  isBusy,
  renew,
  ...parts
}: Parts) => {
  const status = ref<number>(gone)
  /** Whoever is logged in; when their token has ended, the office is asked for another. */
  let session: { token?: string } | undefined
  const token = () => session?.token ?? ''
  /** A newer greeting, or the end of all, makes the earlier one void. */
  let greetings = 0
  let greeted: Pick<Welcome, 'ice' | 'receipts'> & { delta?: number } = { ice: [], receipts: true }
  /** Before the first greeting as other answers of the office have told, also those of earlier days. */
  const serverDelta = () => greeted.delta ?? officeTime.moment() - Date.now()
  /** Some networks let nothing through on such a line, and all else: only one that has worked tells of the others when it is deaf. */
  let heard: 'never' | 'well' | 'nothing' = 'never'
  let deviceToken = ''

  const report = (next: number) => {
    if (status.value === next) return
    emit('onConnectionStatusChange', next)
    status.value = next
  }
  const hangUp = (next: number, spread?: number) => {
    greetings++
    line.close()
    report(next)
    retries.plan(spread)
  }

  const line = createLine(() => `${origin().replace(/^http/, 'ws')}/im`, {
    said(frame) {
      if (frame.say === 'bye') {
        leaving()
        // A new token may do.
        if (frame.status === gone) delete session?.token
        else session = undefined
        return hangUp(frame.status)
      }
      const isReceiving = status.value === receiving
      inbox.said(frame, isReceiving)
      if (isReceiving && (frame.say === 'chats' || (frame.say === 'batch' && !frame.more))) settle()
    },
    lost(isSilent) {
      // An office that hangs up needs a moment, and isn't to meet all phones in the same one.
      hangUp(gone, Math.random() * 2000)
      // A dead line has taken its time already.
      if (!isSilent || heard === 'never') return
      retry()
      replaceOthers()
    },
  })

  watchLine({ check: patience => line.check(patience) && heard !== 'never', alive: line.alive })
  const replaceOthers = () => {
    heard = 'well'
    cutOff()
  }

  const takePass = createFilesPass(origin)
  const greet = async () => {
    const mine = ++greetings
    const goOn = () => {
      if (mine !== greetings) throw new LineError(refusal.notConnected)
    }
    try {
      await Promise.all([localDatabase.opened(), activeWindow.claim()])
      goOn()
      if (otherWindow.isActive) return
      await line.open()
      goOn()
      if (heard === 'nothing') replaceOthers()
      report(greeting)
      // Without it the next connection asks again.
      takePass(token()).catch(reportFault)
      const { position, records, rest } = local.place
      const welcome = await line.ask('hello', {
        token: token(),
        clientId: clientId(),
        platform: 0,
        position,
        records,
        rest,
        unpacks: 'DecompressionStream' in globalThis,
        keepsFriends: true,
        deviceToken,
        inTab: inTab(),
      })
      goOn()
      heard = 'well'
      report(receiving)
      greeted = { ice: welcome.ice, receipts: welcome.receipts, delta: welcome.serverTime - Date.now() }
      // The first moments of a network are often still deaf, and an office that starts anew cuts no network.
      networkReturns.value++
      inbox.welcome(welcome)
      parts.greeted(welcome)
      if (!isLookedAt.value) tellHidden()
      if (!welcome.more) settle()
    } catch (error) {
      if (mine !== greetings) return
      if (codeOf(error) === refusal.timeout && heard !== 'never') heard = 'nothing'
      hangUp(gone)
    }
  }
  const settle = () => {
    retries.reset()
    report(complete)
    settled()
  }

  const tellDevice = (what: Question<'device'>) => {
    if (line.isOpen()) line.ask('device', what).catch(reportFault)
  }
  /** A locked phone looks connected for a while: by this the office knows when to send notices. */
  const tellHidden = () => tellDevice({ hidden: !isLookedAt.value })
  watch(isLookedAt, tellHidden, { flush: 'sync' })

  const retry = () => {
    if (token() && line.isClosed()) void greet()
  }
  const attempt = async () => {
    const mine = session
    if (!mine || otherWindow.isActive || !line.isClosed()) return
    const isEarly = retries.count()
    if (mine.token) await greet()
    else retries.plan()
    // It may be the token that doesn't do any more.
    if (session !== mine || otherWindow.isActive || status.value !== gone || (mine.token && !isEarly)) return
    const given = await renew()
    if (!given || session !== mine) return
    mine.token = given
    retry()
  }
  const retries = createRetries(() => void attempt())
  /** What was begun before a sleep or on another network comes to nothing. */
  const beginAnew = () => {
    if (token() && status.value !== receiving && status.value !== complete) void greet()
  }
  globalThis.addEventListener?.('online', beginAnew)
  globalThis.document?.addEventListener('visibilitychange', () => {
    if (!document.hidden) beginAnew()
  })

  const activeWindow = createActiveWindow({
    back() {
      void localDatabase.reopen()
      retry()
    },
    async letGo() {
      leaving(true)
      hangUp(gone)
      return localDatabase.write()
    },
    isBusy,
  })

  const erase = (userId?: string) => void localDatabase.erase(userId).catch(reportFault)

  /** Resolves when messages may leave. */
  const connected = (isOver: () => boolean) =>
    new Promise<void>((resolve, reject) => {
      const look = () => {
        const isConnected = status.value === complete
        if (!isConnected && !isOver()) return
        clearInterval(looking)
        stop()
        if (isConnected) resolve()
        else reject(new LineError(refusal.notConnected))
      }
      const looking = setInterval(look, 1000)
      const stop = watch(status, look, { flush: 'sync' })
      look()
    })

  return {
    line,
    tries: retries.tries,
    /** Tries again at once, where somebody waits for it. */
    retry,
    /** The user asks for it, after all attempts. */
    tryAgain() {
      if (retries.tries.value < mostTries) return
      retries.reset()
      void attempt()
    },
    /** Somebody writes or calls here: the messages come from the other window. */
    bringHere: activeWindow.bringHere,
    /** The same, for what needs the office's answer. */
    cameHere(ms: number) {
      activeWindow.bringHere()
      const patience = createPatience(ms, Date.now())
      return connected(patience.isOver).finally(patience.end)
    },
    offerToOthers: activeWindow.offerToOthers,
    origin,
    clientId,
    token,
    status: () => status.value,
    /** Somebody is logged in. */
    hasSession: () => !!session,
    /** The office's clock. */
    now: () => Date.now() + serverDelta(),
    serverDelta,
    greeted: () => greeted,
    setDeviceToken(id: string) {
      if (id === deviceToken) return
      deviceToken = id
      tellDevice({ deviceToken })
    },

    /** Resolves when all messages of this device are in memory. */
    opened: localDatabase.opened,
    connected,

    /** The last user's messages are there before anybody has connected. */
    openLast: async () => {
      const userId = lasting.get(lastUser)
      if (!userId || local.userId) return localDatabase.opened()
      await Promise.all([localDatabase.open(userId), activeWindow.claim()])
    },
    connect(userId: string, given: string) {
      session = { token: given }
      if (local.userId !== userId) {
        hangUp(gone)
        const before = lasting.get(lastUser)
        lasting.set(lastUser, userId)
        void localDatabase.open(userId)
        // Another phone had logged them out: their chats waited here for their return.
        if (before && before !== userId) erase(before)
      }
      retry()
    },
    disconnect(clearSession: boolean) {
      session = undefined
      leaving()
      line.leave(clearSession)
      hangUp(gone)
      if (clearSession) {
        unsubscribe()
        lasting.remove(lastUser)
        erase()
      } else void localDatabase.write()
      activeWindow.release()
    },
  }
}

export type Connection = ReturnType<typeof createConnection>
