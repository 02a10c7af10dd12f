import { attendanceApi } from '~/model/api'
import { type Envelope, get, type Id, service } from '~/model/api/service'
import { withUsualWindows } from '~/model/rules/attendance/clockWindows'
import { clockRule, inside } from '~/tests/clocking'
import { linesOf } from '~/tests/sheet'
import { dateOf, dayAfter, hourOf } from './hours'
import type { Dice } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

/** Two who press the clock in the same minutes: the rule of one gets typed wrongly, that of the other never does. */
export interface Twins {
  company: Company
  one: Person
  other: Person
  ruleId: Id
  /** Hours that aren't theirs. */
  wrongRuleId: Id
  /** One more has the same rule, and one the wrong one. */
  companions: Person[]
  places: Place[]
  /** One of their rules is gone. */
  isOver?: boolean
  comes?: number
  goes?: number
  /** The last day on which one of them was away or locked out: until then they have nothing in common. */
  apart: string
}

const sheets = service()({ team: get('attendance/export', 'query') })
const intervals = (clockInTime: string, clockOutTime: string) =>
  withUsualWindows([{ clockInTime, clockOutTime }]).map(({ id: _, ...it }) => it)
const member = ({ id }: Person) => ({ objectType: 4, objectId: id })

export const openTwins = (town: Town) => {
  const all: Twins[] = []
  const areThere = ({ places, isOver }: Twins) =>
    !isOver &&
    places.every(
      place => !place.until && town.isHere(place.person) && town.placeOf(place.person, place.company) === place,
    )

  town.world.hourly.push(async () => {
    const now = Math.floor(Date.now() / 3_600_000)
    const date = dateOf(now)
    for (const twins of all) if (!areThere(twins)) twins.apart = date
    for (const { one, other, company, comes, goes } of all.filter(areThere))
      if (new Date(date).getUTCDay() % 6 && [comes, goes].some(hour => hour && now === hourOf(date, hour)))
        for (const person of [one, other])
          await town.ask(
            person,
            () => attendanceApi.clockIn({ ...inside, organizationId: company.id } as never),
            company,
          )
  })

  return {
    there: () => all.filter(areThere),
    async of(company: Company, dice: Dice): Promise<Twins | undefined> {
      const add = async (name: string, people: Person[], from = '09:00', to = '18:00') => {
        const clockShifts = [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: intervals(from, to) }]
        const rule = clockRule(name, people.map(member), { clockShifts })
        return (await town.need(company.boss, () => attendanceApi.addRule(rule as never), company)).id
      }
      let twins = all.find(it => it.company === company && areThere(it))
      if (!twins) {
        // Some clock for other lives.
        const members = await town.need(company.boss, () => attendanceApi.getClockMember(), company)
        const bound = new Set(members.map(({ objectId }) => Number(objectId)))
        const places = town
          .staff()
          .filter(
            it =>
              it.company === company && !it.until && !bound.has(it.person.id) && town.companiesOf(it.person).length < 2,
          )
          .slice(-4)
        if (places.length < 4) return
        const [one, other, ...companions] = places.map(({ person }) => person)
        const ruleId = await add('甲', [one, companions[0]])
        await add('乙', [other])
        const wrongRuleId = await add('丙', [companions[1]], '13:00', '21:00')
        twins = { company, one, other, companions, places, ruleId, wrongRuleId, apart: '' }
        all.push(twins)
      }
      twins.comes = dice.pick([8, 9, 9, 10, undefined])
      twins.goes = dice.pick([17, 18, 19, undefined])
      const { one, other, comes = 'never', goes = 'never' } = twins
      town.world.write(`  ${one.name} and ${other.name} come ${comes}, go ${goes}`)
      return twins
    },

    /** Days of which the sheet says something against the one, and nothing against the other. */
    async faults({ company, one, other, apart }: Twins) {
      const range = { startDate: dayAfter(town.today(), -20), endDate: dayAfter(town.today(), -1) }
      const query = { ...range, organizationId: company.id, userIds: `${one.id},${other.id}`, result: 3 }
      const lines = linesOf((await town.need(company.boss, () => sheets.team(query), company)) as Uint8Array)
      const of = ({ name }: Person) => lines.filter(line => line.姓名 === name)
      const usual = new Set(of(other).map(({ 日期 }) => 日期))
      // What a rule said of holidays counts for those that are named later, too: nobody could have asked to mend it then.
      return of(one).filter(({ 日期 }) => 日期 > apart && !usual.has(日期) && !town.world.renamed.has(日期))
    },
  }
}

