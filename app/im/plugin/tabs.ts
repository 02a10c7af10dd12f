import { reactive } from 'vue'

/** Another tab of this browser has the messages; this one shows what it last knew. */
export const elsewhere = reactive({
  is: false,
  /** Uses the messages here: the other tab lets go. */
  takeOver() {},
})

interface Events {
  /** The messages come back from another tab: what this one knows is old. */
  back(): void
  /** Saves what is open and hangs up. */
  letGo(): Promise<void>
}

const name = 'im'
const patience = 2000

/** Two connections of one device would end each other: one tab at a time has the messages. */
export const createTurns = ({ back, letGo }: Events) => {
  // Only a browser has tabs.
  if (!('document' in globalThis) || !('BroadcastChannel' in globalThis)) return { take: () => Promise.resolve(), end() {} }
  const channel = new BroadcastChannel(name)
  let known: Promise<void> | undefined
  let isWaiting = false
  let free = () => {}
  let given = () => {}

  channel.onmessage = async ({ data }) => {
    if (data === 'given') return given()
    if (elsewhere.is || !known) return
    await letGo()
    elsewhere.is = true
    channel.postMessage('given')
  }
  const come = () => {
    const isBack = elsewhere.is
    elsewhere.is = false
    if (isBack) back()
  }

  const hold = () => {
    if (!known) return
    come()
    return new Promise<void>(resolve => (free = resolve))
  }
  const request = (options: LockOptions, granted: LockGrantedCallback<void>) =>
    void navigator.locks.request(name, options, granted).catch(() => {
      // Taken away.
      elsewhere.is = true
      void letGo()
      wait()
    })
  /** However the other tab ends, this one goes on. */
  const wait = () => {
    if (isWaiting) return
    isWaiting = true
    request({}, () => {
      isWaiting = false
      return hold()
    })
  }

  elsewhere.takeOver = () => {
    // Locks need a secure address; without them the newest tab has the messages.
    const take = navigator.locks ? () => request({ steal: true }, hold) : come
    // A tab that the browser has put to sleep doesn't answer.
    const timer = setTimeout(() => given(), patience)
    given = () => {
      clearTimeout(timer)
      given = () => {}
      take()
    }
    channel.postMessage('give')
  }

  return {
    /** Resolves once it is known whether this tab has the messages. */
    take: () =>
      (known ??= new Promise(resolve => {
        if (!navigator.locks) {
          channel.postMessage('give')
          return resolve()
        }
        request({ ifAvailable: true }, lock => {
          elsewhere.is = !lock
          resolve()
          return lock ? hold() : wait()
        })
      })),
    end() {
      known = undefined
      elsewhere.is = false
      free()
    },
  }
}
