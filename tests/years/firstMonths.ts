import { expect } from 'vitest'
import { addressBookApi, attendanceApi, personnelApi, userApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import type { Id } from '~/model/api/service'
import { clockRule, inside, shifts } from '~/tests/clocking'
import { linesOf } from '~/tests/sheet'
import { between, dateOf, dayAfter, hourOf, leave } from './hours'
import type { Dice, Life } from './life'
import { type Company, type Department, entryForm, type Place, type Town } from './town'
import type { Person } from './world'

/** When somebody usually comes and goes, by where they work; workshops have one more who works at night. */
const habits = { 办公室: [9, 18], 一号工地: [9, 18], 车间: [8, 16] } as const
const nights = [22, 30]
type Room = keyof typeof habits

interface Colleague {
  place: Place
  room?: Room
  isAtNight: boolean
  /** The last working day on which they came. */
  came?: string
  /** Days on which the clock took their punch. */
  clocked: Set<string>
  /** Whole days of agreed leave. */
  away: string[]
}
interface Book {
  town: Town
  company: Company
  rooms: Map<Room, Department>
  /** That of the workshop, whose shifts somebody has to plan. */
  ruleId: Id
  colleagues: Colleague[]
  newcomers: number
}

const sheets = service()({ team: get('attendance/export', 'query') })
const boss = ({ company }: Book) => [company.boss]
const here = ({ colleagues }: Book) => colleagues.map(({ place }) => place.person)
const hoursOf = ({ room, isAtNight }: Colleague) => (isAtNight ? nights : habits[room ?? '办公室'])

const enter = (book: Book, mobile: string, name: string, department?: Department): Colleague => {
  const { town, company } = book
  const { id } = town.world.office.staff.accounts.first({ mobile })!
  const person: Person = { id, mobile, name }
  const place: Place = { person, company, departments: [{ from: '', id: department?.id ?? null }] }
  town.people.push(person)
  town.places.push(place)
  const room = [...book.rooms].find(([, it]) => it === department)?.[0]
  const made = {
    place,
    room,
    isAtNight: room === '车间' && book.newcomers % 2 > 0,
    clocked: new Set<string>(),
    away: [],
  }
  book.colleagues.push(made)
  return made
}
const numberOf = (book: Book) => `1370000${String(++book.newcomers).padStart(4, '0')}`

/** HR names who they are, where they work and since when; the boss agrees to their own paper. */
export const fileEntry = async (
  { town, company }: Pick<Book, 'town' | 'company'>,
  mobile: string,
  name: string,
  department: Pick<Department, 'id' | 'name'>,
  day: string,
) => {
  const filed = await town.apply(company.boss, company, 41, entryForm(name, mobile, day, department))
  expect(typeof filed === 'string' ? filed : '').toBe('')
  expect(await town.decide(filed as never, company.boss, true)).toBe('')
}
const lately = (dice: Dice, today: string) => (dice.chance(50) ? dayAfter(today, -dice.below(100)) : '2016-03-01')

const comes = async (book: Book) => {
  const { town, company, colleagues } = book
  const now = Math.floor(Date.now() / 3_600_000)
  for (const colleague of colleagues) {
    const { person } = colleague.place
    const [first, last] = hoursOf(colleague)
    const date = [0, -1]
      .map(days => dayAfter(dateOf(now), days))
      .find(day => now === hourOf(day, first) - 1 || (now === hourOf(day, last) && colleague.came === day))
    if (!date || new Date(date).getUTCDay() % 6 === 0 || colleague.away.includes(date)) continue
    colleague.came = date
    const { msg } = await town.ask(person, () =>
      attendanceApi.clockIn({ ...inside, organizationId: company.id } as never),
    )
    if (msg === '打卡成功') {
      colleague.clocked.add(dateOf(now))
      continue
    }
    // Either the phone says that they needn't be there, or a manager reads why they can't clock.
    const [isAsked, lacking] = [
      await town.need(person, () => attendanceApi.clockCheck({ organizationId: company.id } as never)),
      await town.need(company.boss, () => attendanceApi.getUnruled()),
    ]
    const hasRule = (await town.need(person, () => attendanceApi.getCommuting())).length > 0
    const named = [...lacking.records, ...lacking.unplanned!.records].some(({ userId }) => userId === person.id)
    expect([hasRule && !isAsked, named], `${person.name} presses the clock: ${msg}`).toContain(true)
  }
}

/** A company begins, without the demo: people are let in by both ways, shifts are planned late or never, and nobody knows all pages yet. */
export const firstMonths: Life<Book> = {
  settings: { demo: false, adminMobile: '13711112222', adminName: '陈伟', companies: ['北辰建筑'] },
  async begins(town) {
    const [company] = town.companies
    const rooms = new Map<Room, Department>()
    for (const name of Object.keys(habits) as Room[]) {
      const id = Number(
        await town.need(company.boss, () =>
          addressBookApi.addepartment({ name, parentId: company.id, organizationId: company.id }),
        ),
      )
      rooms.set(name, { id, name, company, parentId: company.id })
    }
    town.departments.push(...rooms.values())
    const ruleFor = async (room: Room, more: object = {}) => {
      const members = [{ objectType: 3, objectId: rooms.get(room)!.id }]
      return (await town.need(company.boss, () => attendanceApi.addRule(clockRule(room, members, more) as never))).id
    }
    await ruleFor('办公室')
    await ruleFor('一号工地')
    const ruleId = await ruleFor('车间', { clockType: 3, clockShifts: [shifts.day, shifts.night] })
    const book: Book = { town, company, rooms, ruleId, colleagues: [], newcomers: 0 }
    town.world.hourly.push(() => comes(book))
    return book
  },

  acts: {
    'lets somebody in': {
      often: 6,
      by: boss,
      async does(_, book, dice) {
        if (book.colleagues.length > 6) return
        const { town } = book
        const [mobile, department] = [numberOf(book), dice.pick([...book.rooms.values()])]
        const [name, day] = [`工人${book.newcomers}`, lately(dice, town.today())]
        await fileEntry(book, mobile, name, department, day)
        const { person } = enter(book, mobile, name, department).place
        const [profile, file] = [
          await town.need(person, () => personnelApi.queryperson()),
          await town.need(person, () => userApi.queryIncumbency()),
        ]
        expect(profile, 'they can read messages').toMatchObject({ name, isRealName: 1 })
        expect(file).toMatchObject({ entryDate: day, status: Number(day < dayAfter(town.today(), -183)) })
      },
    },
    'joins by themselves': {
      by: boss,
      async does(who, book, dice) {
        if (book.colleagues.length > 6) return
        const { town, company } = book
        const { staff, files } = town.world.office
        const [mobile, name] = [numberOf(book), `师傅${book.newcomers}`]
        const { id } = staff.addAccount({ mobile })
        const person = { id, mobile, name }
        const picture = () =>
          files.attachments.add({
            userId: id,
            secret: true,
            key: `card-${mobile}`,
            fileName: 'card.png',
            contentType: 'image/png',
          } as never).id
        const card = { name, idNo: '110101199003078515', ids: [picture(), picture()] }
        await town.need(person, () => userApi.addReal(card))
        const cards = await town.need(who, () => userApi.queryreallist({ status: 0, pageSize: 100 }))
        await town.need(who, () => userApi.passIdcard(cards.records.find(it => it.name === name)!.id))
        await town.need(person, () => userApi.joinOrganization({ organizationId: company.id }))
        const asked = await town.need(who, () => userApi.queryorganizelist({ status: 0, pageSize: 100 }))
        await town.need(who, () =>
          userApi.passOrganize(asked.records.find(({ userName }) => userName === name)!.organizationUserId),
        )
        const made = enter(book, mobile, name)
        expect(await town.need(person, () => userApi.queryIncumbency())).toMatchObject({
          status: 1,
          entryDate: '',
        })
        if (dice.chance(30)) return
        const [room, department] = dice.pick([...book.rooms])
        const day = lately(dice, town.today())
        await fileEntry(book, mobile, name, department, day)
        made.room = room
        made.place.departments = [{ from: '', id: department.id }]
        expect(await town.need(person, () => userApi.queryIncumbency())).toMatchObject({
          entryDate: day,
          departmentName: room,
        })
      },
    },
    'plans the workshop for some days': {
      often: 4,
      by: boss,
      does: (who, book, dice) => plan(book, who, between(1, 2 + dice.below(14))),
    },
    'plans what has begun': {
      often: 4,
      by: boss,
      does: (who, book, dice) => plan(book, who, between(-dice.below(9), 1)),
    },
    'is on leave': {
      often: 4,
      by: here,
      async does(who, book, dice) {
        const { town, company, colleagues } = book
        const colleague = colleagues.find(({ place }) => place.person === who)!
        const date = dayAfter(town.today(), 1 + dice.below(20))
        if (colleague.away.some(day => day === date)) return
        const values = {
          startDate: `${date} 00:00:00`,
          endDate: `${date} 23:59:00`,
          duration: '0.1',
          leaveType: '3',
          reason: '-',
        }
        const filed = await town.apply(who, company, leave, values)
        expect(typeof filed === 'string' ? filed : '').toBe('')
        expect(await town.decide(filed as never, company.boss, true)).toBe('')
        colleague.away.push(date)
      },
    },
    'updates the office': { often: 1, by: boss, does: (_, { town }) => town.world.restart() },
  },

  async holds({ town, company, colleagues }) {
    const [yesterday, settled] = [-1, -2].map(days => dayAfter(town.today(), days))
    const range = (from: string, to = from) => ({ startDate: `${from} 00:00:00`, endDate: `${to} 23:59:59` })
    for (const { place, clocked, away } of colleagues) {
      const { person } = place
      if (clocked.has(yesterday) && town.todays(colleagues).place === place) {
        // A night that ended in the morning belongs to the day before.
        const asked = range(dayAfter(yesterday, -1), yesterday)
        const { records } = await town.need(person, () => attendanceApi.getAttendanceRecordMe(asked as never))
        const times = records.flatMap(({ attendanceDetails }) =>
          attendanceDetails.flatMap(({ clockInTime, clockOutTime }) => [clockInTime, clockOutTime]),
        )
        expect(times.join(), `${person.name} was there`).toContain(yesterday)
      }
      if (!away.includes(settled)) continue
      const own = await town.need(person, () =>
        attendanceApi.getCommuting({ startDate: settled, endDate: settled } as never),
      )
      // Without a rule its form says how long it was.
      if (!own.length) continue
      const query = { ...range(settled), organizationId: company.id, userIds: person.id, result: 1 }
      const [line] = linesOf((await town.need(company.boss, () => sheets.team(query))) as Uint8Array)
      const asked = own.flatMap(({ days = [] }) => days).filter(duty => duty.date === settled && !duty.isOff)
      const work = asked.flatMap(({ spans }) => spans).reduce((sum, span) => sum + span.out - span.in, 0) / 60
      // Of a day that nobody has planned a workday is taken.
      expect(Number(line?.['请假（小时）'] || 0), `leave of ${person.name} on ${settled}`).toBeLessThanOrEqual(
        work || 8,
      )
    }
  },
}

/** Everybody of the workshop gets the shift that they work anyway, as far as the office lets it be planned. */
async function plan({ town, company, ruleId, colleagues }: Book, who: Person, days: number[]) {
  const dates = days.map(day => dayAfter(town.today(), day))
  const team = colleagues.filter(({ room }) => room === '车间')
  if (!team.length) return
  const { records } = await town.need(who, () => attendanceApi.inquireTime({ ruleId }))
  const [early, night, rest] = records.map(({ id }) => id)
  const userClockShiftSchedules = team.map(({ place, isAtNight }) => ({
    userId: place.person.id,
    days: dates,
    clockShiftSchedules: dates.map(shiftDate => ({
      shiftDate,
      shiftId: new Date(shiftDate).getUTCDay() % 6 === 0 ? rest : isAtNight ? night : early,
    })),
  }))
  await town.need(who, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      organizationId: company.id,
      startDate: `${dayAfter(town.today())} 00:00:00`,
      endDate: `${dayAfter(town.today(), 60)} 23:59:59`,
      userClockShiftSchedules,
    } as never),
  )
}
