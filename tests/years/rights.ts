import { expect } from 'vitest'
import { noticeApi, roleManagerApi, userApi } from '~/model/api'
import type { Dice, Life } from './life'
import type { Company, Department, Place, Town } from './town'
import type { Person } from './world'

/** Heads a department until they move elsewhere; who comes back doesn't head it again. */
interface Head {
  place: Place
  department: Department
  since: Place['departments'][number]
}
interface Request {
  who: Place
  department: Department
  /** It ends with the next move, whichever way that comes. */
  moves: number
}
interface Book {
  town: Town
  heads: Head[]
  requests: Request[]
  functions: Map<string, Set<Place>>
}

const codes = [
  'ROLE_GOVERNING_MANAGER',
  'ROLE_REPORT_MANAGER',
  'ROLE_GENERAL_MANAGER',
  'ROLE_PERSONNEL_MANAGER',
  'ROLE_ORGANIZATION_MANAGER',
]
const all: object = { pageSize: 500 }
const movesOf = ({ departments }: Place, { today }: Town) => departments.filter(({ from }) => from <= today()).length
const isHere = ({ town }: Book, { person, company }: Place, place = town.placeOf(person, company)) =>
  !!place && town.isHere(person)
const stands = ({ town }: Book, place: Place) => town.placeOf(place.person, place.company) === place

const headsOf = (book: Book, department: Department) =>
  book.heads.filter(({ place, since, ...it }) => {
    const stays = place.departments
      .slice(place.departments.indexOf(since))
      .every(({ from, id }) => from > book.town.today() || id === department.id)
    return it.department === department && stands(book, place) && place.departments.includes(since) && stays
  })
const open = (book: Book) =>
  book.requests.filter(
    it =>
      stands(book, it.who) && book.town.departments.includes(it.department) && movesOf(it.who, book.town) === it.moves,
  )
/** Where the only head was locked out since, the managers are asked in the morning. */
const answerable = (book: Book) =>
  open(book).filter(({ department }) => headsOf(book, department).every(({ place }) => book.town.isHere(place.person)))
/** The card that asks somebody. */
const cardOf = async ({ town }: Book, who: Person, name: string, company: Company) => {
  const { records } = await town.need(who, () => noticeApi.querynoticelist({ ...all, typeCode: 'NOTICE' }), company)
  return records.find(
    notice => notice.name === name && (JSON.parse(notice.paramsJSON) as { status?: number }).status === 0,
  )
}
/** With the heads, or with the managers who stood in for them when it was asked: in the morning all read it who may answer. */
const askedFor = async (book: Book, { who, department }: Request) => {
  const { town } = book
  const { company } = department
  const name = `${who.person.name}申请加入${department.name}`
  const heads = headsOf(book, department).map(({ place }) => place.person)
  for (const person of [...heads, ...town.people.filter(it => town.manages(it, company))]) {
    const card = town.isHere(person) && (await cardOf(book, person, name, company))
    if (card) return { person, card }
  }
  return expect.unreachable(`nobody who may answer reads that ${name}`)
}
const somebodyIn = (book: Book, company: Company, dice: Dice) =>
  dice.pick(book.town.colleagues(company).filter(({ person }) => person !== company.boss))

/** Who has a function, in the order in which they got it. */
const holdersOf = ({ town, functions }: Book, code: string, company: Company) => {
  const key = `${code} ${company.id}`
  const found =
    functions.get(key) ??
    new Set(
      town.world.office.staff.memberships
        .find({ organizationId: company.id })
        .filter(({ roles }) => roles.includes(code))
        .flatMap(({ userId }) => town.colleagues(company).filter(({ person }) => person.id === userId)),
    )
  functions.set(key, found)
  return found
}
const seenOf = (book: Book, holders: Set<Place>) =>
  [...holders].filter(place => isHere(book, place) && stands(book, place)).map(({ person }) => person.id)

