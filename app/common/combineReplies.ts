import { computed } from 'vue'
import type { useReply } from './useReply'
import { Refused } from './useRetry'

export type Part = Pick<ReturnType<typeof useReply<unknown>>, 'data' | 'read' | 'failed'>
const lacks = ({ data }: Part) => data.value === undefined

/** Several answers that a page can't do without: what is missing of them is told once, and asked for again with the rest. */
export const combineReplies = (...parts: Part[]) => ({
  failed: computed(() => parts.find(part => lacks(part) && part.failed.value)?.failed.value ?? false),
  read: () => Promise.all(parts.map(({ read }) => read())),
})

/** The question of a list that doesn't stand without another answer, such as the names of its codes: whoever asks again asks for both. */
export const besides =
  <Asked, Reply>(part: Part | undefined, ask: (asked: Asked) => Promise<Reply>) =>
  async (asked: Asked) => {
    const [reply] = await Promise.all([ask(asked), part && lacks(part) && part.read()])
    if (part && lacks(part)) throw new Refused(part.failed.value || true)
    return reply
  }
