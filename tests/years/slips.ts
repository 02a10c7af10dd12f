import { expect, vi } from 'vitest'
import { applicationApi, cloudDiskApi, userApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { departure, entry, transfer } from '~/model/rules/applicationTypes'
import { pending } from '~/model/rules/decisionStates'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { kind } from '~/server/core/data/records'
import type { Filed } from '~/server/core/decisions/applicationEffects'
import { dayAfter } from './hours'
import type { Dice, Life } from './life'
import { type Company, entryForm, type Town } from './town'
import type { Person } from './world'

/** What everybody is asked into who works there. */
interface Team {
  company: Company
  group: string
  space: number
}
interface Book {
  town: Town
  /** About whom all this is filed: some have no account yet. */
  six: Pick<Person, 'mobile' | 'name'>[]
  hr: Person
  teams: Team[]
  papers: { id: number; who: Person }[]
  /** Who was in the team of a company when it was looked at last, by places. */
  were: Map<string, Team>
}

const staffOf = ({ town }: Book) => town.world.office.staff
const accountOf = (book: Book, { mobile }: Pick<Person, 'mobile'>): Person | undefined =>
  staffOf(book).accounts.first({ mobile })
const known = (book: Book) => book.six.flatMap(one => accountOf(book, one) ?? [])
const ask = <T>(book: Book, person: Person, company: Company, request: () => Promise<Envelope<T>>) => {
  const home = staffOf(book).membership(person.id, company.id) ? company.id : null
  return book.town.world.as({ person, company: company.id, home }, request)
}

/** Mostly agreed to: nobody here says what the office has to answer. */
const file = async (book: Book, who: Person, company: Company, type: number, values: Values, dice: Dice) => {
  const params = paramsOf(fieldsOf(kindOf(type)!), values)
  const body = { applicationType: type, params, auditUser: [{ id: company.boss.id }] }
  if ((await ask(book, who, company, () => applicationApi.submit(body))).code) return
  const newest = 'SELECT max(id) FROM "application records"'
  const id = book.town.world.office.store.sql.prepare<[], number>(newest).pluck().get()!
  book.papers.push({ id, who })
  if (dice.chance(20)) return
  await ask(book, company.boss, company, () => applicationApi.auditPass({ applicationId: id, auditOpinion: '' }))
}

const leave = (book: Book, who: Person, company: Company, leaveOfficeDate: string, dice: Dice) => {
  const values = { department: [{ name: '无' }], leaveOfficeDate, leaveOfficeReason: '1', handover: '-' }
  return file(book, who, company, departure, values, dice)
}

/** Whoever works somewhere by now is asked into its group and its space. */
const welcome = async (book: Book) => {
  const { town, teams } = book
  for (const team of teams) {
    const { company, group, space } = team
    const { members = [] } = await town.need(company.boss, () => cloudDiskApi.getSpaceDetail(space), company)
    const here = known(book).filter(({ id }) => staffOf(book).membership(id, company.id) && staffOf(book).isActive(id))
    const [inSpace, inGroup] = [members.map(({ memberId }) => memberId), groupOf(book, team)]
    if (here.some(({ id }) => !inSpace.includes(id)))
      await town.need(
        company.boss,
        () =>
          cloudDiskApi.setSpaceMember(
            space,
            [...new Set([...inSpace, ...here.map(({ id }) => id)])].map(memberId => ({ memberId, type: 4 })) as never,
          ),
        company,
      )
    const added = here.flatMap(({ id }) => (inGroup.includes(`u${id}`) ? [] : `u${id}`))
    if (added.length)
      await town.world.inside(({ office: { im, store } }) => store.atomic(() => im.groupStore.enter(group, added, '')))
  }
}
const groupOf = ({ town }: Book, { group }: Team) => [...town.world.office.im.groupStore.members(group).keys()]

/** Whatever was filed, agreed to and taken back. */
const isInOrder = (book: Book) => {
  const { today } = book.town
  const { staff, store } = book.town.world.office
  const places = staff.memberships.find()
  const nameOf = (userId: number) => staff.accounts.get(userId)!.name
  const faults = places.flatMap(({ userId, organizationId, superiorId, departmentId, heads = [], lastDay }) => {
    const leaves = () =>
      kind(store, 'staff change').count({ userId, organizationId, type: departure, status: pending } as object)
    const isSuperiorGone =
      superiorId && !staff.membership(superiorId, organizationId) && !staff.held(superiorId, organizationId).length
    return [
      !staff.accounts.get(userId)!.mobile && 'works without a number',
      places.filter(it => it.userId === userId && it.organizationId === organizationId).length > 1 && 'has two places',
      isSuperiorGone && 'has a superior who is gone',
      departmentId && !staff.departments.get(departmentId) && 'stands in a department that is gone',
      heads.length && departmentId === null && 'heads a department without standing in one',
      heads.some(id => staff.memberships.count({ heads: { has: id } }) > 1) && 'heads a department beside another one',
      lastDay && !leaves() && `has a last day, ${lastDay}, and leaves by no paper`,
      lastDay && lastDay < dayAfter(today(), -2) && `is still there after ${lastDay}`,
    ].flatMap(fault => (fault ? `${nameOf(userId)} ${fault}` : []))
  })
  const numbers = staff.accounts.find().flatMap(({ mobile }) => mobile || [])
  const waiting = kind<Filed>(store, 'application').find({ status: pending })
  expect([
    ...faults,
    ...numbers.filter((mobile, at) => numbers.indexOf(mobile) < at).map(mobile => `two have the number ${mobile}`),
    ...staff.left
      .find()
      .filter(({ undone, heldUntil }) => undone && !heldUntil)
      .map(({ userId, undone }) => `nobody sees to what ${nameOf(userId)} held: ${undone!.join()}`),
    ...waiting
      .filter(({ turn }) => !turn.some(id => staff.isActive(id) && staff.worksHere(id)))
      .map(({ id, userId }) => `paper ${id} of ${nameOf(userId)} waits for nobody`),
  ]).toEqual([])
}

/** Of whom tomorrow is asked whether they still have it: who works there, or could by a slip that is mended. */
const note = (book: Book) => {
  book.were.clear()
  const staff = staffOf(book)
  for (const team of book.teams)
    for (const { id } of known(book).filter(({ id }) => groupOf(book, team).includes(`u${id}`))) {
      const isHeld = staff.held(id, team.company.id).some(({ heldUntil }) => heldUntil)
      if (isHeld || staff.membership(id, team.company.id)) book.were.set(`${id} ${team.company.id}`, team)
    }
}

const act = (
  does: (book: Book, company: Company, dice: Dice) => Promise<unknown>,
  often = 3,
): Life<Book>['acts'][string] => ({
  often,
  by: ({ teams }) => teams.map(({ company }) => company.boss),
  async does(boss, book, dice) {
    const { company } = book.teams.find(team => team.company.boss === boss)!
    const isEarlier = () => book.town.world.isEarlier
    do {
      await does(book, company, dice)
      if (!isEarlier()) isInOrder(book)
    } while (dice.chance(30))
    if (isEarlier()) return
    await welcome(book)
    note(book)
  },
})
const onDay = ({ town }: Book, dice: Dice, days: number[]) => dayAfter(town.today(), dice.pick(days))

/** Six people come, move and leave by papers, requests and the operator's lines, and everybody takes back whatever they like: nobody knows what comes of it, but that all is in order, and who works there the next morning has what they had. */
export const slips: Life<Book> = {
  // Other lives rely on who works where.
  settings: {},
  async begins(town) {
    const { staff } = town.world.office
    const companies = town.companies.slice(0, 2)
    const hr = town.colleagues(companies[0]).find(({ person }) => town.companiesOf(person).length === 1)!.person
    await town.world.inside(({ office }) => {
      const { id, roles } = office.staff.membership(hr.id, companies[0].id)!
      office.staff.memberships.change(id, { roles: [...roles, 'ROLE_HUMAN_MANAGER'] })
    })
    const teams: Team[] = []
    for (const company of companies) {
      const [group, owner] = [`team${company.id}`, `u${company.boss.id}`]
      await town.world.inside(({ office: { im, store } }) =>
        store.atomic(() => {
          im.groupStore.enter(group, [owner], '')
          im.groupStore.save({ target: group, name: group, owner } as never)
        }),
      )
      await town.need(
        company.boss,
        () =>
          cloudDiskApi.createShareSpace({
            organizationId: company.id,
            spaceType: 2,
            diskType: 1,
            partyBuildingType: -1,
            name: group,
          }),
        company,
      )
      const { records } = await town.need(
        company.boss,
        () => cloudDiskApi.getSpaceList({ diskType: 1, pageSize: 100 }),
        company,
      )
      teams.push({ company, group, space: Number(records.find(({ name }) => name === group)!.id) })
    }
    const six = ['赵甲', '钱乙', '孙丙', '李丁', '周戊', '吴己'].map((name, at) => ({
      name,
      mobile: `1360000010${at}`,
    }))
    expect(staff.accounts.count({ mobile: six.map(({ mobile }) => mobile) })).toBe(0)
    return { town, six, hr, teams, papers: [], were: new Map() }
  },
  acts: {
    'has somebody let in': act((book, company, dice) => {
      const { mobile } = dice.pick(book.six)
      const { name } = dice.chance(85) ? book.six.find(it => it.mobile === mobile)! : dice.pick(book.six)
      const departments = book.town.departments.filter(it => it.company === company)
      const department = departments.length && dice.chance(50) ? dice.pick(departments) : undefined
      const values = entryForm(name, mobile, onDay(book, dice, [-3, 0, 0, 0, 1, 3]), department)
      return file(book, dice.pick([book.hr, company.boss]), company, entry, values, dice)
    }, 9),
    'lets somebody leave': act(async (book, company, dice) => {
      if (known(book).length)
        await leave(book, dice.pick(known(book)), company, onDay(book, dice, [-2, 0, 0, 1, 4]), dice)
    }, 6),
    'lets somebody go on tomorrow, here or next door': act(async (book, company, dice) => {
      const who = known(book).filter(({ id }) => staffOf(book).membership(id, company.id))
      if (!who.length) return
      const person = dice.pick(who)
      await leave(book, person, company, onDay(book, dice, [-1, 0, 0]), dice)
      const next = dice.pick(book.teams).company
      const values = entryForm(staffOf(book).nameOf(person.id), person.mobile, onDay(book, dice, [1, 1, 3]))
      await file(book, next.boss, next, entry, values, dice)
    }),
    'moves somebody': act(async (book, company, dice) => {
      const departments = book.town.departments.filter(it => it.company === company)
      if (!known(book).length || !departments.length) return
      const values = {
        ...{ TransferType: '1', oldDepartment: [], oldDirectSuperior: [], newDirectSuperior: [] },
        ...{ position: '新岗', reason: '-', transferDate: onDay(book, dice, [0, 0, 2]) },
        newDepartment: [dice.pick(departments)],
      }
      await file(book, dice.pick(known(book)), company, transfer, values, dice)
    }),
    'is asked by somebody to let them join': act(async (book, company, dice) => {
      const { mobile, name } = dice.pick(book.six)
      await book.town.world.inside(({ office: { staff } }) => {
        const { id } = staff.accounts.first({ mobile }) ?? staff.addAccount({ mobile, name })
        staff.accounts.change(id, { isRealName: 1 })
      })
      const who = accountOf(book, { mobile })!
      await ask(book, who, company, () => userApi.joinOrganization({ organizationId: company.id }))
    }),
    'answers who wants to join, or whom they have let in': act(async (book, company, dice) => {
      const listed = { status: dice.pick([0, 0, 1]), pageSize: 20 }
      const { records } = await book.town.need(company.boss, () => userApi.queryorganizelist(listed), company)
      if (!records.length) return
      const { organizationUserId } = dice.pick(records)
      const answer = dice.chance(65) ? userApi.passOrganize : userApi.failOrganize
      await ask(book, company.boss, company, () => answer(organizationUserId))
    }, 6),
    'takes something back, or somebody else does': act(async (book, company, dice) => {
      if (!book.papers.length) return
      const { id, who } = dice.pick(book.papers.slice(-12))
      const by = dice.pick([who, book.hr, company.boss])
      await ask(book, by, company, () => applicationApi.applicationRevoke(id, {} as never))
    }, 9),
    'has a line written by the operator, or removed': act(async (book, company, dice) => {
      const { settings } = book.town.world
      const { mobile } = dice.pick(book.six)
      const line = dice.chance(50) ? mobile : `${mobile}@${company.name}`
      const lines = settings.locked ?? []
      settings.locked = lines.includes(line) ? lines.filter(it => it !== line) : [...lines, line].slice(-2)
      // What its lines have changed is for the operator.
      const told = (['log', 'warn'] as const).map(how => vi.spyOn(console, how).mockReturnValue())
      await book.town.world.restart()
      for (const spy of told) spy.mockRestore()
    }),
    'names a head': act(async (book, company, dice) => {
      const [department] = book.town.departments.filter(it => it.company === company)
      const places = known(book).flatMap(({ id }) => staffOf(book).membership(id, company.id) ?? [])
      if (!places.length || !department) return
      const { id } = dice.pick(places)
      await book.town.world.inside(({ office: { staff } }) => {
        for (const before of staff.memberships.find({ heads: { has: department.id } }))
          staff.memberships.change(before.id, { heads: before.heads!.filter(it => it !== department.id) })
        staff.memberships.change(id, { departmentId: department.id, heads: [department.id] })
      })
    }),
  },
  async holds(book) {
    isInOrder(book)
    for (const [key, team] of book.were) {
      const id = Number(key.split(' ')[0])
      const { company, space } = team
      if (!staffOf(book).membership(id, company.id)) continue
      const { members = [] } = await book.town.need(company.boss, () => cloudDiskApi.getSpaceDetail(space), company)
      expect(
        [groupOf(book, team).includes(`u${id}`), members.some(({ memberId }) => memberId === id)],
        `${staffOf(book).nameOf(id)} works for ${company.name}, and is in its group and its space`,
      ).toEqual([true, true])
    }
    await welcome(book)
    note(book)
  },
}