/** Who may do what in a company: its functions, the heads of its departments, and what these are asked. */
export const rights: Life<Book> = {
  begins(town) {
    const places = town.world.office.staff.memberships.find().filter(({ heads }) => heads?.length)
    const heads = places.flatMap(({ userId, organizationId, heads = [] }) => {
      const place = town.places.find(({ person, company }) => person.id === userId && company.id === organizationId)
      return place
        ? heads.map(id => ({
            place,
            department: town.departments.find(department => department.id === id)!,
            since: place.departments[0],
          }))
        : []
    })
    return { town, heads, requests: [], functions: new Map() }
  },
  acts: {
    'gives a function, while a colleague gives it, too': {
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const company = book.town.ledBy(who)
        const [code, one, other] = [dice.pick(codes), somebodyIn(book, company, dice), somebodyIn(book, company, dice)]
        const holders = holdersOf(book, code, company)
        const seen = seenOf(book, holders)
        for (const { person } of [one, other])
          await book.town.need(
            who,
            () => roleManagerApi.addrole({ code, userIds: [...new Set([...seen, person.id])], seen }),
            company,
          )
        holders.add(one).add(other)
      },
    },
    'takes a function back': {
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const company = book.town.ledBy(who)
        const code = dice.pick(codes)
        const holders = holdersOf(book, code, company)
        const seen = seenOf(book, holders)
        const others = seen.filter(id => id !== who.id)
        if (!others.length) return
        const gone = dice.pick(others)
        const userIds = seen.filter(id => id !== gone)
        if (userIds.length) await book.town.need(who, () => roleManagerApi.addrole({ code, userIds, seen }), company)
        else await book.town.need(who, () => roleManagerApi.delrole(code), company)
        for (const place of holders) if (place.person.id === gone || !userIds.length) holders.delete(place)
      },
    },
    'asks somebody into a department': {
      by: ({ town }) =>
        town.companies.filter(it => town.departments.some(({ company }) => company === it)).map(({ boss }) => boss),
      async does(who, book, dice) {
        const { town } = book
        const company = town.ledBy(who)
        const [department, place] = [
          dice.pick(town.departments.filter(it => it.company === company)),
          somebodyIn(book, company, dice),
        ]
        await town.need(
          who,
          () => userApi.joindepartment({ departmentId: department.id, userIds: [place.person.id] }),
          company,
        )
        if (town.departmentOf(place) === department) return
        const card = await cardOf(book, place.person, `${who.name}邀请您加入${department.name}`, company)
        expect(card, `${place.person.name} reads that they are asked`).toBeTruthy()
        if (dice.chance(30)) return town.need(place.person, () => userApi.refusedepartment(card!.id), company)
        await town.need(place.person, () => userApi.passdepartment(card!.id), company)
        town.move(place, town.today(), department)
      },
    },
    'proposes a head': {
      by: ({ town }) =>
        town.companies
          .filter(company => town.colleagues(company).length > 1 && town.departments.some(it => it.company === company))
          .map(({ boss }) => boss),
      async does(who, book, dice) {
        const company = book.town.ledBy(who)
        const [department, place] = [
          dice.pick(book.town.departments.filter(it => it.company === company)),
          somebodyIn(book, company, dice),
        ]
        const isAlready = headsOf(book, department).some(it => it.place === place)
        const { code, msg } = await book.town.ask(
          who,
          () => userApi.setdepartmenthead({ departmentId: department.id, headUserId: place.person.id }),
          company,
        )
        expect(!!code, msg).toBe(isAlready)
        if (code) return
        const card = await cardOf(book, place.person, `您被邀请担任${department.name}负责人`, company)
        expect(card, `${place.person.name} reads that they are asked`).toBeTruthy()
        if (dice.chance(30)) return book.town.need(place.person, () => userApi.refusedepartmenthead(card!.id), company)
        await book.town.need(place.person, () => userApi.passdepartmenthead(card!.id), company)
        // Whoever agrees gives up what they headed before, and the old head makes way.
        const since = book.town.move(place, book.town.today(), department)
        book.heads = [
          ...book.heads.filter(head => head.place !== place && head.department !== department),
          { place, department, since },
        ]
      },
    },
    'asks for a place in a department': {
      often: 5,
      by: ({ town }) => town.staff().map(({ person }) => person),
      async does(who, book, dice) {
        const { town } = book
        const place = dice.pick(town.staff().filter(({ person }) => person === who))
        const own = town.departments.filter(({ company }) => company === place.company)
        if (!own.length) return
        const department = dice.pick(own)
        const { code, msg } = await town.ask(who, () => userApi.applydepartment(department.id), place.company)
        expect(!!code, msg).toBe(town.departmentOf(place) === department)
        if (!code && !open(book).some(it => it.who === place && it.department === department))
          book.requests.push({ who: place, department, moves: movesOf(place, town) })
      },
    },
    'answers who asks for a place, or has it answered': {
      often: 5,
      by: book => answerable(book).map(({ department }) => department.company.boss),
      async does(boss, book, dice) {
        const request = dice.pick(answerable(book).filter(({ department }) => department.company.boss === boss))
        const { department } = request
        const { person, card } = await askedFor(book, request)
        const agrees = dice.chance(70)
        await book.town.need(
          person,
          () => (agrees ? userApi.applypassdepartment : userApi.applyrefusedepartment)(card.id),
          department.company,
        )
        book.requests.splice(book.requests.indexOf(request), 1)
        if (agrees) book.town.move(request.who, book.town.today(), department)
      },
    },
  },

  async holds(book) {
    const { town, functions } = book
    for (const [key, places] of functions) {
      const [code, id] = key.split(' ')
      const company = town.companies.find(company => company.id === Number(id))!
      const holders = await town.need(company.boss, () => roleManagerApi.roleallocation({ code }), company)
      const told = [...places]
        .filter(place => isHere(book, place) && stands(book, place))
        .map(({ person }) => person.name)
      expect(holders.map(({ name }) => name).sort(), `${code} of ${company.name}`).toEqual(told.sort())
    }
    // One request a day is looked for with whoever can answer it.
    const request = town.todays(answerable(book))
    if (request) await askedFor(book, request)
  },
}
