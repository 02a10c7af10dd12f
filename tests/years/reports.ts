import { expect } from 'vitest'
import { attendanceApi, dataCenterApi, reportApi } from '~/model/api'
import type { ReportTemplate } from '~/model/records/reports'
import { isWorkday } from '~/model/rules/attendance/leaveHours'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Dice, Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

/** Of one company: the box office of each day, and the work of each week and month. */
interface Kind {
  id: number
  type: number
  company: Company
  /** Who is spared; everybody else writes it, also who joins later. */
  spared: Person[]
}
interface Report {
  id: number
  kind: Kind
  by: Person
  day: string
  readers: Person[]
  /** The start of the period that it is for; none for one that was replaced. */
  period?: number
  /** Of the box office, in cents. */
  income: number
}
/** What stood in the statistics when a period was over. */
interface Closed {
  kind: Kind
  period: number
  missing: number[]
}
interface Book {
  town: Town
  kinds: Kind[]
  reports: Report[]
  closed: Closed[]
  /** Who was there when the last day began: who came minutes before its end owes nothing yet. */
  there: Set<Place>
}

const all = { pageSize: 50, page: 1, pageNumber: 1 }
const ids = (list: Iterable<{ id: unknown }>) =>
  [...new Set([...list].map(({ id }) => Number(id)))].sort((one, other) => one - other)
const templateOf = ({ town }: Book, who: Person, kind: Kind): Promise<ReportTemplate> =>
  town.need(who, () => reportApi.getTemplate(kind.id), kind.company)
const writers = ({ town, kinds }: Book) =>
  town.people.filter(
    person =>
      town.isHere(person) &&
      kinds.some(({ company, spared }) => town.placeOf(person, company) && !spared.includes(person)),
  )
/** Takings reported by people who have left. */
const leftBehind = ({ town, reports }: Book) =>
  reports.filter(({ kind, by, period }) => kind.type === 10 && period && !town.listedIn(by).includes(kind.company))
/** Their leave, also from another company, may have been agreed to, or taken back, since. */
const withoutLeave = ({ town }: Book, people: number[]) =>
  people.filter(
    id =>
      !town.applications.some(it => it.type === 11 && it.person.id === id) &&
      !town.hasOwnDaysOff({ id }) &&
      // Who spends the day at another company owes nothing of it here.
      town.places.filter(({ person }) => person.id === id).length < 2,
  )
/** As phones send them, and as people type them. */
const typed = (cents: number, dice: Dice) => {
  const text = (cents / 100).toFixed(2)
  return dice.chance(50) ? text.replace(/\B(?=(\d{3})+\.)/g, ',') : text
}
const fields: Record<number, string[]> = {
  2: ['doneWork', 'nextPlan', 'progress'],
  3: ['doneWork', 'nextPlan', 'progress'],
  10: ['newOrders', 'daySales', 'summary'],
}

const statistics = async ({ town }: Book, { id, company }: Kind, period: number) => {
  const day = new Date(period + 8 * 3_600_000).toISOString().slice(0, 10)
  const cycles = await town.need(
    company.boss,
    () =>
      reportApi.statisticsList({
        startDate: `${day} 00:00:00`,
        endDate: `${day} 23:59:59`,
        templateId: id,
        organizationId: company.id,
      }),
    company,
  )
  return cycles.find(cycle => cycle.period === period)!
}

