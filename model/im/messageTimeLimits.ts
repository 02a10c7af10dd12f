/** How long people may recall what they sent, and change it, in ms by the office's clock. */
export const recallableFor = 60_000
export const editableFor = 60_000

/** A message's time for people, and for all that counts from it; the other one is its place among the others. */
export const writtenAt = (message: { clock?: number } & ({ timestamp: number } | { time: number })) =>
  message.clock || Number('time' in message ? message.time : message.timestamp)
