import { readFileSync } from 'node:fs'
import { expect } from 'vitest'
import { addressBookApi, applicationApi, inspectionApi, meetingApi, noticeApi, personnelProfileApi } from '~/model/api'
import { readMoment } from '~/model/rules/dates'
import { dayAfter } from './hours'
import type { Dice, Life } from './life'
import type { Application, Company, Town } from './town'
import type { Person } from './world'

interface Slip {
  who: Person
  company: Company
  /** What was done, by its way. */
  request: string
  due: number
  undo(): Promise<unknown>
  /** What the pages say of it: the same before and afterwards. */
  reads(): Promise<unknown>
  before: unknown
}
interface Book {
  town: Town
  slips: Slip[]
}
type Made = Pick<Slip, 'undo'>
type Mistake = (given: { town: Town; who: Person; company: Company; dice: Dice; name: string }) => {
  reads: Slip['reads']
  does(): Promise<Made>
}

/** By which request each is undone; the app's tests see that none is missing. */
const ways = new Map(
  readFileSync(new URL('../../server/core/requests/undo.txt', import.meta.url), 'utf8')
    .trim()
    .split('\n')
    .map(line => /^(\S+ \S+): (.+)$/.exec(line)!.slice(1) as [string, string]),
)
const all = { pageSize: 500 }
const day = 24 * 60 * 60_000
/** In days: after the story, however late a slip is seen. */
const faraway = 250

/** What a manager may do in a moment, without meaning it. */
const mistakes: Record<string, Mistake> = {
  'POST api/v1/release/bulletin': ({ town, who, company, name }) => {
    const reader = town.members(company).at(-1)!
    const titled = ({ title }: { title: string }) => title === name
    return {
      reads: async () => {
        const { records } = await town.need(who, () => noticeApi.querybulletin(all), company)
        return records.filter(titled)
      },
      async does() {
        const body = { title: name, authorName: '-', content: '-', visibleUserIds: [reader.id, who.id] }
        await town.need(who, () => noticeApi.fbulletin(body), company)
        const { records } = await town.need(who, () => noticeApi.querybulletin(all), company)
        const { id } = records.find(titled)!
        return { undo: () => town.need(who, () => noticeApi.delbulletin(id), company) }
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
      const id = await town.need(who, () => addressBookApi.addepartment(body), company)
      return { undo: () => town.need(who, () => addressBookApi.deldepartment({ id: Number(id) }), company) }
    },
  }),
  'POST api/v1/leave/member': ({ town, who, company }) => {
    // The boss stays.
    const [leaveType, year] = [5, Number(town.today().slice(0, 4)) + 2]
    const reads = async () => {
      const rows = await town.need(
        who,
        () => personnelProfileApi.getLeaveMemberMe({ startDate: `${year}-01-01 00:00:00` }),
        company,
      )
      return rows[leaveType]
    }
    const set = (limits: object) =>
      town.need(
        who,
        () =>
          personnelProfileApi.setLeaveMemberList({
            members: [{ userId: who.id, year, leaveType, seen: '', ...limits }],
          } as never),
        company,
      )
    return {
      reads,
      async does() {
        const { isLimit, leaveUnit, duration } = await reads()
        await set({ isLimit: 1, leaveUnit: 1, duration: 1 })
        return { undo: () => set({ isLimit, leaveUnit, duration }) }
      },
    }
  },
  'POST api/v1/py/points/admin': ({ town, who, company, name }) => {
    const found = async () => {
      const { records } = await town.need(
        who,
        () => inspectionApi.getPointList({ ...all, organizationId: company.id } as never),
        company,
      )
      return records.filter(point => point.name === name)
    }
    return {
      reads: found,
      async does() {
        await town.need(who, () => inspectionApi.addPoint({ name, organizationId: company.id } as never), company)
        const [{ id }] = await found()
        return { undo: () => town.need(who, () => inspectionApi.delPoint(id), company) }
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
      const { id } = records[0]
      return { undo: () => town.need(who, () => meetingApi.invitationRevoke(id), company) }
    },
  }),
  'POST api/v1/application/submit': ({ town, who, company, dice, name }) => {
    const joinDate = dayAfter(town.today(), faraway)
    const mobile = `137${String(10_000_000 + dice.below(89_999_999)).padStart(8, '0')}`
    return {
      // Nobody comes on that day: the lives of the people see to it.
      reads: async () => {
        const { records } = await town.need(who, () => addressBookApi.getPeopleAll(all), company)
        return records.filter(person => person.mobile === mobile)
      },
      async does() {
        const values = {
          employeeName: name,
          gender: '1',
          mobile,
          employeeType: '1',
          department: [{ id: -1, name: '无' }],
          directSuperior: [],
          position: '-',
          joinDate,
        }
        const [approver = who] = town.members(company).filter(person => person !== who)
        const filed = (await town.apply(who, company, 41, values, undefined, [approver])) as Application
        await town.decide(filed, approver, true)
        return {
          undo: () => town.need(who, () => applicationApi.applicationRevoke(filed.id, {}), company),
        }
      },
    }
  },
}

/** Somebody does what they didn't mean, and takes the way back some minutes, a day or a month later: then all is as if neither had been. */
export const oops: Life<Book> = {
  begins: town => ({ town, slips: [] }),
  acts: {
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
        const { reads, does } = mistakes[request]({ town, who, company, dice, name })
        const before = await reads()
        const { undo } = await does()
        const due = Date.now() + dice.pick([10 * 60_000, day, 30 * day])
        slips.push({ who, company, request, due, undo, reads, before })
      },
    },
    'sees what they did': {
      often: 12,
      by: ({ slips }) => slips.filter(({ due }) => due <= Date.now()).map(({ who }) => who),
      async does(who, { town, slips }, dice) {
        const slip = dice.pick(slips.filter(slip => slip.who === who && slip.due <= Date.now()))
        const { told } = town.world
        const from = told.length
        await slip.undo()
        const way = ways.get(slip.request)!
        const asked = told.slice(from).flatMap(
          line =>
            /: ([A-Z]+) (\S+)/
              .exec(line)
              ?.slice(1)
              .join(' api/v1/')
              .replaceAll(/\d{2,}/g, '{}') ?? [],
        )
        expect(asked, `what undoes ${slip.request}`).toContain(way === 'again' ? slip.request : way)
        expect(await slip.reads(), `${slip.request} is undone`).toEqual(slip.before)
        slips.splice(slips.indexOf(slip), 1)
      },
    },
  },
  holds: async () => {},
}
