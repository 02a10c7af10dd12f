import { refusal, type WireGroup, type WireMember } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import { refuse } from '../phones/refusedRequest'

const normal = 0
export const manager = 1
export const owner = 2
export const muted = 3
export const allowed = 5

export const openGroups = (store: Store) => {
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
        // What a failed transaction undoes must not stay remembered.
        if (!store.sql.inTransaction) members.set(id, known)
      }
      return known
    },

    groupOf: (id: string): WireGroup => groups.find(id) ?? refuse(refusal.notFound),
    memberOf: (id: string, person: string): WireMember => groups.members(id).get(person) ?? refuse(refusal.notMember),

    put(groupId: string, memberId: string, fields: Partial<WireMember> = {}): WireMember {
      const now = Date.now()
      const row = query<{ data: string }>('SELECT data FROM im_member WHERE groupId = ? AND person = ?').get(
        groupId,
        memberId,
      )
      const before = row && (JSON.parse(row.data) as WireMember)
      const member: WireMember = {
        groupId,
        memberId,
        alias: '',
        extra: '',
        type: normal,
        createDt: now,
        ...before,
        ...fields,
        updateDt: now,
      }
      query('INSERT OR REPLACE INTO im_member VALUES (?, ?, ?)').run(groupId, memberId, JSON.stringify(member))
      members.delete(groupId)
      return member
    },

    drop(groupId: string, memberId: string) {
      query('DELETE FROM im_member WHERE groupId = ? AND person = ?').run(groupId, memberId)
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

export type Groups = ReturnType<typeof openGroups>
