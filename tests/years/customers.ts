import { expect } from 'vitest'
import { ownCustomApi } from '~/model/api'
import { getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

interface Customer {
  id: number
  name: string
  phone: string
  company: Company
  /** Who looks after them, also once they have left. */
  owner: Person
  /** From whom they were taken over, the last one at the end. */
  former: Person[]
  /** When their new owner got them, who hasn't changed them yet. */
  givenOn?: string
}
interface Book {
  town: Town
  customers: Customer[]
  deleted: { customer: Customer; by: Person; at: number }[]
  /** Whose end has been dealt with. */
  ended: Set<Place>
  /** How many each has ever taken over. */
  taken: Map<string, number>
}

const all = { pageSize: 500 }
const names = (list: { name: string }[]) => list.map(({ name }) => name).sort()
/** Until midnight they keep their customers, also when their last day had gone by: a manager may still take that back. */
const hasLeft = ({ town }: Book, { owner, company }: Customer) => !town.listedIn(owner).includes(company)
/** Whom a leaver has deleted within a month is somebody's again, unless they stand there with the same number. */
const settle = (book: Book) => {
  for (const { person, company, time } of book.town.ended(book.ended)) {
    const back = book.deleted.filter(
      ({ customer, by, at }) =>
        by === person &&
        customer.company === company &&
        at >= time - 30 * 86_400_000 &&
        !ownBy(book, customer.owner, company).some(({ phone }) => phone === customer.phone),
    )
    book.deleted = book.deleted.filter(it => !back.includes(it))
    book.customers.push(...back.map(({ customer }) => customer))
  }
  return book
}
const remove = async (who: Person, book: Book, customer: Customer) => {
  await book.town.need(who, () => ownCustomApi.delowncustom(customer.id), customer.company)
  book.customers.splice(book.customers.indexOf(customer), 1)
  // Earlier servers didn't write down when.
  book.deleted.push({ customer, by: who, at: book.town.world.isEarlier ? 0 : Date.now() })
}
const ownBy = ({ customers }: Book, who: Person, company: Company) =>
  customers.filter(customer => customer.owner === who && customer.company === company)
const waiting = (book: Book, company: Company) =>
  settle(book).customers.filter(customer => customer.company === company && hasLeft(book, customer))
const justTaken = (book: Book, company: Company) => {
  const first = dayAfter(getFormattedDate(), -30)
  return book.customers.filter(
    customer => customer.company === company && (customer.givenOn ?? '') >= first && !hasLeft(book, customer),
  )
}
const owners = (book: Book) =>
  book.town.staff().flatMap(({ person, company }) => (ownBy(book, person, company).length ? person : []))
const taker = (who: Person, company: Company) => `${who.id} ${company.id}`

/** Customers always have somebody: their owner, and after them whom a manager chooses; who comes back finds those that still wait. */
export const customers: Life<Book> = {
  begins: town => ({ town, customers: [], deleted: [], ended: new Set(), taken: new Map() }),
  acts: {
    'meets a customer': {
      often: 9,
      by: ({ town }) => town.staff().map(({ person }) => person),
      async does(who, book, dice) {
        const { town } = book
        const company = dice.pick(town.companiesOf(who))
        const number = dice.below(1_000_000)
        const [name, phone] = [`客户${number}`, `138000000${10 + (number % 10)}`]
        await town.need(who, () => ownCustomApi.addowncustom({ name, phone }), company)
        const { records } = await town.need(who, () => ownCustomApi.querycustom({ origin: 1, pageSize: 1 }), company)
        expect(records[0].name, 'the newest one stands first').toBe(name)
        book.customers.push({ id: Number(records[0].id), name, phone, company, owner: who, former: [] })
      },
    },
    'renames a customer, or loses one': {
      by: owners,
      async does(who, book, dice) {
        const customer = dice.pick(
          book.customers.filter(({ owner, company }) => owner === who && book.town.placeOf(who, company)),
        )
        const { id, phone, company } = customer
        if (dice.chance(30)) return remove(who, book, customer)
        const name = `${customer.name.slice(0, 20)}改`
        const form = { name, phone }
        await book.town.need(who, () => ownCustomApi.putowncustom(id, form), company)
        Object.assign(customer, { name, givenOn: undefined })
      },
    },
    'deletes their customers before they leave': {
      often: 6,
      by: book =>
        book.town.leavers().flatMap(({ person, company }) => (ownBy(book, person, company).length ? person : [])),
      async does(who, book, dice) {
        for (const { company } of book.town.leavers().filter(({ person }) => person === who))
          for (const customer of ownBy(book, who, company)) if (dice.chance(70)) await remove(who, book, customer)
      },
    },
    'hands over what leavers left': {
      often: 6,
      by: book => book.town.bosses.filter(boss => waiting(book, book.town.ledBy(boss)).length),
      async does(who, book, dice) {
        const { town, taken } = book
        const company = town.ledBy(who)
        const some = waiting(book, company).filter(() => dice.chance(60))
        const heir = dice.pick(dice.chance(80) ? town.members(company) : town.people)
        const { code } = await town.ask(
          who,
          () => ownCustomApi.addinheritcustom({ customIds: some.map(({ id }) => id), inheritUserId: heir.id }),
          company,
        )
        const isTaken = some.length > 0 && town.members(company).includes(heir)
        expect(code === 0, `${heir.name} takes over ${some.length}`).toBe(isTaken)
        if (!isTaken) return
        for (const customer of some) {
          customer.former.push(customer.owner)
          Object.assign(customer, { owner: heir, givenOn: getFormattedDate() })
        }
        taken.set(taker(heir, company), (taken.get(taker(heir, company)) ?? 0) + some.length)
      },
    },
    'gives to somebody else what went to the wrong one': {
      by: book => book.town.bosses.filter(boss => justTaken(book, book.town.ledBy(boss)).length),
      async does(who, book, dice) {
        const { town, taken } = book
        const company = town.ledBy(who)
        const customer = dice.pick(justTaken(book, company))
        const { owner, former } = customer
        const [before] = former.slice(-1)
        // Whoever has come back gets theirs back.
        const hasReturned = !!before && town.members(company).includes(before)
        const heir = hasReturned && dice.chance(70) ? before : dice.pick(town.members(company))
        const body = { customIds: [customer.id], inheritUserId: heir.id, again: [customer.id] }
        await town.need(who, () => ownCustomApi.addinheritcustom(body), company)
        if (heir === owner) return
        const takes = (person: Person, count: number) =>
          taken.set(taker(person, company), (taken.get(taker(person, company)) ?? 0) + count)
        if (before) takes(owner, -1)
        else former.push(owner)
        if (heir === before) former.pop()
        else takes(heir, 1)
        Object.assign(customer, { owner: heir, givenOn: getFormattedDate() })
      },
    },
  },

  async holds(book) {
    const { town, taken } = settle(book)
    for (const company of town.companies) {
      const read = (isOffice: number) =>
        town.need(company.boss, () => ownCustomApi.querycustom({ origin: 0, isOffice, ...all }), company)
      const left = await read(1)
      expect(names(left.records), `who waits in ${company.name}`).toEqual(names(waiting(book, company)))
      expect(names((await read(0)).records), `customers of ${company.name}`).toEqual(
        names(book.customers.filter(customer => customer.company === company)),
      )
    }
    const who = town.reader()
    for (const company of town.companiesOf(who)) {
      const own = ownBy(book, who, company)
      const { records } = await town.need(who, () => ownCustomApi.querycustom({ origin: 1, ...all }), company)
      expect(
        records.map(({ name, originalUserName }) => `${name} ${originalUserName ?? ''}`).sort(),
        `customers of ${who.name} in ${company.name}`,
      ).toEqual(own.map(({ name, former }) => `${name} ${former.at(-1)?.name ?? ''}`).sort())
      const { totalNumber } = await town.need(who, () => ownCustomApi.queryquantity({}), company)
      expect(totalNumber).toBe(own.length)
      expect(await town.need(who, () => ownCustomApi.queryowninheritquantity(), company)).toBe(
        taken.get(taker(who, company)) ?? 0,
      )
    }
  },
}
