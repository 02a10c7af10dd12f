import type { Staff } from '../../core/people/staff'
import { type ConnectedPhones, Written } from '../phones/connectedPhones'
import { tellTogether } from '../phones/tellTogether'
import type { People } from './people'

interface Parts {
  staff: Staff
  people: People
  devices: ConnectedPhones
  /** Somebody is no colleague any more. */
  hasLeft(person: string): void
}

const mostInFrame = 1000

/** Who comes, leaves or changes their name: all phones hear of it, and whoever is locked out is cut off. */
export const openColleagueNews = ({ staff, people, devices, hasLeft }: Parts) => {
  let friendsTold = ''
  const tellChanged = tellTogether(changed => {
    const users = [...changed].flatMap(person => people.find(person) ?? [])
    const toldUsers = new Written({ say: 'users', users })
    const toldFriends = new Written({ say: 'friends', friends: people.colleagues() })
    const areOthers = String(toldFriends.text) !== friendsTold
    friendsTold = String(toldFriends.text)
    for (const [person, connected] of devices.all)
      for (const device of connected)
        if (people.isColleague(person)) {
          devices.tellInTurn(device, toldUsers)
          if (areOthers) devices.tellInTurn(device, toldFriends)
        } else if (changed.has(person)) {
          devices.tell(device, { say: 'users', users: users.filter(({ uid }) => uid === person) })
          devices.tell(device, { say: 'friends', friends: [] })
        }
  })

  /** The same for everybody who comes, until somebody changes. */
  let everybody: Written[] | undefined

  staff.onChange(userId => {
    const { imId, state } = staff.accounts.get(userId) ?? {}
    const wasColleague = !!imId && people.isColleague(imId)
    const [person, ...namesakes] = people.changed(userId)
    everybody = undefined
    if (!person) return
    if (state !== 'active') for (const device of devices.of(person)) devices.close(device, -3)
    // Who is only locked out keeps their groups.
    if (state === 'active' && wasColleague && !people.isColleague(person)) hasLeft(person)
    for (const one of [person, ...namesakes]) tellChanged(one)
  })

  return {
    /** The records of all colleagues, in frames. */
    everybody(): Written[] {
      if (everybody) return everybody
      const users = people.everybody()
      everybody = []
      for (let at = 0; at < users.length; at += mostInFrame)
        everybody.push(new Written({ say: 'users', users: users.slice(at, at + mostInFrame) }))
      return everybody
    },
  }
}
