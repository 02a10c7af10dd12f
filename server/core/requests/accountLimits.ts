import type { UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import type { Store } from '../data/database'
import type { Staff } from '../people/staff'
import { refuse } from '../refusal'

const KB = 1000
const MB = 1000 * KB
const GB = 1000 * MB
const minute = 60_000

/**
 * What one account may take from the office that is everybody's. Work comes nowhere near it: whoever does is named on the
 * terminal, and `LOCKED_ACCOUNTS` ends it.
 */
export const shares = {
  /** Anybody with a phone number, or a line. */
  stranger: {
    /** So many times longer than they have kept the office. */
    rest: 20,
    /** Bytes a day, in chats and forms. */
    written: 5 * MB,
    /** Bytes of files in all: a portrait and ID pictures. */
    stored: 50 * MB,
  },
  /** Of files only those that nothing shows: a form on its way may hold nine films. */
  employee: { rest: 4, written: 200 * MB, stored: 10 * GB },
}
/** However short it is, a changed record stands in the lists of others for years, and a notice rings a phone. */
const [eachChange, eachNotice] = [20 * KB, KB / 2]
const longestRest = 10_000
/** Whoever changes the hours of thousands, and again, orders a lot at once and needn't rest for it. */
const putOffOrders = 5 * minute
/** From then on the operator reads of it. */
const noticeable = { rest: 10 * minute, uploaded: 20 * GB }

interface Asker {
  userId: UserId
  /** Whatever else they have sent today. */
  always: boolean
}

export const openAccountLimits = (
  { worksHere, accounts }: Pick<Staff, 'worksHere'> & { accounts: Pick<Staff['accounts'], 'get'> },
  store: Pick<Store, 'atomic' | 'changes'>,
) => {
  const kindOf = (userId: UserId) => (worksHere(userId) ? 'employee' : 'stranger')

  let [today, looked] = ['', 0]
  const taken = new Map<string, number>()
  /** What it comes to today. */
  const take = (userId: UserId, what: string, amount: number) => {
    const now = Math.floor(Date.now() / minute)
    if (now !== looked) {
      looked = now
      const date = getFormattedDate()
      if (date !== today) taken.clear()
      today = date
    }
    const key = `${what} ${userId}`
    const sum = (taken.get(key) ?? 0) + amount
    taken.set(key, sum)
    return sum
  }
  /** Once a day of each. */
  const tell = (userId: UserId, what: string) => {
    const account = take(userId, `told ${what}`, 1) > 1 ? undefined : accounts.get(userId)
    if (!account) return
    console.warn(`${account.name} (${account.mobile}) ${what}. If that is no work, LOCKED_ACCOUNTS closes an account.`)
  }

  /** Whose request is being answered. */
  let asker: Asker | undefined
  /** When their rests will have made good what they have ordered. */
  const even = new Map<UserId, number>()

  const it = {
    restAfter(userId: UserId, ms: number) {
      const now = performance.now()
      const ahead = (even.get(userId) ?? 0) - now
      if (ahead <= 0) even.delete(userId)
      const rest = Math.min(shares[kindOf(userId)].rest * ms + Math.max(0, ahead - putOffOrders), longestRest)
      if (take(userId, 'rest', rest) > noticeable.rest) tell(userId, 'has kept the office busy for minutes today')
      return rest
    },

    writes(userId: UserId, bytes: number, always = false) {
      // Who leaves a company in the evening begins anew.
      const kind = kindOf(userId)
      const most = shares[kind].written
      const sum = take(userId, kind, bytes)
      if (sum > most / 2)
        tell(
          userId,
          `has sent half of what one account may in a day: ${most / MB} MB, with ${eachChange / KB} KB for each change and ${eachNotice / KB} KB for each notice`,
        )
      if (sum > most && !always) refuse('今日提交的内容过多，请明天再试')
    },
    /** Answers a request in one transaction; what it changes and orders, also at its end, counts for whoever asks. */
    answers<T>(by: Asker, answer: () => T): T {
      asker = by
      try {
        return store.atomic(() => {
          const before = store.changes()
          const result = answer()
          if (store.changes() > before) it.writes(by.userId, eachChange, by.always)
          return result
        })
      } finally {
        asker = undefined
      }
    },
    notifies(readers: number) {
      if (asker) it.writes(asker.userId, readers * eachNotice, asker.always)
    },
    asker: () => asker?.userId,
    /** Work that goes on after the answer will take so many ms. */
    orders(ms: number) {
      if (!asker) return
      const { userId } = asker
      even.set(userId, Math.max(even.get(userId) ?? 0, performance.now()) + shares[kindOf(userId)].rest * ms)
    },

    uploads(userId: UserId, bytes: number) {
      if (take(userId, 'uploaded', bytes) > noticeable.uploaded)
        tell(userId, `has uploaded more than ${noticeable.uploaded / GB} GB today`)
    },
    tell,
  }
  return it
}
export type AccountLimits = ReturnType<typeof openAccountLimits>
