/*
 * Plays randomly chosen acts against the project pages' API and keeps a model beside it of what
 * the server should answer. An act that files something goes through `file`, which sends the
 * request, learns the new id and queues a Paper. "decides what waits" takes that Paper through its
 * deciders and then runs its `passes` or `fails`, which bring the Project up to date. `holds`
 * reads the server's view back and compares it with the model. The state lives in the Book that
 * `begins` makes and in the module-wide `count`, which `begins` resets, so it has to run before
 * the acts.
 */
import { expect } from 'vitest'
import {
  noticeApi,
  pmArchivesApi,
  pmContractApi,
  pmDailyRecordApi,
  pmFinancialApi,
  pmMemberApi,
  pmProgressApi,
  pmProjectApi,
  pmRiskApi,
} from '~/model/api'
import type { Envelope } from '~/model/api/service'
import { dayToTell, formatDate } from '~/model/rules/dates'
import { momentAt } from '~/model/rules/dayMinutes'
import { payTwice } from '~/model/rules/projectStages'
import type { Dice, Life } from './life'
import type { Company, Town } from './town'
import type { Person } from './world'

/** Somebody, with the company for which they take part. */
interface Part {
  person: Person
  /**
   * One person can take part for different companies, so presence is checked against this one and
   * not against the project's own.
   */
  company: Company
}
/** A stage of the progress, or a row of the money plan, which names the stages that it pays for. */
interface Row {
  /**
   * Stays 0 until `readRows` has taken the id from the server; the request bodies leave a 0 out.
   */
  id: number
  name: string
  /** 0 not begun, 1 under way, 2 done */
  status: number
  /** The newest report that it follows. */
  reported: number
  /**
   * For stages: a count of days that `dayOf` turns into a date, and the key by which `inOrder`
   * sorts.
   */
  day?: number
  /**
   * For rows of the money plan: where it is set, `readRows` matches by the sum instead of the
   * name.
   */
  fund?: number
  /**
   * Ids of stages, compared as joined text, so their order matters.
   */
  stages?: number[]
}
interface Project {
  id: number
  name: string
  company: Company
  by: Part
  leaders: Part[]
  /** The manager, then who answers for progress, people, papers, money and the contract. */
  managers: Part[]
  /**
   * Acts that ask for `runs` need less than 2, a project change less than 3. A project that has
   * reached 3 or 4 therefore keeps its state.
   */
  state: number
  /** What has passed: the baseline of progress and the plan of money by their ids, with their rows. */
  progress?: { id: number; rows: Row[] }
  money?: { id: number; rows: Row[] }
  contract?: { id: number; amount: string; state: number }
  /** `away`: its readers before, who couldn't be named again, and may be back. */
  archive?: { id: number; names: string[]; readers: Part[]; away: Part[]; readersBy: number }
  groups: Part[]
  /**
   * Set once the first list of people has passed; from then on lists are filed as changes to this
   * id.
   */
  groupsId?: number
  /**
   * In the order of filing, which `formerOf` relies on. A show is entered when its log is filed
   * and leaves when that is refused.
   */
  shows: Show[]
}
/** The audience of a performance, as a log tells of it. */
interface Show {
  /**
   * In milliseconds, as `dayOf` gives them, and compared with ===.
   */
  day: number
  people: number
  /** Those that it puts right. */
  replaces: Show[]
  /** Of the log, once that was agreed to. */
  log?: number
  /** Told to an earlier server: of a day the last of them counts, for good. */
  isOld: boolean
}
/**
 * Earlier entries of the same day, when both were told to an earlier server. Three such shows of
 * one day with 100, 200 and 300 people leave only the 300.
 */
const formerOf = (show: Show, shows: Show[]) =>
  shows.slice(0, shows.indexOf(show)).filter(({ day, isOld }) => isOld && show.isOld && day === show.day)
/**
 * Worked out afresh from the list and stored nowhere, so that taking out a refused correction
 * brings back what it replaced. With A, and B that replaces A, only B stands; once B is gone from
 * the list, A stands again.
 */
const standing = (shows: Show[]) => {
  const gone = shows.flatMap(show => [...show.replaces, ...formerOf(show, shows)])
  return shows.filter(show => !gone.includes(show))
}
/** Something that was filed and is decided by the project's leaders, one after the other. */
interface Paper {
  /**
   * Reports and the archive's readers compare it by size: the higher id counts as filed later.
   */
  id: number
  kind: keyof typeof kinds
  project: Project
  by: Part
  /** Nobody: whoever manages the company. */
  asked: (Part | undefined)[]
  /**
   * Consulted when new leaders take over, so that whoever has agreed isn't asked again while
   * another leader is left.
   */
  agreed: Person[]
  /**
   * Applies the paper to the model once the last decider has agreed. Other papers may have passed
   * since the filing, so it has to work on the project as it is by then.
   */
  passes(): unknown
  /**
   * Takes back what filing had entered in the model ahead of the decision; without it a refusal
   * changes nothing there.
   */
  fails?(): unknown
  /** Why it can't pass as things stand by now. */
  obstacle?(): string | undefined
  /** What its pages send along. */
  more?(): object
}
interface Book {
  town: Town
  /**
   * Only those that have passed; one that still waits is held by its paper alone.
   */
  projects: Project[]
  /**
   * Undecided ones in the order of filing, since `file` appends and a final decision removes.
   */
  papers: Paper[]
  /** Of what was filed once: what still asks for a decision must wait. */
  known: Set<number>
}

/**
 * Takes `never`, so that functions with different parameters fit into one table; callers cast what
 * they send.
 */
type Ask = (data: never) => Promise<Envelope<never>>
const kind = (list: unknown, pass: unknown, reject: unknown) => ({
  list: list as Ask,
  pass: pass as Ask,
  reject: reject as Ask,
})
/**
 * The first two characters of a key are looked up in `codes`, and the reading back after a
 * decision goes by how the key begins, so a new key needs a fitting start.
 */
