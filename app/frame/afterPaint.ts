const frame = () => new Promise(resolve => requestAnimationFrame(resolve))
const task = (ms = 0) => new Promise(resolve => setTimeout(resolve, ms))

/** Once the user sees what stands now; of a hidden app nobody waits for a picture. */
export const afterPaint = async () => {
  if (!document.hidden)
    await Promise.race([
      frame()
        .then(frame)
        .then(() => task()),
      task(500),
    ])
}

/** Once the phone has nothing else to do. Safari can't tell: there it is at once. */
export const whenIdle = (work: () => void) => {
  if ('requestIdleCallback' in globalThis) requestIdleCallback(work, { timeout: 10_000 })
  else work()
}
