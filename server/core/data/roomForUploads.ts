import { setTimeout as sleep } from 'node:timers/promises'
import type { UserId } from '~/model/records/ids'
import type { Staff } from '../people/staff'
import { refuse } from '../refusal'
import { type AccountLimits, shares } from '../requests/accountLimits'
import type { Store } from './database'
import type { Kind } from './records'
import type { Attachment } from './attachment'
import { unshownBy } from './whatShowsFiles'

/** Room that the smallest file takes, since thousands of empty ones are a burden, too; at work people sign thousands of papers. */
const [smallest, smallestAtWork] = [250_000, 25_000]
/** What one account may send at once, and after that in a millisecond: it waits, but nothing is refused. */
const atOnce = 256_000_000
const perMs = 20_000

interface Parts {
  store: Store
  staff: Staff
  accountLimits: Pick<AccountLimits, 'uploads' | 'tell'>
  attachments: Kind<Attachment>
}

/** How much, and how fast, one account may send. */
export const roomForUploads = ({ store, staff, accountLimits, attachments }: Parts) => {
  const flows = new Map<number, { left: number; at: number }>()
  const pace = async (userId: UserId, bytes: number) => {
    const now = performance.now()
    const flow = flows.get(userId) ?? { left: atOnce, at: now }
    flow.left = Math.min(atOnce, flow.left + (now - flow.at) * perMs) - bytes
    flow.at = now
    flows.set(userId, flow)
    if (flow.left < 0) await sleep(-flow.left / perMs)
  }

  /** Bytes that are on their way. */
  const underWay = new Map<number, number>()
  const looked = new Map<number, { room: number; at: number }>()
  /** How much more an account may keep here: without a company of all that it has sent, with one of what nothing shows yet. */
  const roomOf = (userId: UserId) => {
    const known = looked.get(userId)
    // Whoever has sent or deleted some, as they were told, goes on at once.
    if (known && performance.now() < known.at + 3000) return known.room
    if (staff.worksHere(userId)) {
      const room = shares.employee.stored - unshownBy(store, attachments.table, { userId, smallest: smallestAtWork })
      looked.set(userId, { room, at: performance.now() })
      return room
    }
    // What a leaver has uploaded at work doesn't count: ids of all records come one after the other.
    const id = { from: staff.left.first({ userId }, '-id')?.id }
    return (
      shares.stranger.stored -
      attachments.find({ userId, id }).reduce((sum, { size }) => sum + Math.max(size, smallest), 0)
    )
  }

  const refuseMore = (userId: UserId) => {
    accountLimits.tell(userId, 'has as many files as one account may keep that nothing shows')
    refuse(staff.worksHere(userId) ? '未提交的附件过多，请先提交或删除' : '存储空间不足，加入组织机构后可上传更多文件')
  }

  return {
    /** Asked when a file gets its record: others of the same stranger may have arrived while it was on its way. */
    checkRoomOf(userId: UserId, size: number) {
      if (!staff.worksHere(userId) && Math.max(size, smallest) > roomOf(userId)) refuseMore(userId)
    },
    /** The bytes at the pace that one account may have. */
    async *paced(userId: UserId, stream: AsyncIterable<Buffer>) {
      const room = roomOf(userId)
      let [mine, come] = [0, 0]
      const weigh = (bytes: number) => {
        mine += bytes
        const all = (underWay.get(userId) ?? 0) + bytes
        underWay.set(userId, all)
        if (all > room) refuseMore(userId)
      }
      try {
        weigh(smallest)
        for await (const chunk of stream) {
          come += chunk.length
          if (come > mine) weigh(come - mine)
          await pace(userId, chunk.length)
          yield chunk
        }
      } finally {
        accountLimits.uploads(userId, come)
        const others = (underWay.get(userId) ?? 0) - mine
        if (others) underWay.set(userId, others)
        else underWay.delete(userId)
      }
    },
  }
}
