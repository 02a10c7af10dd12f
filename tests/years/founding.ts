import { expect } from 'vitest'
import { organizationAdminApi, userApi } from '~/model/api'
import type { Life } from './life'
import type { Town } from './town'
import type { Person } from './world'

interface Firm {
  id: number
  name: string
  /** Those by which a start found it in the setting stay good. */
  names: string[]
}
interface Book {
  town: Town
  firms: Firm[]
  /** COMPANY_NAME as the operator has it now, and as the last start took it. */
  names: string[]
  taken: string[]
  count: number
}

const boss = ({ town }: Book) => [town.bosses[0]]
const firmOf = ({ firms }: Book, name: string) =>
  firms.find(firm => firm.name === name) ?? firms.find(({ names }) => names.includes(name))
const newName = (book: Book) => `公司${book.count++}`
const rename = async ({ town }: Book, who: Person, firm: Firm, name: string) => {
  await town.need(who, () => organizationAdminApi.putOrganization({ id: firm.id, name }))
  firm.name = name
}

/** The companies of a group come, close and change their names, and their operator makes every slip in COMPANY_NAME. */
export const founding: Life<Book> = {
  settings: { demo: false, adminMobile: '13711112222', adminName: '陈伟', companies: ['北辰剧院'] },
  begins(town) {
    const [{ id, name }] = town.companies
    return { town, firms: [{ id, name, names: [name] }], names: [name], taken: [name], count: 1 }
  },

  acts: {
    'names one more': {
      by: boss,
      does: async (_, book, dice) => void book.names.splice(dice.below(book.names.length + 1), 0, newName(book)),
    },
    'turns two round': {
      by: boss,
      async does(_, { names }, dice) {
        const [one, other] = [dice.below(names.length), dice.below(names.length)]
        ;[names[one], names[other]] = [names[other], names[one]]
      },
    },
    'writes a name in another way': {
      by: boss,
      does: async (_, book, dice) => void book.names.splice(dice.below(book.names.length), 1, newName(book)),
    },
    'leaves one out': {
      by: boss,
      does: async (_, { names }, dice) => void (names.length > 1 && names.splice(dice.below(names.length), 1)),
    },
    'names again what is missing': {
      by: boss,
      does: async (_, book) =>
        void book.names.push(
          ...book.taken.filter(name => !book.names.some(it => firmOf(book, it) === firmOf(book, name))),
        ),
    },
    'renames a company in the address book': {
      by: boss,
      async does(who, book, dice) {
        const firm = dice.pick(book.firms)
        const before = firm.name
        await rename(book, who, firm, dice.chance(30) ? `${before}（已停业）` : newName(book))
        if (dice.chance(50)) book.names = book.names.map(name => (name === before ? firm.name : name))
      },
    },
    'opens the office again': {
      often: 12,
      by: boss,
      async does(who, book) {
        const { town, firms, names, taken } = book
        const { world } = town
        world.write(`  COMPANY_NAME="${names.join('; ')}"`)
        world.settings.companies = [...names]
        await world.restart()
        // An update in a few days, not in an hour.
        await world.wait(4 * 1440)

        const unknown = names.filter(name => !firmOf(book, name))
        const isSlip =
          unknown.length > 0 && taken.some(name => !names.some(it => firmOf(book, it) === firmOf(book, name)))
        expect(world.said.includes('is no company here'), world.said).toBe(isSlip)
        const { organizations } = world.office.staff
        if (!isSlip) {
          for (const name of unknown) {
            const { id } = organizations.first({ name }) ?? expect.unreachable(`${name} is founded`)
            firms.push({ id, name, names: [] })
          }
          for (const name of names) firmOf(book, name)!.names.push(name)
          book.taken = [...names]
        }
        const own = await town.need(who, () => userApi.getOrganization())
        expect(own.map(({ name }) => name).sort(), 'their administrator manages all').toEqual(
          firms.map(({ name }) => name).sort(),
        )
        const holding = firmOf(book, book.taken[0])!
        const topOf = (id: number): number => {
          const { parentId } = organizations.get(id)!
          return parentId ? topOf(parentId) : id
        }
        for (const { id, name } of firms) expect(topOf(id), `${name} stands below ${holding.name}`).toBe(holding.id)
      },
    },
  },
  holds: async () => {},
}
