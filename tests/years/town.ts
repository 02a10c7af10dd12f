import { Readable } from 'node:stream'
import { expect } from 'vitest'
import { applicationApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { nowText } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { passed } from '~/model/rules/decisionStates'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import type { Settings } from '~/server/core/settings'
import { openWorld, type Person, type World } from './world'

export interface Company {
  id: number
  name: string
  /** Holds every role there and stays: somebody has to. */
  boss: Person
}
/** Somebody's work for one company; who comes back gets another one. */
export interface Place {
  person: Person
  company: Company
  /** From which day on they stand in which department, the last entry of a day counts. */
  departments: { from: string; id: number | null }[]
  /** The last working day, once it is agreed; up to its end they belong there. */
  until?: string
  /** They were put out in the middle of a day. */
  ended?: number
  /** The one that they wanted: it may have been over when it was agreed. */
  lastDay?: string
  /** What was agreed last about it. */
  leaving?: Application
  /** By which they came. */
  entry?: Application
}
export interface Department {
  id: number
  name: string
  company: Company
  parentId: number
}
/** An application as those who filed it expect it to go. */
export interface Application {
  id: number
  type: number
  person: Person
  company: Company
  /** From where it was filed: whoever comes back has another one. */
  place?: Place
  /** Who is still to agree, in their order. */
  approvers: Person[]
  state: 'waits' | 'agreed' | 'refused' | 'withdrawn' | 'ended'
  filed: number
  agreed?: () => void
  /** Back to how it was, as long as who filed it may take back what was agreed. */
  undone?: () => void
  mayUndo?: () => boolean
  /** Something stands against it by now: nobody can agree as long as it does. */
  isHindered?: () => boolean
  /** After that nobody can agree any more. */
  until?: string
}

const bosses = ['13900000001', '13800000001', '13900000022']
/** The paper by which somebody new is let in. */
export const entryForm = (
  employeeName: string,
  mobile: string,
  joinDate: string,
  department: Pick<Department, 'id' | 'name'> = { id: -1, name: '无' },
): Values => ({
  employeeName,
  gender: '1',
  employeeType: '1',
  department: [department],
  directSuperior: [],
  position: '-',
  mobile,
  joinDate,
})

/** These end with the applicant's last day there; what is owed to them still gets decided. */
const endsWithPlace = [21, 22, 25, 28, 29, 41, 42, 43, 44]

/** As in any group: a third of the people work for a second company, and one for all. */
const share = ({ staff, store }: World['office']) =>
  store.atomic(() => {
    const [companies, places] = [staff.organizations.ids({}), staff.memberships.find()]
    for (const [at, { id: _, heads, ...place }] of places.entries()) {
      const { mobile, state } = staff.accounts.get(place.userId)!
      const isForAll = mobile === '13800000005'
      if (state !== 'active' || bosses.includes(mobile) || place.roles.length || (at % 3 && !isForAll)) continue
      const others = companies.filter(id => !staff.membership(place.userId, id))
      for (const organizationId of isForAll ? others : [others[at % others.length]]) {
        const departments = staff.departments.ids({ organizationId })
        staff.memberships.add({ ...place, organizationId, departmentId: departments[at % departments.length] })
      }
    }
  })

/** Who works where, as the people of the demo's companies know it: the ground of all other books. */
export const openTown = async (firstDay?: string, settings?: Partial<Settings>) => {
  const world = await openWorld(firstDay, settings)
  const { staff } = world.office
  if (world.settings.demo) share(world.office)
  const people: Person[] = staff.accounts
    .find({ state: 'active' })
    .map(({ id, mobile, name }) => ({ id, mobile, name }))
  const by = (mobile: string) => people.find(person => person.mobile === mobile)!
  const companies: Company[] = staff.organizations
    .find()
    .map(({ id, name }, at) => ({ id, name, boss: by(settings?.adminMobile ?? bosses[at]) }))
  const departments: Department[] = staff.departments.find().map(({ id, name, parentId, organizationId }) => ({
    id,
    name,
    parentId,
    company: companies.find(company => company.id === organizationId)!,
  }))
  const places: Place[] = people.flatMap(person =>
    staff.memberships.find({ userId: person.id }).map(({ organizationId, departmentId }) => ({
      person,
      company: companies.find(({ id }) => id === organizationId)!,
      departments: [{ from: '', id: departmentId }],
    })),
  )
  const locked = new Set<Person>()
  /** Who had never come: the office keeps nothing of it. */
  const neverCame: (Pick<Place, 'person' | 'company'> & { joined: number })[] = []
  /** Who has left and never opens the app again. */
  const silent = new Set<Person>()
  const applications: Application[] = []
  /** Who wants to join a company that hasn't answered yet. */
  const asking: Pick<Place, 'person' | 'company'>[] = []
  /** Who has said yes to another company, and begins there on that day. */
  const coming: (Pick<Place, 'person' | 'company'> & { from: string })[] = []

  const isNow = (place: Place) =>
    !place.until ||
    world.today() <= place.until ||
    (place.until === dayAfter(world.today(), -1) && town.isOnNightShift(place))
  /** Others find them until midnight; to them the company is closed once their last day is over. */
  const isOpen = (place: Place) =>
    isNow(place) && (!place.lastDay || place.lastDay === place.until || town.isOnNightShift(place))
  const placeOf = (person: Person, company: Company) =>
    places.find(place => place.person === person && place.company === company && isOpen(place))

  /** An approver who isn't there any more is stood in for by the boss. */
  const deciderOf = ({ company, approvers: [next] }: Application) =>
    town.members(company).includes(next) ? next : company.boss
  const town = {
    /** Who leaves goes when it is over. */
    isOnNightShift: (_: Place) => false,
    /** Their days off are their own, and ask for no report. */
    hasOwnDaysOff: (_: { id: number }) => false,
    world,
    people,
    companies,
    /** Those who manage them. */
    bosses: companies.map(({ boss }) => boss),
    manages: ({ id }: Person, company: Company) => world.office.staff.deciders(company.id).userIds.includes(id),
    ledBy: (boss: Person) => companies.find(company => company.boss === boss)!,
    departments,
    places,
    locked,
    neverCame,
    silent,
    /** Whose hours of work one of the lives has in its hands. */
    clocking: new Set<Person>(),
    applications,
    asking,
    coming,
    today: world.today,
    by,

    /** Whoever could press a button now. */
    isHere: (person: Person) => !locked.has(person) && !silent.has(person),
    placeOf,
    companiesOf: (person: Person) =>
      places.filter(place => place.person === person && isOpen(place)).map(({ company }) => company),
    /** The same for everybody else: who goes at midnight is still counted. */
    isListed: isNow,
    listedIn: (person: Person) =>
      places.filter(place => place.person === person && isNow(place)).map(({ company }) => company),
    /** Everybody who works there and can log in. */
    members: (company: Company) =>
      places
        .filter(place => place.company === company && isNow(place) && !locked.has(place.person))
        .map(({ person }) => person),
    /** Who could do something there now: to whoever goes at midnight it may be closed already. */
    colleagues: (company: Company) =>
      places.filter(place => place.company === company && isOpen(place) && town.isHere(place.person)),
    /** Of everybody's companies, without those who stay for good. */
    staff: () =>
      places.filter(
        place => isOpen(place) && !locked.has(place.person) && !companies.some(({ boss }) => boss === place.person),
      ),
    /** Each day another one of them. */
    todays: <T>(list: readonly T[]) => list[Math.floor(Date.now() / 86_400_000) % list.length],
    /** Each day somebody else looks at what is theirs. */
    reader: () => town.todays(people.filter(person => town.isHere(person) && town.companiesOf(person).length)),
    /** Places that have ended since the last look, and when. */
    ended: (seen: Set<Place>) =>
      places.flatMap(place => {
        const { person, company, until, ended } = place
        if (seen.has(place) || placeOf(person, company) === place || !until || world.today() <= until) return []
        seen.add(place)
        const left = world.office.staff.left.first({ userId: person.id, organizationId: company.id }, '-id')
        return { person, company, time: left?.time ?? ended ?? Date.now() }
      }),
    /** Whose last evening may be this one, or one of the next. */
    leavers: () => town.staff().filter(({ until }) => until),
    departmentOf(place: Place, day = world.today()) {
      const id = place.departments.findLast(({ from }) => from <= day)?.id ?? null
      return departments.find(department => department.id === id)
    },

    /** From that day on they stand there. */
    move({ departments }: Place, from: string, { id }: Department) {
      const now = { from, id }
      departments.push(now)
      departments.sort((one, other) => (one.from < other.from ? -1 : one.from > other.from ? 1 : 0))
      return now
    },

    /**
     * Asks the office as a page does: `town.ask(who, () => diskApi.…)`, with the person's first company unless another one
     * is named. Refusals come back as answers.
     */
    ask<T>(
      person: Person,
      request: () => Promise<Envelope<T>>,
      company: Company | undefined = town.companiesOf(person)[0],
    ): Promise<Envelope<T>> {
      const own = town.companiesOf(person)
      const home = (company && own.includes(company) ? company : own[0])?.id ?? null
      return world.as({ person, company: company?.id ?? null, home }, request)
    },
    /** The same where the office has no reason to refuse; answers what came. */
    async need<T>(person: Person, request: () => Promise<Envelope<T>>, company?: Company): Promise<T> {
      const { code, msg, data } = await town.ask(person, request, company)
      expect({ code, msg }, 'is refused without a reason').toMatchObject({ code: 0 })
      return data
    },

    /** A paper or picture that one of their forms will name. */
    async upload({ id: userId }: Person, { id: organizationId }: Company, file: { fileName: string; bizCode: string }) {
      const about = { ...file, bizId: '', organizationId, userId }
      for (;;) {
        const ids = new Set<number>()
        const made = await world.inside(async ({ office }) => {
          const received = await office.files.receive(Readable.from([Buffer.from('paper')]), about)
          ids.add(received.id)
          return received
        })
        // While its bytes go to disk, one of two offices that are compared may need that id for something else.
        if (ids.size === 1) return made
      }
    },

    /** Files an application in the company; `agreed` is what it changes in a book. Without approvers the boss decides. */
    async apply(
      person: Person,
      company: Company,
      type: number,
      values: Values,
      agreed?: () => void,
      approvers: Person[] = [company.boss],
      more: object = {},
    ) {
      const params = paramsOf(fieldsOf(kindOf(type)!), values)
      const body = { applicationType: type, params, auditUser: approvers.map(({ id }) => ({ id })), ...more }
      const answer = await town.ask(person, () => applicationApi.submit(body), company)
      if (answer.code) return answer.msg
      const mine = await town.need(
        person,
        () => applicationApi.myApplication({ pageSize: 1, organizationId: company.id } as object),
        company,
      )
      const filed: Application = {
        id: Number(mine.records[0].id),
        type,
        person,
        company,
        place: placeOf(person, company),
        approvers: [...approvers],
        state: 'waits',
        filed: Date.now(),
        agreed,
      }
      applications.push(filed)
      return filed
    },

    /** What is under way only ends: once more, and it never was. */
    async takeBack(by: Person, application: Application) {
      const { id, company } = application
      const revoke = () => town.need(by, () => applicationApi.applicationRevoke(id, {}), company)
      await revoke()
      const { status } = await town.need(by, () => applicationApi.auditDetail({ applicationId: id }), company)
      if (status === passed) await revoke()
      application.state = 'withdrawn'
    },
    /** What was agreed to, and can still be taken back by who filed it. */
    recallable: () =>
      applications.filter(
        ({ state, person, place, undone, mayUndo = () => true }) =>
          state === 'agreed' && undone && place && isOpen(place) && !locked.has(person) && mayUndo(),
      ),
    /** Whose last day had gone by when it was agreed: they can't say any more that it was a slip. */
    shutOut: () => places.filter(place => isNow(place) && !isOpen(place) && place.leaving?.state === 'agreed'),
    /** Those that wait, with who can decide them. */
    waiting: () => {
      for (const it of applications)
        if (
          it.state === 'waits' &&
          ((it.until && it.until <= nowText()) || (endsWithPlace.includes(it.type) && !(it.place && isNow(it.place))))
        )
          it.state = 'ended'
      return (
        applications
          .filter(({ state }) => state === 'waits')
          .map(it => ({ ...it, application: it, decider: deciderOf(it) }))
          // Others decide for whoever goes at midnight, from then on.
          .filter(({ decider, company }) => decider === company.boss || !!placeOf(decider, company))
      )
    },

    async decide(application: Application, decider: Person, agrees: boolean) {
      const { id, company } = application
      const answer = await town.ask(
        decider,
        () => (agrees ? applicationApi.auditPass : applicationApi.auditReject)({ applicationId: id, auditOpinion: '' }),
        company,
      )
      if (answer.code) return answer.msg
      do application.approvers.shift()
      while (agrees && application.approvers.length && deciderOf(application) === decider)
      if (!agrees) application.state = 'refused'
      else if (!application.approvers.length) {
        application.state = 'agreed'
        application.agreed?.()
      }
      return ''
    },
    close: world.close,
  }
  return town
}

export type Town = Awaited<ReturnType<typeof openTown>>
