import Database from 'better-sqlite3'

/** So many one account may file within ten days, each as short as it may be. */
const many = 100_000
/** What anybody files and others find in their lists, and where it waits for them. */
const kinds = { 'pm project': 'turn[]', application: 'turn[]', report: 'unread[]' }

/** One employee has filed them all, and named the boss wherever somebody is to be named. */
export const fileShortOnes = (file: string, company: number) => {
  const sql = new Database(file)
  const one = (text: string, given: unknown) => sql.prepare<unknown[], number>(text).pluck().get(given)!
  const boss = one(`SELECT id FROM "account records" WHERE data ->> 'mobile' = ?`, '13800000001')
  const employee = one(
    `SELECT max(data ->> 'userId') FROM "membership records" WHERE data ->> 'organizationId' = ?`,
    company,
  )
  sql.pragma('journal_mode = OFF')
  sql.pragma('synchronous = OFF')
  sql.exec('BEGIN')
  for (const [kind, list] of Object.entries(kinds)) {
    const table = `"${kind} records"`
    const seed = sql
      .prepare<[string, number], { id: number; data: string }>(
        `SELECT r.id, json_set(r.data, '$.userId', ${employee}) data FROM ${table} r
         WHERE r.id IN (SELECT id FROM link WHERE list = (SELECT number FROM list WHERE name = ?) AND value = ?)
         ORDER BY length(r.data) LIMIT 1`,
      )
      .get(`${kind}.${list}`, boss)
    if (!seed) throw new Error(`no ${kind} waits for the boss`)
    const last = one('SELECT id FROM last_id WHERE id > ?', 0)
    sql.exec(
      `CREATE TEMP TABLE made AS WITH RECURSIVE n (id) AS (SELECT ${last + 1} UNION ALL SELECT id + 1 FROM n WHERE id < ${last + many}) SELECT id FROM n`,
    )
    sql.prepare(`INSERT INTO ${table} SELECT id, ? FROM made ORDER BY id`).run(seed.data)
    sql
      .prepare(`INSERT INTO link SELECT l.list, l.value, made.id FROM link l JOIN made WHERE l.id = ? ORDER BY 1, 2, 3`)
      .run(seed.id)
    // Each has told the boss, but no account files so many of all kinds.
    if (kind === 'pm project')
      sql
        .prepare(
          `INSERT INTO notice (userId, id, text, category, organizationId, unread, waits, counts)
           SELECT n.userId, made.id, n.text, n.category, n.organizationId, 1, 8.64e15, ? FROM made
           JOIN (SELECT * FROM notice WHERE userId = ? ORDER BY id DESC LIMIT 1) n`,
        )
        .run(Date.now() + 30 * 86_400_000, boss)
    sql.exec(`UPDATE last_id SET id = id + ${many}; DROP TABLE made`)
  }
  // Every other project is a sister company's, in which the boss has a part for this one: the office finds out by itself.
  const sister = one(`SELECT max(id) FROM "organization records" WHERE id <> ?`, company)
  sql
    .prepare(
      `UPDATE "pm project records" SET data = json_set(data, '$.organizationId', ?) WHERE data ->> 'userId' = ? AND id % 2`,
    )
    .run(sister, employee)
  sql.exec(`DELETE FROM list WHERE name = 'pm project.guests'; COMMIT`)
  sql.close()
}
