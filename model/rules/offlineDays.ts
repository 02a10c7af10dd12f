/** So many days something may wait on a phone for a network: over Spring Festival, with some leave beside it. */
export const offlineDays = 14
export const longestWait = offlineDays * 86_400_000
