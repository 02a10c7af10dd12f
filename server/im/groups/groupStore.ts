import { refusal, type WireGroup, type WireMember } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import { refuse } from '../phones/refusedRequest'

const normal = 0
export const manager = 1
export const owner = 2
export const muted = 3
export const allowed = 5

/** Members of groups, some hundred bytes each. */
const mostRemembered = 100_000

export const openGroupStore = (store: Store) => {
  store.steps([
    {
      name: 'im groups',
      run: `
        CREATE TABLE im_group (id TEXT PRIMARY KEY, data TEXT NOT NULL, changed INTEGER NOT NULL) WITHOUT ROWID;
        CREATE TABLE im_member (groupId TEXT NOT NULL, person TEXT NOT NULL, data TEXT NOT NULL, PRIMARY KEY (groupId, person)) WITHOUT ROWID;
        CREATE INDEX im_member_person ON im_member(person);`,
    },
    {
      name: 'pictures of groups lie in the office',
      run: `UPDATE im_group SET data = json_set(data, '$.portrait', ''), changed = unixepoch() * 1000
            WHERE data ->> 'portrait' <> '' AND NOT data ->> 'portrait' GLOB '/files/*' AND NOT data ->> 'portrait' GLOB '/static/*' AND NOT data ->> 'portrait' GLOB '/people/*'`,
    },
    {
      name: 'who never reads belongs to no group',
      run: `
        CREATE TEMP TABLE gone AS SELECT groupId, person FROM im_member WHERE person IN ('qln_file_transfer', 'qln_robot', 'admin');
        DELETE FROM im_member WHERE (groupId, person) IN (SELECT * FROM gone);
        UPDATE im_group SET changed = unixepoch() * 1000, data = json_set(data, '$.memberCount', (SELECT count(*) FROM im_member WHERE groupId = id))
        WHERE id IN (SELECT groupId FROM gone);
        DROP TABLE gone;`,
    },
  ])
  const { query } = store
  // Asked for with every message to a group.
  const members = new Map<string, Map<string, WireMember>>()
  let remembered = 0
  const remember = (id: string, known: Map<string, WireMember>) => {
    remembered += known.size
    if (remembered > mostRemembered) {
      members.clear()
      remembered = known.size
    }
    members.set(id, known)
  }

  const groups = {
    find(id: string): WireGroup | undefined {
      const row = query<{ data: string }>('SELECT data FROM im_group WHERE id = ?').get(id)
      return row && (JSON.parse(row.data) as WireGroup)
    },

    save(group: WireGroup): WireGroup {
      const now = Date.now()
      const saved = {
        ...group,
        updateDt: now,
        memberCount: query<{ n: number }>('SELECT count(*) n FROM im_member WHERE groupId = ?').get(group.target)!.n,
      }
      query('INSERT OR REPLACE INTO im_group VALUES (?, ?, ?)').run(group.target, JSON.stringify(saved), now)
      return saved
    },

    /** Its name stays for those who keep the conversation. */
    end(id: string) {
      query('DELETE FROM im_member WHERE groupId = ?').run(id)
      members.delete(id)
      groups.save(groups.find(id)!)
    },

    /** In the order in which they came. */
    members(id: string): Map<string, WireMember> {
      let known = members.get(id)
      if (!known) {
        const rows = query<{ data: string }>('SELECT data FROM im_member WHERE groupId = ?').all(id)
        const found = rows.map(row => JSON.parse(row.data) as WireMember).sort((a, b) => a.createDt - b.createDt)
        known = new Map(found.map(member => [member.memberId, member]))
        // What a failed transaction undoes must not stay remembered, nor groups that somebody made up.
        if (!store.sql.inTransaction && known.size) remember(id, known)
      }
      return known
    },

    /** Without reading all others, for whoever names groups at random. */
    has: (id: string, person: string) =>
      !!query('SELECT 1 FROM im_member WHERE groupId = ? AND person = ?').get(id, person),
    groupOf: (id: string): WireGroup => groups.find(id) ?? refuse(refusal.notFound),
    memberOf(id: string, person: string): WireMember {
      const known = members.get(id)?.get(person)
      if (known) return known
      const row = query<{ data: string }>('SELECT data FROM im_member WHERE groupId = ? AND person = ?').get(id, person)
      return row ? (JSON.parse(row.data) as WireMember) : refuse(refusal.notMember)
    },

    change(groupId: string, people: string[], fields: Partial<WireMember>) {
      query(
        'UPDATE im_member SET data = json_patch(data, ?) WHERE groupId = ? AND person IN (SELECT value FROM json_each(?))',
      ).run(JSON.stringify({ ...fields, updateDt: Date.now() }), groupId, JSON.stringify(people))
      members.delete(groupId)
    },

    /** Who isn't there yet; hundreds at once. */
    enter(groupId: string, people: string[], extra: string) {
      const now = Date.now()
      const blank: Omit<WireMember, 'memberId'> = {
        groupId,
        alias: '',
        extra,
        type: normal,
        createDt: now,
        updateDt: now,
      }
      query(`INSERT INTO im_member SELECT ?, value, json_set(?, '$.memberId', value) FROM json_each(?)`).run(
        groupId,
        JSON.stringify(blank),
        JSON.stringify(people),
      )
      members.delete(groupId)
    },
    drop(groupId: string, people: string[]) {
      query('DELETE FROM im_member WHERE groupId = ? AND person IN (SELECT value FROM json_each(?))').run(
        groupId,
        JSON.stringify(people),
      )
      members.delete(groupId)
    },

    /** Those of somebody that have changed since then. */
    of: (person: string, since = 0): WireGroup[] =>
      query<{ data: string }>(
        'SELECT g.data FROM im_member m JOIN im_group g ON g.id = m.groupId WHERE m.person = ? AND g.changed > ?',
      )
        .all(person, since)
        .map(row => JSON.parse(row.data) as WireGroup),
  }
  return groups
}

export type GroupStore = ReturnType<typeof openGroupStore>
