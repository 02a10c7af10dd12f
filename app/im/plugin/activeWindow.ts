import { reactive } from 'vue'

/** Another window of this browser has the messages; this one shows what it last knew. */
export const otherWindow = reactive({
  isActive: false,
  /** Uses the messages here, whatever the other window does with them. */
  takeOver() {},
})

interface Events {
  /** The messages come back from another window: what this one knows is old. */
  back(): void
  /** Saves what is open and hangs up. */
  letGo(): Promise<void>
  /** A call runs here, and would end. */
  isBusy(): boolean
}

/** Why a window wants the messages: somebody looks at it, writes or calls there, or has tapped for them. */
type Why = 'look' | 'write' | 'tap'
/** What windows say to each other: that one wants them, what becomes of that, and that nobody looks at one any more. */
type Word = Why | 'given' | 'kept' | 'free'
/** Where the messages are. A window without them may have asked, and why, or be just taking them; before a login and after it they are in none. */
type State = 'nowhere' | 'here' | 'elsewhere' | Why | 'taking'

const name = 'im'
const patience = 2000

/** Two connections of one device would end each other: one window at a time has the messages, the one that is looked at. */
export const createActiveWindow = ({ back, letGo, isBusy }: Events) => {
  // Only a browser has windows.
  if (!('document' in globalThis) || !('BroadcastChannel' in globalThis))
    return { claim: () => Promise.resolve(), bringHere() {}, offerToOthers() {}, release() {} }
  const channel = new BroadcastChannel(name)
  const ownId = Math.random()
  const say = (word: Word, to = ownId, why?: Why) => channel.postMessage([word, to, why])

  /** When the messages stay here, though another window wants them. */
  const isNeededHere: Record<Why, () => boolean> = {
    look: () => !document.hidden || isBusy(),
    write: isBusy,
    tap: () => false,
  }

  let state: State = 'nowhere'
  let timer: ReturnType<typeof setTimeout> | undefined
  const become = (now: State) => {
    state = now
    otherWindow.isActive = now !== 'here' && now !== 'nowhere'
    clearTimeout(timer)
  }

  // ——— They come here

  const ask = (why: Why) => {
    if (!otherWindow.isActive || state === 'taking') return
    become(why)
    say(why)
    // A window that the browser has put to sleep doesn't answer.
    timer = setTimeout(take, patience)
  }
  const askIfSeen = () => {
    if (!document.hidden) ask('look')
  }
  /** Locks need a secure address; without them the newest window has the messages. */
  const take = () => {
    // Whoever takes twice takes it from themselves.
    if (!otherWindow.isActive || state === 'taking') return
    become('taking')
    if (navigator.locks) request({ steal: true }, hold)
    else arrive()
  }
  const arrive = () => {
    const isBack = otherWindow.isActive
    become('here')
    if (isBack) back()
    if (next) void giveTo(...next)
    next = undefined
  }

  // ——— They leave

  /** Whoever asks while the messages are on their way here. */
  let next: [id: number, why: Why] | undefined
  const giveTo = async (id: number, why: Why) => {
    if (state === 'nowhere' || state === 'elsewhere') return
    if (state !== 'here') {
      next = [id, why]
      return
    }
    if (isNeededHere[why]()) return say('kept', id, why)
    const saved = letGo()
    // What somebody types from now on isn't among what is saved.
    become('elsewhere')
    await saved
    say('given', id)
  }
  const offerToOthers = () => {
    if (document.hidden && !otherWindow.isActive) say('free')
  }

  channel.onmessage = ({ data: [word, id, why] }: MessageEvent<[Word, number, Why?]>) => {
    if (word === 'free') askIfSeen()
    else if (word !== 'given' && word !== 'kept') void giveTo(id, word)
    else if (id !== ownId) return
    else if (word === 'given') take()
    // Whoever looked, and then wrote, hears twice.
    else if (why === state) {
      next = undefined
      become('elsewhere')
    }
  }
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) offerToOthers()
    else askIfSeen()
  })

  // ——— The browser's lock: whoever has the messages holds it, so that they are free however a window ends

  const request = (options: LockOptions, granted: LockGrantedCallback<void>) => {
    navigator.locks.request(name, options, granted).catch(() => {
      // Taken away.
      if (state === 'here') become('elsewhere')
      void letGo()
      wait()
    })
  }
  let letLockGo = () => {}
  const hold = () => {
    if (state === 'nowhere') return
    arrive()
    // Somebody may look at a third one.
    offerToOthers()
    return new Promise<void>(resolve => (letLockGo = resolve))
  }
  let isWaiting = false
  const wait = () => {
    if (isWaiting) return
    isWaiting = true
    request({}, () => {
      isWaiting = false
      return hold()
    })
  }

  otherWindow.takeOver = () => ask('tap')

  let claimed: Promise<void> | undefined
  return {
    /** Resolves once it is known whether this window has the messages. */
    claim: () =>
      (claimed ??= new Promise(resolve => {
        become('here')
        if (!navigator.locks) {
          say('tap')
          return resolve()
        }
        request({ ifAvailable: true }, lock => {
          if (!lock && state === 'here') become('elsewhere')
          resolve()
          if (lock) return hold()
          wait()
          askIfSeen()
        })
      })),
    /** Somebody writes or calls here. */
    bringHere: () => ask('write'),
    /** Another window may have waited for what ended here. */
    offerToOthers,
    release() {
      claimed = next = undefined
      become('nowhere')
      letLockGo()
    },
  }
}
