import { reactive } from 'vue'

/** Another tab of this browser has the messages; this one shows what it last knew. */
export const elsewhere = reactive({
  is: false,
  /** Uses the messages here: the other tab lets go. */
  takeOver() {},
})

interface Turns {
  /** The messages come from another tab: what this one knows is old. */
  taken(): void
  /** Saves what is open and hangs up. */
  letGo(): Promise<void>
}

const name = 'im'
const patience = 2000

/**
 * Two connections of one device would end each other, so one tab at a time has the messages.
 * Resolves once it is known whether this one has them.
 */
export const takeTurns = ({ taken, letGo }: Turns): Promise<void> => {
  // Only a browser has tabs.
  if (!('document' in globalThis) || !('BroadcastChannel' in globalThis)) return Promise.resolve()
  const channel = new BroadcastChannel(name)
  let given = () => {}
  channel.onmessage = async ({ data }) => {
    if (data === 'given') return given()
    if (elsewhere.is) return
    await letGo()
    elsewhere.is = true
    channel.postMessage('given')
  }
  const come = () => {
    const isBack = elsewhere.is
    elsewhere.is = false
    if (isBack) taken()
  }

  // Locks need a secure address; without them the newest tab has the messages.
  if (!navigator.locks) {
    elsewhere.takeOver = () => {
      channel.postMessage('give')
      come()
    }
    elsewhere.takeOver()
    return Promise.resolve()
  }

  return new Promise(known => {
    let isWaiting = false
    const ask = (options: LockOptions) =>
      void navigator.locks
        .request(name, options, lock => {
          if (lock) come()
          else elsewhere.is = true
          known()
          if (!lock) return wait()
          if (!options.steal) isWaiting = false
          return new Promise(() => {})
        })
        .catch(() => {
          // Taken away.
          elsewhere.is = true
          void letGo()
          wait()
        })
    /** However the other tab ends, this one goes on. */
    const wait = () => {
      if (!isWaiting) ask({})
      isWaiting = true
    }
    elsewhere.takeOver = () => {
      // A tab that the browser has put to sleep doesn't answer.
      const timer = setTimeout(() => given(), patience)
      given = () => {
        clearTimeout(timer)
        given = () => {}
        ask({ steal: true })
      }
      channel.postMessage('give')
    }
    ask({ ifAvailable: true })
  })
}
