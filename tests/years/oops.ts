/*
 * Managers do things by mistake here and take them back, and the pages must then read as they did
 * before. `oops` draws a request from `mistakes`, calls `reads`, then `does`, and keeps the
 * outcome as a slip. Brief slips go straight to `mend`, the others wait in the book's `slips`
 * until they are due and `sees what they did` mends them. Clock rules go another way:
 * `typeWrongly` makes the mistake, and `holds` compares twins instead of reading pages. The order
 * matters, as `before` has to be read before anything is done.
 */
import { expect } from 'vitest'
import {
  addressBookApi,
  inspectionApi,
  materialApi,
  meetingApi,
  noticeApi,
  personnelProfileApi,
  roleManagerApi,
} from '~/model/api'
import { readMoment } from '~/model/rules/dates'
import { waysBack } from '~/tests/waysBack'
import { dayAfter } from './hours'
import type { Dice, Life } from './life'
import { type Application, type Company, entryForm, type Town } from './town'
import { clockSlips, openTwins, typeWrongly } from './twins'
import type { Person } from './world'

/**
 * One slip for each request and company at a time, because two of them would each take the other's
 * change for what stood there before.
 */
interface Slip {
  who: Person
  company: Company
  /** What was done, by its way. */
  request: string
  /**
   * A moment in milliseconds, compared with `Date.now()`; the slip is left alone until then.
   */
  due: number
  /**
   * `by` is whoever mends it. Some ways back ignore it and ask as the person who did it, since
   * they close over that person.
   */
  undo(by: Person): Promise<unknown>
  /** What the pages say of it: the same before and afterwards. */
  reads(): Promise<unknown>
  before: unknown
}
interface Book {
  town: Town
  twins: ReturnType<typeof openTwins>
  slips: Slip[]
}
/**
 * Comes out of `does`, not out of the mistake itself, because the ids or old values that the way
 * back needs are known only once the thing is done.
 */
type Made = Pick<Slip, 'undo'> & {
  /** Others count what has changed, or it can be undone until midnight alone: it is seen at once. */
  isBrief?: boolean
}
/**
 * Calling it changes nothing yet: it binds `reads` and `does` to the same people and the same
 * name, so that the caller can read first and act afterwards.
 */
type Mistake = (given: { town: Town; who: Person; company: Company; dice: Dice; name: string }) => {
  /** Asked by whoever leads the company. */
  reads: Slip['reads']
  does(): Promise<Made>
}

const all = { pageSize: 500 }
const day = 24 * 60 * 60_000
/** In days: after the story, however late a slip is seen. */
const faraway = 250

/** Somebody has a function for as long as the work takes, and then has lost it. */
const trusted = async <T>(town: Town, company: Company, code: string, person: Person, work: () => Promise<T>) => {
  // The holders are noted first, as exactly this list is handed in again at the end.
  const { boss, id } = company
  const before = town.world.office.staff.holders(id as never, code)
  // Whoever has the function already keeps it: nothing is given, so nothing may be taken away
  // afterwards either.
  if (before.includes(person.id)) return work()
  const give = (userIds: number[], seen: number[]) =>
    town.need(boss, () => roleManagerApi.addrole({ code, userIds, seen }), company)
  const now = [...before, person.id]
  // The whole list goes in, together with the list it was based on: first `now` over `before`, in
  // the end `before` over `now`.
  await give(now, before)
  try {
    return await work()
  } finally {
    // In `finally`, so that a failing piece of work doesn't leave somebody with a function for the
    // rest of the story.
    await give(before, now)
  }
}
/** The function that undoes it; without one it is up to whoever did it, or is named in `undo.txt`. */
const functionFor = (request: string) => /ROLE_\w+/.exec(waysBack.get(request)!.by)?.[0]

/** Agreed to as of today: the wrong department, or the wrong person. */
const movesAtOnce: Mistake = ({ town, company, dice }) => ({
  // The whole address book is compared, so any other change to it in between would look like a
  // failed undo. That is why this slip is a brief one.
  reads: () => town.need(company.boss, () => addressBookApi.getAddressBook({ id: company.id }), company),
  async does() {
    // The day of transfer is today, yesterday or the day before, as `below(3)` gives 0, 1 or 2.
    const values = {
      TransferType: '1',
      oldDepartment: [],
      oldDirectSuperior: [],
      newDepartment: [dice.pick(town.departments.filter(it => it.company === company))],
      newDirectSuperior: [],
      position: '-',
      transferDate: dayAfter(town.today(), -dice.below(3)),
      reason: '-',
    }
    // Nobody agrees to their own paper.
    const mover = dice.pick(town.colleagues(company).filter(({ person }) => person !== company.boss)).person
    const filed = (await town.apply(mover, company, 43, values)) as Application
    await town.decide(filed, company.boss, true)
    return {
      isBrief: true,
      // The person who applied takes it back, whoever is handed in by `mend`.
      undo: () => town.takeBack(mover, filed),
    }
  },
})

