import type { Say, WireOnline } from '~/model/im/wire'

interface Present {
  person: string
  platform: number
  /** Strangers and others whose state this device wants, until then. */
  watched: Map<string, number>
}

interface Parts<Device, Written> {
  devices: Map<string, Set<Device>>
  /** All colleagues. */
  friends(): readonly string[]
  tell(device: Device, frame: Written): void
  write(frame: Say): Written
}

/** So many states leave within a second: when everybody comes at once, all want to hear of all. */
const most = 200_000
const justGone = 60 * 60_000

/** Who is here: colleagues hear of each other, once a second; anybody else of those whom they watch. */
export const openPresence = <Device extends Present, Written>({
  devices,
  friends,
  tell,
  write,
}: Parts<Device, Written>) => {
  const gone = new Map<string, { platform: number; lastSeen: number }>()
  const moved = new Set<string>()
  const newcomers = new Set<Device>()
  let timer: NodeJS.Timeout | undefined

  const state = (person: string): WireOnline => {
    const here = [...(devices.get(person) ?? [])].map(({ platform }) => ({ platform, state: 0, lastSeen: Date.now() }))
    const left = gone.get(person)
    return {
      userId: person,
      customState: 0,
      customText: '',
      states: here.length || !left ? here : [{ ...left, state: 1 }],
    }
  }
  const frame = (people: string[]) => write({ say: 'online', states: people.map(state) })

  const round = () => {
    timer = undefined
    const everybody = new Set(friends())
    const isColleague = (person: string) => everybody.has(person)
    for (const device of newcomers) if (!isColleague(device.person)) newcomers.delete(device)
    const all = [...devices.values()].flatMap(own => [...own]).filter(device => !newcomers.has(device))
    const colleagues = all.filter(({ person }) => isColleague(person))
    const now = [...moved].slice(0, Math.ceil(most / (colleagues.length + 1)))
    for (const person of now) moved.delete(person)

    const ofColleagues = now.filter(isColleague)
    if (ofColleagues.length) {
      const text = frame(ofColleagues)
      for (const device of colleagues) tell(device, text)
    }
    for (const device of all) {
      if (!device.watched.size) continue
      const seen = now.filter(
        person => device.watched.get(person)! > Date.now() && !(isColleague(person) && isColleague(device.person)),
      )
      if (seen.length) tell(device, frame(seen))
    }

    if (newcomers.size) {
      for (const [person, { lastSeen }] of gone) if (lastSeen < Date.now() - justGone) gone.delete(person)
      const known = [...devices.keys(), ...gone.keys()].filter(isColleague)
      const text = frame(known)
      for (const device of [...newcomers].slice(0, Math.ceil(most / (known.length + 1)))) {
        newcomers.delete(device)
        tell(device, text)
      }
    }
    if (moved.size || newcomers.size) soon()
  }
  const soon = () => {
    timer ??= setTimeout(round, 1000).unref()
  }

  return {
    state,
    came(device: Device) {
      gone.delete(device.person)
      moved.add(device.person)
      newcomers.add(device)
      soon()
    },
    left({ person, platform }: Device) {
      gone.set(person, { platform, lastSeen: Date.now() })
      moved.add(person)
      soon()
    },
  }
}