const kinds = {
  项目: kind(pmProjectApi.getProjectListAll, pmProjectApi.ProjectPass, pmProjectApi.ProjectReject),
  项目变更: kind(pmProjectApi.projectChangeList, pmProjectApi.projectChangePass, pmProjectApi.projectChangeReject),
  进度基准: kind(pmProgressApi.getScheduleList, pmProgressApi.schedulePass, pmProgressApi.scheduleReject),
  进度变更: kind(
    pmProgressApi.getScheduleChangeList,
    pmProgressApi.scheduleChangePass,
    pmProgressApi.scheduleChangeReject,
  ),
  进度汇报: kind(
    pmProgressApi.getScheduleReportList,
    pmProgressApi.scheduleReportPass,
    pmProgressApi.scheduleReportReject,
  ),
  财务基准: kind(pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance, pmFinancialApi.rejectfinance),
  财务变更: kind(
    pmFinancialApi.queryfinancechangelist,
    pmFinancialApi.passfinancechange,
    pmFinancialApi.rejectfinancechange,
  ),
  财务汇报: kind(
    pmFinancialApi.financereportlist,
    pmFinancialApi.passfinancereport,
    pmFinancialApi.rejectfinancereport,
  ),
  合同: kind(pmContractApi.getcontractlist, pmContractApi.passcontract, pmContractApi.rejectcontract),
  合同变更: kind(
    pmContractApi.changecontractlist,
    pmContractApi.passchangecontract,
    pmContractApi.rejectchangecontract,
  ),
  档案: kind(pmArchivesApi.getArchivesList, pmArchivesApi.archivesPass, pmArchivesApi.archivesReject),
  档案变更: kind(
    pmArchivesApi.getArchivesChangeList,
    pmArchivesApi.archivesChangePass,
    pmArchivesApi.archivesChangeReject,
  ),
  人员: kind(pmMemberApi.getPersonnelList, pmMemberApi.personnelPass, pmMemberApi.personnelReject),
  人员变更: kind(
    pmMemberApi.getPersonnelChangeList,
    pmMemberApi.personnelChangePass,
    pmMemberApi.personnelChangeReject,
  ),
  风险: kind(pmRiskApi.risklist, pmRiskApi.riskpass, pmRiskApi.riskreject),
  处理: kind(pmRiskApi.riskassignlist, pmRiskApi.riskassignpass, pmRiskApi.riskassignreject),
  日志: kind(pmDailyRecordApi.querydailylist, pmDailyRecordApi.passdaily, pmDailyRecordApi.rejectdaily),
}
/**
 * One large page under both names for its number, since the same object is spread into requests
 * for different lists. Entries past the 500th would not be seen.
 */
const all = { pageSize: 500, pageNumber: 1, page: 1 }
/**
 * Turned into numbers and sorted by value, so that two lists can be compared whatever order and
 * type their ids came in. Duplicates stay.
 */
const ids = (list: readonly { id: unknown }[]) => list.map(({ id }) => Number(id)).sort((one, other) => one - other)
/**
 * Whole days from a fixed start, at midnight UTC because the parsed text has no time: 0 is the
 * start itself, -30 lies thirty days before it.
 */
const dayOf = (at: number) => Date.parse('2025-11-01') + at * 86_400_000

// ——— Who has a part in it

/** Whose last day was over before that was agreed to is gone at once. */
const isThere = ({ town }: Book, { person, company }: Part) =>
  town.members(company).includes(person) && !!town.placeOf(person, company)
const present = (book: Book, parts: Part[]) => parts.filter(part => isThere(book, part))
/** Whoever goes on with what its filer has left. */
const heirs = (book: Book, { managers, leaders, company }: Project) =>
  [managers.slice(0, 1), leaders].map(parts => present(book, parts)).find(parts => parts.length) ?? [
    { person: company.boss, company },
  ]
/**
 * Can name somebody more than once, for instance as filer and as manager, so comparisons of people
 * have to drop duplicates first.
 */
const teamOf = (book: Book, { leaders, managers, groups, by }: Project) =>
  present(book, [...leaders, ...managers, ...groups, by])
/** What they hold waits until midnight: a slip may give it back to them. */
const holdsIt = ({ town }: Book, next?: Part) => !!next && town.members(next.company).includes(next.person)
/**
 * Without a next person, or once they are no longer a member of their company, the turn is the
 * boss's.
 */
const deciderFor = (book: Book, { company }: Project, next?: Part) =>
  holdsIt(book, next) ? next!.person : company.boss
/** Whoever manages the company stands in for who has gone, also for their own turn. */
const answersFor = (book: Book, { company }: Project, who: Person, next?: Part) =>
  holdsIt(book, next) ? next!.person === who : book.town.manages(who, company)
/**
 * Only the first of `asked` is due. An undefined slot there, as left when no leader was present,
 * leads to the boss.
 */
const deciderOf = (book: Book, { asked: [next], project }: Paper) => deciderFor(book, project, next)

/** Where somebody reads of it: in its company, or else in one for which they have a part in it. */
const placeOf = (book: Book, who: Person, project: Project) =>
  book.town.placeOf(who, project.company)
    ? project.company
    : teamOf(book, project).find(({ person }) => person === who)?.company
/**
 * Somebody who shares two companies with `who` comes up once for each, with that company in the
 * part.
 */
const colleaguesOf = (book: Book, who: Person): Part[] =>
  book.town.companiesOf(who).flatMap(company =>
    present(
      book,
      book.town.members(company).map(person => ({ person, company })),
    ),
  )
/**
 * Draws one to `most` times and keeps the first part of each person, so fewer may come out than
 * were drawn, but not none. With `most` at 3, the draws A, B, A give A and B.
 */
const some = (book: Book, who: Person, dice: Dice, most: number) => {
  const chosen = Array.from({ length: 1 + dice.below(most) }, () => dice.pick(colleaguesOf(book, who)))
  return chosen.filter(({ person }, at) => chosen.findIndex(other => other.person === person) === at)
}

// ——— What is filed

const file = async (
  book: Book,
  who: Person,
  project: Project,
  kind: Paper['kind'],
  send: () => Promise<unknown>,
  how: Pick<Paper, 'passes'> & Partial<Paper>,
) => {
  // Found before sending and used for the list as well, so that both requests are made from the
  // same company.
  const at = placeOf(book, who, project)
  await book.town.need(who, send as () => Promise<Envelope<unknown>>, at)
  // The id is taken from the list's first entry and not from the answer to sending. That needs a
  // list with the newest first and nothing of this kind filed in between.
  const { records } = await book.town.need<{ records: { id: number }[] }>(
    who,
    () => kinds[kind].list({ ...all, pageSize: 1 } as never),
    at,
  )
  const id = how.id ?? Number(records[0]?.id)
  // A known id would mean that the first entry is an older paper. A paper that brings its own id
  // skips this, as that id may have been filed before.
  if (!how.id) expect(book.known, `the newest of ${kind}`).not.toContain(id)
  book.known.add(id)
  // The queue of deciders is fixed here, from the leaders present at filing and in their order.
  // `[undefined]` keeps one turn open, so that the boss decides when no leader is there.
  const asked = present(book, project.leaders)
  // `how` is spread last, so what it gives replaces the defaults. A caller's `passes` may refer to
  // the returned paper, because nothing in here calls it before the caller has that paper.
  const paper: Paper = {
    id,
    kind,
    project,
    by: { person: who, company: at ?? book.town.companiesOf(who)[0] },
    asked: asked.length ? asked : [undefined],
    agreed: [],
    ...how,
  }
  book.papers.push(paper)
  return paper
}
/**
 * Acts ask this first to keep to one open paper of a kind, so that an id they took at filing is
 * still the right one when the paper passes.
 */
