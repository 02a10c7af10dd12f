import type { AddressInfo } from 'node:net'
import { expect } from 'vitest'
import type { WireConversation } from '~/model/im/wire'
import { readMoment } from '~/model/rules/dates'
import { groupChatId } from '~/server/im/messages/chatIds'
import { type Line, openLine } from '~/tests/line'
import { dayAfter } from './hours'
import type { Life } from './life'
import type { Company, Town } from './town'
import type { Person } from './world'

interface Group {
  id: string
  owner: Person
  /** In the order in which they came. */
  members: Person[]
  came: Map<Person, number>
  /** Who has left which company since they came. */
  left: { person: Person; company: Company }[]
  /** What was said there, and who was there to hear it. */
  said: { text: string; by: Person; to: Person[] }[]
  /** How much of it each has read. */
  read: Map<Person, number>
}
interface Book {
  town: Town
  groups: Group[]
  /** Which leavings the book knows. */
  seen: Set<number>
  seenNeverCame: number
}

const imId = ({ id }: Person) => `u${id}`
const come = (group: Group, more: Person[]) => {
  group.members.push(...more.sort((one, other) => (imId(one) < imId(other) ? -1 : 1)))
  for (const person of more) group.came.set(person, Date.now())
  group.left = group.left.filter(({ person }) => !more.includes(person))
}
const go = (group: Group, person: Person, { isHere }: Town) => {
  group.members = group.members.filter(member => member !== person)
  if (group.owner === person) group.owner = group.members.find(isHere) ?? group.members[0]
}

/** Somebody's phone, for as long as they do one thing. A new one is told all conversations. */
const onPhone = <T>(
  { world }: Town,
  { id }: Person,
  does: (line: Line, chats: Promise<WireConversation[]>) => Promise<T>,
  { isNew = false } = {},
) =>
  world.inside(async ({ office, app }) => {
    if (!app.server.listening) await app.listen({ port: 0, host: '127.0.0.1' })
    const told: WireConversation[] = []
    let isTold = (_: WireConversation[]) => {}
    const chats = new Promise<WireConversation[]>(resolve => void (isTold = resolve))
    const line = await openLine(`http://127.0.0.1:${(app.server.address() as AddressInfo).port}`, said => {
      if (said.say !== 'chats') return
      told.push(...said.chats)
      if (!said.rest) isTold(told)
    })
    const phone = { clientId: `years${id}`, platform: 2 }
    const token = office.im.tokens.issue(id, phone.clientId, phone.platform)
    const known = isNew ? { position: 0, records: 0 } : { position: Date.now() * 1000, records: Date.now() }
    try {
      await line.ask('hello', { ...phone, ...known, token, keepsFriends: !isNew })
      return await does(line, chats)
    } finally {
      line.close()
      await line.closed
    }
  })
const chatOf = ({ id }: Group) => ({ type: 1, target: id, line: 0 })

/** Who leaves their last company leaves every group; who leaves one of several, those that were its own, and those in which nobody works with them any more. */
const settle = (book: Book) => {
  const { town, groups } = book
  const gone = town.world.office.staff.left
    .find()
    // Until midnight it may have been a slip.
    .filter(({ id, heldUntil }) => !book.seen.has(id) && !heldUntil)
    .map(({ id, userId, organizationId, time, lastDay }) => ({
      id,
      time,
      // Papers are carried out until shortly after midnight, those that let people in first.
      until: lastDay ? Math.max(time, readMoment(dayAfter(lastDay)).getTime()) + 60_000 : time,
      person: town.people.find(person => person.id === userId)!,
      company: town.companies.find(company => company.id === organizationId)!,
    }))
    .sort((one, other) => one.id - other.id)
  const neverCame = town.neverCame.slice(book.seenNeverCame)
  if (!gone.length && !neverCame.length) return book
  for (const { id } of gone) book.seen.add(id)
  book.seenNeverCame = town.neverCame.length
  const works = new Map<Person, Company[]>(town.people.map(person => [person, [...town.listedIn(person)]]))
  const all = [
    ...gone.map(place => ({ ...place, joined: 0 })),
    ...neverCame.map(place => ({ ...place, time: Infinity, until: Infinity })),
  ]
  /** When somebody left. */
  const workedAt = (person: Person, company: Company, until: number) =>
    works.get(person)!.includes(company) &&
    (town.world.office.staff.membership(person.id, company.id)?.joined ?? 0) <= until
  for (const { person, company } of all) if (!works.get(person)!.includes(company)) works.get(person)!.push(company)
  for (const { person, company, time, until, joined } of all) {
    const stays = works.get(person)!.filter(other => other !== company)
    works.set(person, stays)
    /** Also where they begin soon. */
    const there = [...stays, ...town.coming.flatMap(it => (it.person === person ? it.company : []))]
    for (const group of groups) {
      const others = group.members.filter(member => member !== person)
      if (others.length === group.members.length) continue
      const isOwn = group.owner === person
      const whose = (home: Company) => others.map(other => workedAt(other, home, until))
      const shared = town.companies.filter(home => whose(home).every(Boolean))
      const homes = shared.length || isOwn ? shared : town.companies.filter(home => whose(home).some(Boolean))
      // Whom colleagues elsewhere ask in on the last day is their guest.
      const left = time < group.came.get(person)! ? group.left : [...group.left, { person, company }]
      // The office forgets who never came.
      if (!neverCame.some(place => place.person === person && place.company === company)) group.left = left
      const hasLeft = left.some(it => it.person === person && homes.includes(it.company))
      // By a slip they were let in where they were a guest.
      const isGuest = group.came.get(person)! < joined
      if (there.length && (isGuest || !hasLeft || homes.some(home => there.includes(home)))) continue
      go(group, person, town)
    }
  }
  return book
}

