import type { UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import type { Staff } from '../people/staff'
import { refuse } from '../refusal'

const MB = 1_000_000
const GB = 1000 * MB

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
const longestRest = 10_000

export const openAccountLimits = ({ worksHere }: Pick<Staff, 'worksHere'>) => {
  const kindOf = (userId: UserId) => (worksHere(userId) ? 'employee' : 'stranger')
  let today = ''
  const written = new Map<string, number>()

  return {
    restAfter: (userId: UserId, ms: number) => Math.min(shares[kindOf(userId)].rest * ms, longestRest),

    writes(userId: UserId, bytes: number) {
      const date = getFormattedDate()
      if (date !== today) written.clear()
      today = date
      // Who leaves a company in the evening begins anew.
      const kind = kindOf(userId)
      const sum = (written.get(`${kind} ${userId}`) ?? 0) + bytes
      written.set(`${kind} ${userId}`, sum)
      if (sum > shares[kind].written) refuse('今日提交的内容过多，请明天再试')
    },
  }
}
export type AccountLimits = ReturnType<typeof openAccountLimits>
