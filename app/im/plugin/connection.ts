import { ref, watch } from 'vue'
import { refusal, type Welcome } from '~/model/im/wire'
import { officeTime } from '~/app/common/officeTime'
import { reportFault } from '~/app/frame/appFaults'
import { isLookedAt } from '~/app/frame/attention'
import { cutOff, watchLine } from '~/app/frame/deadLines'
import { networkReturns } from '~/app/frame/pictures'
import { lasting, ownId } from '~/app/frame/storage'
import { createActiveWindow, otherWindow } from './activeWindow'
import { unsubscribe } from './deviceNotices'
import type { Inbox } from './inbox'
import { codeOf, createLine, LineError } from './socketLine'
import type { LocalDatabase } from './localDatabase'
import type { LocalRecords } from './localRecords'
import { createPatience } from './patience'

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

/** After so many attempts the user is told. */
export const mostTries = 8
const longestWait = 30_000

/**
 * Owns the line: connects as the user whom the app names, tries again for as long as they are logged in, and
 * tells the app how it stands: 0 once a server answers, 2 while messages are missing, 1; -1 when the line is gone.
 */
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
  let status = -1
  let token = ''
  let wasRefused = false
  let deviceToken = ''
  let isWanted = false
  /** Attempts since the last connection; each wait is twice the one before. */
  const tries = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined
  /** A newer greeting, or the end of all, makes the earlier one void. */
  let greetings = 0
  let greetedDelta: number | undefined
  /** Before the first greeting as other answers of the office have told, also those of earlier days. */
  const serverDelta = () => greetedDelta ?? officeTime.moment() - Date.now()
  let greeted: Pick<Welcome, 'ice' | 'receipts'> = { ice: [], receipts: true }
  const waiting = new Set<() => void>()
  /** The last try to connect heard nothing. */
  let isDeaf = false
  /** Some networks let nothing through on such a line, and all else: only one that has worked tells of the others. */
  let hasWorked = false

  const report = (next: number) => {
    if (status === next) return
    status = next
    emit('onConnectionStatusChange', next)
  }
  const complete = () => {
    tries.value = 0
    report(1)
    settled()
    for (const go of waiting) go()
    waiting.clear()
  }
  const hangUp = (next: number, spread?: number) => {
    greetings++
    line.close()
    report(next)
    later(spread)
  }

  const line = createLine(() => `${origin().replace(/^http/, 'ws')}/im`, {
    said(frame) {
      if (frame.say === 'bye') {
        leaving()
        // A new token may do.
        if (frame.status === -1) token = ''
        else isWanted = false
        return hangUp(frame.status)
      }
      inbox.said(frame, status === 2)
      if (status === 2 && (frame.say === 'chats' || (frame.say === 'batch' && !frame.more))) complete()
    },
    lost(isSilent) {
      // An office that hangs up needs a moment, and isn't to meet all phones in the same one.
      hangUp(-1, Math.random() * 2000)
      // A dead line has taken its time already.
      if (!isSilent || !hasWorked) return
      retry()
      replaceOthers()
    },
  })

  watchLine({ check: patience => line.check(patience) && hasWorked, alive: line.alive })

  const replaceOthers = () => {
    isDeaf = false
    cutOff()
  }

  /**
   * The browser itself fetches pictures and films of chats: a cookie tells the office for whom. It is taken with each
   * connection: what ends the line of a locked iPhone may end the cookie, too.
   */
  const takePass = async () => {
    const reply = await fetch(`${origin()}/files/pass`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
    })
    if (!reply.ok) return
    const isGood = !(await reply.json()).code
    // After weeks away the old one had ended, and pictures stayed closed.
    if (isGood && wasRefused) networkReturns.value++
    wasRefused = !isGood
  }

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
      if (isDeaf) replaceOthers()
      report(0)
      // Without it the next connection asks again.
      takePass().catch(reportFault)
      const { position, records, rest } = local.place
      const welcome = await line.ask('hello', {
        token,
        clientId: clientId(),
        platform: 0,
        position,
        records,
        rest,
        unpacks: 'DecompressionStream' in globalThis,
        keepsFriends: true,
        deviceToken,
      })
      goOn()
      hasWorked = true
      clearTimeout(timer)
      report(2)
      greeted = welcome
      // The first moments of a network are often still deaf, and an office that starts anew cuts no network.
      networkReturns.value++
      greetedDelta = welcome.serverTime - Date.now()
      inbox.welcome(welcome)
      parts.greeted(welcome)
      if (!isLookedAt.value) tellHidden()
      if (!welcome.more) complete()
    } catch (error) {
      if (mine !== greetings) return
      if (codeOf(error) === refusal.timeout) isDeaf = hasWorked
      hangUp(-1)
    }
  }
  /** A locked phone looks connected for a while: by this the office knows when to send notices. */
  const tellHidden = () => {
    if (line.isOpen()) line.ask('device', { hidden: !isLookedAt.value }).catch(reportFault)
  }
  watch(isLookedAt, tellHidden, { flush: 'sync' })
  const retry = () => {
    if (isWanted && token && line.isClosed()) void greet()
  }
  const later = (spread = 0) => {
    clearTimeout(timer)
    if (isWanted && !otherWindow.isActive)
      timer = setTimeout(attempt, Math.min(1000 * 2 ** tries.value, longestWait) + spread)
  }
  const attempt = async () => {
    if (!line.isClosed()) return
    const isCounted = tries.value < mostTries
    if (isCounted) tries.value++
    if (token) await greet()
    else later()
    if (!isWanted || otherWindow.isActive || status !== -1 || (token && !isCounted)) return
    const { userId } = local
    const given = await renew()
    if (!given || !isWanted || local.userId !== userId) return
    token = given
    retry()
  }
  /** What was begun before a sleep or on another network comes to nothing. */
  const beginAnew = () => {
    if (isWanted && token && status < 1) void greet()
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
      hangUp(-1)
      clearTimeout(timer)
      return localDatabase.write()
    },
    isBusy,
  })

  const erase = (userId?: string) => void localDatabase.erase(userId).catch(reportFault)

  /** Resolves when messages may leave. */
  const connected = (isOver: () => boolean) =>
    new Promise<void>((resolve, reject) => {
      if (status === 1) return resolve()
      const look = () => {
        if (!isOver()) return
        clearInterval(looking)
        waiting.delete(go)
        reject(new LineError(refusal.notConnected))
      }
      const looking = setInterval(look, 1000)
      const go = () => {
        clearInterval(looking)
        resolve()
      }
      waiting.add(go)
      look()
    })

  return {
    line,
    tries,
    /** Tries again at once, where somebody waits for it. */
    retry,
    /** The user asks for it, after all attempts. */
    tryAgain() {
      if (tries.value < mostTries) return
      tries.value = 0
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
    token: () => token,
    status: () => status,
    /** The office's clock. */
    now: () => Date.now() + serverDelta(),
    serverDelta,
    greeted: () => greeted,
    setDeviceToken(id: string) {
      if (id === deviceToken) return
      deviceToken = id
      if (line.isOpen()) line.ask('device', { deviceToken }).catch(reportFault)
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
      token = given
      isWanted = true
      if (local.userId !== userId) {
        hangUp(-1)
        const before = lasting.get(lastUser)
        lasting.set(lastUser, userId)
        void localDatabase.open(userId)
        // Another phone had logged them out: their chats waited here for their return.
        if (before && before !== userId) erase(before)
      }
      retry()
    },
    disconnect(clearSession: boolean) {
      isWanted = false
      leaving()
      line.leave(clearSession)
      hangUp(-1)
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
