import Database from 'better-sqlite3'

/**
 * Three years of an office of thousands, grown out of the few weeks of a small one: its people with all that they
 * have written, again and again, each time with new ids and earlier days. So there are waiting and decided records,
 * many projects and departments, and everything still belongs together.
 */

/** The small office's ids begin here: no other number in its records has seven digits like these. */
export const firstId = 7_000_000
const week = 7 * 86_400_000

/** Kinds that belong to a person: as many as there are people. */
const personal = [
  'account',
  'membership',
  'person file',
  'employment',
  'leave quota',
  'wages draft',
  'report member',
  'staff Idcard',
  'staff education',
  'staff emergencyContact',
  'staff family',
  'staff work',
  'face',
]
/** Kinds of which an office has a handful, and some hundreds at most. */
const few = [
  'organization',
  'department',
  'dissolved department',
  'clockRule',
  'known public holidays',
  'people without a clock rule',
  'report template',
  'notice category',
  'device area',
  'form template',
  'training',
  'course',
  'course section',
]
const some: Record<string, number> = {
  bulletin: 1000,
  request: 5000,
  'real name': 5000,
  'inspection fault': 2000,
  'meeting room': 50,
  device: 300,
  'learning resource': 300,
  material: 1000,
  'inspection point': 500,
  'inspection route': 50,
  'inspection task': 100,
  'pm project': 1000,
  'pm member': 1000,
  'pm archives': 1000,
  'pm progress': 1000,
  'pm financial': 1000,
  'disk space': 1000,
}

interface Size {
  people: number
  records: number
  /** For each head. */
  notices: number
  years: number
}

/** A text with holes where it names ids and times. */
type Part = string | { id: number } | { date: string } | { ms: number } | { code: string }
const taken = /(?<=FF)[\dA-F]{18}|(?<!\d)(7\d{6}|1[78]\d{11})(?!\d)|20\d\d-\d\d-\d\d/g

