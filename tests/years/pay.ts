/*
 * Plays out wages in a simulated town and keeps a book of what the server should answer. `begins`
 * fills the book from the server's rows; after that an act calls the API, checks the outcome that
 * the book predicts and changes the book to match. `holds` reads lists, details and notices back
 * and compares them with it. Figures and slips share objects, and `slips` stays in the order of
 * sending; both are relied on throughout.
 */
import { expect } from 'vitest'
import { noticeApi, personnelApi } from '~/model/api'
import { dayAfter } from './hours'
import type { Dice, Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

interface Payslip {
  who: Person
  company: Company
  /** Where they worked then. */
  place: Place | undefined
  title: string
  amount: string
  /**
   * In milliseconds. Slips found at the start carry 0, which makes them older than `mends`, so
   * another sending under the same title leaves them alone.
   */
  sent: number
  isSigned: boolean
}
interface Figures {
  who: Person
  company: Company
  amount: string
  /** What was sent last, and whether it says the same. */
  last?: Payslip
  /**
   * Writing figures turns this false even if the new amount happens to be equal, and so does
   * taking a slip back; a sending turns it true.
   */
  isSame: boolean
}
interface Book {
  town: Town
  slips: Payslip[]
  figures: Figures[]
}

/** Somebody's last pay is settled after their last day. */
const recently = 50
/** So long a wrong one may be sent again. */
const mends = 14 * 86_400_000
/**
 * Finds those who are still here but no longer listed in the company, if their place there ended
 * less than 50 days ago. Days are compared as text: on 2024-03-01 the limit is 2024-01-11, so an
 * end on 2024-01-12 counts and one on the limit does not. A place without an end compares as false
 * and drops out.
 */
const leavers = ({ town }: Book, company: Company) =>
  town.people.filter(
    person =>
      town.isHere(person) &&
      !town.listedIn(person).includes(company) &&
      town.places.some(
        it => it.person === person && it.company === company && it.until! > dayAfter(town.today(), -recently),
      ),
  )
const payees = (book: Book, company: Company) => [...book.town.members(company), ...leavers(book, company)]
const figuresOf = ({ figures }: Book, who: Person, company: Company) =>
  figures.find(it => it.who === who && it.company === company)
const toSign = ({ town, slips }: Book, who: Person) =>
  slips.filter(slip => slip.who === who && !slip.isSigned && town.isHere(who))
const written = (book: Book, company: Company) =>
  payees(book, company).flatMap(who => figuresOf(book, who, company) ?? [])
const hr = (may: (book: Book, company: Company) => boolean) => (book: Book) =>
  book.town.bosses.filter(boss => may(book, book.town.ledBy(boss)))
/**
 * The book keeps no server ids, so acts that change or delete a row fetch it first, as the boss.
 * The result is undefined when the server finds nobody.
 */
const userRow = async ({ town }: Book, { id }: Person, company: Company) => {
  const [row] = await town.need(
    company.boss,
    () => personnelApi.queryuser({ organizationId: company.id, userId: id }),
    company,
  )
  return row
}
const some = <T>(list: T[], dice: Dice) => list.filter(() => dice.chance(30))

/** What somebody was paid stays as they have read it, wherever they work by then; nobody gets the same twice. */
export const pay: Life<Book> = {
  begins: async town => {
    const book: Book = { town, slips: [], figures: [] }
    // The demo has paid some already.
    for (const company of town.companies) {
      const rows = await town.need(company.boss, () => personnelApi.queryuser({ organizationId: company.id }), company)
      for (const { userId, personWages, last, isSame = false } of rows) {
        if (!personWages) continue
        const who = town.people.find(({ id }) => id === userId)!
        const amount = personWages.leftAmount!
        const place = town.placeOf(who, company)
        const slip = last && { who, company, place, title: last.title, amount, sent: 0, isSigned: false }
        if (slip) book.slips.push(slip)
        // `last` is the very object in `slips`, not a copy: a signature set on one is seen in
        // both, and taking back finds it by `indexOf`.
        book.figures.push({ who, company, amount, last: slip, isSame })
      }
    }
    return book
  },
  acts: {
    'writes what somebody earns': {
      often: 9,
      by: hr(() => true),
      async does(boss, book, dice) {
        const company = book.town.ledBy(boss)
        const who = dice.pick(payees(book, company))
        const amount = `${3000 + dice.below(9000)}.50`
        const { personWages } = await userRow(book, who, company)
        const known = figuresOf(book, who, company)
        expect(personWages?.leftAmount).toBe(known?.amount)
        const body = { userId: who.id, basicSalary: amount, payableSalary: amount, leftAmount: amount }
        // Wages already there are changed by their id, with the `turn` just read sent along;
        // otherwise a first entry is added. That is why the row is fetched right before.
        await book.town.need(
          boss,
          () =>
            personWages
              ? personnelApi.putwages(personWages.id, { ...body, turn: personWages.turn as number })
              : personnelApi.addwages(body),
          company,
        )
        if (known) Object.assign(known, { amount, isSame: false })
        else book.figures.push({ who, company, amount, isSame: false })
      },
    },
    'sends payslips': {
      often: 6,
      by: hr((book, company) => written(book, company).length > 0),
      async does(boss, book, dice) {
        const { town, slips } = book
        const company = town.ledBy(boss)
        const title = `${town.today().slice(0, 7)}工资条${dice.pick(['', '', '（补发）'])}`
        const chosen = some(written(book, company), dice)
        if (!chosen.length) return
        const { code, msg } = await town.ask(
          boss,
          () => personnelApi.sendwages({ title, personWagesDtos: chosen.map(({ who }) => ({ userId: who.id })) }),
          company,
        )
        // A title used before replaces what can still be replaced. An unsigned slip from 3 days
        // ago gives way to the new one; a signed one, or one from 20 days ago, stays, and its
        // owner is not served again. If that leaves nobody to serve, the server has to refuse the
        // whole sending.
        const same = slips.filter(
          slip => slip.company === company && slip.title === title && chosen.some(({ who }) => slip.who === who),
        )
        const kept = same.filter(({ isSigned, sent }) => isSigned || sent < Date.now() - mends)
        const served = chosen.filter(({ who }) => !kept.some(slip => slip.who === who))
        expect(code === 0, msg).toBe(served.length > 0)
        // Replaced slips go out before the new ones are pushed, so that the new ones stand at the
        // end, as the order of sending demands.
        book.slips = slips.filter(slip => !same.includes(slip) || kept.includes(slip))
        for (const own of served) {
          const { who, amount } = own
          const slip = {
            who,
            company,
            place: town.placeOf(who, company),
            title,
            amount,
            sent: Date.now(),
            isSigned: false,
          }
          book.slips.push(slip)
          Object.assign(own, { last: slip, isSame: true })
        }
      },
    },
    'takes a payslip back': {
      by: hr((book, company) => written(book, company).some(({ last }) => last)),
      async does(boss, book, dice) {
        const company = book.town.ledBy(boss)
        const own = dice.pick(written(book, company).filter(({ last }) => last))
        const gone = own.last!
        const { last } = await userRow(book, own.who, company)
        const { code } = await book.town.ask(boss, () => personnelApi.delwages(last!.id), company)
        expect(code !== 0, 'what is signed stays').toBe(gone.isSigned)
        if (gone.isSigned) return
        book.slips.splice(book.slips.indexOf(gone), 1)
        // Has to come after the `splice`, or it would find the slip just taken back. Whatever was
        // sent before it becomes the last one again, if there is any.
        const before = book.slips.findLast(slip => slip.who === own.who && slip.company === company)
        Object.assign(own, { last: before, isSame: false })
      },
    },
    'signs a payslip': {
      often: 6,
      by: book => book.town.people.filter(who => toSign(book, who).length),
      async does(who, book, dice) {
        const { world } = book.town
        const own = book.slips.filter(slip => slip.who === who)
        const slip = dice.pick(toSign(book, who))
        const entries = await book.town.need(who, () => personnelApi.queryownwageslist())
        // The server lists the newest first while `own` starts with the oldest, so one must be
        // turned round: for A, B, C sent in that order the answer is C, B, A, and after turning A
        // has index 0 in both. The title check catches a mismatch.
        const { id, title } = entries.toReversed()[own.indexOf(slip)]
        expect(title).toBe(slip.title)
        const reply = await world.inside(({ office, app }) => {
          const payload = new FormData()
          payload.set('personWagesId ', String(id))
          payload.set('file', new Blob([Buffer.from('89504e470d0a1a0a', 'hex')], { type: 'image/png' }), 'sign.png')
          const token = office.sessions.open({
            userId: who.id,
            organizationId: book.town.companiesOf(who)[0]?.id ?? null,
            deviceToken: null,
            clientId: null,
          })
          const headers = { authorization: `Bearer ${token}` }
          return app.inject({ method: 'POST', url: '/api/v1/person/wages/sign', headers, payload })
        })
        expect(reply.json()).toMatchObject({ code: 0 })
        slip.isSigned = true
      },
    },
  },

  async holds(book) {
    const { town, slips } = book
    const who = town.todays(town.people.filter(town.isHere))
    // `filter` has made a new array, so `reverse` leaves the order of `book.slips` untouched.
    // Newest first is how the server answers.
    const own = slips.filter(slip => slip.who === who).reverse()
    const entries = await town.need(who, () => personnelApi.queryownwageslist())
    expect(
      entries.map(({ title, organizationName, ifSigned }) => [title, organizationName, ifSigned]),
      `what ${who.name} was paid`,
    ).toEqual(own.map(({ title, company, isSigned }) => [title, company.name, Number(isSigned)]))
    if (own.length) {
      const slip = town.todays(own)
      const { id } = entries[own.indexOf(slip)]
      const { leftAmount } = await town.need(who, () => personnelApi.queryownwagesdetail(id, {}))
      expect(leftAmount, 'its figures stay as they were sent').toBe(slip.amount)
    }

    for (const company of town.companiesOf(who)) {
      const { records } = await town.need(
        who,
        () => noticeApi.querynoticelist({ typeCode: 'STAFFASSISTANT', pageSize: 500 } as object),
        company,
      )
      const told = records.map(
        ({ name, paramsJSON }) => `${name} ${(JSON.parse(paramsJSON) as { status: number }).status}`,
      )
      // An unsigned slip of a company they have left must be announced in each company they are in
      // now, other slips just where they still hold the place they had at sending. Whoever left
      // and came back has another place, so their earlier slips are not looked for. The text ends
      // in 0 for unsigned and 1 for signed.
      const isLeft = (slip: Payslip) => !slip.isSigned && !town.placeOf(who, slip.company)
      for (const slip of own.filter(slip => isLeft(slip) || slip.place === town.placeOf(who, company))) {
        // Of a company that they have left it names that first.
        const title = isLeft(slip) ? `${slip.company.name}：${slip.title}` : slip.title
        expect(told, 'it says what waits for a signature').toContain(`${title} ${Number(slip.isSigned)}`)
      }
    }

    const company = town.todays(town.companies)
    const rows = await town.need(company.boss, () => personnelApi.queryuser({ organizationId: company.id }), company)
    // Each payee must have exactly one row: `found` is compared with a list of one, so a missing
    // or doubled row fails too. Somebody without figures is expected to have no amount and no last
    // slip.
    for (const person of payees(book, company)) {
      const found = rows.filter(({ userId }) => userId === person.id)
      const { amount, last, isSame } = figuresOf(book, person, company) ?? {}
      expect(
        found.map(row => [
          row.personWages?.leftAmount,
          row.last?.title,
          row.last?.ifSigned,
          !!row.isSame,
          !!row.hasLeft,
          row.unsigned ?? [],
        ]),
        `the pay of ${person.name}`,
      ).toEqual([
        [
          amount,
          last?.title,
          last && Number(last.isSigned),
          !!isSame,
          !town.placeOf(person, company),
          slips
            .filter(slip => slip.who === person && slip.company === company && !slip.isSigned)
            .map(({ title }) => title),
        ],
      ])
    }
  },
}