const waits = ({ papers }: Book, project: Project, ...wanted: Paper['kind'][]) =>
  papers.some(paper => paper.project === project && wanted.includes(paper.kind))
/**
 * Goes up under the uploader's first company, whichever one the project belongs to.
 */
const upload = async ({ town }: Book, who: Person, fileName: string) => {
  const { id } = await town.upload(who, town.companiesOf(who)[0], { fileName, bizCode: '' })
  return { annexId: id, annexName: fileName }
}

/** Of names and sums, from the beginning of each life on. */
let count = 0
interface Scene {
  book: Book
  town: Town
  who: Person
  project: Project
  dice: Dice
}
/** What some of a project's people can do while it allows it. */
const deed = (
  parts: (book: Book, project: Project) => Part[],
  fits: (project: Project, book: Book) => unknown,
  does: (it: Scene) => unknown,
  often = 3,
): Life<Book>['acts'][string] => {
  // Used once to offer actors and again when one of them acts, so that both follow the same rule.
  // Somebody who fits several projects is listed for each, and `does` then picks among just those.
  const those = (book: Book, project: Project) =>
    fits(project, book) ? present(book, parts(book, project)).map(({ person }) => person) : []
  return {
    often,
    by: book => book.projects.flatMap(project => those(book, project)),
    does: async (who, book, dice) =>
      does({
        book,
        town: book.town,
        who,
        dice,
        project: dice.pick(book.projects.filter(project => those(book, project).includes(who))),
      }),
  }
}
const runs = ({ state }: Project) => state < 2
const answers =
  (role: number) =>
  (_: Book, { managers }: Project) => [managers[0], managers[role]]

/** Follows the newest report that has passed; what is done stays so. */
const report = (
  rowsOf: (project: Project) => Row[] | undefined,
  role: number,
  kind: Paper['kind'],
  finished: string,
  send: (id: number, status: number) => Promise<unknown>,
) =>
  deed(
    answers(role),
    project => runs(project) && rowsOf(project)?.length,
    async ({ book, town, who, project, dice }) => {
      const [{ id, status: now, stages }, status] = [dice.pick(rowsOf(project)!), dice.below(3)]
      // A finished row is drawn like the others. Reporting on it must be turned down with the
      // message `finished`, and nothing is queued.
      if (now === 2)
        return expect(
          (await town.ask(who, () => send(id, status) as Promise<Envelope<unknown>>, placeOf(book, who, project))).msg,
        ).toBe(finished)
      // Only the id of the row is kept, as plans can change before the decision; `passes` and
      // `obstacle` look the row up afresh.
      const paper = await file(book, who, project, kind, () => send(id, status), {
        passes() {
          const row = rowsOf(project)!.find(row => row.id === id)
          // Several reports on one row can be open and pass in any order. If paper 15 passes
          // first, `reported` is 15 and paper 12 changes nothing afterwards. A row that is done or
          // no longer there is left alone too.
          if (row && row.status !== 2 && row.reported < paper.id) Object.assign(row, { status, reported: paper.id })
        },
        // Paid for what the plan has split, merged or dropped meanwhile.
        obstacle() {
          const row = rowsOf(project)!.find(row => row.id === id)
          // Concerns only money rows, since stages have no `stages`, and only a report of status
          // 2. A row that now pays for "4" instead of "4,5" stops the report, and so does one that
          // has vanished, because undefined differs from the text.
          return stages && status === 2 && row?.status !== 2 && row?.stages!.join() !== stages.join()
            ? '已变更，请核对后重新汇报'
            : undefined
        },
      })
    },
    6,
  )

/** What a change makes of rows that reports have gone on with: statuses stay, and so does all that is done. */
const changed = (now: Row[], proposed: Row[]) => {
  // Goes by the rows of this moment, not by those at filing. If a proposed row is done by now, the
  // current row is kept whole; if it is still open, the proposal's content holds with the current
  // status.
  const rows = proposed.map(row => {
    const known = now.find(({ id }) => id === row.id)
    return known?.status === 2
      ? known
      : { ...row, ...(known ? { status: known.status, reported: known.reported } : {}) }
  })
  // Finished rows that the proposal left out are put back; open ones that it left out are gone.
  return [...rows, ...now.filter(({ id, status }) => status === 2 && !proposed.some(row => row.id === id))]
}
/** They are known by their names and sums, which nobody gives twice; new ones have their ids from the office. */
const readRows = (
  rows: Row[],
  read: { id: unknown; name: string; status: number; projectFund?: number }[],
  what: string,
) => {
  // A money row is told by its sum and a stage by its name, with the status behind it: "12 0" or
  // "阶段3 1".
  const told = ({ name, status, fund }: Omit<Row, 'id' | 'reported'>) => `${fund ?? name} ${status}`
  const known = read.map(({ name, status, projectFund }) => ({ name, status, fund: projectFund }))
  // Sorted on both sides, so the server's order is free, while a missing, extra or outdated row
  // fails.
  expect(known.map(told).sort(), what).toEqual(rows.map(told).sort())
  // The server's ids are written into the model's own rows. Reports, plans and changes refer to
  // rows by them, so this has to run before another act uses a new row.
  for (const row of rows)
    row.id = Number(read[known.findIndex(({ name, fund }) => (row.fund ? fund === row.fund : name === row.name))].id)
}
/**
 * Needs `project.progress`, which its callers check. It verifies the rows and fetches new ids in
 * one go, so it is part of a decision and not only of `holds`.
 */
const readProgress = async (book: Book, who: Person, project: Project) => {
  const progress = await book.town.need(
    who,
    () => pmProgressApi.getScheduleInfo(project.id),
    placeOf(book, who, project),
  )
  readRows(project.progress!.rows, progress!.progressDetails as never, `stages of ${project.name}`)
}
const readMoney = async (book: Book, who: Person, project: Project) => {
  const rows = await book.town.need(who, () => pmFinancialApi.searchfinancial(project.id), placeOf(book, who, project))
  readRows(project.money!.rows, rows as never, `money of ${project.name}`)
}

/**
 * Name and day come from the same count, so stages made within 150 counts of each other fall on
 * different days and have a clear order. A count of 151 gives day 1.
 */
const newStage = (): Row => ({ id: 0, name: `阶段${++count}`, status: 0, reported: 0, day: count % 150 })
const stagesBody = (project: Project, rows: Row[]) => ({
  pmProjectId: project.id,
  progressDetails: rows.map(({ id, name, day }) => ({
    ...(id ? { id } : {}),
    name,
    projectStage: 50,
    isMilestone: 0,
    description: '',
    startDate: dayOf(day!),
    endDate: dayOf(day!),
  })),
})
/**
 * Sorts a copy; the project's own rows keep their order.
 */