export const grow = (file: string, company: number, size: Size) => {
  const sql = new Database(file)
  sql.pragma('journal_mode = OFF')
  sql.pragma('synchronous = OFF')
  sql.pragma('cache_size = -2000000')
  const all = <T>(text: string, ...given: unknown[]) => sql.prepare(text).all(...given) as T[]
  const lastId = (sql.prepare('SELECT id FROM last_id').get() as { id: number }).id
  const stride = lastId - firstId + 1

  const isHere = (data: string) => {
    const { organizationId = company } = JSON.parse(data) as { organizationId?: number }
    return organizationId === company
  }
  const kinds = all<{ name: string }>(
    `SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE '% records'`,
  ).map(({ name }) => {
    const kind = name.replace(' records', '')
    return {
      kind,
      table: `"${name}"`,
      rows: all<{ id: number; data: string }>(`SELECT id, data FROM "${name}"`).filter(({ data }) => isHere(data)),
    }
  })
  const here = new Set(
    kinds
      .find(({ kind }) => kind === 'membership')!
      .rows.map(({ data }) => (JSON.parse(data) as { userId: number }).userId),
  )
  const crowd = Math.ceil(size.people / here.size)
  const accounts = kinds.find(({ kind }) => kind === 'account')!
  accounts.rows = accounts.rows.filter(({ id }) => here.has(id))

  /** How often each id occurs in the end. */
  const times = new Map<number, number>()
  for (const { kind, rows } of kinds) {
    const wanted = some[kind] ?? size.records
    const often = few.includes(kind)
      ? 1
      : personal.includes(kind)
        ? crowd
        : kind in some
          ? Math.ceil(wanted / rows.length)
          : crowd * Math.ceil(wanted / rows.length / crowd)
    for (const { id } of rows) times.set(id, often)
  }
  /** The id in the n-th copy; people recur with each crowd. */
  const idIn = (id: number, copy: number) => {
    const often = times.get(id)
    return often ? id + (copy % often) * stride : id
  }

  const days = new Map<string, number>()
  const dayOf = (date: string) => days.get(date) ?? (days.set(date, Date.parse(date)), days.get(date)!)
  const texts = new Map<number, string>()
  const textOf = (time: number) =>
    texts.get(time) ?? (texts.set(time, new Date(time).toISOString().slice(0, 10)), texts.get(time)!)
  /** The last copies are of these weeks, the first ones of years ago. */
  const backIn = (copy: number, often: number) => {
    const rounds = Math.ceil(often / crowd)
    return rounds < 2 ? 0 : week * Math.round(((rounds - 1 - Math.floor(copy / crowd)) / rounds) * 52 * size.years)
  }
  const split = (text: string) => {
    const parts: Part[] = []
    let from = 0
    for (const found of text.matchAll(taken)) {
      parts.push(text.slice(from, found.index))
      const [one] = found
      from = found.index + one.length
      // No two things are handed out by the same code.
      parts.push(
        one.length === 18
          ? { code: one.slice(8) }
          : one.length === 10
            ? { date: one }
            : one.length === 13
              ? { ms: Number(one) }
              : { id: Number(one) },
      )
    }
    return [...parts, text.slice(from)]
  }
  const join = (parts: Part[], copy: number, back: number) => {
    let text = ''
    for (const part of parts)
      if (typeof part === 'string') text += part
      else if ('id' in part) text += idIn(part.id, copy)
      else if ('code' in part) text += copy.toString(16).toUpperCase().padStart(8, '0') + part.code
      else if ('date' in part) text += textOf(dayOf(part.date) - back)
      else text += part.ms - back
    return text
  }

  // The office makes them anew when it opens.
  for (const { name } of all<{ name: string }>(
    `SELECT name FROM sqlite_master WHERE type = 'index' AND name LIKE '% by %'`,
  ))
    sql.exec(`DROP INDEX "${name}"`)

  sql.exec('BEGIN; CREATE TEMP TABLE links (list, value, id)')
  const links = new Map<number, { list: number; value: unknown }[]>()
  for (const { id, ...link } of all<{ list: number; value: unknown; id: number }>('SELECT * FROM link'))
    links.set(id, [...(links.get(id) ?? []), link])
  const link = sql.prepare('INSERT INTO links VALUES (?, ?, ?)')
  for (const { kind, table, rows } of kinds) {
    const add = sql.prepare(`INSERT INTO ${table} VALUES (?, ?)`)
    const seeds = rows.map(({ id, data }) => ({
      id,
      parts: split(data),
      links: links.get(id) ?? [],
      often: times.get(id)!,
    }))
    const most = Math.max(0, ...seeds.map(({ often }) => often))
    for (let copy = 1; copy < most; copy++)
      for (const seed of seeds) {
        const id = seed.id + copy * stride
        add.run(id, join(seed.parts, copy, backIn(copy, seed.often)))
        if (kind !== 'membership')
          for (const { list, value } of seed.links)
            link.run(list, typeof value === 'number' ? idIn(value, copy) : value, id)
      }
  }
  // Nobody else has their numbers, and the few who manage something do it for all.
  sql.exec(`UPDATE "account records" SET data = json_set(data, '$.mobile', CAST(15000000000 + id AS TEXT), '$.name', (data ->> 'name') || (id / ${stride} % 1000)) WHERE id > ${lastId};
            UPDATE "membership records" SET data = json_set(data, '$.roles', json('[]'), '$.heads', json('[]')) WHERE id > ${lastId};
            INSERT OR IGNORE INTO link SELECT * FROM links ORDER BY 1, 2, 3;`)

  // Tables of their own: each row again for each crowd, with its people.
  const own = [
    'day',
    'punch',
    'excuse',
    'overtime',
    'shift_day',
    'bound',
    'learned',
    'learned_of',
    'asked',
    'disk_name',
    'bulletin_like',
  ]
  for (const name of own) {
    const rows = sql.prepare(`SELECT * FROM ${name}`).raw().all() as unknown[][]
    if (!rows.length) continue
    const add = sql.prepare(`INSERT OR IGNORE INTO ${name} VALUES (${rows[0].map(() => '?').join()})`)
    const isId = (value: unknown): value is number => typeof value === 'number' && value >= firstId && value <= lastId
    for (const row of rows) {
      if (!row.some(value => here.has(value as number)) && name !== 'disk_name') continue
      const isNamed = name === 'punch'
      for (let copy = 1; copy < crowd; copy++)
        add.run(
          row.map((value, at) => (isId(value) ? (isNamed && !at ? value + copy * stride : idIn(value, copy)) : value)),
        )
    }
  }

  let next = lastId + stride * (Math.max(...times.values()) + 1)
  /** Most notices go to many, some to one person alone. */
  const people = all<{ userId: number }>(
    `SELECT data ->> 'userId' userId FROM "membership records" WHERE data ->> 'organizationId' = ? ORDER BY 1`,
    company,
  ).map(({ userId }) => userId)
  const told = all<{ id: number; linkId: number | null; said: string; params: string; category: number }>(
    `SELECT t.*, (SELECT category FROM notice WHERE text = t.id LIMIT 1) category FROM notice_text t WHERE id IN (SELECT text FROM notice WHERE organizationId = ?)`,
    company,
  ).map(text => ({ ...text, said: split(text.said), params: split(text.params) }))
  const write = sql.prepare('INSERT INTO notice_text VALUES (?, ?, ?, ?)')
  const say = (at: number, copy: number) => {
    const { linkId, said, params } = told[at % told.length]
    const back = backIn(Math.min(copy, size.notices - 1), size.notices)
    // Each tells of something else: a reminder replaces the one before it.
    write.run(++next, linkId && linkId + copy * stride, join(said, copy, back), join(params, copy, back))
    return next
  }
  const alone = Math.ceil(size.notices / 13)
  sql.exec('CREATE TEMP TABLE told (at INTEGER PRIMARY KEY, text INTEGER, category INTEGER)')
  for (let at = 0; at < size.notices - alone; at++)
    sql.prepare('INSERT INTO told VALUES (?, ?, ?)').run(at, say(at, at), told[at % told.length].category)
  const add = sql.prepare('INSERT INTO notice VALUES (?, ?, ?, ?, ?, ?, 0, 0)')
  const shared = sql.prepare('INSERT INTO notice SELECT ?, ? + at, text, category, ?, at > ?, 0, 0 FROM told')
  sql.exec('DROP INDEX notice_by_text')
  for (const [person, userId] of people.entries()) {
    shared.run(userId, next + 1, company, size.notices - alone - 10)
    next += size.notices
    for (let at = 0; at < alone; at++) {
      const text = say(person + at, Math.floor(person / here.size) + at * crowd)
      add.run(userId, ++next, text, told[(person + at) % told.length].category, company, at > alone - 3 ? 1 : 0)
    }
  }
  sql.exec(
    `CREATE INDEX notice_by_text ON notice(text); UPDATE last_id SET id = ${next + 1}; DELETE FROM list WHERE name = 'membership.roles[]'; COMMIT`,
  )
  sql.close()
}
