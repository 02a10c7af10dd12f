import { computed } from 'vue'

/** Rows in blocks of `size`; those in which nothing has changed stay the same, and aren't drawn again. */
export const useRowBlocks = <T>(rows: () => T[], size: number) =>
  computed<T[][]>((before = []) => {
    const now = rows()
    return Array.from({ length: Math.ceil(now.length / size) }, (_, at) => {
      const block = now.slice(at * size, (at + 1) * size)
      return before[at]?.length === block.length && block.every((row, place) => row === before[at][place])
        ? before[at]
        : block
    })
  })
