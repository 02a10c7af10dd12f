import type { WireUser } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import { versionOf } from '../../core/data/derivedCache'
import type { Staff } from '../../core/people/staff'
import { type ConnectedPhones, Written } from '../phones/connectedPhones'
import { tellTogether } from '../phones/tellTogether'
import type { People } from './people'

interface Parts {
  store: Store
  staff: Staff
  people: People
  devices: ConnectedPhones
}

const mostInFrame = 1000
/** So many may have changed since the records of all were written: these follow in a frame of their own. */
const mostLater = 300

/** Who comes, leaves or changes their name: all phones hear of it, and whoever is locked out is cut off. */
export const openColleagueNews = ({ store, staff, people, devices }: Parts) => {
  const framesOf = (users: WireUser[]) => {
    const frames: Written[] = []
    for (let at = 0; at < users.length; at += mostInFrame)
      frames.push(new Written({ say: 'users', users: users.slice(at, at + mostInFrame) }))
    return frames
  }
  /** On a first morning everybody who comes changes the list, and nobody waits until it is written anew. */
  let written: { version: number | undefined; frames: Written[] } | undefined
  const later = new Set<string>()

  let friendsTold = ''
  const tellChanged = tellTogether(store, changed => {
    const friends = people.friends()
    devices.tellEach(friends, { say: 'users', users: [...changed].flatMap(person => people.find(person) ?? []) })
    if (friendsTold === String(friends)) return
    friendsTold = String(friends)
    devices.tellEach(friends, { say: 'friends', friends })
  })

  staff.onChange(userId => {
    const changed = people.changed(userId)
    for (const person of changed) later.add(person)
    const { imId, state } = staff.accounts.get(userId) ?? {}
    store.after(() => {
      for (const device of devices.of(imId ?? ''))
        if (state !== 'active') devices.close(device, -3)
        else if (device.isStranger === staff.worksHere(userId)) {
          devices.tell(device, { say: 'changed', what: ['me'] })
          // It comes again, and gets the messages that are theirs now.
          devices.close(device)
        }
      changed.forEach(tellChanged)
    })
  })

  return {
    /** The records of all colleagues, in frames: the same for everybody who comes. */
    everybody() {
      const version = versionOf(staff.organizations, staff.departments)
      if (!written || written.version !== version || later.size > mostLater) {
        later.clear()
        written = { version, frames: framesOf(people.everybody()) }
      }
      return [...written.frames, ...framesOf([...later].flatMap(person => people.find(person) ?? []))]
    },
  }
}