/** What a manager may do in a moment, without meaning it. */
const mistakes: Record<string, Mistake> = {
  'POST api/v1/release/bulletin': ({ town, who, company, name }) => {
    // The last on the list of members reads it, beside whoever publishes it.
    const reader = town.members(company).at(-1)!
    const titled = ({ title }: { title: string }) => title === name
    return {
      // Only bulletins with this title count; what others publish in the meantime doesn't disturb
      // the comparison.
      reads: async () => {
        const { records } = await town.need(company.boss, () => noticeApi.querybulletin(all), company)
        return records.filter(titled)
      },
      async does() {
        const body = { title: name, authorName: '-', content: '-', visibleUserIds: [reader.id, who.id] }
        await town.need(who, () => noticeApi.fbulletin(body), company)
        // The id is looked up by title in the publisher's own list, which is why they are among
        // the visible users above.
        const { records } = await town.need(who, () => noticeApi.querybulletin(all), company)
        const { id } = records.find(titled)!
        return { undo: by => town.need(by, () => noticeApi.delbulletin(id), company) }
      },
    }
  },
  'POST api/v1/department': ({ town, who, company, name }) => ({
    reads: async () => {
      const tree = await town.need(who, () => addressBookApi.getAddressBook({ id: company.id }), company)
      return tree.filter(node => node.name === name)
    },
    async does() {
      const body = { name, parentId: company.id, organizationId: company.id }
      // The id comes with the reply and goes into the way back as a number. The same person asks
      // for both.
      const id = await town.need(who, () => addressBookApi.addepartment(body), company)
      return { undo: () => town.need(who, () => addressBookApi.deldepartment({ id: Number(id) }), company) }
    },
  }),
  'POST api/v1/leave/member': ({ town, who: slips, company }) => {
    // The boss stays.
    const [leaveType, year] = [5, Number(town.today().slice(0, 4)) + 2]
    // `who` is declared further down. That works because `reads` is called only after this
    // function has returned.
    const reads = async () => {
      const rows = await town.need(
        who,
        () => personnelProfileApi.getLeaveMemberMe({ startDate: `${year}-01-01 00:00:00` }),
        company,
      )
      // The leave type serves as the position in the list, so this is the one row that `set`
      // changes.
      return rows[leaveType]
    }
    const who = company.boss
    const set = (by: Person, limits: object) =>
      town.need(
        by,
        () =>
          personnelProfileApi.setLeaveMemberList({
            members: [{ userId: who.id, year, leaveType, seen: '', ...limits }],
          } as never),
        company,
      )
    return {
      reads,
      async does() {
        // There is nothing to delete here: the three old values have to be read before they are
        // overwritten, and undoing means writing them again.
        const { isLimit, leaveUnit, duration } = await reads()
        await set(slips, { isLimit: 1, leaveUnit: 1, duration: 1 })
        return { undo: by => set(by, { isLimit, leaveUnit, duration }) }
      },
    }
  },
  'POST api/v1/py/points/admin': ({ town, who, company, name }) => {
    const found = async () => {
      const { records } = await town.need(
        company.boss,
        () => inspectionApi.getPointList({ ...all, organizationId: company.id } as never),
        company,
      )
      return records.filter(point => point.name === name)
    }
    return {
      reads: found,
      async does() {
        await town.need(who, () => inspectionApi.addPoint({ name, organizationId: company.id } as never), company)
        // Found by its name. If the point isn't on the list, the destructuring throws and no slip
        // is kept.
        const [{ id }] = await found()
        return { undo: by => town.need(by, () => inspectionApi.delPoint(id), company) }
      },
    }
  },
  'POST api/v1/material/distribute': ({ town, who, company, name }) => {
    // Every material is listed, not just the new one, so this reading bears no other change before
    // the undo.
    const things = async () =>
      (await town.need(company.boss, () => materialApi.getWriteList({ type: 2, ...all } as object), company)).records
    return {
      reads: things,
      async does() {
        const { id: annexId } = await town.upload(who, company, { fileName: '图.png', bizCode: '10401' })
        await town.need(who, () => materialApi.addWrite({ name, attachments: [{ annexId }] }), company)
        const { id: materialId } = (await things()).find(thing => thing.name === name)!
        await town.need(who, () => materialApi.addMaterial({ materialId, quantity: 3 }), company)
        const { records: came } = await town.need(
          who,
          () => materialApi.getMaterialList({ stockType: 1 } as object),
          company,
        )
        // At most three people with a quantity of 1, against the 3 that were put in stock above; a
        // small company gives fewer.
        const employees = town.members(company).slice(-3)
        const body = {
          employees: employees.map(({ id }) => ({ userId: id })),
          distributeDetails: [{ materialId, quantity: 1 }],
        }
        await town.need(who, () => materialApi.addDistribute(body), company)
        const { records } = await town.need(who, () => materialApi.getDistributeList({}), company)
        return {
          isBrief: true,
          async undo(by) {
            // Deleting one row tells how many others got the same: 2 for three people. With a
            // single receiver there is no such answer, and 0 is compared with 0.
            const others = await town.need(by, () => materialApi.delDistribute(records[0].id), company)
            expect(others?.others ?? 0, 'who else got it').toBe(employees.length - 1)
            if (others) await town.need(by, () => materialApi.delDistributeTogether(others.together), company)
            // Taken apart in the reverse order of making: the distribution first, then the stock,
            // then the material itself. `came[0]` and `records[0]` rely on the newest entry coming
            // first.
            await town.need(by, () => materialApi.delMaterial(came[0].id), company)
            await town.need(by, () => materialApi.delWrite(materialId, undefined), company)
          },
        }
      },
    }
  },
  'POST api/v1/meeting/room': ({ town, who, company, name }) => {
    const rooms = () => town.need(company.boss, () => meetingApi.getmeetList({ organizationId: company.id }), company)
    return {
      reads: rooms,
      async does() {
        const body = { name, containNumber: 9, position: '-', deviceType: '1', organizationId: company.id }
        await town.need(who, () => meetingApi.createmeet(body), company)
        // The room is found by name for its id, while the comparison takes in all rooms of the
        // company.
        const made = (await rooms()).find(room => room.name === name)!
        return { isBrief: true, undo: by => town.need(by, () => meetingApi.delmeet(made.id), company) }
      },
    }
  },
  'POST api/v1/meeting/invitation': ({ town, who, company, name }) => ({
    // Whoever has read of it reads that it is called off.
    reads: async () => {
      const { records } = await town.need(
        who,
        () => meetingApi.myInvitation({ ...all, organizationId: company.id }),
        company,
      )
      // Before there was no such meeting; afterwards it may still be listed, but no longer with
      // status 1, so both readings are empty.
      return records.filter(({ meetingName, status }) => meetingName === name && status === 1)
    },
    async does() {
      const date = dayAfter(town.today(), faraway)
      const body = {
        meetingName: name,
        meetingAddress: '-',
        startTime: readMoment(`${date} 09:00:00`).getTime(),
        endTime: readMoment(`${date} 10:00:00`).getTime(),
        userBaseVos: [{ id: town.members(company).at(-1)!.id }],
        organizationId: company.id,
      }
      await town.need(who, () => meetingApi.addInvitation(body), company)
      const { records } = await town.need(who, () => meetingApi.myInvitation({ organizationId: company.id }), company)
      // Takes the first row for the invitation just made, so nothing else may be sent by this
      // person between the two requests.
      const { id } = records[0]
      return { undo: () => town.need(who, () => meetingApi.invitationRevoke(id), company) }
    },
  }),
  'POST api/v1/application/submit': given => {
    const { town, who, company, dice, name } = given
    // The same request stands for two mistakes; this one has its own `reads` and its own way back.
    if (dice.chance(50)) return movesAtOnce(given)
    const joinDate = dayAfter(town.today(), faraway)
    // Eleven digits: a throw of 5 gives 13710000005. The number is how `reads` would recognise the
    // newcomer.
    const mobile = `137${String(10_000_000 + dice.below(89_999_999)).padStart(8, '0')}`
    return {
      // Nobody comes on that day: the lives of the people see to it.
      reads: async () => {
        const { records } = await town.need(who, () => addressBookApi.getPeopleAll(all), company)
        return records.filter(person => person.mobile === mobile)
      },
      async does() {
        // The first colleague who isn't the applicant; if there is nobody else, the default lets
        // applicants decide themselves.
        const [approver = who] = town.colleagues(company).flatMap(({ person }) => (person === who ? [] : person))
        const form = entryForm(name, mobile, joinDate)
        const filed = (await town.apply(who, company, 41, form, undefined, [approver])) as Application
        await town.decide(filed, approver, true)
        return { undo: () => town.takeBack(who, filed) }
      },
    }
  },
}

