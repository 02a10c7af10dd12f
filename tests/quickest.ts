/** How long it takes in ms, the quickest of many: other work on the machine may hold up some. */
export const quickest = (work: () => unknown) =>
  Math.min(
    ...Array.from({ length: 20 }, () => {
      const begun = performance.now()
      work()
      return performance.now() - begun
    }),
  )