const inOrder = ({ progress }: Project) => progress!.rows.toSorted((one, other) => one.day! - other.day!)
/** Along the stages, one or two to a row; what is paid stays, some of the others do. */
const planned = (project: Project, dice: Dice) => {
  const { money } = project
  // The ids have to be read from the server by now, as a stage with an id of 0 would count as not
  // free.
  const order = inOrder(project).map(({ id }) => id)
  const paid = money?.rows.filter(({ status }) => status === 2) ?? []
  // Past the end of `order` the id is undefined and gives false, so the pairing below needs no
  // check of the bounds.
  const isFree = (id?: number) => !!id && !paid.some(({ stages }) => stages!.includes(id))
  const rows = [...paid]
  for (let at = 0; at < order.length; at++) {
    // A stage passed over here stays out of the plan. A plan can thus have gaps or come out empty,
    // in which case the callers file nothing.
    if (!isFree(order[at]) || dice.chance(15)) continue
    // An open row that begins with this stage may be carried on; otherwise the stage gets a new
    // row and the old one drops out of the plan.
    const known = money?.rows.find(({ status, stages }) => status !== 2 && stages![0] === order[at] && dice.chance(70))
    // `++at` takes the next stage along, so that no later row pays for it as well. With order [4,
    // 5, 6] and 5 already paid, 4 and 6 stand alone; with nothing paid, [4, 5] and [6] can come
    // out.
    const stages = isFree(order[at + 1]) && dice.chance(30) ? [order[at], order[++at]] : [order[at]]
    // Later entries win: a carried row keeps its id, status and `reported` over the defaults, but
    // gets the stages just chosen. Its sum is kept or replaced by a fresh count.
    rows.push({
      id: 0,
      name: '',
      status: 0,
      reported: 0,
      ...known,
      stages,
      fund: known && dice.chance(50) ? known.fund : ++count,
    })
  }
  // Hides the outer `placeOf` in this function. The first stage that is still in the progress
  // gives the position; if none is left, the result is -1 and the row goes to the front.
  const placeOf = ({ stages }: Row) => order.indexOf(stages!.find(id => order.includes(id))!)
  return rows.toSorted((one, other) => placeOf(one) - placeOf(other))
}
const planBody = (project: Project, rows: Row[]) => ({
  pmProjectId: project.id,
  projectId: 1,
  name: '预算',
  financialDetailDtos: rows.map(({ id, fund, stages }) => ({
    ...(id ? { id } : {}),
    projectFund: fund,
    description: '',
    progressDetails: stages!.map(id => ({ id })),
  })),
})

/**
 * The first person leads the group and is listed among its members too.
 */
const groupsBody = (project: Project, parts: Part[]) => {
  const people = parts.map(({ person, company }) => ({ userId: person.id, userOrganizationId: company.id }))
  return {
    pmProjectId: project.id,
    memberGroups: [{ name: '一组', duty: '票务', groupLeaders: people.slice(0, 1), groupMembers: people }],
  }
}
const contractBody = async (book: Book, who: Person, project: Project, amount: string, status = 0) => ({
  pmProjectId: project.id,
  projectId: 1,
  name: '合同',
  pmContractType: 1,
  signedByPartyA: '甲',
  signedByPartyB: '乙',
  amount,
  description: '',
  status,
  startDate: dayOf(0),
  endDate: dayOf(9),
  attachmentDtos: [await upload(book, who, '合同.pdf')],
})
/**
 * Somebody named for their own company may also read through the project's, so presence in either
 * is enough.
 */
const reads = (book: Book, project: Project, { person, company }: Part) =>
  [company, project.company].some(company => isThere(book, { person, company }))
const archiveBody = async (book: Book, who: Person, project: Project, name: string, readers: Part[]) => ({
  pmProjectId: project.id,
  projectId: 1,
  description: '',
  arichivesDetais: [{ ...(await upload(book, who, name)), pmDoucmentType: 1 }],
  projectCopyRecipients: readers.map(({ person, company }) => ({
    copyRecipientId: person.id,
    copyRecipientOrganizationId: company.id,
  })),
})
/** Whom its leaders give a risk. */
const handlerOf = (book: Book, project: Project, dice: Dice) => {
  // The team as it is at the time of the call. If nobody of it is left the heirs stand in, and
  // these include at least the boss, so there is always someone to pick.
  const team = teamOf(book, project)
  const { person, company } = dice.pick(team.length ? team : heirs(book, project))
  return { riskAssignUserDtos: [{ assignUserId: person.id, assignOrganizationId: company.id }] }
}
/**
 * A manager's type is the place in the list plus one: `managers[4]`, who answers for money, goes
 * out as 5. Reordering the list would hand the roles to others.
 */
const projectBody = ({ name, leaders, managers, state }: Project) => ({
  name,
  status: state,
  projectType: 5,
  departmentId: -1,
  applicationDate: dayOf(0),
  startDate: dayOf(0),
  endDate: dayOf(200),
  description: '说明',
  attachments: [],
  projectId: 1,
  projectLeaders: leaders.map(({ person, company }) => ({ leaderUserId: person.id, leaderOrganizationId: company.id })),
  projectManagers: managers.map(({ person, company }, at) => ({
    managerUserId: person.id,
    managerOrganizationId: company.id,
    managerType: at + 1,
  })),
})

/** Of a performance on this day; under which one it is written down is for the app to propose. */
const logShow = async ({ book, town, who, project, dice }: Scene, day: number, written = day) => {
  const people = 1 + dice.below(900)
  const show = {
    performName: '演出',
    performSponsor: '主办',
    rondaCount: '1',
    seatCount: '900',
    peopleCount: `${people}`,
    performDate: written,
    businessType: 1,
    performType: 1,
    showTotal: 1,
    peopleTotal: people,
  }
  // Matinee and evening, or a slip.
  const before = standing(project.shows).filter(it => it.day === day)
  // Kept with the show, because what counts depends on the server it was told to and not on the
  // one that answers later.
  const isOld = town.world.isEarlier
  // A correction needs a show of that day that still stands and a server that isn't an earlier
  // one. Otherwise this is one more show of the day.
  const wrong = !isOld && before.length && dice.chance(50) ? dice.pick(before) : undefined
  const query: object = { pmProjectIds: [project.id], startDate: day, endDate: day, ...all }
  // Read before the new show is entered or sent, so that it can be held against `before`. It also
  // supplies the record's id that a correction refers to.
  const { records } = await town.need(who, () => pmDailyRecordApi.getPerformList(query), placeOf(book, who, project))
  // Logs count from their filing on, so `before` includes those that still wait. The default sort
  // orders as text, which does for comparing since both sides use it.
  if (!isOld)
    expect(
      records.map(({ peopleCount }) => Number(peopleCount)).sort(),
      `what counts of a day in ${project.name}`,
    ).toEqual(before.map(it => it.people).sort())
  // The model keeps no ids of these records, so the one to correct is found by its number of
  // people.
  const corrects = wrong && records.find(({ peopleCount }) => Number(peopleCount) === wrong.people)!.id
  // What the wrong show had replaced is taken over as well. If C corrects B, which had corrected
  // A, then C holds both, and A stays gone even when B is refused later and leaves the list.
  const replaces = wrong ? [wrong, ...wrong.replaces, ...formerOf(wrong, project.shows)] : []
  const told: Show = { day, people, replaces, isOld }
  // Entered ahead of the decision, as the server counts it at once; `fails` takes it out again.
  project.shows.push(told)
  const body = {
    pmProjectId: project.id,
    pmDailyRecordType: 1,
    reportDate: written,
    description: '',
    dailyRecordPerformDetails: [{ ...show, corrects }],
  }
  // `log` is set only on agreement. A show that has it can still be refused later, by an act of
  // its own.
  const paper = await file(book, who, project, '日志', () => pmDailyRecordApi.adddaily(body), {
    passes: () => void (told.log = paper.id),
    fails: () => project.shows.splice(project.shows.indexOf(told), 1),
  })
}