/** Whoever slipped has lost the function, or left: somebody else undoes it who has it now. */
const mend = async (town: Town, { who, company, request, undo, reads, before }: Slip, dice: Dice) => {
  // The length is noted before the undo, so that only requests told from then on are searched
  // below.
  const { told } = town.world
  const from = told.length
  const code = functionFor(request)
  const other = dice.pick(town.colleagues(company)).person
  // With a function involved, a colleague may get it just for the undo. Otherwise `who` does it,
  // the manager whose act it was.
  await (code && dice.chance(50) ? trusted(town, company, code, other, () => undo(other)) : undo(who))
  const { way } = waysBack.get(request)!
  // A line with `: DELETE thing/123` becomes `DELETE api/v1/thing/{}`. Only runs of two digits or
  // more are replaced, which leaves the 1 of `v1` alone; lines without a request drop out.
  const asked = told.slice(from).flatMap(
    line =>
      /: ([A-Z]+) (\S+)/
        .exec(line)
        ?.slice(1)
        .join(' api/v1/')
        .replaceAll(/\d{2,}/g, '{}') ?? [],
  )
  expect(asked, `what undoes ${request}`).toContain(way === 'again' ? request : way)
  // Last of all, since it reads what the undo has left behind.
  expect(await reads(), `${request} is undone`).toEqual(before)
}
const isOfClock = ({ request }: Pick<Slip, 'request'>) => clockSlips.includes(request)

