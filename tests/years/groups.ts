import { expect } from 'vitest'
import { groupChatId } from '~/server/im/messages/chatIds'
import type { Life } from './life'
import type { Company, Town } from './town'
import type { Person } from './world'

interface Group {
  id: string
  owner: Person
  /** In the order in which they came. */
  members: Person[]
  /** Who has left which company since. */
  left: { person: Person; company: Company }[]
}
interface Book {
  town: Town
  groups: Group[]
  /** Up to which leaving the book has been brought. */
  seen: number
  seenNeverCame: number
}

const imId = ({ id }: Person) => `u${id}`
const come = (group: Group, more: Person[]) =>
  group.members.push(...more.sort((one, other) => (imId(one) < imId(other) ? -1 : 1)))

/** Who leaves their last company leaves every group; who leaves one of several, those that were its own, and those in which nobody works with them any more. */
const settle = (book: Book) => {
  const { town, groups } = book
  const gone = town.world.office.staff.left
    .find()
    .filter(({ id }) => id > book.seen)
    .map(({ id, userId, organizationId }) => ({
      id,
      person: town.people.find(person => person.id === userId)!,
      company: town.companies.find(company => company.id === organizationId)!,
    }))
    .sort((one, other) => one.id - other.id)
  const neverCame = town.neverCame.slice(book.seenNeverCame)
  if (!gone.length && !neverCame.length) return book
  book.seen = gone.at(-1)?.id ?? book.seen
  book.seenNeverCame = town.neverCame.length
  const works = new Map<Person, Company[]>(town.people.map(person => [person, [...town.listedIn(person)]]))
  const all = [...gone, ...neverCame]
  for (const { person, company } of all) if (!works.get(person)!.includes(company)) works.get(person)!.push(company)
  for (const { person, company } of all) {
    const stays = works.get(person)!.filter(other => other !== company)
    works.set(person, stays)
    for (const group of groups) {
      const others = group.members.filter(member => member !== person)
      if (others.length === group.members.length) continue
      const isOwn = group.owner === person
      const whose = (home: Company) => others.map(other => works.get(other)!.includes(home))
      const shared = town.companies.filter(home => whose(home).every(Boolean))
      const homes = shared.length || isOwn ? shared : town.companies.filter(home => whose(home).some(Boolean))
      const left = [...group.left, { person, company }]
      // The office forgets who never came.
      if (!neverCame.some(place => place.person === person && place.company === company)) group.left = left
      const hasLeft = left.some(it => it.person === person && homes.includes(it.company))
      if (stays.length && (!hasLeft || homes.some(home => stays.includes(home)))) continue
      group.members = others
      if (isOwn) group.owner = others.find(town.isHere) ?? others[0]
    }
  }
  return book
}

/** Who is in which chat, against who works where. */
export const groups: Life<Book> = {
  begins: town => ({
    town,
    groups: [],
    seen: Math.max(0, ...town.world.office.staff.left.ids({})),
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
        const group: Group = { id, owner: who, members: [who], left: [] }
        come(group, others)
        book.groups.push(group)
      },
    },
  },
  holds(book) {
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
    return Promise.resolve()
  },
}
