import { reload } from '~/app/frame/history'
import { relaunch } from '~/app/frame/pages'
import { lasting, storage } from '~/app/frame/storage'
import { dropDrafts } from './form/dropDrafts'
import { lastUser } from './session'

/** Whose session it is, and for which company. */
const keys = [storage.nameOf('userId'), storage.nameOf('OrganizingId')]
const before = new Map<string, string | null>()

const settle = async () => {
  const isOther = [...before].some(([key, value]) => localStorage.getItem(key) !== value)
  const user = before.get(keys[0])
  before.clear()
  if (!isOther) return
  // They have logged out themselves: what they had begun here isn't for the next one.
  if (user && JSON.stringify(lasting.get(lastUser)) !== user) dropDrafts()
  await relaunch('/pages/login/login')
  reload()
}

// Somebody logs out or changes company in another window: nothing of before may stay here, nor be sent to the wrong company.
addEventListener('storage', ({ key, oldValue }) => {
  if (!key || !keys.includes(key) || before.has(key)) return
  // A login writes them one by one.
  if (!before.size) setTimeout(settle, 2000)
  before.set(key, oldValue)
})

// The browser brings back a page that was left long ago, with the login that it had then.
addEventListener('pageshow', ({ persisted }) => {
  if (!persisted) return
  const token = storage.get('token')
  storage.readAnew()
  lasting.readAnew()
  if (storage.get('token') !== token) reload()
})
