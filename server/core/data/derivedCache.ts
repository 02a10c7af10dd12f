interface Versioned {
  version(): number | undefined
}

/** Another number after each change of any of these; none while one may yet be undone. */
export const versionOf = (...kinds: Versioned[]) => {
  let sum = 0
  for (const kind of kinds) {
    const version = kind.version()
    if (version === undefined) return
    sum += version
  }
  return sum
}

/** Keeps what was worked out from records, until one of these kinds changes. */
export const derivedCache = (...kinds: Versioned[]) => {
  const kept = new Map<string | number, unknown>()
  let last: number | undefined
  return <T>(key: string | number, make: () => T): T => {
    const now = versionOf(...kinds)
    if (now === undefined) return make()
    if (now !== last) kept.clear()
    last = now
    if (!kept.has(key)) kept.set(key, make())
    return kept.get(key) as T
  }
}
