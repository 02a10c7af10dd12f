import { expect } from 'vitest'
import { cloudDiskApi } from '~/model/api'
import type { CloudDiskMember } from '~/model/records/disk'
import { readMoment } from '~/model/rules/dates'
import type { Dice, Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

interface Entry {
  id: number
  space: Space
  above?: Entry
  by: Person
  createTime: string
  name: string
  /** Of files: one upload may lie in several places. */
  paper?: { id: number; url: string; by: Person }
  /** Closed to all others. */
  named?: Person[]
}
interface Space {
  id: number
  name: string
  company: Company
  owner: Person
  members: Person[]
  /** Somebody's alone, whatever company they work for. */
  isOwn?: true
  /** Dissolved. */
  gone?: { by: Person; at: number; withSpace: true }
}
interface Share {
  id: number
  entry: Entry
  by: Person
  company: Company
  to: Person[]
  /** Who has opened it. */
  read: Set<Person>
}
interface Book {
  town: Town
  spaces: Space[]
  entries: Entry[]
  shares: Share[]
  /** Also with a space that was dissolved. */
  removed: { entry: Entry; by: Person; at: number; withSpace?: true }[]
  /** Whose end has been dealt with. */
  ended: Set<Place>
}

/** On one page. */
const all = { pageSize: 500 }
const without = <T>(list: T[], gone: (one: T) => boolean) =>
  void list.splice(0, Infinity, ...list.filter(one => !gone(one)))
const ids = (list: readonly { id: number }[]) => list.map(({ id }) => Number(id)).sort((one, other) => one - other)
const pathOf = (entry: Entry): Entry[] => [...(entry.above ? pathOf(entry.above) : []), entry]

/** Members read what isn't closed to them, the owner everything. */
const reads = (who: Person, entry: Entry) =>
  entry.space.owner === who ||
  (entry.space.members.includes(who) &&
    pathOf(entry).every(({ by, named }) => !named || by === who || named.includes(who)))
const owns = (who: Person, entry: Entry) => reads(who, entry) && (entry.by === who || entry.space.owner === who)
const colleagues = ({ town }: Book, who: Person) =>
  town.people.filter(
    other => other !== who && town.isHere(other) && town.companiesOf(other).some(company => town.placeOf(who, company)),
  )

/** Of several, whoever came first. */
const managerOf = ({ people, world }: Town, { id }: Company) => {
  const [first] = world.office.staff.holders(id, 'ROLE_ORGANIZATION_MANAGER')
  return people.find(person => person.id === first)!
}

const month = 30 * 86_400_000
/** Earlier offices don't write down who removes something. */
const removedNow = ({ world }: Town) => (world.isEarlier ? 0 : Date.now())
/** What others had written, or could read for a day, is there again, and with it the folders around it. */
const bringBack = (book: Book, who: Person, { time, isOut }: { time: number; isOut: (space: Space) => boolean }) => {
  for (const gone of book.removed.filter(({ by, at }) => by === who && at >= time - month)) {
    const { entry } = gone
    const { space } = entry
    const isSlip = entry.by === who && gone.at - readMoment(entry.createTime).getTime() < 86_400_000
    if (space.isOwn || !isOut(space) || (isSlip && !gone.withSpace)) continue
    if (space.gone && space.gone.by !== who) {
      Object.assign(gone, space.gone)
      continue
    }
    if (space.owner === who && entry.by === who && !space.members.some(other => other !== who && reads(other, entry)))
      continue
    for (const it of pathOf(entry)) {
      if (!book.entries.includes(it)) book.entries.push(it)
      without(book.removed, other => other.entry === it)
    }
    if (space.gone) book.spaces.push(space)
    space.gone = undefined
  }
}

/** Who leaves a company leaves its spaces, and those where only the owner was their colleague. What they held is the next one's. */
const settle = (book: Book) => {
  const { town, spaces, entries, shares, ended } = book
  for (const { person, company, time } of town.ended(ended)) {
    // Who still is a super administrator acts for every company, also for those that they have left.
    const isEverywhere = town.world.office.staff.rolesOf(person.id).includes('ROLE_SUPPER_ADMIN')
    const begins = (there: Company) => town.coming.some(it => it.person === person && it.company === there)
    const isOut = (other: Company, host: Person) =>
      !isEverywhere &&
      (other === company ||
        (!town.placeOf(person, other) &&
          !begins(other) &&
          host !== person &&
          !town.companiesOf(host).some(tie => town.placeOf(person, tie))))
    bringBack(book, person, { time, isOut: space => isOut(space.company, space.owner) })
    for (const space of spaces) {
      if (space.isOwn || !space.members.includes(person) || !isOut(space.company, space.owner)) continue
      const given = shares.filter(({ by, entry }) => by === person && entry.space === space && reads(person, entry))
      without(space.members, member => member === person)
      if (space.owner === person) {
        const own = entries.filter(entry => entry.space === space)
        space.owner =
          space.members.find(
            member =>
              town.isHere(member) && town.placeOf(member, space.company) && own.every(entry => reads(member, entry)),
          ) ?? managerOf(town, space.company)
        if (!space.members.includes(space.owner)) space.members.push(space.owner)
      }
      for (const share of given) {
        share.by = space.owner
        without(share.to, reader => reader === space.owner)
      }
      without(shares, ({ to }) => !to.length)
    }
    for (const share of shares) if (isOut(share.company, share.by)) without(share.to, reader => reader === person)
  }
  return book
}

/** Nobody hands on what they may not read themselves. */
const givenTo = ({ shares, entries }: Book, who: Person) =>
  shares.filter(({ by, entry, to }) => entries.includes(entry) && to.includes(who) && reads(by, entry))
/** As their list shows it: what is removed isn't there. */
const givenBy = ({ shares, entries }: Book, who: Person) =>
  shares.filter(({ by, entry }) => by === who && entries.includes(entry) && reads(who, entry))

/** What somebody leaves at midnight may be closed to them already: until then they do nothing here. */
const isActive =
  ({ town }: Book) =>
  (who: Person) =>
    town.isHere(who) && !town.shutOut().some(({ person }) => person === who)
const able = (book: Book, can: (who: Person) => boolean) => {
  settle(book)
  return book.town
    .staff()
    .map(({ person }) => person)
    .filter(who => isActive(book)(who) && can(who))
}
const teamsOf = ({ spaces }: Book, who: Person) =>
  spaces.filter(({ members, isOwn }) => members.includes(who) && !isOwn)
const inTeam = (book: Book) => able(book, who => teamsOf(book, who).length > 0)
const inSome = (book: Book) => able(book, who => book.spaces.some(({ members }) => members.includes(who)))
const withSome = (can: typeof owns) => (book: Book) => able(book, who => book.entries.some(entry => can(who, entry)))

/** As the picker sends what was ticked: those there as they came, new ones out of the address book. */
const listOf = (opened: CloudDiskMember[], added: Person[], removed: Person[]) => {
  const stay = opened.filter(({ memberId }) => !removed.some(({ id }) => id === memberId))
  const [first, ...others] = [
    ...stay,
    ...added.map(({ id, name }) => ({ userId: id, memberId: id, name, permission: 2 })),
  ].map(member => ({ ...member, type: 4 }))
  return [{ ...first, opened: opened.map(({ memberId }) => memberId) }, ...others] as never
}
const some = (dice: Dice, from: Person[], percent: number) => from.filter(() => dice.chance(percent)).slice(0, 2)

/** `who` has the list open while somebody else may change it, too. */
const changeMembers = async (book: Book, who: Person, space: Space, dice: Dice): Promise<unknown> => {
  const { members: opened = [] } = await book.town.need(who, () => cloudDiskApi.getSpaceDetail(space.id))
  const there = [...space.members]
  if (dice.chance(40)) await changeMembers(book, dice.pick(space.members.filter(isActive(book))), space, dice)
  const added = some(
    dice,
    colleagues(book, who).filter(person => !there.includes(person)),
    10,
  )
  const removed =
    who === space.owner
      ? some(
          dice,
          there.filter(person => person !== who),
          20,
        )
      : []
  const ask = () => cloudDiskApi.setSpaceMember(space.id, listOf(opened, added, removed))
  if (!space.members.includes(who)) return expect((await book.town.ask(who, ask)).msg).toBe('权限不足')
  await book.town.need(who, ask)
  without(space.members, person => removed.includes(person))
  space.members.push(...added.filter(person => !space.members.includes(person)))
}
const changeReaders = async (book: Book, who: Person, entry: Entry, dice: Dice): Promise<unknown> => {
  const readers = () => entry.space.members.filter(person => !entry.named || entry.named.includes(person))
  const { members: opened = [] } = await book.town.need(who, () => cloudDiskApi.getSpaceFileDetail(entry.id))
  const there = readers()
  if (dice.chance(40))
    await changeReaders(
      book,
      dice.pick([entry.space.owner, entry.by].filter(person => isActive(book)(person) && owns(person, entry))) ?? who,
      entry,
      dice,
    )
  const added = some(
    dice,
    entry.space.members.filter(person => !there.includes(person)),
    60,
  )
  const removed = some(
    dice,
    there.filter(person => person !== entry.by),
    30,
  )
  await book.town.need(who, () => cloudDiskApi.setSpaceFileMember(entry.id, listOf(opened, added, removed)))
  const now = readers()
  const [came, went] = [added.filter(person => !now.includes(person)), removed.filter(person => now.includes(person))]
  if (!came.length && !went.length) return
  const named = [...now.filter(person => !went.includes(person)), ...came]
  // Named all, nobody is left out: neither is who joins later.
  entry.named =
    came.length && entry.space.members.every(person => person === entry.by || named.includes(person))
      ? undefined
      : [...new Set([entry.by, ...named])]
}

/** Somewhere in the space where `who` may add something. */
const somewhere = (book: Book, who: Person, dice: Dice) => {
  const space = dice.pick(book.spaces.filter(({ members }) => members.includes(who)))
  return {
    space,
    above: dice.pick([
      undefined,
      ...book.entries.filter(entry => entry.space === space && !entry.paper && reads(who, entry)),
    ]),
  }
}
const inFolder = (town: Town, who: Person, space: Space, above?: Entry) =>
  town
    .need(who, () => cloudDiskApi.getSpaceFileListMe({ cloudDiskId: space.id, parentId: above?.id ?? -1, ...all }))
    .then(({ records }) => records)
const add = async (
  book: Book,
  who: Person,
  at: { space: Space; above?: Entry },
  file: object,
  paper?: Entry['paper'],
) => {
  const isThere =
    !!paper && book.entries.some(it => it.paper === paper && it.space === at.space && it.above === at.above)
  await book.town.need(who, () =>
    cloudDiskApi.addSpaceFile({
      cloudDiskId: at.space.id,
      files: [{ parentId: at.above?.id ?? -1, isDir: paper ? 0 : 1, ...file }],
    } as never),
  )
  const fresh = (await inFolder(book.town, who, at.space, at.above)).filter(
    ({ id }) => !book.entries.some(entry => entry.id === id),
  )
  expect(fresh.length, 'new in the folder').toBe(isThere ? 0 : 1)
  for (const { id, name, createTime } of fresh) book.entries.push({ ...at, id, name, createTime, by: who, paper })
}

/** Whether they may: what others have put into a folder isn't one's own to remove. */
const remove = async (who: Person, { town, entries, removed }: Book, entry: Entry) => {
  const below = entries.filter(other => pathOf(other).includes(entry))
  const isForeign = who !== entry.space.owner && below.some(({ by }) => by !== who)
  const { code, msg } = await town.ask(who, () => cloudDiskApi.delSpaceFile(entry.id))
  expect([code === 0, msg]).toEqual(isForeign ? [false, '文件夹内有他人的文件，无法移除'] : [true, '移除成功'])
  if (isForeign) return
  without(entries, other => below.includes(other))
  removed.push(...below.map(entry => ({ entry, by: who, at: removedNow(town) })))
}
const dissolve = async (who: Person, { town, spaces, entries, removed }: Book, space: Space) => {
  await town.need(who, () => cloudDiskApi.delShareSpace(space.id))
  space.gone = { by: who, at: removedNow(town), withSpace: true }
  removed.push(...entries.flatMap(entry => (entry.space === space ? { entry, ...space.gone! } : [])))
  without(entries, entry => entry.space === space)
  without(spaces, other => other === space)
}

/** Teams share their papers: they invite, close, forward and tidy up, and some of them leave. */
export const spaces: Life<Book> = {
  begins: town => ({ town, spaces: [], entries: [], shares: [], removed: [], ended: new Set() }),
  acts: {
    'makes a space': {
      by: book => (book.spaces.length < 15 ? able(book, () => true) : []),
      async does(who, { town, spaces }, dice) {
        const company = dice.pick(town.companiesOf(who))
        const name = `空间${dice.below(1000)}`
        await town.need(
          who,
          () =>
            cloudDiskApi.createShareSpace({
              organizationId: company.id,
              spaceType: 2,
              diskType: 1,
              partyBuildingType: -1,
              name,
            }),
          company,
        )
        const { records } = await town.need(who, () =>
          cloudDiskApi.getSpaceList({ diskType: 1, spaceType: 2, partyBuildingType: -1 }),
        )
        spaces.push({ id: records[0].id, name, company, owner: who, members: [who] })
      },
    },
    'opens their own space': {
      often: 1,
      by: book => able(book, who => !book.spaces.some(({ owner, isOwn }) => isOwn && owner === who)),
      async does(who, { town, spaces }) {
        const { records } = await town.need(who, () =>
          cloudDiskApi.getSpaceListMe({ diskType: 1, spaceType: 1, partyBuildingType: -1 }),
        )
        spaces.push({
          id: records[0].id,
          name: records[0].name,
          company: town.companiesOf(who)[0],
          owner: who,
          members: [who],
          isOwn: true,
        })
      },
    },
    'looks after the members': {
      often: 9,
      by: inTeam,
      does: (who, book, dice) => changeMembers(book, who, dice.pick(teamsOf(book, who)), dice),
    },
    'makes a folder': {
      by: inSome,
      does: (who, book, dice) => add(book, who, somewhere(book, who, dice), { name: `文件夹${dice.below(1000)}` }),
    },
    'uploads a paper': {
      often: 9,
      by: inSome,
      async does(who, book, dice) {
        const at = somewhere(book, who, dice)
        const { files } = book.town.world.office
        // What was sent into the wrong folder isn't sent once more.
        const before = dice.chance(20) && book.entries.findLast(({ paper }) => paper?.by === who)?.paper
        const file = { fileName: `合同${dice.below(1000)}.pdf`, bizCode: '10102' }
        const sent = before ? files.attachments.get(before.id)! : await book.town.upload(who, at.space.company, file)
        await add(
          book,
          who,
          at,
          { id: sent.id, name: sent.fileName },
          before || { id: sent.id, url: files.address({ ...sent, secret: false }), by: who },
        )
      },
    },
    'closes a paper, or opens it again': {
      often: 6,
      by: withSome(owns),
      does: (who, book, dice) =>
        changeReaders(book, who, dice.pick(book.entries.filter(entry => owns(who, entry))), dice),
    },
    'renames a paper': {
      by: withSome(owns),
      async does(who, { town, entries }, dice) {
        const entry = dice.pick(entries.filter(entry => owns(who, entry)))
        const [opened, name] = [{ name: entry.name }, `第${dice.below(1000)}章`]
        await town.need(who, () => cloudDiskApi.putSpaceFile(entry.id, { name, opened }))
        entry.name = name
        // Somebody else had the same page open.
        const late = await town.ask(who, () => cloudDiskApi.putSpaceFile(entry.id, { name: `${name}2`, opened }))
        expect(late.msg).toBe(name === opened.name ? '修改成功' : '内容已被他人修改，请核对后提交')
        if (!late.code) entry.name = `${name}2`
      },
    },
    'removes a paper': {
      by: withSome(owns),
      does: (who, book, dice) => remove(who, book, dice.pick(book.entries.filter(entry => owns(who, entry)))),
    },
    'clears out before they leave': {
      often: 9,
      by: book => {
        const leaving = book.town.leavers().map(({ person }) => person)
        return withSome(owns)(book).filter(who => leaving.includes(who))
      },
      async does(who, book, dice) {
        for (const space of teamsOf(book, who))
          if (space.owner === who && dice.chance(50)) await dissolve(who, book, space)
        for (const entry of [...book.entries])
          if (book.entries.includes(entry) && owns(who, entry) && dice.chance(50)) await remove(who, book, entry)
      },
    },
    'forwards a paper': {
      often: 6,
      by: withSome((who, entry) => !!entry.paper && reads(who, entry)),
      async does(who, book, dice) {
        const [entry, company] = [
          dice.pick(book.entries.filter(entry => entry.paper && reads(who, entry))),
          dice.pick(book.town.companiesOf(who)),
        ]
        const to = some(dice, colleagues(book, who), 20)
        if (!to.length) return
        await book.town.need(
          who,
          () =>
            cloudDiskApi.fileShare({
              organizationId: company.id,
              cloudDiskFileId: entry.id,
              members: to.map(({ id }) => ({ memberId: id })),
            } as never),
          company,
        )
        const { records } = await book.town.need(who, () => cloudDiskApi.getfileShareListMe({ isCancel: 0 }))
        book.shares.push({ id: records[0].id, entry, by: who, company, to, read: new Set() })
      },
    },
    'opens what was forwarded to them': {
      often: 6,
      by: book => able(book, who => givenTo(book, who).length > 0),
      async does(who, book, dice) {
        const share = dice.pick(givenTo(book, who))
        await book.town.need(who, () => cloudDiskApi.readfileShare(share.id))
        share.read.add(who)
      },
    },
    'ends what they have forwarded': {
      by: book => able(book, who => givenBy(book, who).length > 0),
      async does(who, book, dice) {
        const { town, shares } = book
        const share = dice.pick(givenBy(book, who))
        await town.need(who, () => cloudDiskApi.cancelfileShare(share.id))
        without(shares, other => other === share)
      },
    },
    'leaves a space, or dissolves it': {
      often: 2,
      by: inTeam,
      async does(who, book, dice) {
        const space = dice.pick(teamsOf(book, who))
        if (space.owner !== who) {
          await book.town.need(who, () => cloudDiskApi.membereExit(space.id))
          return without(space.members, member => member === who)
        }
        if (dice.chance(60)) return
        await dissolve(who, book, space)
      },
    },
  },

  async holds(book) {
    const { town, spaces, entries } = settle(book)
    const day = Math.floor(Date.now() / 86_400_000)
    const some = town.people.filter(who => town.isHere(who) && town.companiesOf(who).length)
    for (const who of [0, 1, 2, 3].map(at => some[(day * 4 + at) % some.length])) {
      const own = spaces.filter(({ members }) => members.includes(who))
      const { records } = await town.need(who, () =>
        cloudDiskApi.getSpaceList({ diskType: 1, spaceType: 2, partyBuildingType: -1, ...all }),
      )
      expect(ids(records), `spaces of ${who.name}`).toEqual(ids(teamsOf(book, who)))
      for (const space of own) {
        const { members, ownerId } = await town.need(who, () => cloudDiskApi.getSpaceDetail(space.id))
        expect(
          [ownerId, ids(members!.map(({ memberId }) => ({ id: memberId })))],
          `owner and members of ${space.name}`,
        ).toEqual([space.owner.id, ids(space.members)])
        const files = await town.need(who, () =>
          cloudDiskApi.getSpaceFileListParty({ cloudDiskId: space.id, name: '', isDir: 0, ...all }),
        )
        expect(
          files.records.map(({ id, name }) => `${id} ${name}`).sort(),
          `what ${who.name} finds in ${space.name}`,
        ).toEqual(
          entries
            .filter(entry => entry.space === space && entry.paper && reads(who, entry))
            .map(({ id, name }) => `${id} ${name}`)
            .sort(),
        )
      }
      const given = await town.need(who, () => cloudDiskApi.getfileShareListMemberMe({ isCancel: 0, ...all }))
      const open = givenTo(book, who)
      expect(ids(given.records), `shared with ${who.name}`).toEqual(ids(open))

      for (const { id, to, read } of givenBy(book, who).slice(-3)) {
        const { readQuantity, noReadQuantity } = await town.need(who, () => cloudDiskApi.getfileShareMeDateil(id))
        const opened = to.filter(person => read.has(person)).length
        expect([readQuantity, noReadQuantity], `who has opened what ${who.name} forwarded`).toEqual([
          opened,
          to.length - opened,
        ])
      }

      const { app, office } = town.world
      const cookie = `im=${office.im.tokens.issue(who.id, 'phone', 2)}`
      for (const { paper } of entries.filter(({ paper }) => paper).slice(-5)) {
        const may = entries.some(
          entry => entry.paper === paper && (reads(who, entry) || open.some(share => share.entry === entry)),
        )
        expect(
          (await app.inject({ url: paper!.url, headers: { cookie } })).statusCode,
          `${who.name} opens the address of ${paper!.url}`,
        ).toBe(may ? 200 : 404)
      }
    }
  },
}
