import type { Say, WireOnline } from '~/model/im/wire'

interface Present {
  person: string
  platform: number
  hidden?: number
}

interface Parts<Device, Written> {
  devices: Map<string, Set<Device>>
  /** All colleagues. */
  friends(): readonly string[]
  tell(device: Device, frame: Written): void
  write(frame: Say): Written
}

/** So many states leave within a second: when everybody comes at once, all want to hear of all. What only one hears has to be written for them. */
const [most, eachOwn] = [200_000, 20]
const justGone = 60 * 60_000

/**
 * Who is here: colleagues hear of each other, once a second. A device that nobody looks at sleeps on, and hears what it
 * has missed when somebody does.
 */
export const openPresence = <Device extends Present, Written>({
  devices,
  friends,
  tell,
  write,
}: Parts<Device, Written>) => {
  const gone = new Map<string, { platform: number; lastSeen: number }>()
  const moved = new Set<string>()
  /** When the others were last told of somebody, the latest at the end. */
  const told = new Map<string, number>()
  /** Who has missed what was told since then. */
  const behind = new Map<Device, number>()
  let timer: NodeJS.Timeout | undefined

  const state = (person: string): WireOnline => {
    // A phone with the app and a tab is still one.
    const platforms = new Set([...(devices.get(person) ?? [])].map(({ platform }) => platform))
    const here = [...platforms].map(platform => ({ platform, state: 0, lastSeen: Date.now() }))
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
    const colleagues = [...devices].flatMap(([person, own]) =>
      isColleague(person) ? [...own].filter(device => !device.hidden && !behind.has(device)) : [],
    )
    const now = [...moved].slice(0, Math.ceil(most / (colleagues.length + 1)))
    for (const person of now) {
      moved.delete(person)
      told.delete(person)
      told.set(person, Date.now())
    }

    const ofColleagues = now.filter(isColleague)
    if (ofColleagues.length) {
      const text = frame(ofColleagues)
      for (const device of colleagues) tell(device, text)
    }

    const late = [...behind].filter(([{ hidden }]) => !hidden)
    if (late.length) {
      for (const [person, { lastSeen }] of gone) if (lastSeen < Date.now() - justGone) gone.delete(person)
      const known = [...devices.keys(), ...gone.keys()].filter(isColleague)
      let ofAll: Written | undefined
      const latest = [...told].reverse()
      let room = most
      for (const [device, since] of late) {
        if (room <= 0) break
        room--
        behind.delete(device)
        if (!isColleague(device.person)) continue
        if (!since) {
          tell(device, (ofAll ??= frame(known)))
          room -= known.length
          continue
        }
        const end = latest.findIndex(([, at]) => at < since)
        const missed = latest
          .slice(0, end < 0 ? undefined : end)
          .flatMap(([person]) => (isColleague(person) ? person : []))
        if (missed.length) tell(device, frame(missed))
        room -= missed.length * eachOwn
      }
    }
    if (moved.size || [...behind.keys()].some(({ hidden }) => !hidden)) soon()
  }
  const soon = () => {
    timer ??= setTimeout(round, 1000).unref()
  }

  return {
    state,
    came(device: Device) {
      gone.delete(device.person)
      moved.add(device.person)
      behind.set(device, 0)
      soon()
    },
    /** Somebody looks at it again. */
    woke(device: Device, since: number) {
      if (!behind.has(device)) behind.set(device, since)
      soon()
    },
    left(device: Device) {
      const { person, platform } = device
      behind.delete(device)
      gone.set(person, { platform, lastSeen: Date.now() })
      moved.add(person)
      soon()
    },
  }
}