/** People write of their days, weeks and months, in time or late, correct themselves, and are counted. */
export const reports: Life<Book> = {
  async begins(town) {
    const book: Book = { town, kinds: [], reports: [], closed: [], there: new Set() }
    for (const company of town.companies) {
      const { records } = await town.need(
        company.boss,
        () => reportApi.getReportListAll({ pageSize: -1 } as object),
        company,
      )
      for (const { id, reportType } of records)
        if (reportType in fields) book.kinds.push({ id: Number(id), type: reportType, company, spared: [] })
    }
    return book
  },
  acts: {
    'writes a report': {
      often: 30,
      by: writers,
      async does(who, book, dice) {
        const { town, kinds, reports } = book
        const kind = dice.pick(
          kinds.filter(({ company, spared }) => town.placeOf(who, company) && !spared.includes(who)),
        )
        const { periods = [] } = await templateOf(book, who, kind)
        const own = (period?: number) =>
          reports.findLast(report => report.kind === kind && report.by === who && report.period === period)
        const [running] = periods
        for (const { period, written } of periods)
          expect(written ?? 0, 'the last one for the same period').toBe(own(period)?.id ?? 0)

        const { period, written } = dice.chance(70) ? running : dice.pick(periods)
        const replaces = written && dice.chance(50) ? own(period) : undefined
        const readers = town.people
          .filter(other => town.isHere(other) && town.companiesOf(other).some(company => town.placeOf(who, company)))
          .filter(() => dice.chance(5))
          .slice(0, 3)
        if (!readers.length) readers.push(kind.company.boss)
        const income = kind.type === 10 ? dice.below(99_999_999) : 0
        const values: Record<string, string> = { newOrders: '1', progress: '1', daySales: typed(income, dice) }
        const { id } = (await town.need(
          who,
          () =>
            reportApi.reportSumbit({
              reportTemplateId: kind.id,
              organizationId: kind.company.id,
              recipientUsers: readers.map(({ id }) => ({ id })),
              period,
              ...(replaces ? { replaces: replaces.id } : {}),
              reportParams: fields[kind.type].map(code => ({ code, value: values[code] ?? '-', name: code })),
            }) as never,
          kind.company,
        )) as { id: number }
        if (replaces) {
          replaces.period = undefined
          replaces.readers = replaces.readers.filter(reader => readers.includes(reader))
        }
        reports.push({ id, kind, by: who, day: town.today(), readers, period, income })
      },
    },
    'puts right what a leaver wrote': {
      by: book => leftBehind(book).map(({ kind }) => kind.company.boss),
      async does(who, book, dice) {
        const { town, reports } = book
        const former = dice.pick(leftBehind(book).filter(({ kind }) => kind.company.boss === who))
        const { kind, by } = former
        const { periods } = await town.need(
          who,
          () => reportApi.getTemplate(kind.id, { corrects: former.id }),
          kind.company,
        )
        const [reader = who] = town.members(kind.company).filter(person => person !== who)
        const income = dice.below(99_999_999)
        const { id } = (await town.need(
          who,
          () =>
            reportApi.reportSumbit({
              reportTemplateId: kind.id,
              organizationId: kind.company.id,
              recipientUsers: [{ id: reader.id }],
              period: periods![0].period,
              replaces: former.id,
              reportParams: Object.entries({ newOrders: '1', daySales: typed(income, dice), summary: '-' }).map(
                ([code, value]) => ({ code, value, name: code }),
              ),
            }) as never,
          kind.company,
        )) as { id: number }
        // It stays theirs.
        reports.push({ id, kind, by, day: town.today(), readers: [reader], period: former.period, income })
        former.period = undefined
        former.readers = former.readers.filter(person => person === reader)
      },
    },
    'spares somebody, or asks them again': {
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const { town, kinds } = book
        const kind = dice.pick(kinds.filter(({ company }) => company.boss === who))
        const { templateRules, members } = await templateOf(book, who, kind)
        // Where most are spared, who joins later isn't asked.
        const person = kind.spared[0] ?? dice.pick(town.members(kind.company))
        const isSpared = kind.spared.includes(person)
        const now = isSpared
          ? [...members, { objectId: person.id }]
          : members.filter(({ objectId }) => Number(objectId) !== person.id)
        await town.need(
          who,
          () =>
            reportApi.putReportRule(kind.id, {
              reportTemplateRules: templateRules,
              members: now,
              known: members.map(({ objectId }) => objectId),
              knownRules: templateRules,
            }),
          kind.company,
        )
        kind.spared = isSpared ? kind.spared.filter(other => other !== person) : [...kind.spared, person]
      },
    },
  },

  async holds(book) {
    const { town, kinds, reports, closed } = book
    const yesterday = Date.now() - 3_600_000
    const day = Math.floor(Date.now() / 86_400_000)
    for (const kind of kinds) {
      const { company } = kind
      const writtenFor = (period: number) => reports.filter(report => report.kind === kind && report.period === period)
      // The day that has just ended; whose last one it was owed it, too.
      if (kind.type === 10) {
        const period = yesterday - ((yesterday + 8 * 3_600_000) % 86_400_000)
        const { haveReportUsers, noReportUsers } = await statistics(book, kind, period)
        expect(ids(haveReportUsers), `who wrote in ${company.name}`).toEqual(
          ids(writtenFor(period).map(({ by }) => by)),
        )
        closed.push({ kind, period, missing: ids(noReportUsers) })
        const owing = town.members(company).filter(
          person =>
            // Until somebody chooses who writes it, nobody is missing.
            kind.spared.length &&
            book.there.has(town.placeOf(person, company)!) &&
            !kind.spared.includes(person) &&
            !writtenFor(period).some(({ by }) => by === person),
        )
        const missing = new Set(ids(noReportUsers))
        const date = new Date(period + 8 * 3_600_000).toISOString().slice(0, 10)
        const range = { startDate: `${date} 00:00:00`, endDate: `${date} 23:59:59` }
        const asked: number[] = []
        for (const userId of withoutLeave(book, ids(owing)).filter(id => !missing.has(id))) {
          const ask = () => attendanceApi.getStatisticStaff({ ...range, userId } as never)
          // Days off that all have are the report's own matter.
          const mayBeOff = isWorkday(date, town.world.office.calendar(date))
          if (!mayBeOff || (await town.need(company.boss, ask, company)).length) asked.push(userId)
        }
        expect(asked, `who had to work for ${company.name}, and owes no report`).toEqual([])
      }
      const last = closed.filter(it => it.kind === kind)
      if (last.length) {
        // What is closed reads today as then, less what was written late.
        const { period, missing } = last[day % last.length]
        const { haveReport, noReportUsers } = await statistics(book, kind, period)
        const authors = ids(writtenFor(period).map(({ by }) => by))
        const [now, then] = [ids(noReportUsers), missing.filter(id => !authors.includes(id))].map(people =>
          withoutLeave(book, people),
        )
        expect([haveReport, now], `an old day in ${company.name}`).toEqual([authors.length, then])
      }
    }
    // Weeks and months, too, whenever they were written for.
    const written = town.todays(reports.filter(({ period }) => period))
    if (written) {
      const { kind, period } = written
      const { haveReportUsers } = await statistics(book, kind, period!)
      expect(ids(haveReportUsers), `who wrote for ${new Date(period!).toISOString()} in ${kind.company.name}`).toEqual(
        ids(reports.filter(other => other.kind === kind && other.period === period).map(({ by }) => by)),
      )
    }
    book.there = new Set(town.staff())
    for (const company of [town.companies[day % 3]]) {
      const income = reports
        .filter(({ kind, period }) => kind.company === company && period)
        .reduce((sum, report) => sum + report.income, 0)
      const { incomeTotal } = await town.need(
        company.boss,
        () =>
          dataCenterApi.queryreport({
            organizationId: company.id,
            startTime: '2025-01-01 00:00:00',
            endTime: '2027-01-01 00:00:00',
          } as object),
        company,
      )
      expect(incomeTotal, `box office of ${company.name}`).toBe(income / 100)
    }

    const who = town.reader()
    const received = await town.need(who, () => reportApi.myReceive(all as object))
    const readable = reports.filter(
      ({ readers, kind }) =>
        readers.includes(who) && town.placeOf(who, kind.company) && town.companiesOf(who)[0] === kind.company,
    )
    const seen = received.records.flatMap(group => group.reports)
    for (const { id, period } of readable.slice(-5))
      expect(
        seen.find(report => Number(report.id) === id),
        `what ${who.name} was sent`,
      ).toMatchObject(period ? {} : { isReplaced: true })
    // What was sent to them as long as they worked there stays there; who was put out in the middle of a day was there on it.
    const isLeft = ({ kind: { company }, day }: Report) =>
      !town.placeOf(who, company) &&
      town.places.some(
        ({ person, until, ended, ...place }) =>
          person === who && place.company === company && dayAfter(until!, ended ? 1 : 0) >= day,
      )
    for (const report of reports.filter(({ readers, by }) => by !== who && readers.includes(who)).slice(-5))
      expect(
        (await town.ask(who, () => reportApi.reportDetail(report.id, {}))).msg,
        `${who.name} opens what was sent to them`,
      ).toBe(isLeft(report) ? '权限不足' : '')
    const foreign =
      who.mobile === '13800000007'
        ? []
        : reports.filter(
            ({ readers, by, kind }) => !town.placeOf(who, kind.company) && by !== who && !readers.includes(who),
          )
    for (const { id } of foreign.slice(-2))
      expect(
        (await town.ask(who, () => reportApi.reportDetail(id, {}))).msg,
        `${who.name} reads what isn’t theirs`,
      ).toBe('权限不足')
  },
}
