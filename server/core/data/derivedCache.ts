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

type Value = string | number | readonly Value[]

/**
 * `keep(make)` answers a function that works out each answer once, until one of these kinds changes. `make` is written
 * beside the cache, never within a request: so nothing but the values of its key flows into what everybody is served.
 */
export const derivedCache =
  (...kinds: Versioned[]) =>
  <Values extends Value[], T>(make: (...values: Values) => T) => {
    const kept = new Map<string, T>()
    let last: number | undefined
    return (...values: Values): T => {
      const now = versionOf(...kinds)
      if (now === undefined) return make(...values)
      if (now !== last) kept.clear()
      last = now
      const key = JSON.stringify(values)
      if (!kept.has(key)) kept.set(key, make(...values))
      return kept.get(key)!
    }
  }
