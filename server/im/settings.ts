import { UserSettingScope } from '~/model/im/constants'
import type { WireSetting } from '~/model/im/wire'
import type { Store } from '../core/database'

/** What people have set for themselves, the same on all their devices. */
export const openSettings = (store: Store) => {
  store.steps([
    {
      name: 'im settings',
      run: `CREATE TABLE im_setting (person TEXT NOT NULL, scope INTEGER NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (person, scope, key)) WITHOUT ROWID;`,
    },
  ])
  const { query } = store
  return {
    of: (person: string) => query<WireSetting>('SELECT scope, key, value FROM im_setting WHERE person = ?').all(person),
    put(person: string, { scope, key, value }: WireSetting) {
      if (value === '') query('DELETE FROM im_setting WHERE person = ? AND scope = ? AND key = ?').run(person, scope, key)
      else query('INSERT OR REPLACE INTO im_setting VALUES (?, ?, ?, ?)').run(person, scope, key, value)
    },
    value: (person: string, scope: number, key = '') =>
      query<{ value: string }>('SELECT value FROM im_setting WHERE person = ? AND scope = ? AND key = ?').get(person, scope, key)?.value ?? '',
    /** Whether others hear how far somebody has read. */
    showsReads: (person: string) =>
      query<{ value: string }>(`SELECT value FROM im_setting WHERE person = ? AND scope = ${UserSettingScope.DisableReceipt} AND key = ''`).get(person)?.value !== '1',
  }
}

export type OwnSettings = ReturnType<typeof openSettings>
