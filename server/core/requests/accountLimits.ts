import type { UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import { derivedCache } from '../data/derivedCache'
import { refuse } from '../refusal'
import type { Staff } from '../people/staff'

const MB = 1_000_000
const GB = 1000 * MB
const minute = 60_000

/**
 * What one of a kind may take from the office that is everybody's. Work comes nowhere near it: these are for accounts and
 * devices that somebody uses against the others.
 */
export const allowances = {
  /** Anybody with a phone number. */
  free: {
    /** Bytes a day, in chats and forms. */
    written: 5 * MB,
    /** Ms a day, of the thread that answers all. */
    busy: 2 * minute,
    /** Of that in long answers, which everybody else has waited for. */
    held: 0.1 * minute,
    /** And of those that search, and read for sheets. */
    reading: 2 * minute,
    /** Bytes of files a day, also of those that go again. */
    uploaded: 500 * MB,
    /** People a day whom one brings into groups: the phones of all keep them all. */
    invited: 500,
    /** Notices a day, one for each reader: all their phones read anew. */
    told: 1000,
    /** Whoever keeps the office long rests so many times longer. */
    rest: 20,
    /** Of each frame on its chat line. */
    weight: 10,
    /** Bytes of files in all: a portrait and ID pictures. */
    stored: 50 * MB,
  },
  employee: {
    written: 200 * MB,
    busy: 60 * minute,
    held: minute,
    reading: 120 * minute,
    uploaded: 100 * GB,
    invited: 10_000,
    told: 100_000,
    rest: 4,
    weight: 1,
    /** Of files that nothing shows: a form on its way may hold nine films. */
    stored: 10 * GB,
  },
  /** Nobody knows yet who it is. */
  line: {
    /** Questions that wait for their answers: browsers send one after the other. */
    waiting: 20,
    /** Frames in a row that say nothing: browsers send none unasked. */
    empty: 100,
    rest: 20,
  },
  device: {
    /** A second, fires apart; what follows is told together. */
    alarms: 50,
  },
}
type Daily = 'written' | 'busy' | 'reading' | 'uploaded' | 'invited' | 'told'

const texts: Record<Daily, string> = {
  written: '今日提交的内容过多，请明天再试',
  busy: '今日操作过于频繁，请明天再试',
  reading: '今日查询和导出过多，请明天再试',
  uploaded: '今日上传的文件过多，请明天再试',
  invited: '今日邀请入群的人数过多，请明天再试',
  told: '今日通知的人数过多，请明天再试',
}
const fewReaders = 10
/** Nothing that is asked keeps the thread for longer: then the machine stood still, and that is nobody's doing. */
const longest = 250
/** Nobody's work takes so long. Whoever goes on with such answers has a hundredth of the time. */
const [long, longRest] = [100, 100]

export const openAccountLimits = ({ memberships }: Staff) => {
  let today = ''
  let minute = 0
  const taken = new Map<string, number>()
  const kinds = derivedCache(memberships)
  /** Asked several times by each request. */
  const kindOf = (userId: UserId) => kinds(userId, () => (memberships.first({ userId }) ? 'employee' : 'free'))

  const it = {
    of: (userId: UserId) => allowances[kindOf(userId)],
    text: (what: Daily) => texts[what],
    /** What is left of it after that, below 0 when it was too much. */
    take(userId: UserId, what: Daily | 'held', amount: number): number {
      const now = Math.floor(Date.now() / 60_000)
      if (now !== minute) {
        minute = now
        const date = getFormattedDate()
        if (date !== today) taken.clear()
        today = date
      }
      // Who leaves a company in the evening begins anew.
      const kind = kindOf(userId)
      const key = `${kind} ${what} ${userId}`
      const sum = (taken.get(key) ?? 0) + amount
      taken.set(key, sum)
      return allowances[kind][what] - sum
    },
    /** For ms of the office's thread; answers how many times longer they rest. */
    pay(userId: UserId, ms: number) {
      const counted = Math.min(ms, longest)
      it.take(userId, 'busy', counted)
      return ms > long && it.take(userId, 'held', counted) < 0 ? longRest : it.of(userId).rest
    },
    needs(userId: UserId, what: Daily, amount = 0) {
      if (it.take(userId, what, amount) < 0) refuse(texts[what])
    },
    /** For so many notices. Whoever has told thousands still answers the few who wait for them. */
    tells(userId: UserId, readers: number) {
      if (readers > fewReaders) it.needs(userId, 'told', readers)
    },
  }
  return it
}
export type AccountLimits = ReturnType<typeof openAccountLimits>
