import { isSame } from './formFields'

type Entry = Record<string, unknown>
const isEntry = (value: unknown): value is Entry => !!value && typeof value === 'object' && !Array.isArray(value)

/** By what the entries of a list are known: people, departments and records by their ids, settings by their codes, overtime by the kind of day. */
const keyOf = (entry: unknown) => {
  if (!isEntry(entry)) return String(entry)
  const { objectId, objectType = '', userId, memberId, id, code, dateType } = entry
  const known = objectId ?? userId ?? memberId ?? id ?? code ?? dateType
  return known === undefined || known === null || known === ''
    ? undefined
    : `${objectId === undefined ? '' : objectType} ${known}`
}

/** What is stored may hold more than a form sends of it. */
const agrees = (stands: unknown, sent: unknown): boolean => {
  if (Array.isArray(stands) && Array.isArray(sent))
    return (
      stands.length === sent.length &&
      sent.every((entry, at) => keyOf(entry) === keyOf(stands[at]) && agrees(stands[at], entry))
    )
  if (isEntry(stands) && isEntry(sent))
    return Object.entries(sent).every(
      ([key, value]) => value === undefined || !(key in stands) || agrees(stands[key], value),
    )
  return isSame(stands, sent)
}

/** The first and the last day of a span belong together. */
const isSpan = (value: unknown) =>
  Array.isArray(value) && value.length === 2 && value.every(day => /^\d{4}-\d\d-\d\d$/.test(String(day)))

interface Merged {
  value: unknown
  isClash?: boolean
}
const clash = (value: unknown): Merged => ({ value, isClash: true })

const mergedList = (stands: unknown[], said: unknown[], opened: unknown[]): Merged => {
  // A cover or a film for which both have brought another one: there is room for one.
  const isOne = [stands, said, opened].every(list => list.length === 1 && isEntry(list[0]))
  if (isOne && ![stands, said].some(([entry]) => keyOf(entry) === keyOf(opened[0]))) return clash(said)
  const [now, then] = [said, opened].map(list => new Map(list.map(entry => [keyOf(entry), entry])))
  const there = new Set(stands.map(keyOf))
  if ([...there, ...then.keys()].includes(undefined)) return clash(said)
  const kept = stands.flatMap((entry): Merged[] => {
    const key = keyOf(entry)
    // Whom a colleague has added stays, whom this form took out goes.
    if (!then.has(key)) return [{ value: entry }]
    return now.has(key) ? [merged(entry, now.get(key), then.get(key))] : []
  })
  const standing = kept.map(({ value }) => value)
  let isClash = kept.some(one => one.isClash)
  // What all three have, in the order of each.
  const [theirs, mine, before] = [there, now, then].map(list =>
    [...list.keys()].filter(key => there.has(key) && now.has(key) && then.has(key)),
  )
  if (!isSame(mine, before)) {
    // Pickers hand people back in an order of their own: only who has done nothing but sort means the order.
    const isSorted = [stands, said, opened].every(list => list.length === mine.length)
    isClash ||= isSorted && !isSame(theirs, before) && !isSame(theirs, mine)
    const known = new Map(standing.map(entry => [keyOf(entry), entry]))
    let placed = 0
    for (const [at, entry] of standing.entries())
      if (then.has(keyOf(entry))) standing[at] = known.get(mine[placed++]) ?? entry
  }
  return { value: [...standing, ...said.filter(entry => !then.has(keyOf(entry)) && !there.has(keyOf(entry)))], isClash }
}

const merged = (stands: unknown, said: unknown, opened: unknown): Merged => {
  if (isSame(said, opened)) return { value: stands }
  if (agrees(stands, opened) || agrees(stands, said)) return { value: said }
  return !isSpan(said) && [stands, said, opened].every(Array.isArray)
    ? mergedList(stands as unknown[], said as unknown[], opened as unknown[])
    : clash(said)
}

/**
 * What a form changes of a record that others may have changed since it was opened: only where it says something else
 * than it said then, lists by their ids. `clashes` are the fields that both have changed.
 */
export const mergeChanges = <Said extends object>(
  stands: object,
  said: Said,
  opened: object,
): { changes: Partial<Said>; clashes: string[] } => {
  const [changes, clashes]: [Entry, string[]] = [{}, []]
  for (const [key, value] of Object.entries(said)) {
    const before = (opened as Entry)[key]
    if ((value === undefined && before === undefined) || (key in opened && isSame(value, before))) continue
    const one: Merged = key in opened ? merged((stands as Entry)[key], value, before) : { value }
    if (one.isClash) clashes.push(key)
    changes[key] = one.value
  }
  return { changes: changes as Partial<Said>, clashes }
}
