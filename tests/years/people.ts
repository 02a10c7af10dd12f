/*
 * Moves people between the companies of a simulated town and keeps the town's record in step with
 * the server. An act picks somebody its `by` allows, calls the API as whoever has to act, checks
 * the answer against what the record predicts and then changes the record. Agreed entries may wait
 * in `coming` until `begin` turns them into places; other changes hang on callbacks that run once
 * an application is agreed to or taken back. `holds` compares the outcome with what the server
 * lists for companies, people and deciders.
 */
import { expect } from 'vitest'
import { addressBookApi, applicationApi, userApi } from '~/model/api'
import { dayAfter } from './hours'
import type { Life } from './life'
import { lastTold, readAfterLeaving } from './told'
import { type Application, entryForm, type Place, type Town } from './town'
import type { Person } from './world'

const isComing = ({ coming }: Town, who: Person) => coming.some(({ person }) => person === who)
/** Whose numbers others may get. */
const leavers = (town: Town) => [...town.silent].filter(it => it.mobile && !isComing(town, it))
/** They work for one company at most, and may ask another one. */
const mayJoin = (town: Town, who: Person) =>
  town.isHere(who) &&
  who.mobile !== '13800000006' &&
  town.listedIn(who).length < 2 &&
  !town.bosses.includes(who) &&
  !isComing(town, who)

/**
 * Ids reach this as numbers or as text. They become numbers and are sorted by value, as the
 * default sort would put 10 before 9.
 */
const sorted = (ids: readonly (number | string)[]) => ids.map(Number).sort((one, other) => one - other)
/**
 * Somebody who has left and come back has several places with one company; the comparison keeps
 * the one that `placeOf` gives now.
 */
const ownPlaces = (town: Town, who: Person) =>
  town.places.filter(place => place.person === who && town.placeOf(who, place.company) === place)

const byMistake = (town: Town) =>
  town.places.filter(
    place => place.entry && !town.locked.has(place.person) && town.placeOf(place.person, place.company) === place,
  )

/** The manager takes back an entry, whoever has filed it: nobody else is left who could. */
const putOut = async (town: Town, place: Place) => {
  const { person, company, entry } = place
  const { world } = town
  const { joined, firstDay, roles, heads } = world.office.staff.membership(person.id, company.id)!
  const { press, missed, mustClock } = world.office.staff.lastAtWork(person.id, company.id)
  // Whoever comes no more, or has left another company since, is a story of its own.
  const hasGone = world.office.staff.left.find({ userId: person.id }).some(({ time }) => time > joined)
  if (hasGone || missed >= 7 || joined < Date.now() - 80 * 86_400_000) return
  // The server must refuse once there is a press or an agreed application, or while the person
  // holds a role or heads something. `msg` stands on both sides of the check below, so it decides
  // nothing and is there to be read on failure.
  const hasCome =
    press > 0 || town.applications.some(it => it.person === person && it.company === company && it.state === 'agreed')
  const isHeld = !!roles.length || !!heads?.length
  const { code, msg } = await town.ask(
    company.boss,
    () => applicationApi.applicationRevoke(entry!.id, {} as never),
    company,
  )
  expect([code === 0, msg], `${person.name} is put out`).toEqual([!hasCome && !isHeld, msg])
  if (code) return
  entry!.state = 'withdrawn'
  // Without `mustClock`, the days since the first one count as worked: with a first day on the 3rd
  // and today the 5th, the place ends on the 4th. Otherwise the end is set far in the past, too
  // early for `leavers` in pay.ts to expect any pay, and the person is noted in `neverCame`.
  const isOwed = !mustClock && firstDay! < town.today()
  place.until = isOwed ? dayAfter(town.today(), -1) : '2000-01-01'
  place.ended = Date.now()
  if (!isOwed) town.neverCame.push({ person, company, joined })
  // Whoever is still listed elsewhere is not marked silent and keeps their number. For the rest it
  // is emptied here when their account has lost it, which takes them out of `leavers` and
  // `formerPeople`.
  if (town.listedIn(person).length) return
  town.silent.add(person)
  if (!world.office.staff.accounts.get(person.id)!.mobile) person.mobile = ''
}

/** They leave at the end of that day, or of this one when it has gone by. */
const end = (town: Town, place: Place, lastDay: string) => {
  // Keeps the day as it was filed, even where `until` is moved: the 9th, agreed to on the 10th,
  // gives the 9th here and the 10th there.
  place.lastDay = lastDay
  place.until = lastDay < town.today() ? town.today() : lastDay
}