/** Projects with all that belongs to them are filed, decided in any order, and changed, while their people come and go. */
export const projects: Life<Book> = {
  // Without the reset a second life would go on with the numbers of the first.
  begins(town) {
    count = 0
    return { town, projects: [], papers: [], known: new Set() }
  },
  acts: {
    'sets up a project': {
      // Counts projects that have passed; those still waiting are not in the list, so five is no
      // limit for the total.
      by: ({ town, projects }) => (projects.length < 5 ? town.staff().map(({ person }) => person) : []),
      async does(who, book, dice) {
        const company = dice.pick(book.town.companiesOf(who))
        const [by, managers] = [
          { person: who, company },
          Array.from({ length: 6 }, () => dice.pick(colleaguesOf(book, who))),
        ]
        // Stays out of `book.projects` until it passes, so that no deed can choose it meanwhile.
        const project: Project = {
          id: 0,
          name: `项目${++count}`,
          company,
          by,
          managers,
          leaders: some(book, who, dice, 2),
          state: 0,
          groups: [],
          shows: [],
        }
        const { id } = await file(book, who, project, '项目', () => pmProjectApi.addProject(projectBody(project)), {
          passes: () => book.projects.push(project),
        })
        // A project goes by the id of its own paper, known only after filing. It has to be set
        // before the project passes, since other acts then send it along.
        project.id = id
      },
    },
    'changes a project': deed(
      (book, project) => (isThere(book, project.by) ? [project.by] : heirs(book, project)),
      (project, book) => project.state < 3 && !waits(book, project, '项目变更'),
      async ({ book, who, project, dice }) => {
        // The old parts can stay only if all of them are still present; a single one who has left
        // forces the new choice.
        const anew = (parts: Part[], chosen: Part[]) =>
          present(book, parts).length === parts.length && dice.chance(50) ? parts : chosen
        // A copy, so that the project stays as it is until the change passes. Managers are kept or
        // replaced place by place, since the place is their role.
        const next: Project = {
          ...project,
          leaders: anew(project.leaders, some(book, who, dice, 3)),
          managers: project.managers.map(part => anew([part], [dice.pick(colleaguesOf(book, who))])[0]),
          state: dice.chance(90) ? 1 : dice.below(5),
        }
        await file(book, who, project, '项目变更', () => pmProjectApi.projectChange(project.id, projectBody(next)), {
          passes() {
            // Order counts: the same leaders the other way round make a different queue, which is
            // dealt out anew.
            const isSame =
              next.leaders.map(({ person }) => person.id).join() ===
              project.leaders.map(({ person }) => person.id).join()
            // Only these three are taken from `next`. Its other fields are as old as the filing,
            // and copying them could undo a plan or a contract that passed meanwhile.
            Object.assign(project, { leaders: next.leaders, managers: next.managers, state: next.state })
            if (isSame) return
            // New leaders find what the old ones haven't decided.
            for (const paper of book.papers.filter(paper => paper.project === project)) {
              // The change itself has left `book.papers` already, so this deals out the other open
              // ones. If A and B lead now and A has agreed to a paper, B is asked; if both have, A
              // is asked once more. With no leader present the slot is undefined and the boss
              // decides.
              const people = present(book, project.leaders)
              const open = people.filter(({ person }) => !paper.agreed.includes(person))
              paper.asked = open.length ? open : [people[0]]
            }
          },
        })
      },
    ),

    'plans the progress': deed(
      answers(1),
      (project, book) => runs(project) && !project.progress && !waits(book, project, '进度基准'),
      async ({ book, who, project, dice }) => {
        const rows = Array.from({ length: 2 + dice.below(3) }, newStage).sort((one, other) => one.day! - other.day!)
        const paper = await file(
          book,
          who,
          project,
          '进度基准',
          () => pmProgressApi.getPmProgress(stagesBody(project, rows)),
          {
            // New rows still have an id of 0 here; the reading that follows the decision fills
            // them in.
            passes: () => void (project.progress = { id: paper.id, rows }),
          },
        )
      },
      6,
    ),
    'changes the progress': deed(
      answers(1),
      (project, book) => runs(project) && project.progress && !waits(book, project, '进度变更'),
      async ({ book, who, project, dice }) => {
        const now = project.progress!.rows
        // Finished stages go along unchanged, while open ones may be dropped or renamed. A renamed
        // one is a copy with the same id, so the row in force isn't touched before the change
        // passes.
        const kept = now
          .filter(({ status }) => status === 2 || dice.chance(75))
          .map(row => (row.status === 2 || dice.chance(70) ? row : { ...row, name: `阶段${++count}` }))
        // One new stage is added each time, so a change is never empty.
        const rows = [...kept, newStage()].sort((one, other) => one.day! - other.day!)
        await file(
          book,
          who,
          project,
          '进度变更',
          () => pmProgressApi.scheduleChange(project.progress!.id, stagesBody(project, rows)),
          {
            // Merged with the rows in force at this moment, which reports may have moved on since
            // the filing.
            passes: () => void (project.progress!.rows = changed(project.progress!.rows, rows)),
          },
        )
      },
    ),
    'reports on a stage': report(
      ({ progress }) => progress?.rows,
      1,
      '进度汇报',
      '当前阶段已完成无需汇报',
      (id, progressDetailStatus) =>
        pmProgressApi.scheduleReport(id, { progressDetailStatus, content: '进展', attachments: [] }),
    ),

    'plans the money': deed(
      answers(4),
      (project, book) => runs(project) && project.progress && !project.money && !waits(book, project, '财务基准'),
      async ({ book, who, project, dice }) => {
        const rows = planned(project, dice)
        if (!rows.length) return
        const paper = await file(
          book,
          who,
          project,
          '财务基准',
          () => pmFinancialApi.addfinance(planBody(project, rows)),
          { passes: () => void (project.money = { id: paper.id, rows }) },
        )
      },
      6,
    ),
    'changes the money': deed(
      answers(4),
      (project, book) => runs(project) && project.money && !waits(book, project, '财务变更'),
      async ({ book, who, project, dice }) => {
        const rows = planned(project, dice)
        if (!rows.length) return
        await file(
          book,
          who,
          project,
          '财务变更',
          () => pmFinancialApi.addfinancechange(project.money!.id, planBody(project, rows)),
          {
            passes: () => void (project.money!.rows = changed(project.money!.rows, rows)),
            // Paid meanwhile, and split, merged or planned once more: something would count twice, or never.
            obstacle() {
              const stagesOf = ({ stages }: Row) => ({ stages: stages!.map(id => ({ id })) })
              const isPlannedAgain = (now: Row) => {
                // Where the proposal carries a paid row on, both must pay for the same stages. Say
                // row 8 pays for 3 and 4, and the proposal cuts it down to 3 with a new row for 4:
                // once row 8 is done, "3" differs from "3,4" and the change can't pass.
                const own = rows.find(({ id }) => id === now.id)
                return own
                  ? own.stages!.join() !== now.stages!.join()
                  : rows.some(row => payTwice(stagesOf(row), stagesOf(now), inOrder(project)))
              }
              // Looked at when the last decider is about to answer, since a payment may have been
              // agreed to after the change was filed.
              return project.money!.rows.some(now => now.status === 2 && isPlannedAgain(now))
                ? '已完成，请核对后重新提交变更'
                : undefined
            },
          },
        )
      },
      6,
    ),
    'reports a payment': report(
      ({ money }) => money?.rows,
      4,
      '财务汇报',
      '当前财务基准阶段已完成，请重新选择！',
      (id, status) => pmFinancialApi.addfinancereport(id, { status, content: '已付' }),
    ),

    'signs or changes the contract': deed(
      answers(5),
      (project, book) => runs(project) && !waits(book, project, '合同', '合同变更'),
      async ({ book, who, project, dice }) => {
        // Kept as text with two decimals, because `holds` compares the sum in the form in which
        // the server gives it back.
        const [amount, state] = [`${++count}.00`, dice.below(5)]
        const body = await contractBody(book, who, project, amount, state)
        // Still right when the paper passes, as nothing is filed here while a contract or a change
        // to it is open.
        const { contract } = project
        const paper = await file(
          book,
          who,
          project,
          contract ? '合同变更' : '合同',
          () => (contract ? pmContractApi.changecontract(contract.id, body) : pmContractApi.addcontract(body)),
          {
            // A first contract begins at 0 whatever state was sent with it; only a change takes
            // that state over.
            passes: () =>
              void (project.contract = contract ? { ...contract, amount, state } : { id: paper.id, amount, state: 0 }),
          },
        )
      },
    ),
    'adds a paper to the archive': deed(
      answers(3),
      (project, book) => !waits(book, project, '档案') && (runs(project) || project.archive),
      async ({ book, who, project, dice }) => {
        // Only a first archive holds further ones back. Changes to it can be open side by side,
        // and `passes` has to cope with any order.
        const [name, readers] = [`文件${++count}.pdf`, some(book, who, dice, 3)]
        const { archive } = project
        const before = archive ? [...archive.readers, ...archive.away] : []
        // Reckoned from the readers in force and from those already away, so whoever can read
        // again by now is no longer counted as away.
        const away = before.filter(part => !reads(book, project, part))
        const body = await archiveBody(book, who, project, name, readers)
        const paper = await file(
          book,
          who,
          project,
          archive ? '档案变更' : '档案',
          () => (archive ? pmArchivesApi.ChangeArchives(archive.id, body) : pmArchivesApi.addArchives(body)),
          {
            passes() {
              const now = (project.archive ??= { id: paper.id, names: [], readers: [], away: [], readersBy: 0 })
              now.names.push(name)
              // Each paper that passes adds its file, but the readers are those of the newest
              // filing. If 21 passes before 20, `readersBy` is 21 and 20 brings only its file.
              if (paper.id > now.readersBy) Object.assign(now, { readers, away, readersBy: paper.id })
            },
          },
        )
      },
      6,
    ),
    'takes a wrong paper out of the archive': deed(
      answers(3),
      ({ archive }) => archive && archive.names.length > 1,
      async ({ book, town, who, project, dice }) => {
        const { id, names } = project.archive!
        const at = placeOf(book, who, project)
        const query: object = { archivesId: id, fileName: '', ...all }
        const { records } = await town.need(who, () => pmArchivesApi.getFileList(query as never), at)
        const gone = dice.pick(records)
        await town.need(who, () => pmArchivesApi.delFileList({ archivesDetailIds: gone.id } as never), at)
        // Removal needs no decision, so the model follows at once. Names are unique through the
        // counter, so the first match is the right one, and the condition above leaves at least
        // one file.
        names.splice(names.indexOf(gone.fileName), 1)
      },
    ),
    'names who works on it': deed(
      answers(2),
      (project, book) => runs(project) && !waits(book, project, '人员', '人员变更'),
      async ({ book, who, project, dice }) => {
        const groups = some(book, who, dice, 5)
        const { groupsId } = project
        const body = groupsBody(project, groups)
        const paper = await file(
          book,
          who,
          project,
          groupsId ? '人员变更' : '人员',
          () => (groupsId ? pmMemberApi.personnelChangeCreate(groupsId, body) : pmMemberApi.personnelCreate(body)),
          {
            // A change keeps the id of the first list, against which later changes are filed.
            passes: () => void Object.assign(project, { groups, groupsId: groupsId ?? paper.id }),
            // Only a first list has its people entered before the decision, so only its refusal
            // empties the groups; after a refused change the current ones stay.
            fails: () => void (groupsId || (project.groups = [])),
          },
        )
        // Whom the first list names has a part at once.
        if (!groupsId) project.groups = groups
      },
    ),

    'writes a log': deed(teamOf, runs, it => logShow(it, dayOf(it.dice.below(20)))),
    'plays tonight, and logs it once the house is empty': deed(teamOf, runs, it => {
      const { book, town, who, project, dice } = it
      // Fixed now as the day the show belongs to, because the log may be written after midnight:
      // 22:30 plus at most 209 minutes is 1:59.
      const evening = town.today()
      const does = async () => {
        // Hours lie between the choice of this act and its run, so the conditions of the deed are
        // checked again: the project may have ended, or the actor may have left it.
        if (!runs(project) || !teamOf(book, project).some(({ person }) => person === who)) return
        // Both wheels stand on this day when they are opened.
        await logShow(it, Date.parse(evening), Date.parse(dayToTell()))
      }
      town.world.later.push({ at: momentAt(evening, 22 * 60 + 30 + dice.below(210)), does })
    }),
    'refuses a log that they had agreed to': deed(
      (_, { leaders }) => leaders,
      (project, { town }) => runs(project) && !town.world.isEarlier && project.shows.some(({ log }) => log),
      async ({ book, town, who, project, dice }) => {
        // Shows with a `log` have been agreed to; one that still waits is refused through its
        // paper instead.
        const wrong = dice.pick(project.shows.filter(({ log }) => log))
        const decision = { pmAuditObjectId: wrong.log, auditOpinion: '日期有误', projectId: 1 }
        await town.need(who, () => pmDailyRecordApi.rejectdaily(decision as never), placeOf(book, who, project))
        // Once it is out of the list, `standing` counts again what it had replaced, unless another
        // show replaces that too.
        project.shows.splice(project.shows.indexOf(wrong), 1)
      },
      1,
    ),
    'reports a risk': deed(teamOf, runs, async ({ book, who, project, dice }) => {
      const body = {
        pmProjectId: project.id,
        name: `风险${++count}`,
        pmUrgencyLevel: 1,
        riskType: 1,
        reportTime: dayOf(1),
        description: '',
      }
      // The risk itself leaves no mark on the model. `more` is called at the decision, so the
      // handler comes from the team of that moment.
      await file(book, who, project, '风险', () => pmRiskApi.addrisk(body), {
        passes() {},
        more: () => handlerOf(book, project, dice),
      })
    }),

    'deals with a risk': {
      often: 6,
      by: ({ town }) => town.staff().map(({ person }) => person),
      async does(who, book, dice) {
        const { records } = await book.town.need(who, () => pmRiskApi.riskassignlist(all as object))
        // Only what is still open, given to this person and tied to an id that this life has
        // filed; the rest of the list is left alone.
        const given = records.filter(
          ({ isHandle, isApplicationUser, pmProjectId }) =>
            !isHandle && isApplicationUser && book.known.has(Number(pmProjectId)),
        )
        if (!given.length) return
        const { id, pmProjectId, auditProcess } = dice.pick(given)
        const project = book.projects.find(project => project.id === Number(pmProjectId))!
        const body = {
          riskAssignId: id,
          auditProcessId: auditProcess.id,
          isSolve: dice.below(2),
          description: '已处理',
        }
        // The assignment has its id before it is handled, so that is passed in and the newest
        // entry isn't taken for it.
        await file(book, who, project, '处理', () => pmRiskApi.riskassignhandle(body), {
          id: Number(id),
          passes() {},
          more: () => ({ riskAssignId: id, ...handlerOf(book, project, dice) }),
        })
      },
    },

    'decides what waits': {
      often: 60,
      // Somebody with three papers due is named three times.
      by: book => book.papers.map(paper => deciderOf(book, paper)),
      async does(who, book, dice) {
        const { town, papers } = book
        const own = papers.filter(paper => deciderOf(book, paper) === who)
        // Some begin with the newest.
        const paper = dice.chance(40) ? own.at(-1)! : dice.pick(own)
        const { kind, project } = paper
        const { list, pass, reject } = kinds[kind]
        const at = placeOf(book, who, project)
        // Whose last day there is over reads no more of it; others decide from midnight on.
        if (!at) return
        const { records } = await town.need<{ records: { id: number; auditResult: number; isAuditUser: boolean }[] }>(
          who,
          () => list(all as never),
          at,
        )
        // The paper has to be undecided and to name this person as its auditor, which holds the
        // server's order of deciders against `asked`.
        expect(
          records.find(({ id }) => Number(id) === paper.id),
          `${kind} of ${project.name}, which waits for ${who.name}`,
        ).toMatchObject({ auditResult: 0, isAuditUser: true })

        const decision = { pmAuditObjectId: paper.id, auditOpinion: '意见', pmProjectId: project.id, projectId: 1 }
        // Finds the first turn that isn't theirs, as neighbouring turns are settled by one answer.
        // If two leaders have left their company and a third comes next, the boss answers for the
        // first two: `others` is 2 and the third remains.
        const others = paper.asked.findIndex(part => !answersFor(book, project, who, part))
        const isLast = others < 0
        // Only the last agreement applies the paper, so earlier deciders may agree in spite of an
        // obstacle.
        const obstacle = isLast ? paper.obstacle?.() : undefined
        // Agreeing is tried and has to fail with this message; the paper stays open and is refused
        // below.
        if (obstacle) expect((await town.ask(who, () => pass(decision as never), at)).msg).toContain(obstacle)
        const agrees = !obstacle && dice.chance(92)
        // What `more` adds goes along with a refusal as well.
        await town.need(who, () => (agrees ? pass : reject)({ ...decision, ...paper.more?.() } as never), at)
        paper.agreed.push(who)
        if (agrees) paper.asked.splice(0, isLast ? paper.asked.length : others)
        if (agrees && !isLast) return
        // Leaves the queue before its effects run, since a change of leaders deals out whatever is
        // still queued.
        papers.splice(papers.indexOf(paper), 1)
        await (agrees ? paper.passes() : paper.fails?.())
        // For these the news to the filer isn't checked.
        if (kind === '处理') return
        // Read back at once, because rows just added have an id of 0 until then and the next
        // report or plan would use it. Reports come through here too, which checks the status they
        // set.
        if (agrees && /^进度/.test(kind) && project.progress) await readProgress(book, project.company.boss, project)
        if (agrees && /^财务/.test(kind) && project.money) await readMoney(book, project.company.boss, project)

        // Whoever filed it hears of it, or those who go on with it.
        const by = paper.by.person
        // The filer hears of it while present in the project's company or still in its team for
        // another one.
        const hears =
          isThere(book, { person: by, company: project.company }) ||
          teamOf(book, project).some(({ person }) => person === by)
        const [reader] = hears ? [paper.by] : heirs(book, project)
        // A change has the type of what it changes: 项目变更 is looked up as 项目.
        const typeCode = codes[kind.slice(0, 2)]
        const company = placeOf(book, reader.person, project) ?? reader.company
        const news = await town.need(
          reader.person,
          () => noticeApi.querynoticelist({ ...all, typeCode, organizationId: company.id } as object),
          company,
        )
        // The notice may have others ahead of it, but among the first three one must carry this
        // paper's id and a title that tells of a decision.
        expect(
          news.records.slice(0, 3).map(({ linkId, name }) => [Number(linkId), /已通过审批|被驳回/.test(name)]),
          `what ${reader.person.name} hears`,
        ).toContainEqual([paper.id, true])
      },
    },
  },

  async holds(book) {
    const { town, projects, papers } = book
    const who = town.reader()

    for (const company of town.companiesOf(who)) {
      // A project is read in the company where it was filed and in one for which the reader takes
      // part, so it can turn up under two companies.
      const own = projects.filter(
        project =>
          project.company === company ||
          teamOf(book, project).some(part => part.person === who && part.company === company),
      )
      const { records } = await town.need(
        who,
        () => pmProjectApi.getProjectListAll({ ...all, auditResult: 1 } as object),
        company,
      )
      // Ids that this life hasn't filed are ignored; among the others nothing may be missing or
      // extra.
      expect(
        ids(records).filter(id => book.known.has(id)),
        `projects that ${who.name} reads in ${company.name}`,
      ).toEqual(ids(own))
      // What companies do together counts where it was filed.
      const shows = projects.flatMap(project => (project.company === company ? standing(project.shows) : []))
      // The day of the show entered last, which need not be the latest day.
      const last = shows.at(-1)?.day
      // The single day has the same start and end, so it counts people only if both limits belong
      // to the span.
      for (const [from, to] of [[dayOf(-30), dayOf(200)], ...(last ? [[last, last]] : [])]) {
        const audience = shows
          .filter(({ day }) => day >= from && day <= to)
          .reduce((sum, { people }) => sum + people, 0)
        const analysis = await town.need(
          who,
          () => pmDailyRecordApi.getPerformAnalysis({ startDate: from, endDate: to } as object),
          company,
        )
        // The answer is a sentence; where it names no number of people, 0 is taken.
        expect(
          /观众(\d+)人次/.exec(String(analysis))?.[1] ?? '0',
          `audience of what ${who.name} reads in ${company.name} from ${formatDate(new Date(from))} on`,
        ).toBe(String(audience))
      }

      // Takes one place in three and moves on by one each day, so three days in a row cover the
      // list while its order stays.
      for (const project of own.filter((_, at) => at % 3 === Math.floor(Date.now() / 86_400_000) % 3)) {
        const detail = await town.need(who, () => pmProjectApi.getProjectDetail(project.id), company)
        expect([detail.status, ids(detail.projectLeaders.map(row => ({ id: row.leaderUserId })))]).toEqual([
          project.state,
          ids(project.leaders.map(({ person }) => person)),
        ])
        // The people are compared without duplicates, and not at all when nobody is left.
        const there = teamOf(book, project)
        const team = await town.need(who, () => pmRiskApi.querymemberList(project.id), company)
        if (there.length)
          expect(ids(team.map(({ userId }) => ({ id: userId }))), `people of ${project.name}`).toEqual(
            ids([...new Set(there.map(({ person }) => person))]),
          )
        if (project.progress) await readProgress(book, who, project)
        if (project.money) await readMoney(book, who, project)
        if (project.contract) {
          const { amount, status } = await town.need(
            who,
            () => pmContractApi.getcontractdetail(project.contract!.id),
            company,
          )
          expect([amount, status], `contract of ${project.name}`).toEqual([
            project.contract.amount,
            project.contract.state,
          ])
        }
        if (project.archive) {
          const { id, names, readers, away } = project.archive
          // The server may or may not list those who were away, so they are left out on both
          // sides.
          const isSure = (id: unknown) => !away.some(({ person }) => person.id === Number(id))
          const { projectCopyRecipients } = await town.need(who, () => pmArchivesApi.getArchivesListDetail(id), company)
          // Readers who are present neither in their own company nor in the project's must be
          // missing from the answer.
          expect(
            ids(projectCopyRecipients.map(it => ({ id: it.copyRecipientId })).filter(({ id }) => isSure(id))),
            `who reads the papers of ${project.name}`,
          ).toEqual(ids(readers.flatMap(it => (reads(book, project, it) && isSure(it.person.id) ? it.person : []))))
          const papers = await town.need(
            who,
            () => pmArchivesApi.getFileList({ archivesId: id, fileName: '', ...all } as object),
            company,
          )
          expect(papers.records.map(({ fileName }) => fileName).sort(), `papers of ${project.name}`).toEqual(
            names.toSorted(),
          )
        }
      }
    }

    // A risk waits for somebody who still has to do with the project; who has lost their phone comes back to it.
    const given = await town.need(who, () => pmRiskApi.riskassignlist(all as object))
    for (const { pmProjectId, isHandle, assignUserId, riskName } of given.records) {
      const project = projects.find(({ id }) => id === Number(pmProjectId))
      // Heirs count beside the team, because a risk is given to them when nobody of the team is
      // left.
      const able = project ? [...teamOf(book, project), ...heirs(book, project)].map(({ person }) => person) : []
      if (project && !isHandle)
        expect(ids([...able, ...town.locked]), `${riskName} of ${project.name}`).toContain(Number(assignUserId))
    }

    // Every card that asks them for a decision stands for something that waits for them; the super administrator may step in everywhere.
    for (const typeCode of who.mobile === '13800000007' ? [] : Object.values(codes)) {
      const { records } = await town.need(who, () => noticeApi.querynoticelist({ ...all, typeCode } as object))
      // A card whose `state` is set no longer asks, and ids that this life hasn't filed are passed
      // over.
      const asking = records.filter(
        ({ name, paramsJSON, linkId }) =>
          /等待您的审批/.test(name) && !JSON.parse(paramsJSON).state && book.known.has(Number(linkId)),
      )
      // With the boss all who manage the company are asked.
      const isAsked = (decider: Person, { company }: Project) =>
        decider === who || (decider === company.boss && town.manages(who, company))
      const waiting = papers.filter(
        paper => codes[paper.kind.slice(0, 2)] === typeCode && isAsked(deciderOf(book, paper), paper.project),
      )
      // Checked in one direction: a card needs a waiting paper, while a paper without a card isn't
      // reported.
      for (const { linkId, name } of asking)
        expect(ids(waiting), `${name}, which asks ${who.name}`).toContain(Number(linkId))
    }
  },
}
/**
 * Keyed by the first two characters of a kind. 风险 and 处理 share a type, so its cards are matched
 * against papers of both. It may stand below its users, as they read it only when an act or
 * `holds` runs.
 */
const codes: Record<string, string> = {
  项目: 'PROJECTAPPROVAL',
  进度: 'PROGRESSAPPROVAL',
  财务: 'FINANCIALAPPROVAL',
  合同: 'CONTRACTAPPROVAL',
  档案: 'ARCHIVESAPPROVAL',
  人员: 'PERSONNELAPPROVAL',
  风险: 'RISKAPPROVAL',
  处理: 'RISKAPPROVAL',
  日志: 'DAILYAPPROVAL',
}