/** Each setting of a clock rule, typed wrongly; answers how it is put right. */
const wrong: Record<string, (given: Given) => Promise<() => Promise<unknown>>> = {
  async 'PUT api/v1/rule/clock/shift/{}'({ ask, twins: { ruleId }, dice }) {
    const {
      records: [set],
    } = await ask(() => attendanceApi.inquireTime({ ruleId }))
    const put = ([from, to]: string[]) => {
      const clockShiftTimeIntervals = intervals(from, to).map(it => ({ ...set.clockShiftTimeIntervals![0], ...it }))
      return ask(() => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals } as never))
    }
    await put(dice.pick(['07:00 16:00', '12:00 21:00', '19:00 23:00']).split(' '))
    return () => put(['09:00', '18:00'])
  },
  async 'PUT api/v1/rule/{}/clock/position/{}'({ ask, twins: { ruleId } }) {
    const {
      records: [place],
    } = await ask(() => attendanceApi.inquireLocation({ ruleId } as never))
    const put = (lat: number) => ask(() => attendanceApi.putLocation(ruleId, place.id!, { ...place, lat } as never))
    await put(inside.lat + 1)
    return () => put(inside.lat)
  },
  async 'PUT api/v1/rule/clock/{}/holiday'({ ask, twins: { ruleId } }) {
    const put = (isHolidayNoClock: string) =>
      ask(() => attendanceApi.putHolidays(ruleId, { isHolidayNoClock } as never))
    await put('0')
    return () => put('1')
  },
  async 'POST api/v1/rule/{}/clock/date/special'({ ask, town, twins: { ruleId }, dice }) {
    const body = {
      isNeedClock: dice.below(2),
      isTimeInterval: 0,
      specialDate: dayAfter(town.today(), dice.below(3)),
      specialDateClockTimes: [{ clockInTime: '07:00', clockOutTime: '21:00' }],
      reason: '-',
      isRepeat: 0,
    }
    await ask(() => attendanceApi.addSpecialDates(ruleId, body as never))
    const { records } = await ask(() => attendanceApi.inquireSpecialDates({ ruleId } as never))
    return () => ask(() => attendanceApi.delSpecialDates(ruleId, records.at(-1)!.id!))
  },
  async 'PUT api/v1/clock/rule/{}'({ ask, town, twins, dice }) {
    const { company, ruleId, wrongRuleId, one, companions } = twins
    const put = (id: Id, people: object) => ask(() => attendanceApi.putClockAll(id, people as never))
    const spare = (people: Person[]) => put(ruleId, { ruleWhiteList: people.map(member) })
    // Nobody has two rules, and none is without people.
    const move = async (from: Id, to: Id, [stays, other]: Person[]) => {
      if (town.members(company).includes(stays)) await put(from, { ruleMembers: [member(stays)] })
      else {
        await ask(() => attendanceApi.delRule(from))
        twins.isOver = true
      }
      await put(to, { ruleMembers: [one, other].map(member) })
    }
    const isSpared = dice.chance(50)
    await (isSpared ? spare([one]) : move(ruleId, wrongRuleId, companions))
    return () => (isSpared ? spare([]) : move(wrongRuleId, ruleId, companions.toReversed()))
  },
  async 'PUT api/v1/rule/{}/overtime'({ ask, twins: { ruleId } }) {
    const known = await ask(() => attendanceApi.getOvertimeRule(ruleId as never))
    const put = (more: object) =>
      ask(() => attendanceApi.putOverTime(ruleId, known.map(it => ({ ...it, ...more })) as never))
    await put({ allowOvertime: 0 })
    return () => put({})
  },
}
interface Given {
  town: Town
  twins: Twins
  dice: Dice
  ask<T>(request: () => Promise<Envelope<T>>): Promise<T>
}

export const clockSlips = Object.keys(wrong)
export const typeWrongly = async (request: string, { town, twins, dice }: Omit<Given, 'ask'>) => {
  const { company, ruleId } = twins
  const ask = <T>(asked: () => Promise<Envelope<T>>) => town.need(company.boss, asked, company)
  const mends = await wrong[request]({ town, twins, dice, ask })
  return async () => {
    await mends()
    // As the page offers it, where days have gone by.
    const { days } = await ask(() => attendanceApi.getMendable(ruleId))
    if (days) await ask(() => attendanceApi.mendDays(ruleId))
  }
}