const waitingFilers = (town: Town) =>
  town
    .waiting()
    .filter(({ person, company }) => town.placeOf(person, company) && town.isHere(person))
    .map(({ person }) => person)
/** Who has worked somewhere, and nowhere any more. */
const formerPeople = (town: Town) =>
  town.people.filter(
    it =>
      it.mobile &&
      !town.locked.has(it) &&
      !isComing(town, it) &&
      !town.listedIn(it).length &&
      town.places.some(({ person }) => person === it),
  )
/** Those whose first day has come. */
const begin = (town: Town) => {
  // `<=` here and `>` below split the list without gap or overlap: on the 10th, entries for the
  // 9th and the 10th become places and one for the 11th stays. This runs from `notes`, and also
  // straight after an entry whose day may have come.
  for (const { person, company } of town.coming.filter(({ from }) => from <= town.today())) {
    town.places.push({ person, company, departments: [{ from: '', id: null }] })
    // Some had been put out elsewhere, and were without a number since.
    person.mobile = town.world.office.staff.accounts.get(person.id)!.mobile
    expect(person.mobile, `${person.name} can log in`).toBeTruthy()
    town.silent.delete(person)
  }
  town.coming = town.coming.filter(({ from }) => from > town.today())
}

/** People join, move, leave one of two companies, come back, get locked; departments come and go. */
export const people: Life<Town> = {
  begins: town => town,
  acts: {
    'asks to join a company': {
      by: town => town.people.filter(person => mayJoin(town, person)),
      async does(who, town, dice) {
        const company = dice.pick(town.companies.filter(company => !town.listedIn(who).includes(company)))
        await town.need(who, () => userApi.joinOrganization({ organizationId: company.id }))
        // A new request takes the place of one still open with the same company, so that a yes or
        // a refusal leaves nothing open behind it.
        town.asking = town.asking.filter(it => it.person !== who || it.company !== company)
        if (dice.chance(20)) return void town.asking.push({ person: who, company })
        const { records } = await town.need(
          company.boss,
          () => userApi.queryorganizelist({ status: 0, pageSize: 500 }),
          company,
        )
        // Of two namesakes whoever has just asked stands first.
        const request = records.find(({ userName }) => userName === who.name)
        expect(request, 'the manager reads who wants to join').toBeTruthy()
        if (dice.chance(20))
          return town.need(company.boss, () => userApi.failOrganize(request!.organizationUserId), company)
        await town.need(company.boss, () => userApi.passOrganize(request!.organizationUserId), company)
        // It was a slip: another one was meant.
        if (dice.chance(10)) {
          // The membership is undone at once, so no place is recorded, just a note in `neverCame`.
          await town.need(company.boss, () => userApi.failOrganize(request!.organizationUserId), company)
          return town.neverCame.push({ person: who, company, joined: Date.now() })
        }
        town.places.push({ person: who, company, departments: [{ from: '', id: null }] })
      },
    },
    'is asked by another company, and says yes': {
      by: town => town.staff().flatMap(({ person }) => (mayJoin(town, person) ? person : [])),
      async does(who, town, dice) {
        const company = dice.pick(town.companies.filter(company => !town.listedIn(who).includes(company)))
        if (town.asking.some(it => it.person === who && it.company === company)) return
        const filer = dice.pick(town.colleagues(company).filter(({ person }) => person !== company.boss)).person
        // The first day lies between tomorrow and nine days ahead. `apply` may give a text instead
        // of an application, hence the check for an object before the cast, and an empty text from
        // `decide` means that it went through.
        const files = async () => {
          const from = dayAfter(town.today(), 1 + dice.below(9))
          const filed = await town.apply(filer, company, 41, entryForm(who.name, who.mobile, from))
          expect(filed).toBeTypeOf('object')
          expect(await town.decide(filed as Application, company.boss, true)).toBe('')
          return { from, entry: filed as Application }
        }
        const takesBack = async ({ entry }: { entry: Application }) => {
          await town.need(filer, () => applicationApi.applicationRevoke(entry.id, {} as never), company)
          entry.state = 'withdrawn'
        }
        let agreed = await files()
        // Reads `agreed` when it is called, not now, so after a second entry it takes the new day.
        const comes = () => void town.coming.push({ person: who, company, from: agreed.from })
        await town.need(who, () => userApi.joinOrganization({ organizationId: company.id }))
        // Another day was meant: they have said yes already.
        if (dice.chance(40)) {
          const wrong = agreed
          // With the 12th filed first and the 8th second, the first paper may be left lying. With
          // the 8th first and the 12th second it is always taken back, since its day would come
          // round before the one that was meant.
          agreed = await files()
          // Some forget that paper: once they are there it says nothing any more.
          if (agreed.from < wrong.from && dice.chance(50)) return comes()
          await takesBack(wrong)
        }
        if (dice.chance(80)) return comes()
        // Their yes outlives the entry: with the paper gone it is an open request, so it is noted
        // in `asking`.
        await takesBack(agreed)
        town.asking.push({ person: who, company })
      },
    },
    'is taken back by an entry': {
      by: town => (formerPeople(town).length ? town.staff().map(({ person }) => person) : []),
      async does(who, town, dice) {
        const [{ company }, old] = [dice.pick(ownPlaces(town, who)), dice.pick(formerPeople(town))]
        const from = dayAfter(town.today(), dice.below(9) - 2)
        const filed = await town.apply(who, company, 41, entryForm(old.name, old.mobile, from))
        expect(filed).toBeTypeOf('object')
        expect(await town.decide(filed as Application, company.boss, true)).toBe('')
        town.coming.push({ person: old, company, from })
        // The first day lies between two days ago and six days ahead. When it has come already,
        // the place has to be there at once, before another act looks at this person.
        begin(town)
      },
    },
    'wants to leave': {
      by: town => town.staff().map(({ person }) => person),
      async does(who, town, dice) {
        const place = dice.pick(ownPlaces(town, who))
        const lastDay = dayAfter(town.today(), dice.below(12) - 1)
        const values = {
          department: [{ name: town.departmentOf(place)?.name ?? '无' }],
          leaveOfficeDate: lastDay,
          leaveOfficeReason: '1',
          handover: '-',
        }
        const stays = { until: undefined, lastDay: undefined, leaving: undefined }
        // Will hold what applied just before this departure was agreed to. It is filled inside the
        // callback, not at filing, since another departure may be agreed to in between. The
        // callback also reads `filed`, so it must not run before `apply` has returned.
        let before: Pick<Place, 'until' | 'lastDay' | 'leaving'> = stays
        const filed = await town.apply(who, place.company, 44, values, () => {
          before = { until: place.until, lastDay: place.lastDay, leaving: place.leaving }
          end(town, place, lastDay)
          place.leaving = filed as Application
        })
        expect(filed).toBeTypeOf('object')
        // Only the departure that counts now can be undone. Say an earlier one ends on the 8th and
        // this one on the 15th: taken back on the 6th, the 8th holds again; taken back on the
        // 10th, the 8th has gone by and the place has no end.
        Object.assign(filed as Application, {
          mayUndo: () => place.leaving === filed,
          // An earlier one holds again.
          undone: () => void Object.assign(place, before.until && before.until >= town.today() ? before : stays),
        })
      },
    },
    'moves to another department': {
      by: town => town.staff().map(({ person }) => person),
      async does(who, town, dice) {
        const place = dice.pick(ownPlaces(town, who))
        const department = dice.pick(town.departments.filter(({ company }) => company === place.company))
        const from = dayAfter(town.today(), dice.below(6) - 1)
        const values = {
          TransferType: '1',
          oldDepartment: [],
          oldDirectSuperior: [],
          newDepartment: [department],
          newDirectSuperior: [],
          position: '-',
          transferDate: from,
          reason: '-',
        }
        // Stays undefined if the department has been deleted before the move is agreed to; nothing
        // was added then, and `undone` removes nothing. Otherwise `undone` takes out this very
        // entry and leaves other moves alone.
        let moved: object | undefined
        const agreed = () => {
          // Those that are agreed first take effect first, each on its day.
          if (town.departments.includes(department))
            moved = town.move(place, from < town.today() ? town.today() : from, department)
        }
        // Some are at work for another company when they are asked.
        const others = town
          .members(place.company)
          .filter(it => it !== who && town.placeOf(it, place.company) && town.companiesOf(it).length > 1)
        // With `undefined` the choice of approvers is left to `apply`; otherwise a colleague who
        // works for several companies stands before the manager.
        const approvers = others.length && dice.chance(50) ? [dice.pick(others), place.company.boss] : undefined
        const filed = await town.apply(who, place.company, 43, values, agreed, approvers)
        Object.assign(filed as Application, {
          mayUndo: () => from > town.today(),
          undone: () => void (place.departments = place.departments.filter(it => it !== moved)),
        })
      },
    },
    'decides what waits': {
      often: 9,
      by: town => town.waiting().map(({ decider }) => decider),
      async does(who, town, dice) {
        const { application } = dice.pick(town.waiting().filter(({ decider }) => decider === who))
        const agrees = dice.chance(85)
        // Asked before `decide`, which may change the application. A hindrance counts when the
        // last approver says yes; earlier approvals and refusals are expected to go through. A
        // text in `said` means that the application still waits, so a refusal has to work
        // afterwards.
        const isHindered = agrees && application.approvers.length === 1 && !!application.isHindered?.()
        const said = await town.decide(application, who, agrees)
        expect(!!said, said || 'is agreed to').toBe(isHindered)
        if (said) expect(await town.decide(application, who, false), 'it can still be refused').toBe('')
      },
    },
    'reminds whoever is to decide': {
      by: waitingFilers,
      async does(who, town, dice) {
        const { id, decider, company } = dice.pick(town.waiting().filter(({ person }) => person === who))
        await town.need(who, () => applicationApi.expedite(id, {} as never), company)
        expect(lastTold(town.world.office, decider, id), `${decider.name} reads that it waits`).toBeTruthy()
      },
    },
    'takes back what they have filed': {
      by: waitingFilers,
      async does(who, town, dice) {
        const { application } = dice.pick(town.waiting().filter(({ person }) => person === who))
        await town.need(who, () => applicationApi.applicationRevoke(application.id, {} as never), application.company)
        application.state = 'withdrawn'
      },
    },
    'takes back what was agreed to': {
      by: town => town.recallable().map(({ person }) => person),
      async does(who, town, dice) {
        const application = dice.pick(town.recallable().filter(({ person }) => person === who))
        await town.need(who, () => applicationApi.applicationRevoke(application.id, {} as never), application.company)
        application.state = 'withdrawn'
        application.undone!()
      },
    },
    'takes back a departure whose day had gone by': {
      by: town => town.shutOut().map(({ company }) => company.boss),
      async does(who, town, dice) {
        const { leaving, company } = dice.pick(town.shutOut().filter(({ company }) => company.boss === who))
        // Here the manager takes back what somebody else has filed. `undone` was stored by 'wants
        // to leave', so the place gets its earlier end back, or none.
        await town.need(who, () => applicationApi.applicationRevoke(leaving!.id, {} as never), company)
        leaving!.state = 'withdrawn'
        leaving!.undone!()
      },
    },
    'lets in a stranger by a wrong number': {
      by: town => town.staff().map(({ person }) => person),
      async does(who, town, dice) {
        // Number and name both come from the count of applications, so they can be matched: with
        // 42 of them the number ends in 0042 and the name is 错号42.
        const [{ company }, at] = [ownPlaces(town, who)[0], town.applications.length]
        const [mobile, name] = [`137${String(10_000_000 + at)}`, `错号${at}`]
        // The account is looked up by its number once the entry is agreed to, not at filing. Half
        // the time the entry is left undecided here, and 'decides what waits' may run this
        // callback on a later day.
        const filed = await town.apply(who, company, 41, entryForm(name, mobile, town.today()), () => {
          const { id } = town.world.office.staff.accounts.first({ mobile })!
          const person = { id, mobile, name }
          town.people.push(person)
          town.places.push({ person, company, departments: [{ from: '', id: null }], entry: filed as Application })
        })
        expect(filed).toBeTypeOf('object')
        if (dice.chance(50)) return
        expect(await town.decide(filed as Application, company.boss, true)).toBe('')
        // Some log in with it before anybody notices.
        const place = town.places.at(-1)!
        if (dice.chance(50)) await town.need(place.person, () => addressBookApi.getPeopleAll({ pageSize: 5 }), company)
        if (dice.chance(70)) await putOut(town, place)
      },
    },
    'puts out whom an entry has let in': {
      by: town => byMistake(town).map(({ company }) => company.boss),
      does: (who, town, dice) => putOut(town, dice.pick(byMistake(town).filter(({ company }) => company.boss === who))),
    },
    'makes a department': {
      by: ({ bosses }) => bosses,
      async does(who, town, dice) {
        const company = town.ledBy(who)
        const above = dice.pick([undefined, ...town.departments.filter(it => it.company === company)])
        const name = `新部门${dice.below(40)}`
        const { code, msg, data } = await town.ask(
          who,
          () =>
            addressBookApi.addepartment({
              name,
              parentId: above?.id ?? company.id,
              organizationId: company.id,
            }),
          company,
        )
        // A name is taken only under the same parent; elsewhere it may be used again. With 40
        // names to draw from, repeats do happen. This is worked out before the new department
        // joins the list, or it would find itself.
        const isTaken = town.departments.some(it => it.name === name && it.parentId === (above?.id ?? company.id))
        expect([code === 0, msg]).toEqual([!isTaken, isTaken ? '已有同名部门' : '添加成功'])
        if (!isTaken) town.departments.push({ id: Number(data), name, company, parentId: above?.id ?? company.id })
      },
    },
    'deletes a department': {
      by: ({ bosses }) => bosses,
      async does(who, town, dice) {
        const own = town.departments.filter(({ company }) => company.boss === who)
        if (own.length < 4) return
        const gone = [dice.pick(own)]
        // The loop walks over a list that grows under it, so children of children are reached too:
        // A, then its child B, then C below B. The server gets the top id alone and has to clear
        // the rest itself.
        for (const { id } of gone) gone.push(...own.filter(({ parentId }) => parentId === id))
        await town.need(who, () => addressBookApi.deldepartment({ id: gone[0].id }), gone[0].company)
        for (const department of gone) town.departments.splice(town.departments.indexOf(department), 1)
        // Whoever was to move there stays where they are.
        for (const place of town.places)
          place.departments = place.departments.flatMap(it =>
            !gone.some(({ id }) => id === it.id) ? it : it.from > town.today() ? [] : { ...it, id: null },
          )
      },
    },
    'loses the phone, or finds it again': {
      often: 1,
      by: town => town.staff().map(({ person }) => person),
      async does(who, { world, locked, people }, dice) {
        const back = people.find(person => locked.has(person))
        if (back) locked.delete(back)
        // With nobody locked, this person gets locked for certain; otherwise one locked person is
        // freed and this one is locked by chance. The settings are changed before the restart, so
        // that the office comes up with them.
        if (!back || dice.chance(30)) locked.add(who)
        world.settings.locked = [...locked].map(({ mobile }) => mobile)
        await world.restart()
      },
    },
    'never opens the app again': {
      often: 1,
      by: town =>
        town.people.filter(
          person =>
            town.isHere(person) &&
            !isComing(town, person) &&
            !town.listedIn(person).length &&
            town.places.some(place => place.person === person),
        ),
      does(who, town) {
        // `leavers` draws from `silent`, so this is what lets their number go to somebody else
        // later.
        town.silent.add(who)
        return Promise.resolve()
      },
    },
    'lets in somebody who has got the number of a leaver': {
      by: town => (leavers(town).length ? town.staff().map(({ person }) => person) : []),
      async does(who, town, dice) {
        const old = dice.pick(leavers(town))
        // A last day counts to its end in UTC+8: 2024-03-01 gives 2024-03-01T16:00Z. Places
        // without an end add nothing.
        const left = town.places.flatMap(({ person, until }) =>
          person === old && until ? Date.parse(`${until}T24:00:00+08:00`) : [],
        )
        const daysSince = (...times: number[]) => (Date.now() - Math.max(...times)) / 86_400_000
        const { mobile } = old
        const [{ company }, name] = [dice.pick(ownPlaces(town, who)), `新人${town.applications.length}`]
        // The number has to lead to a new account under the new name, not to that of its former
        // owner.
        const enters = () => {
          const { id } = town.world.office.staff.accounts.first({ mobile })!
          expect([id === old.id, town.world.office.staff.accounts.get(id)!.name]).toEqual([false, name])
          const person = { id, mobile, name }
          town.people.push(person)
          town.places.push({ person, company, departments: [{ from: '', id: null }] })
        }
        const file = () => town.apply(who, company, 41, entryForm(name, mobile, town.today()), enters)
        // Getting in needs more than 88 days since they left and no open request. Being refused
        // needs fewer than 92 since they left or last opened the app, unless a request is open. In
        // between, either answer passes.
        const filed = await file()
        // Whoever may still be let in somewhere keeps theirs.
        const isAsking = town.asking.some(({ person }) => person === old)
        // The office frees numbers in the night. It notes once a day who has opened the app: what it noted last is lost when it is cut.
        if (typeof filed !== 'string') expect([isAsking, daysSince(0, ...left) > 88]).toEqual([false, true])
        else if (!isAsking) expect(daysSince(town.world.lastAsked.get(old.id) ?? 0, ...left)).toBeLessThan(92)
        if (typeof filed === 'string') {
          if (dice.chance(50)) return
          // Each is carried out once, until the office has been open without it.
          for (const moved of [[], [{ from: mobile }]]) {
            town.world.settings.moved = moved
            await town.world.restart()
          }
          // Once the number has been reported as moved, the same entry has to go through, however
          // few days have passed.
          expect(await file(), 'the operator has freed it').toBeTypeOf('object')
        }
        // Reached once an entry has been accepted. Clearing the number keeps `leavers` from
        // offering its former owner again.
        old.mobile = ''
      },
    },
    'updates the office': { often: 1, by: ({ bosses }) => bosses, does: (_, { world }) => world.restart() },
  },

  notes: begin,

  async holds(town) {
    for (const company of town.companies) {
      const { records } = await town.need(company.boss, () => addressBookApi.getPeopleAll({ pageSize: 500 }), company)
      expect(sorted(records.map(({ userId }) => userId)), `people of ${company.name}`).toEqual(
        sorted(town.members(company).map(({ id }) => id)),
      )
      for (const { userId, name, departmentName } of records) {
        const place = town.places.findLast(place => place.person.id === userId && place.company === company)!
        // The department is what stands before the first ' · '. A lone 尾号 with four digits counts
        // as none: '销售部 · 尾号1234' gives '销售部', while '尾号1234' gives an empty text.
        expect(
          departmentName.split(' · ')[0].replace(/^尾号\d{4}$/, ''),
          `${name}'s department in ${company.name}`,
        ).toBe(town.departmentOf(place)?.name ?? '')
      }
    }

    // Each day somebody else looks at what is theirs.
    const who = town.todays(town.people.filter(town.isHere))
    const own = await town.need(who, () => userApi.getOrganization())
    expect(sorted(own.map(({ id }) => id)), `companies of ${who.name}`).toEqual(
      sorted(town.companiesOf(who).map(({ id }) => id)),
    )
    // Whoever has no place in a company must get a code other than 0, so this goes through `ask`,
    // which hands the refusal back.
    for (const company of town.companies)
      if (!town.placeOf(who, company) && who.mobile !== '13800000007')
        expect(
          (await town.ask(who, () => addressBookApi.getPeopleAll({ pageSize: 500 }), company)).code,
          `${who.name} reads the people of ${company.name}`,
        ).not.toBe(0)

    expect(readAfterLeaving(town.world.office), 'who has left reads nothing new').toEqual([])

    for (const reader of town.people.filter(it => town.isHere(it) && town.companiesOf(it).length > 1)) {
      // Numbers forget what nobody has read for a month.
      const theirs = town
        .waiting()
        .filter(({ decider, filed }) => decider === reader && filed > Date.now() - 29 * 24 * 3_600_000)
      // The counts are read from each of the reader's companies in turn and have to hold from all
      // of them. The server may count more than the town knows of, so this is a lower bound;
      // readers with nothing recent are skipped.
      for (const place of theirs.length ? town.companiesOf(reader) : [])
        for (const { id, name, waits = 0 } of await town.need(reader, () => userApi.getOrganization(), place))
          expect(waits, `what waits for ${reader.name} in ${name}, seen from ${place.name}`).toBeGreaterThanOrEqual(
            theirs.filter(({ company }) => company.id === Number(id)).length,
          )
    }
    // The decider's list may hold other things too, but this application must be in it when they
    // look from the company it belongs to.
    for (const { id, decider, company } of town.waiting()) {
      const { records } = await town.need(
        decider,
        () => applicationApi.audit({ result: '0,3', pageSize: 500 } as object),
        company,
      )
      expect(
        records.map(it => Number(it.id)),
        `what waits for ${decider.name}`,
      ).toContain(id)
    }
  },
}
