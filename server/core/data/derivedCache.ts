/** Keeps what was worked out from records, until one of these kinds changes. */
export const derivedCache = (...kinds: { turn(): number }[]) => {
  const kept = new Map<string, unknown>()
  let last = -1
  return <T>(key: string, make: () => T): T => {
    const now = kinds.reduce((sum, kind) => sum + kind.turn(), 0)
    if (now !== last) kept.clear()
    last = now
    if (!kept.has(key)) kept.set(key, make())
    return kept.get(key) as T
  }
}
