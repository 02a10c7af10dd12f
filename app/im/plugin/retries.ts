import { ref } from 'vue'

/** After so many attempts the user is told. */
export const mostTries = 8
const longestWait = 30_000

/** When to try to connect again: each wait is twice the one before, and it goes on for as long as `attempt` finds a reason. */
export const createRetries = (attempt: () => void) => {
  /** Since the last connection. */
  const tries = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    tries,
    /** `spread` keeps all phones from coming in the same moment. */
    plan(spread = 0) {
      clearTimeout(timer)
      timer = setTimeout(attempt, Math.min(1000 * 2 ** tries.value, longestWait) + spread)
    },
    /** Answers whether it is one of those before the user is told. */
    count() {
      const isEarly = tries.value < mostTries
      if (isEarly) tries.value++
      return isEarly
    },
    reset() {
      tries.value = 0
    },
  }
}
