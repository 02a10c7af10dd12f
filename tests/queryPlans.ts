import type { Statement } from 'better-sqlite3'
import type { Store } from '~/server/core/data/database'

/** What may go through a whole table, and why. */
const excused = {
  'companies, devices, rules, templates, settings and tables are few':
    /FROM ("(organization|device|clockRule|report template|moved account|founded company) records"|(device_state|sqlite_master|list)\b)/,
  'one row': /^UPDATE last_id|FROM "known public holidays records"/,
  'once in the life of an office': /^SELECT id, data FROM "[\w ]+"$/,
  'once at the start': /^SELECT name FROM step|FROM "account records" r WHERE data ->> 'state' = \? ORDER/,
  'once a night': /^DELETE FROM (session|im_token|login_network) WHERE (until|last) < \?$/,
  'once the clock has been ahead':
    /(FROM (punch WHERE time|(day|overtime) WHERE date)|SET (next = 0 WHERE date|at = \?, holdsFrom = min\(holdsFrom, \?\) WHERE at)) >=? \?$/,
  'empty but for some seconds': /FROM touched$/,
  'for the demo': /^UPDATE OR REPLACE (bound|rule_version) SET at = \?(, holdsFrom = \?)?$/,
  'everybody is wanted, and remembered': /"membership records" m JOIN|FROM (im_person|push)$|GROUP BY data ->> 'name'/,
  'everybody is wanted':
    /^(SELECT json_group_array\(id\) ids FROM \()?SELECT r.id(, r.data)? FROM "account records" r( ORDER BY r.id|\)?$)/,
}

const faults: string[] = []
const explained = new Set<string>()

/**
 * Tables of tests are small: that a query goes through a whole one shows in its plan alone, long before anybody waits for
 * it. Steps, the demo and the tests themselves may ask as they like.
 */
export const explainQueries = (store: Store) => {
  const { sql, steps } = store
  const prepare = sql.prepare.bind(sql) as (text: string) => Statement
  let isStep = false
  store.steps = all => {
    isStep = true
    steps(all)
    isStep = false
  }
  const explain = (text: string, given: unknown[]) => {
    if (isStep || explained.has(text) || Object.values(excused).some(known => known.test(text))) return
    const plan = prepare(`EXPLAIN QUERY PLAN ${text}`).all(...given) as { detail: string }[]
    const isWalk =
      plan.some(({ detail }) => /^SCAN (?!.*VIRTUAL|.*CONSTANT|found|\()/.test(detail)) ||
      // What somebody has is little, and what their company has is much.
      (/ userId = \?/.test(text) && !plan.some(({ detail }) => /(userId|clientId|rowid)=\?/.test(detail)))
    const asker =
      isWalk &&
      new Error().stack!.split('\n').find(line => !/^Error|queryPlans|data\/(records|recordCache)\.ts|node:/.test(line))
    if (asker && /(\.test|demo|Demo)\.ts|server\/demo\//.test(asker)) return
    explained.add(text)
    if (isWalk) faults.push(`${text}\n${asker}`)
  }
  sql.prepare = ((text: string) => {
    const statement = prepare(text)
    for (const way of ['get', 'all', 'run', 'iterate'] as const) {
      const act = statement[way] as (...given: unknown[]) => never
      statement[way] = (...given: unknown[]) => {
        explain(text, given)
        return act.apply(statement, given)
      }
    }
    return statement
  }) as typeof sql.prepare
}

export const refuseWalks = () => {
  if (faults.length)
    throw new Error(
      `These go through a whole table: name an index, or say in tests/queryPlans.ts why they may.\n${faults.splice(0).join('\n')}`,
    )
}
