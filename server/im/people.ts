import { adminId, fileTransferId, robotId, type WireUser } from '~/model/im/wire'
import type { Store } from '../core/database'
import type { Account, Staff } from '../core/staff'
import type { Stored } from '../core/records'

const fixed = (uid: string, displayName: string, portrait: string): WireUser => ({
  uid,
  name: uid,
  displayName,
  portrait,
  gender: 0,
  mobile: '',
  email: '',
  extra: '',
  type: 1,
  deleted: 0,
  updateDt: 1,
})

const servants = [
  fixed(fileTransferId, '文件传输助手', '/static/entranceIcon/datacenter.png'),
  fixed(robotId, '智能助手', '/static/other/deepseek.png'),
  fixed(adminId, '系统通知', '/static/entranceIcon/xxtongzhi.png'),
]

/** Whom the message service knows: the office's accounts and a few of its own. */
export const openPeople = (store: Store, staff: Staff) => {
  store.steps([{ name: 'im people', run: 'CREATE TABLE im_person (uid TEXT PRIMARY KEY, changed INTEGER NOT NULL) WITHOUT ROWID;' }])
  const { query } = store

  const show = (account: Stored<Account>, changed: number): WireUser => ({
    uid: account.imId,
    name: account.mobile,
    displayName: account.name,
    portrait: account.avatar,
    gender: 0,
    mobile: account.mobile,
    email: '',
    extra: '',
    type: 0,
    deleted: account.state === 'left' ? 1 : 0,
    updateDt: changed,
  })
  const changes = () => new Map(query<{ uid: string; changed: number }>('SELECT * FROM im_person').all().map(row => [row.uid, row.changed]))

  /** Colleagues are friends of each other; asked for at every login, so remembered until somebody changes. */
  let colleagues: Set<string> | undefined

  return {
    changed(userId: number) {
      const account = staff.accounts.get(userId)
      colleagues = undefined
      if (account) query('INSERT OR REPLACE INTO im_person VALUES (?, ?)').run(account.imId, Date.now())
      return account?.imId
    },

    find(uid: string): WireUser | undefined {
      const servant = servants.find(it => it.uid === uid)
      const account = servant ? undefined : staff.accounts.first({ imId: uid })
      return servant ?? (account && show(account, query<{ changed: number }>('SELECT changed FROM im_person WHERE uid = ?').get(uid)?.changed ?? 1))
    },

    /** Records that changed since then. */
    since(time: number): WireUser[] {
      const changed = changes()
      const accounts = time ? [...changed].filter(([, at]) => at > time).map(([uid]) => staff.accounts.first({ imId: uid })) : staff.accounts.find()
      return [...(time ? [] : servants), ...accounts.flatMap(account => (account ? [show(account, changed.get(account.imId) ?? 1)] : []))]
    },

    friends(uid: string): string[] {
      colleagues ??= new Set(
        query<{ uid: string }>(
          `SELECT DISTINCT a.data ->> 'imId' uid FROM record m JOIN record a ON a.id = m.data ->> 'userId'
           WHERE m.kind = 'membership' AND a.data ->> 'state' = 'active'`,
        )
          .all()
          .map(row => row.uid),
      )
      return colleagues.has(uid) ? [...colleagues].filter(other => other !== uid) : []
    },

    search: (word: string, page: number): WireUser[] =>
      staff.accounts
        .find()
        .filter(account => account.state === 'active' && (account.name.includes(word) || account.mobile.includes(word)))
        .slice(page * 20, page * 20 + 20)
        .map(account => show(account, 1)),
  }
}

export type People = ReturnType<typeof openPeople>