const groupsOf = ({ groups }: Book, who: Person) => groups.filter(({ members }) => members.includes(who))
const inGroups = (book: Book) => {
  const { town } = settle(book)
  return town.people.filter(
    person => town.isHere(person) && town.companiesOf(person).length && groupsOf(book, person).length,
  )
}

/** Who is in which chat, against who works where, and what they read there. */
export const groups: Life<Book> = {
  begins: town => ({
    town,
    groups: [],
    seen: new Set(town.world.office.staff.left.ids({})),
    seenNeverCame: 0,
  }),
  acts: {
    'founds a chat group': {
      often: 6,
      by: ({ town }) => town.staff().map(({ person }) => person),
      async does(who, book, dice) {
        const { town } = settle(book)
        // Some are for one company alone.
        const company = dice.chance(60) && dice.pick(town.companiesOf(who))
        const all = company ? town.members(company) : town.people.filter(person => town.companiesOf(person).length)
        const others = all.filter(person => person !== who && dice.chance(15))
        if (!others.length) return
        const id = `years${book.groups.length}`
        await town.world.inside(({ office: { im, store } }) =>
          store.atomic(() => {
            im.groupStore.enter(id, [who, ...others].map(imId), '')
            im.groupStore.change(id, [imId(who)], { type: 2, createDt: Date.now() - 1 })
            im.groupStore.save({ target: id, name: id, owner: imId(who) } as never)
            im.enter([who, ...others].map(imId), groupChatId(id))
          }),
        )
        const came = new Map([[who, Date.now() - 1]])
        const group: Group = { id, owner: who, members: [who], came, left: [], said: [], read: new Map() }
        come(group, others)
        book.groups.push(group)
      },
    },
    'says something in a group': {
      often: 9,
      by: book => inGroups(book),
      async does(who, book, dice) {
        const group = dice.pick(groupsOf(book, who))
        const text = `第${group.said.length}句`
        const content = { type: 1, searchableContent: text }
        await onPhone(book.town, who, line =>
          line.ask('send', { key: `${group.id} ${text}`, conversation: chatOf(group), content }),
        )
        group.said.push({ text, by: who, to: [...group.members] })
      },
    },
    'reads what was said': {
      often: 6,
      by: book => inGroups(book),
      async does(who, book, dice) {
        const group = dice.pick(groupsOf(book, who))
        await onPhone(book.town, who, line => line.ask('read', { conversation: chatOf(group), time: Date.now() }))
        group.read.set(who, group.said.length)
        // What is said within the same moment counts as read, too.
        await book.town.world.wait(1)
      },
    },
    'asks colleagues into a group, also such as have left it': {
      often: 6,
      by: book => inGroups(book),
      async does(who, book, dice) {
        const group = dice.pick(groupsOf(book, who))
        const { town } = book
        const more = town.people.filter(
          person => town.listedIn(person).length && !group.members.includes(person) && dice.chance(5),
        )
        if (!more.length) return
        await onPhone(town, who, line => line.ask('addMembers', { groupId: group.id, members: more.map(imId) }))
        come(group, more)
      },
    },
    'leaves a group, sends somebody away, or hands it on': {
      often: 4,
      by: book => inGroups(book),
      async does(who, book, dice) {
        const { town } = book
        const group = dice.pick(groupsOf(book, who))
        const { id: groupId, owner, members } = group
        const other = dice.pick(members)
        if (other === who || owner !== who) {
          await onPhone(town, who, line => line.ask('quitGroup', { groupId }))
          return go(group, who, town)
        }
        if (dice.chance(50)) {
          await onPhone(town, who, line => line.ask('removeMembers', { groupId, members: [imId(other)] }))
          return go(group, other, town)
        }
        await onPhone(town, who, line => line.ask('transferGroup', { groupId, owner: imId(other) }))
        group.owner = other
      },
    },
  },
  // Before whoever has left says yes to somebody else.
  always: book => Promise.resolve(settle(book)),

  async holds(book) {
    const { town, groups } = settle(book)
    const { groupStore } = town.world.office.im
    for (const { id, owner, members } of groups) {
      const there = [...groupStore.members(id).values()]
      const nameOf = (uid: string) => town.people.find(person => imId(person) === uid)!.name
      expect(there.map(({ memberId }) => nameOf(memberId)).sort(), `who is in ${id}`).toEqual(
        members.map(({ name }) => name).sort(),
      )
      expect(
        there.filter(({ type }) => type === 2).map(({ memberId }) => nameOf(memberId)),
        `whose ${id} is`,
      ).toEqual(members.length ? [owner.name] : [])
    }
    const who = town.reader()
    const heard = groups.filter(({ said }) => said.some(({ to }) => to.includes(who)))
    const readsAll = async (line: Line, chats: Promise<WireConversation[]>) => {
      const all = await chats
      for (const group of heard) {
        const { messages } = await line.ask('history', { conversation: chatOf(group), before: '0', count: 200 })
        const own = group.said.filter(({ to }) => to.includes(who))
        expect(
          messages.flatMap(({ content }) => (content.type === 1 ? content.searchableContent : [])).reverse(),
          `what ${who.name} reads in ${group.id}`,
        ).toEqual(own.map(({ text }) => text))
        const news = group.said.slice(group.read.get(who) ?? 0).filter(it => own.includes(it) && it.by !== who)
        expect(
          all.find(({ conversation }) => conversation.target === group.id)?.unread.unread,
          `what ${who.name} hasn't read in ${group.id}`,
        ).toBe(news.length)
      }
    }
    await onPhone(town, who, readsAll, { isNew: true })
  },
}
