/** What a person may send at once, and after that in a millisecond. Nothing is refused: the line is read later. */
const atOnce = { frames: 15_000, bytes: 60_000_000 }
const perMs = { frames: 0.05, bytes: 2000 }

interface Flow {
  frames: number
  bytes: number
  at: number
}

export const openSendingLimit = () => {
  const flows = new Map<string, Flow>()

  const sweep = setInterval(() => {
    for (const [person, { at }] of flows)
      if (at < performance.now() - atOnce.frames / perMs.frames) flows.delete(person)
  }, 60_000)
  sweep.unref()

  /** Takes note of a frame, and answers how many ms its sender is ahead. */
  return (person: string, length: number): number => {
    const now = performance.now()
    const { frames, bytes, at } = flows.get(person) ?? { ...atOnce, at: now }
    const flow = {
      frames: Math.min(atOnce.frames, frames + (now - at) * perMs.frames) - 1,
      bytes: Math.min(atOnce.bytes, bytes + (now - at) * perMs.bytes) - length,
      at: now,
    }
    flows.set(person, flow)
    return Math.max(0, -flow.frames / perMs.frames, -flow.bytes / perMs.bytes)
  }
}
