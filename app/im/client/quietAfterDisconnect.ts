/** After a disconnect nothing comes through for a second, as if the app stood still. */
export const createQuietAfterDisconnect = () => {
  /** What came since, in its order; undefined at all other times. */
  let late: (() => void)[] | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const soon = (run: () => void) => {
    if (late) late.push(run)
    else run()
  }
  return {
    soon,
    start() {
      late ??= []
      clearTimeout(timer)
      timer = setTimeout(() => {
        const held = late!
        late = undefined
        // Each by itself: one that fails holds up no other, one that disconnects holds up the rest.
        for (const run of held) queueMicrotask(() => soon(run))
      }, 1000)
    },
  }
}
