import { reactive } from 'vue'

/** Another window of this browser has the messages; this one shows what it last knew. */
export const elsewhere = reactive({
  is: false,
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
export const createTurns = ({ back, letGo, isBusy }: Events) => {
  // Only a browser has windows.
  if (!('document' in globalThis) || !('BroadcastChannel' in globalThis))
    return { take: () => Promise.resolve(), want() {}, offer() {}, end() {} }
  const channel = new BroadcastChannel(name)
  const own = Math.random()
  let known: Promise<void> | undefined
  let isWaiting = false
  /** Whoever takes twice takes it from themselves. */
  let isSeizing = false
  let free = () => {}
  let timer: ReturnType<typeof setTimeout> | undefined

  const say = (word: Word, to = own) => channel.postMessage([word, to])
  const ask = (why: Word) => {
    if (!elsewhere.is) return
    say(why)
    clearTimeout(timer)
    // A window that the browser has put to sleep doesn't answer.
    timer = setTimeout(seize, patience)
  }
  const look = () => !document.hidden && ask('look')
  const offer = () => void (document.hidden && !elsewhere.is && say('free'))

  channel.onmessage = async ({ data: [word, id] }: MessageEvent<[Word, number]>) => {
    if (word === 'free') return void look()
    if (word === 'given' || word === 'kept') {
      if (id !== own) return
      clearTimeout(timer)
      return void (word === 'given' && seize())
    }
    if (elsewhere.is || !known) return
    if ((word === 'look' && !document.hidden) || (word !== 'tap' && isBusy())) return say('kept', id)
    await letGo()
    elsewhere.is = true
    say('given', id)
  }
  document.addEventListener('visibilitychange', () => (document.hidden ? offer() : look()))

  const come = () => {
    const isBack = elsewhere.is
    elsewhere.is = isSeizing = false
    if (isBack) back()
  }
  const hold = () => {
    if (!known) return void (isSeizing = false)
    come()
    // Somebody may look at a third one.
    offer()
    return new Promise<void>(resolve => (free = resolve))
  }
  const request = (options: LockOptions, granted: LockGrantedCallback<void>) =>
    void navigator.locks.request(name, options, granted).catch(() => {
      // Taken away.
      elsewhere.is = true
      void letGo()
      wait()
    })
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
    if (!elsewhere.is || isSeizing) return
    isSeizing = true
    if (navigator.locks) request({ steal: true }, hold)
    else come()
  }

  elsewhere.takeOver = () => ask('tap')

  return {
    /** Resolves once it is known whether this window has the messages. */
    take: () =>
      (known ??= new Promise(resolve => {
        if (!navigator.locks) {
          say('tap')
          return resolve()
        }
        request({ ifAvailable: true }, lock => {
          elsewhere.is = !lock
          resolve()
          if (lock) return hold()
          wait()
          look()
        })
      })),
    /** Somebody writes or calls here. */
    want: () => ask('write'),
    /** Another window may have waited for what ended here. */
    offer,
    end() {
      known = undefined
      elsewhere.is = false
      free()
    },
  }
}
