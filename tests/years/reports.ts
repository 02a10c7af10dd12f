import { expect } from 'vitest'
import { attendanceApi, dataCenterApi, reportApi } from '~/model/api'
import type { ReportPeriod, ReportRule, ReportTemplate } from '~/model/records/reports'
import { isWorkday } from '~/model/rules/attendance/leaveHours'
import { dayAfter, minutesOf, momentAt } from '~/model/rules/dayMinutes'
import { ruleValue } from '~/model/rules/reportRules'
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
  /** Who was before. */
  former: { until: number; spared: Person[] }[]
  /** Of the box office: by when its day is due, in minutes of that day. */
  due: number
}
interface Report {
  id: number
  kind: Kind
  by: Person
  day: string
  readers: Person[]
  /** The start of the period that it is for; none for one that was replaced. */
  period?: number
  /** Of the box office: for which evening. */
  evening: string
  /** Of the box office, in cents. */
  income: number
}
/** What stood in the statistics when a period was over. */
interface Closed {
  kind: Kind
  evening: string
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

/** Theatres write late: some give time until the next morning or evening, and with others they are late. */
const deadlines = [undefined, ['0', '23:59'], ['1', '18:00']] as const
const dueOf = (rules: ReportRule[]) =>
  minutesOf(ruleValue(rules, 'reportEndTime')) + Number(ruleValue(rules, 'reportEndCurrent')) * 1440
const change = (
  { town }: Book,
  { id, company }: Kind,
  { templateRules, members }: ReportTemplate,
  { rules = templateRules, asked = members }: { rules?: ReportRule[]; asked?: { objectId: unknown }[] },
) =>
  town.need(
    company.boss,
    () =>
      reportApi.putReportRule(id, {
        reportTemplateRules: rules,
        members: asked,
        known: members.map(({ objectId }) => objectId),
        knownRules: templateRules,
      } as never),
    company,
  )

const statistics = async ({ town }: Book, { id, company }: Kind, of: { period: number } | { evening: string }) => {
  const day = 'evening' in of ? of.evening : new Date(of.period + 8 * 3_600_000).toISOString().slice(0, 10)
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
  return cycles.find(cycle => ('evening' in of ? cycle.reportDate === of.evening : cycle.period === of.period))!
}

const send = async (
  { town, reports }: Book,
  dice: Dice,
  {
    by,
    kind,
    readers,
    to,
    replaces,
  }: Pick<Report, 'by' | 'kind' | 'readers'> & { to: ReportPeriod; replaces?: Report },
) => {
  const income = kind.type === 10 ? dice.below(99_999_999) : 0
  const values: Record<string, string> = { newOrders: '1', progress: '1', daySales: typed(income, dice) }
  const { id } = await town.need(
    by,
    () =>
      reportApi.reportSumbit({
        reportTemplateId: kind.id,
        organizationId: kind.company.id,
        recipientUsers: readers.map(({ id }) => ({ id })),
        period: to.period,
        ...(replaces ? { replaces: replaces.id } : {}),
        reportParams: fields[kind.type].map(code => ({ code, value: values[code] ?? '-', name: code })),
      } as never),
    kind.company,
  )
  if (replaces) {
    replaces.period = undefined
    replaces.readers = replaces.readers.filter(reader => readers.includes(reader))
  }
  // It stays theirs, whoever puts it right.
  reports.push({
    id: Number(id),
    kind,
    by: replaces?.by ?? by,
    day: town.today(),
    readers,
    period: to.period,
    evening: to.reportDate,
    income,
  })
}

/** People write of their days, weeks and months, in time or late, correct themselves, and are counted. */
export const reports: Life<Book> = {
  async begins(town) {
    const book: Book = { town, kinds: [], reports: [], closed: [], there: new Set() }
    for (const [at, company] of town.companies.entries()) {
      const { records } = await town.need(
        company.boss,
        () => reportApi.getReportListAll({ pageSize: -1 } as object),
        company,
      )
      for (const { id, reportType } of records)
        if (reportType in fields)
          book.kinds.push({ id: Number(id), type: reportType, company, spared: [], former: [], due: 0 })
      const sales = book.kinds.at(-1)!
      const template = await templateOf(book, company.boss, sales)
      const [isNext, time] = deadlines[at % deadlines.length] ?? []
      const value: Record<string, string | undefined> = { reportEndCurrent: isNext, reportEndTime: time }
      const rules = template.templateRules.map(rule => ({ ...rule, value: value[rule.code] ?? rule.value }))
      await change(book, sales, template, { rules })
      sales.due = dueOf(rules)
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

        const to = dice.chance(70) ? running : dice.pick(periods)
        const replaces = to.written && dice.chance(50) ? own(to.period) : undefined
        const readers = town.people
          .filter(other => town.isHere(other) && town.companiesOf(other).some(company => town.placeOf(who, company)))
          .filter(() => dice.chance(5))
          .slice(0, 3)
        if (!readers.length) readers.push(kind.company.boss)
        await send(book, dice, { by: who, kind, readers, to, replaces })
      },
    },
    'puts right what a leaver wrote': {
      by: book => leftBehind(book).map(({ kind }) => kind.company.boss),
      async does(who, book, dice) {
        const { town } = book
        const former = dice.pick(leftBehind(book).filter(({ kind }) => kind.company.boss === who))
        const { kind } = former
        const { periods } = await town.need(
          who,
          () => reportApi.getTemplate(kind.id, { corrects: former.id }),
          kind.company,
        )
        const [reader = who] = town.members(kind.company).filter(person => person !== who)
        await send(book, dice, { by: who, kind, readers: [reader], to: periods![0], replaces: former })
      },
    },
    'plays tonight, and tells of it once the house is empty': {
      often: 20,
      by: writers,
      async does(who, book, dice) {
        const { town, kinds, reports } = book
        const sales = kinds.filter(({ type }) => type === 10)
        const evening = town.today()
        const does = async () => {
          const kind = sales.find(
            ({ company, spared }) => town.isHere(who) && town.placeOf(who, company) && !spared.includes(who),
          )
          const isTold = reports.some(it => it.by === who && it.kind === kind && it.period && it.evening === evening)
          if (!kind || isTold || !withoutLeave(book, [who.id]).length) return
          // They take the day that stands there.
          const { periods = [] } = await templateOf(book, who, kind)
          const proposed = periods.find(({ isFirst }) => isFirst) ?? periods[0]
          // An earlier server proposed the new day after midnight.
          const to = town.world.isEarlier ? periods.find(({ reportDate }) => reportDate === evening) : proposed
          expect(to?.reportDate, `the evening that ${who.name} tells of`).toBe(evening)
          await send(book, dice, { by: who, kind, readers: [kind.company.boss], to: to! })
        }
        town.world.later.push({ at: momentAt(evening, 22 * 60 + dice.below(240)), does })
      },
    },
    'spares somebody, or asks them again': {
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const { town, kinds } = book
        const kind = dice.pick(kinds.filter(({ company }) => company.boss === who))
        const template = await templateOf(book, who, kind)
        // Where most are spared, who joins later isn't asked.
        const person = kind.spared[0] ?? dice.pick(town.members(kind.company))
        const isSpared = kind.spared.includes(person)
        const { members } = template
        const asked = isSpared
          ? [...members, { objectId: person.id }]
          : members.filter(({ objectId }) => Number(objectId) !== person.id)
        await change(book, kind, template, { asked })
        kind.former.push({ until: Date.now(), spared: kind.spared })
        kind.spared = isSpared ? kind.spared.filter(other => other !== person) : [...kind.spared, person]
      },
    },
  },

  async holds(book) {
    const { town, kinds, reports, closed } = book
    const day = Math.floor(Date.now() / 86_400_000)
    for (const kind of kinds) {
      const { company } = kind
      const writtenFor = (evening: string) =>
        reports.filter(report => report.kind === kind && report.period && report.evening === evening)
      // The last day that was due; who was there all day owed it, too.
      if (kind.type === 10) {
        const evening = dayAfter(town.today(), kind.due < 1440 ? -1 : -2)
        const { haveReportUsers, noReportUsers } = await statistics(book, kind, { evening })
        expect(ids(haveReportUsers), `who wrote in ${company.name}`).toEqual(
          ids(writtenFor(evening).map(({ by }) => by)),
        )
        const due = momentAt(evening, kind.due)
        const spared = kind.former.find(({ until }) => until > due)?.spared ?? kind.spared
        closed.push({ kind, evening, missing: ids(noReportUsers) })
        const owing = town.members(company).filter(
          person =>
            // Until somebody chooses who writes it, nobody is missing.
            spared.length &&
            book.there.has(town.placeOf(person, company)!) &&
            !spared.includes(person) &&
            !writtenFor(evening).some(({ by }) => by === person),
        )
        const missing = new Set(ids(noReportUsers))
        const range = { startDate: `${evening} 00:00:00`, endDate: `${evening} 23:59:59` }
        const asked: number[] = []
        for (const userId of withoutLeave(book, ids(owing)).filter(id => !missing.has(id))) {
          const ask = () => attendanceApi.getStatisticStaff({ ...range, userId } as never)
          // Days off that all have are the report's own matter.
          const mayBeOff = isWorkday(evening, town.world.office.calendar(evening))
          if (!mayBeOff || (await town.need(company.boss, ask, company)).length) asked.push(userId)
        }
        expect(asked, `who had to work for ${company.name}, and owes no report`).toEqual([])
      }
      const last = closed.filter(it => it.kind === kind)
      if (last.length) {
        // What is closed reads today as then, less what was written late.
        const { evening, missing } = last[day % last.length]
        const { haveReport, noReportUsers } = await statistics(book, kind, { evening })
        const authors = ids(writtenFor(evening).map(({ by }) => by))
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
      const { haveReportUsers } = await statistics(book, kind, { period: period! })
      expect(ids(haveReportUsers), `who wrote for ${new Date(period!).toISOString()} in ${kind.company.name}`).toEqual(
        ids(reports.filter(other => other.kind === kind && other.period === period).map(({ by }) => by)),
      )
    }
    book.there = new Set(town.staff())
    for (const company of [town.companies[day % 3]]) {
      const sold = reports.filter(({ kind, period }) => kind.company === company && kind.type === 10 && period)
      const last = sold.at(-1)?.evening
      const spans = [['2025-01-01', '2027-01-01'], ...(last ? [[last, last]] : [])]
      for (const [from, to] of spans) {
        const income = sold
          .filter(({ evening }) => evening >= from && evening <= to)
          .reduce((sum, report) => sum + report.income, 0)
        const span = { startTime: `${from} 00:00:00`, endTime: `${to} 23:59:59` }
        const { incomeTotal } = await town.need(
          company.boss,
          () => dataCenterApi.queryreport({ organizationId: company.id, ...span } as object),
          company,
        )
        expect(incomeTotal, `box office of ${company.name} from ${from} to ${to}`).toBe(income / 100)
      }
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
