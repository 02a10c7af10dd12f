import fc from 'fast-check'
import type { Settings } from '~/server/core/settings'
import { openTown, type Town } from './town'
import type { Person } from './world'

/** What an act may leave to chance. */
export interface Dice {
  /** One of them; the list isn't empty. */
  pick<T>(from: readonly T[]): T
  /** From 0 to below. */
  below(end: number): number
  /** In so many of a hundred cases. */
  chance(percent: number): boolean
}

interface Act<Book> {
  /** Who could do it now; nobody: it can't happen. */
  by(book: Book): readonly Person[]
  /** What they send, and what the book says then. It throws where the office answers otherwise than promised. */
  does(who: Person, book: Book, dice: Dice): Promise<unknown>
  /** Beside the others, which have 3. */
  often?: number
}

/** What people do in one part of the office, and what must hold there after each day. The book knows what the pages promise, never the server's code. */
export interface Life<Book = never> {
  /** First days, of which each seed takes another one: what turns with the year does so early or late. */
  from?: string[]
  /** An office of its own, without the demo: then it is lived alone. */
  settings?: Partial<Settings>
  begins(town: Town, dice: Dice): Book | Promise<Book>
  acts: Record<string, Act<Book>>
  /** What the book writes down at each midnight, also of those that an earlier server lives through. */
  notes?(book: Book): unknown
  holds(book: Book): Promise<unknown>
  /** What must hold after each thing that anybody does. */
  always?(book: Book): Promise<unknown>
}

type Books = Map<object, unknown>
interface Real {
  town: Town
  books: Books
  midnight(): Promise<void>
}

const diceOf = (numbers: number[]): Dice => {
  let thrown = 0
  // A long act goes on with the same numbers, shifted.
  const next = () => (numbers[thrown % numbers.length] + 7919 * Math.floor(thrown++ / numbers.length)) % 1_000_003
  const dice: Dice = {
    pick: from => from[dice.below(from.length)],
    below: end => next() % end,
    chance: percent => next() % 100 < percent,
  }
  return dice
}

/** What a whole life leaves to chance. */
const diceFor = (seed: number) => diceOf(fc.sample(fc.nat(1_000_000), { seed, numRuns: 12 }))

let end = 0

class Deed implements fc.AsyncCommand<Books, Real> {
  constructor(
    readonly life: Life,
    readonly name: string,
    readonly after: number,
    readonly numbers: number[],
  ) {}
  by(books: Books) {
    return this.life.acts[this.name].by(books.get(this.life) as never)
  }
  check = (books: Books) => Date.now() < end && this.by(books).length > 0
  async run(books: Books, { town, midnight }: Real) {
    await town.world.wait(this.after, midnight)
    const [dice, able] = [diceOf(this.numbers), this.by(books)]
    if (!able.length) return
    const [who, today] = [dice.pick(able), town.today()]
    town.world.write(`${who.name} ${this.name}`)
    await town.world.try(() => this.life.acts[this.name].does(who, books.get(this.life) as never, dice))
    // Some last until the next day; who waited for them, as for an office that was closed, comes first.
    if (town.today() !== today) {
      await town.world.wait(0)
      await midnight()
    }
    if (!town.world.isEarlier)
      for (const [life, book] of books) await town.world.try(async () => (life as Life).always?.(book as never))
    town.world.listen()
  }
  toString = () => this.name
}

const day = 24 * 60
/** Half a year, of at most so many acts for each two lives, and a week in which nobody does anything. */
const [halfYear, acts, rest] = [183 * day, 600, 7 * day]
const busy = (lives: Life[]) => Math.max(1, lives.length / 2)

const deeds = (lives: Life[]) => {
  /** Minutes between two acts: many things happen within the same hour. A story gets shorter by leaving acts out. */
  const pause = fc
    .oneof(fc.nat(60), fc.integer({ min: 60, max: 1.5 * day }))
    .map(minutes => Math.round(minutes / busy(lives)))
  return lives.flatMap(life =>
    Object.entries(life.acts).flatMap(([name, { often = 3 }]) =>
      Array.from({ length: often }, () =>
        fc
          .noShrink(fc.tuple(pause, fc.array(fc.nat(1_000_000), { minLength: 12, maxLength: 12 })))
          .map(([after, numbers]) => new Deed(life, name, after, numbers)),
      ),
    ),
  )
}

const eachNight =
  (all: Life[], books: Books, { world }: Town) =>
  async () => {
    for (const life of all) await world.try(async () => life.notes?.(books.get(life) as never))
    if (world.isEarlier) return
    for (const life of all) await world.try(() => life.holds(books.get(life) as never))
  }

/** Lives through half a year, or a part of it, and says whether all of it; what goes wrong is told by the shortest story that leads to it. */
export const live = async (lives: object[], seed: number, { shrinkFor = 60_000, part = 1 } = {}) => {
  const all = lives as Life[]
  const first = all.length > 2 ? [] : all.flatMap(({ from = [] }) => from)
  let last: { told: string[]; error: Error } | undefined
  let isWhole = true
  const begun = performance.now()
  const property = fc.asyncProperty(
    fc.commands<Books, Real, true>(deeds(all) as never, {
      size: 'max',
      maxCommands: Math.round(acts * busy(all)),
    }) as never,
    async (story: Iterable<Deed>) => {
      // Short enough: what is still to be tried counts as right.
      if (last && performance.now() > begun + shrinkFor) return
      const town = await openTown(first[seed % first.length], all[0].settings)
      end = Date.now() + part * halfYear * 60_000
      const books: Books = new Map()
      const holds = eachNight(all, books, town)
      try {
        for (const life of all) books.set(life, await life.begins(town, diceFor(seed)))
        await fc.asyncModelRun(() => ({ model: books, real: { town, books, midnight: holds } }), story as never)
        await town.world.wait(rest, holds)
        if (process.env.YEARS_TELL) console.log(town.world.told.join('\n'))
      } catch (error) {
        // What it does otherwise is no fault of the one that takes over.
        if (town.world.isEarlier) {
          console.log(`Left out, since the earlier server did otherwise: ${(error as Error).message}`)
          isWhole = false
          return
        }
        last = { told: town.world.told, error: error as Error }
        throw error
      } finally {
        await town.close()
      }
    },
  )
  const found = await fc.check(property, { seed, numRuns: 1, unbiased: true })
  if (!found.failed) return isWhole
  if (!last) throw found.errorInstance
  const { told, error } = last as { told: string[]; error: Error }
  error.message = `${told.slice(-400).join('\n')}\n\n${error.message}\n`
  throw error
}

/** The same without an end or a promise, for who wants an office in which much has happened. */
export const liveOn = async (lives: object[], seed: number) => {
  const all = lives as Life[]
  const town = await openTown()
  const { world } = town
  const books: Books = new Map()
  end = Infinity
  for (const life of all) await world.try(async () => books.set(life, await life.begins(town, diceFor(seed))))
  const [story] = fc.sample(fc.infiniteStream(fc.oneof(...deeds(all))), { seed, numRuns: 1 })
  const midnight = eachNight(all, books, town)
  return {
    town,
    async until(moment: number) {
      while (Date.now() < moment) {
        const deed = story.next().value
        if (deed.check(books)) await deed.run(books, { town, books, midnight })
      }
    },
  }
}
