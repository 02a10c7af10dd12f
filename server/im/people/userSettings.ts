import { UserSettingScope } from '~/model/im/constants'
import type { WireSetting } from '~/model/im/wire'
import type { Store } from '../../core/data/database'

/** Every hello of a device brings all of them: some thousand marks of chats, and dozens of the longest drafts. */
const mostLetters = 1_000_000
const lengthOf = ({ key, value }: Pick<WireSetting, 'key' | 'value'>) =>
  value === '' ? 0 : key.length + value.length + 50

/** What people have set for themselves, the same on all their devices. */
export const openUserSettings = (store: Store) => {
  store.steps([
    {
      name: 'im settings',
      run: `CREATE TABLE im_setting (person TEXT NOT NULL, scope INTEGER NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (person, scope, key)) WITHOUT ROWID;`,
    },
  ])
  const { query } = store
  const letters = new Map<string, number>()
  // Counted anew: what was written twice at once counts double.
  setInterval(() => letters.clear(), 3_600_000).unref()

  const settings = {
    /** Counts a setting that is about to be written. */
    hasRoom(person: string, { scope, key, value }: WireSetting): boolean {
      const before = letters.get(person) ?? settings.of(person).reduce((sum, other) => sum + lengthOf(other), 0)
      const after = before + lengthOf({ key, value }) - lengthOf({ key, value: settings.value(person, scope, key) })
      const fits = after <= Math.max(before, mostLetters)
      letters.set(person, fits ? after : before)
      return fits
    },
    of: (person: string) => query<WireSetting>('SELECT scope, key, value FROM im_setting WHERE person = ?').all(person),
    put(person: string, { scope, key, value }: WireSetting) {
      if (value === '')
        query('DELETE FROM im_setting WHERE person = ? AND scope = ? AND key = ?').run(person, scope, key)
      else query('INSERT OR REPLACE INTO im_setting VALUES (?, ?, ?, ?)').run(person, scope, key, value)
    },
    value: (person: string, scope: number, key = '') =>
      query<{ value: string }>('SELECT value FROM im_setting WHERE person = ? AND scope = ? AND key = ?').get(
        person,
        scope,
        key,
      )?.value ?? '',
    /** Whether others hear how far somebody has read. */
    showsReads: (person: string) =>
      query<{ value: string }>(
        `SELECT value FROM im_setting WHERE person = ? AND scope = ${UserSettingScope.DisableReceipt} AND key = ''`,
      ).get(person)?.value !== '1',
  }
  return settings
}

export type UserSettings = ReturnType<typeof openUserSettings>
