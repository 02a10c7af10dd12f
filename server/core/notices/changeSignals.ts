import type { Say } from '~/model/im/wire'
import type { UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import { nowWorkingFor } from '../jobs/blockedThread'

const joined = 300
const many = 500

/** Tells phones what has changed of what they may show: names, no data. Changes close together are told once. */
export const openChangeSignals = ({ after }: Pick<Store, 'after'>, say: (userId: UserId, frame: Say) => void) => {
  const waiting = new Map<number, Set<string>>()

  const flush = () => {
    nowWorkingFor('what phones are told together')
    const isMany = waiting.size > many
    for (const [userId, what] of waiting)
      say(userId, { say: 'changed', what: [...what], ...(isMany ? { within: 3000 } : {}) })
    waiting.clear()
  }

  return (userIds: Iterable<UserId>, what: string) => {
    const told = [...userIds]
    after(() => {
      if (!waiting.size && told.length) setTimeout(flush, joined).unref()
      for (const userId of told) waiting.set(userId, (waiting.get(userId) ?? new Set()).add(what))
    })
  }
}
