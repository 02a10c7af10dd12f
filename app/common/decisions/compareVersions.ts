import type { Id } from '~/model/api/service'

/** What two versions of a record differ in. */

type Version = Record<string, unknown>
interface Row extends Version {
  id?: Id
}

export interface ComparedRow {
  /** `now` alone: added; `then` alone: deleted. */
  now?: Row
  then?: Row
  changed: string[]
}
export interface Comparison {
  /** Keys of fields that differ, files among them. */
  changed: string[]
  rows: ComparedRow[]
  counts: { changed: number; add: number; del: number }
}

const none = (value: unknown) => value === null || value === undefined
/** A number is the same as its text, nothing the same as null; an empty text is something. */
const same = (one: unknown, other: unknown) =>
  none(one) || none(other) ? none(one) && none(other) : String(one) === String(other)

const filesOf = (version: Version) =>
  (
    (version.attachments ?? version.attachmentDtos ?? []) as {
      id?: Id
      annexId?: Id
      fileName?: string
      name?: string
      annexName?: string
    }[]
  )
    .map(file => `${file.id ?? file.annexId} ${file.fileName ?? file.annexName ?? file.name}`)
    .sort()
    .join('\n')

interface How {
  fields?: string[]
  /** Where the small records lie, and what of them is compared. */
  rows?: { key: string; fields: string[] }
  files?: boolean
}

export const compare = (now: Version, then: Version, { fields = [], rows, files = false }: How): Comparison => {
  const differing = (one: Version, other: Version, names: string[]) =>
    names.filter(name => !same(one[name], other[name]))
  const changed = [...differing(now, then, fields), ...(files && filesOf(now) !== filesOf(then) ? ['attachments'] : [])]
  const [news, olds] = [now, then].map(version => (rows ? ((version[rows.key] ?? []) as Row[]) : []))
  const before = new Map(olds.map(row => [String(row.id), row]))
  const after = new Set(news.map(row => String(row.id)))
  const compared: ComparedRow[] = [
    ...news.map(row => {
      const old = before.get(String(row.id))
      return { now: row, then: old, changed: old ? differing(row, old, rows!.fields) : [] }
    }),
    ...olds.filter(row => !after.has(String(row.id))).map(row => ({ then: row, changed: [] })),
  ]
  return {
    changed,
    rows: compared,
    counts: {
      changed: changed.length + compared.reduce((sum, row) => sum + row.changed.length, 0),
      add: compared.filter(row => !row.then).length,
      del: compared.filter(row => !row.now).length,
    },
  }
}

/** The first entry of a list of versions, the newest first, carries the highest number. */
export const versionName = (count: number, at: number) => `版本${count - at}`
