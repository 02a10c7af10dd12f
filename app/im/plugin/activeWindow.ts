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

/** What a window says of the messages: why it wants them, what becomes of that, and that nobody looks at it any more. */
type Word = 'look' | 'write' | 'tap' | 'given' | 'kept' | 'free'

const name = 'im'
const patience = 2000

/** Two connections of one device would end each other: one window at a time has the messages, the one that is looked at. */
export const createActiveWindow = ({ back, letGo, isBusy }: Events) => {
  // Only a browser has windows.
  if (!('document' in globalThis) || !('BroadcastChannel' in globalThis))
    return { claim: () => Promise.resolve(), bringHere() {}, offerToOthers() {}, release() {} }
  const channel = new BroadcastChannel(name)
  const ownId = Math.random()
  let claimed: Promise<void> | undefined
  let isWaiting = false
  /** Whoever takes twice takes it from themselves. */
  let isSeizing = false
  let free = () => {}
  /** Why this window has asked, while it waits for an answer. */
  let asked: Word | undefined
  /** Whoever asks while the messages are on their way here. */
  let next: [id: number, why: Word] | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const say = (word: Word, to = ownId, why?: Word) => channel.postMessage([word, to, why])
  const ask = (why: Word) => {
    if (!otherWindow.isActive) return
    asked = why
    next = undefined
    say(why)
    clearTimeout(timer)
    // A window that the browser has put to sleep doesn't answer.
    timer = setTimeout(seize, patience)
  }
  const askIfSeen = () => {
    if (!document.hidden) ask('look')
  }
  const offerToOthers = () => {
    if (document.hidden && !otherWindow.isActive) say('free')
  }

  const giveTo = async (id: number, why: Word) => {
    if (asked) next = [id, why]
    if (otherWindow.isActive || !claimed) return
    const isNeededHere = (why === 'look' && !document.hidden) || (why !== 'tap' && isBusy())
    if (isNeededHere) return say('kept', id, why)
    const saved = letGo()
    // What somebody types from now on isn't among what is saved.
    otherWindow.isActive = true
    await saved
    say('given', id)
  }
  channel.onmessage = ({ data: [word, id, why] }: MessageEvent<[Word, number, Word?]>) => {
    if (word === 'free') askIfSeen()
    else if (word !== 'given' && word !== 'kept') void giveTo(id, word)
    // Whoever looked, and then wrote, hears twice.
    else if (id === ownId && (word === 'given' || why === asked)) {
      clearTimeout(timer)
      if (word === 'given') seize()
      else asked = next = undefined
    }
  }
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) offerToOthers()
    else askIfSeen()
  })

  const become = () => {
    const isBack = otherWindow.isActive
    otherWindow.isActive = isSeizing = false
    asked = undefined
    if (isBack) back()
    if (next) void giveTo(...next)
    next = undefined
  }
  const hold = () => {
    if (!claimed) {
      isSeizing = false
      return
    }
    become()
    // Somebody may look at a third one.
    offerToOthers()
    return new Promise<void>(resolve => (free = resolve))
  }
  const request = (options: LockOptions, granted: LockGrantedCallback<void>) => {
    navigator.locks.request(name, options, granted).catch(() => {
      // Taken away.
      otherWindow.isActive = true
      void letGo()
      wait()
    })
  }
  /** However the other window ends, this one goes on. */
  const wait = () => {
    if (isWaiting) return
    isWaiting = true
    request({}, () => {
      isWaiting = false
      return hold()
    })
  }
  /** Locks need a secure address; without them the newest window has the messages. */
  const seize = () => {
    if (!otherWindow.isActive || isSeizing) return
    isSeizing = true
    if (navigator.locks) request({ steal: true }, hold)
    else become()
  }

  otherWindow.takeOver = () => ask('tap')

  return {
    /** Resolves once it is known whether this window has the messages. */
    claim: () =>
      (claimed ??= new Promise(resolve => {
        if (!navigator.locks) {
          say('tap')
          return resolve()
        }
        request({ ifAvailable: true }, lock => {
          otherWindow.isActive = !lock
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
      claimed = undefined
      otherWindow.isActive = false
      free()
    },
  }
}