/** Somebody does what they didn't mean, and takes the way back some minutes, a day or a month later: then all is as if neither had been. */
export const oops: Life<Book> = {
  begins: town => ({ town, twins: openTwins(town), slips: [] }),
  acts: {
    'types a clock rule wrongly': {
      often: 12,
      by: ({ town }) => town.bosses,
      async does(who, { town, twins: all, slips }, dice) {
        const company = town.ledBy(who)
        // One at a time: what stood there before is what stands there.
        if (slips.some(slip => slip.company === company && isOfClock(slip))) return
        // Without twins in this company there is nobody to compare with, so nothing is typed.
        const twins = await all.of(company, dice)
        if (!twins) return
        const request = dice.pick(clockSlips)
        const undo = await typeWrongly(request, { town, twins, dice })
        // Three days stand there twice and are thrown twice as often as ten minutes.
        const due = Date.now() + dice.pick([10 * 60_000, 3 * day, 3 * day])
        // Empty on both sides, so the comparison in `mend` passes for these; whether the rule is
        // right again is for `holds` to find out.
        slips.push({ who, company, request, due, undo, reads: async () => [], before: [] })
      },
    },
    oops: {
      often: 12,
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const { town, slips } = book
        const company = town.ledBy(who)
        const request = dice.pick(Object.keys(mistakes))
        // One at a time: what stood there before is what stands there.
        if (slips.some(slip => slip.request === request && slip.company === company)) return
        const name = `误${dice.below(99_999)}`
        const code = functionFor(request)
        // If the way back needs a function, a colleague makes the mistake with that function lent
        // to them; the slip still belongs to the manager.
        const slipped = code ? dice.pick(town.colleagues(company)).person : who
        const { reads, does } = mistakes[request]({ town, who: slipped, company, dice, name })
        const before = await reads()
        const { undo, isBrief } = await (code ? trusted(town, company, code, slipped, does) : does())
        const slip = { who, company, request, due: Date.now(), undo, reads, before }
        // Mended within the same act and never put on the list, so `due` plays no part here.
        if (isBrief) return mend(town, slip, dice)
        slips.push({ ...slip, due: slip.due + dice.pick([10 * 60_000, day, 30 * day]) })
      },
    },
    'sees what they did': {
      often: 12,
      by: ({ slips }) => slips.filter(({ due }) => due <= Date.now()).map(({ who }) => who),
      async does(who, { town, slips }, dice) {
        const slip = dice.pick(slips.filter(slip => slip.who === who && slip.due <= Date.now()))
        await mend(town, slip, dice)
        // Off the list only after `mend` has passed, which also lets the same request be got wrong
        // again in this company.
        slips.splice(slips.indexOf(slip), 1)
      },
    },
  },
  /** Once it is put right, the sheet says nothing against somebody that it doesn't say against their twin. */
  async holds({ twins, slips }) {
    // Pairs of a company whose clock slip is still waiting are left out, as their sheets may
    // differ until it is mended.
    for (const pair of twins.there())
      if (!slips.some(slip => slip.company === pair.company && isOfClock(slip)))
        expect(await twins.faults(pair), `${pair.one.name}, unlike ${pair.other.name}`).toEqual([])
  },
}
