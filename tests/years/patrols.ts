/*
 * People walk patrols through the pages here, while a book records what must be true of them.
 * Managers draw routes and plan tasks; `walk` checks in point by point, which adds to `ticks`, and
 * `report` turns a finished round into an entry of `walks`. The cellar acts do the same with
 * check-ins that are sent later. `change` alters tasks and routes in place, because ticks, walks
 * and faults refer to the same objects and are matched by identity. `holds` compares the lists of
 * the office with the book.
 */
import { expect } from 'vitest'
import { inspectionApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import type { InspectionTask, TaskPoint } from '~/model/records/inspection'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { after } from '~/model/rules/acceptedCheckIns'
import { missingIn, type Patrol, type Plan, runFor } from '~/model/rules/patrolRounds'
import { dayAfter } from './hours'
import type { Dice, Life } from './life'
import { lastTold } from './told'
import type { Company, Town } from './town'
import type { Person } from './world'

/**
 * A point as the office knows it: `id` is what routes and ticks refer to, `code` is what a
 * check-in sends.
 */
interface Spot {
  id: number
  code: string
  name: string
  company: Company
}
interface Way {
  id: number
  name: string
  company: Company
  /**
   * Replaced as a whole when the route is changed, so every task on this route gets the new points
   * at once.
   */
  spots: Spot[]
}
type Hours = [startTime: string, endTime: string]
const units = { minutes: 1, hours: 2, days: 3, months: 4 }
/**
 * One object for the whole life of a task: `change` writes into it instead of making another, or
 * the ticks and walks made so far would no longer belong to it.
 */
interface Task {
  id: number
  name: string
  company: Company
  way: Way
  people: Person[]
  /**
   * How many walks are wanted altogether, not per day.
   */
  frequency: number
  /** From one walk to the next; 0: as often as somebody likes. */
  every: number
  unit: keyof typeof units
  /**
   * Both days belong to it.
   */
  days: [from: string, to: string]
  /**
   * An end that isn't later than the start lies on the next day; 00:00 to 00:00 is a whole day.
   */
  hours: Hours
}
/** Somebody was there, and the office knows. */
interface Tick {
  task: Task
  spot: number
  /**
   * Name and time, written just as `listFor` puts them together from a row of the office.
   */
  text: string
  /** Whose hours it was; in the time on top about. */
  day: string
}
interface Walk {
  task: Task
  /**
   * The number of the walk within its task, from 1; the pages of a walk are asked for by it.
   */
  count: number
  /**
   * The day of its first check-in. It decides whether the walk still counts after the task has got
   * new days.
   */
  day: string
  copied: Person[]
  /** What the pages said of it when it was reported. */
  said: string
}
interface Fault {
  what: string
  task: Task
  repairers: Person[]
  isMended?: boolean
}
interface Book {
  town: Town
  spots: Spot[]
  ways: Way[]
  tasks: Task[]
  ticks: Tick[]
  walks: Walk[]
  faults: Fault[]
  /** Finished walks may wait there for a report. */
  owed: Set<Task>
  /**
   * What somebody without a network has in hand: the points as they were, the moment of the first
   * check-in, its day, the amount of work done by then and the state of the phone.
   */
  cellars: { who: Person; task: Task; spots: Spot[]; from: number; day: string; before: number; phone: Patrol }[]
}

const minute = 60_000
/** What each route of the book leaves at least to whoever began in time. */
const onTop = 20 * minute
const all = { pageSize: 500, page: 1 }
/**
 * Text that begins with day and time, so that cutting it to 16 characters gives minutes and
 * comparing it as text compares moments.
 */
const timeOf = (at: number) => timestampToDateTimeString(at)
/** Numbers of leavers go to others. */
const same = <T>(list: readonly T[]) =>
  JSON.stringify(list, (key, value: unknown) => (key === 'mobile' ? undefined : value))

/**
 * Equal times count as overnight as well, which is how 00:00 to 00:00 comes to last the whole day.
 */
const isOvernight = ([start, end]: Hours) => end <= start
/** The day whose hours these are; between them none. */
const dayOf = ({ days: [from, to], hours }: Task, at = Date.now()) => {
  // With hours from 20:00 to 06:00, 21:00 on the 10th and 05:30 on the 11th both belong to the
  // 10th, and noon belongs to no day. The early morning after the last day therefore still counts.
  const [today, time] = timeOf(at).slice(0, 16).split(' ')
  const [start, end] = hours
  const isToday = time >= start && (isOvernight(hours) || time < end)
  const day = isToday ? today : isOvernight(hours) && time < end ? dayAfter(today, -1) : undefined
  return day && day >= from && day <= to ? day : undefined
}
/**
 * Over from the closing minute on: a task until the 10th with hours from 20:00 to 06:00 ends at
 * 06:00 on the 11th.
 */
const isOver = ({ days: [, to], hours }: Task) =>
  timeOf(Date.now()).slice(0, 16) >= `${isOvernight(hours) ? dayAfter(to) : to} ${hours[1]}`
/** Until when a walk that begins now may surely go on. */
const surelyUntil = ({ unit, hours }: Task, day: string) =>
  (units[unit] < 3 ? Date.now() : new Date(`${isOvernight(hours) ? dayAfter(day) : day}T${hours[1]}`).getTime()) + onTop
/**
 * Walks from before the first day don't count, so a task that is planned anew with later days
 * starts from nothing.
 */
const countOf = (book: Book, task: Task) =>
  book.walks.filter(walk => walk.task === task && walk.day >= task.days[0]).length

/** As long as it stays the same nobody else was at work there. */
const workOn = ({ ticks, walks }: Book, task: Task) => [...ticks, ...walks].filter(it => it.task === task).length

/**
 * Being on the patrol isn't enough: people who are away, or have no place in the company any more,
 * stay in `people` but can't open the task.
 */
const tasksOf = ({ town, tasks }: Book, who: Person) =>
  tasks.filter(({ people, company }) => people.includes(who) && town.isHere(who) && town.placeOf(who, company))
/** Pages open none that is over. */
const openFor = (book: Book, who: Person) =>
  tasksOf(book, who).filter(task => task.days[0] <= book.town.today() && !isOver(task))
/**
 * May be nobody at all, when no task is open.
 */
const guards = (book: Book) => book.town.people.filter(who => openFor(book, who).length)
const bosses = ({ town }: Book) => town.bosses
/** Who is still on the list until midnight may have gone already. */
const colleaguesIn = (town: Town, company: Company) => town.colleagues(company).map(({ person }) => person)
/**
 * Throws `most` times and drops duplicates, so it gives between one and `most` entries. The list
 * must not be empty, or the result holds an undefined entry.
 */
const some = <T>(from: readonly T[], dice: Dice, most: number) => [
  ...new Set(Array.from({ length: most }, () => dice.pick(from))),
]

const routeBody = ({ name, company, spots }: Omit<Way, 'id'>, dice: Dice) => ({
  name,
  organizationId: company.id,
  duration: dice.pick(['', 20, 45]),
  description: '',
  points: spots.map(spot => ({ ...spot, pointId: spot.id })),
})
/**
 * The plan in the form that the rules for phones take; it has to say the same as `taskBody` sends,
 * or phone and office would judge a walk differently.
 */
const planOf = ({ frequency, every, unit, days, hours }: Task): Plan => ({
  frequency,
  timeInterval: every,
  timeUnit: units[unit],
  startDate: days[0],
  endDate: days[1],
  startTime: hours[0],
  endTime: hours[1],
})
/**
 * Serves both for what a form sends and for what it showed when it was opened, so the two can be
 * compared field by field.
 */
const taskBody = ({ name, company, way, people, frequency, every, unit, days, hours }: Omit<Task, 'id'>) => ({
  name,
  organizationId: company.id,
  routeId: way.id,
  frequency,
  timeInterval: every,
  timeUnit: units[unit],
  method: 0,
  checkType: 1,
  startDate: days[0],
  endDate: days[1],
  startTime: hours[0],
  endTime: hours[1],
  patrolman: people.map(({ id }) => ({ memberId: id })),
})

const planned = (today: string, dice: Dice): Pick<Task, 'frequency' | 'every' | 'unit' | 'days' | 'hours'> => {
  // Begins today or up to two days later and lasts 5 to 64 days.
  const [first, length] = [dice.below(3), 5 + dice.below(60)]
  const [every, unit] = dice.pick([
    [0, 'hours'],
    [1, 'days'],
    [2, 'hours'],
    [7, 'days'],
    [30, 'minutes'],
    [1, 'months'],
  ] as const)
  // Never more walks than the interval leaves room for: 30 days with one walk every 7 days allow
  // at most 5, on the days 1, 8, 15, 22 and 29.
  return {
    every,
    unit,
    frequency:
      1 + dice.below(unit === 'days' ? Math.ceil(length / every) : unit === 'months' ? Math.ceil(length / 31) : length),
    days: [dayAfter(today, first), dayAfter(today, first + length - 1)],
    hours: dice.pick<Hours>([
      ['00:00', '00:00'],
      ['08:00', '18:00'],
      ['20:00', '06:00'],
      ['06:00', '14:30'],
    ]),
  }
}

const draw = async (who: Person, book: Book, dice: Dice) => {
  const { town, spots, ways } = book
  const company = town.ledBy(who)
  for (let more = 1 + dice.below(3); more; more--) {
    // Named by a running number, since the point is looked up by its name right afterwards.
    const name = `点${spots.length}`
    await town.need(
      who,
      () =>
        inspectionApi.addPoint({
          name,
          organizationId: company.id,
          location: '',
          distance: '',
          pointType: '',
          checkItems: dice.pick(['', '灯', '灯\n门；窗']),
          picture: null,
        }),
      company,
    )
    const { records } = await town.need(
      who,
      () => inspectionApi.getPointList({ ...all, organizationId: company.id } as object),
      company,
    )
    // Id and code are read from the list, not from the reply to the request.
    const { id, code } = records.find(point => point.name === name)!
    spots.push({ id, code, name, company })
  }
  // Up to five points out of all that the company has, not just the new ones, so routes can share
  // points.
  const way = {
    name: `路线${ways.length}`,
    company,
    spots: some(
      spots.filter(spot => spot.company === company),
      dice,
      5,
    ),
  }
  await town.need(who, () => inspectionApi.addLine(routeBody(way, dice)), company)
  const { records } = await town.need(
    who,
    () => inspectionApi.getLineList({ ...all, organizationId: company.id } as object),
    company,
  )
  ways.push({ ...way, id: records.find(({ name }) => name === way.name)!.id })
}
const plan = async (who: Person, book: Book, dice: Dice) => {
  const { town, ways, tasks } = book
  const company = town.ledBy(who)
  // The company needs a route by now. `begins` draws before it plans, and the act asks only
  // managers who have one.
  const task = {
    name: `巡检${tasks.length} ${dice.below(1e6)}`,
    company,
    way: dice.pick(ways.filter(way => way.company === company)),
    people: some(colleaguesIn(town, company), dice, 1 + dice.below(4)),
    ...planned(town.today(), dice),
  }
  await town.need(who, () => inspectionApi.addTask(taskBody(task)), company)
  const { records } = await town.need(
    who,
    () => inspectionApi.getTaskList({ ...all, organizationId: company.id } as object),
    company,
  )
  // From here on this very object stands for the task; whatever refers to it compares by identity.
  tasks.push({ ...task, id: records.find(({ name }) => name === task.name)!.id })
}

/** A manager changes something about a task, whatever is under way. */
const change = async ({ town, ways, spots }: Book, task: Task, dice: Dice) => {
  const { company, way } = task
  const { boss } = company
  // A copy takes the changes, so that old and new can be compared further down; the task itself is
  // written only once the office has agreed.
  const now = { ...task }
  const ofCompany = <T extends { company: Company }>(list: T[]) => list.filter(it => it.company === company)
  // A form whose route is gone asks for another one.
  if (!ways.includes(way)) {
    // Without any route the form can't be filled in, and the task stays as it is.
    if (!ofCompany(ways).length) return
    now.way = dice.pick(ofCompany(ways))
  }
  // One of these is thrown and run. The last one plans anew from two days ahead or later, so that
  // walks made before no longer count.
  const kinds = [
    () => (now.hours = planned(town.today(), dice).hours),
    () => (now.people = some(colleaguesIn(town, company), dice, 3)),
    () => (now.way = dice.pick(ofCompany(ways))),
    () => (now.days = [now.days[0], dayAfter(now.days[1], dice.below(9))]),
    () => (now.frequency = Math.max(1, now.frequency - 1)),
    () => Object.assign(now, planned(dayAfter(town.today(), 2), dice)),
  ]
  if (dice.chance(30) && ofCompany(spots).length && now.way === way) {
    // Taken before the points are replaced in the next line; afterwards it would already show the
    // new ones.
    const opened = routeBody(way, dice)
    way.spots = some(ofCompany(spots), dice, 5)
    const said = routeBody(way, dice)
    // Phones of the last release don't tell what they opened.
    return town.need(
      boss,
      () =>
        inspectionApi.putLine(way.id, (dice.chance(50) ? said : { ...opened, points: said.points, opened }) as never),
      company,
    )
  }
  dice.pick(kinds)()
  // The form shows nobody who can't log in; those who will be back stay on the patrol.
  const away = task.people.filter(who => !town.isHere(who) && town.placeOf(who, company))
  const colleagues = colleaguesIn(town, company)
  now.people = now.people.filter(who => colleagues.includes(who))
  // A patrol can't be left without people, so one or two colleagues step in.
  if (!now.people.length) now.people = some(colleagues, dice, 2)
  await town.need(
    boss,
    () => inspectionApi.putTask(task.id, { ...taskBody(now), opened: taskBody(task) } as never),
    company,
  )
  // Judged by the old days and hours: only a task that has begun and isn't over has people who
  // must be told.
  const isOn = !isOver(task) && `${task.days[0]} ${task.hours[0]}` <= timeOf(Date.now()).slice(0, 16)
  // Other days, hours or another route have to reach those who stay on the patrol; a new frequency
  // alone tells nobody.
  if (isOn && same([now.days, now.hours, now.way.id]) !== same([task.days, task.hours, task.way.id]))
    for (const who of now.people.filter(who => task.people.includes(who) && town.placeOf(who, company)))
      expect(lastTold(town.world.office, who, task.id), `${who.name} knows when and where to walk`).toContain(
        `${now.hours.join('-')}，${now.way.name}`,
      )
  if (isOn)
    for (const who of task.people.filter(who => town.placeOf(who, company) && ![...now.people, ...away].includes(who)))
      expect(lastTold(town.world.office, who, task.id), `${who.name} doesn't go in vain`).toContain('不再负责')
  // Written into the same object, so that its ticks and walks stay with it, and with those who are
  // away added again.
  Object.assign(task, now, { people: [...now.people, ...away] })
}

/**
 * Every row that is checked must have a tick with the same task, point, person and time, so the
 * office can't show a check-in that nobody made.
 */
const listFor = async ({ town, ticks }: Book, who: Person, task: Task) => {
  const { records, hint, patrol } = await town.need(who, () => inspectionApi.getTasksPoints(task.id), task.company)
  for (const { id, name, time, check } of records)
    if (check)
      expect(
        ticks.some(tick => tick.task === task && tick.spot === id && tick.text === `${name} ${time}`),
        `${name} was at ${id} at ${time}`,
      ).toBe(true)
  // `hint` is what keeps somebody from starting, and `patrol` is the state that a phone takes
  // along.
  return { rows: records, missing: records.filter(({ check }) => !check), hint, patrol }
}
/**
 * `waited` is how many milliseconds ago somebody was there. It is subtracted in the key, which
 * thus names the moment of the visit and not that of sending.
 */
const checkIn = ({ town }: Book, who: Person, task: Task, code: string, waited?: number) => {
  const body = {
    taskId: task.id,
    pointCode: code,
    description: `${who.name}`,
    status: 1,
    picture: [],
    inspectDatetime: timeOf(Date.now()),
    checkCategory: [{ name: '灯', value: true }],
    organizationId: task.company.id,
  }
  return town.ask(
    who,
    () => inspectionApi.sumbitPointLogs({ ...body, waited, key: `${task.id} ${code} ${Date.now() - (waited ?? 0)}` }),
    task.company,
  )
}
/**
 * Outside the hours no day fits, and the date of the check-in is taken instead. Whoever sends late
 * hands in the day themselves.
 */
const tick = (
  book: Book,
  who: Person,
  task: Task,
  spot: number,
  at = Date.now(),
  day = dayOf(task, at) ?? timeOf(at).slice(0, 10),
) => {
  book.ticks.push({ task, spot, text: `${who.name} ${timeOf(at)}`, day })
}

/** All that the pages of a reported walk say; how its faults are mended is told there, too. */
const read = async ({ town }: Book, { task: { id, company }, count }: Pick<Walk, 'task' | 'count'>) => {
  const { records } = await town.need(
    company.boss,
    () => inspectionApi.getTasklistALL({ ...all, organizationId: company.id } as object),
    company,
  )
  const points = await town.need(company.boss, () => inspectionApi.getTaskHistoryPointAll(id, { count }), company)
  // Asked one after the other, in the order of the points, so that two readings of the same walk
  // can be compared as text.
  const logs = []
  for (const point of points.records)
    logs.push(
      (
        await town.need(
          company.boss,
          () => inspectionApi.getCopyMeDetail({ taskId: id, pointId: point.id, count }),
          company,
        )
      ).log,
    )
  return { row: records.find(row => row.taskId === id && row.count === count), points: points.records, logs }
}

/** Of a walk: that of its first check-in. */
const dayOfWalk = ({ ticks }: Book, task: Task, rows: TaskPoint[]) =>
  [...rows]
    .sort((one, other) => (one.time < other.time ? -1 : 1))
    .flatMap(
      ({ id, name, time }) =>
        ticks.find(tick => tick.task === task && tick.spot === id && tick.text === `${name} ${time}`)?.day ?? [],
    )[0]

const report = async (book: Book, who: Person, task: Task, rows: TaskPoint[], day: string, copied: Person[] = []) => {
  const { town, walks, owed } = book
  // Counted before the new walk joins the list; the status expected below adds it by hand.
  const before = countOf(book, task)
  await town.need(
    who,
    () =>
      inspectionApi.reportPointLogs({
        taskId: task.id,
        copyUsers: copied.map(({ id }) => ({ memberId: id })),
        organizationId: task.company.id,
      }),
    task.company,
  )
  // Numbered over all walks of the task, even those from before its first day, unlike `countOf`.
  const walk = { task, count: walks.filter(walk => walk.task === task).length + 1, day, copied, said: '' }
  const { row, points, logs } = await read(book, walk)
  // Status 3 once the frequency is reached: with 2 walks before and 3 wanted, this one completes
  // the task. A walk from before the first day completes nothing.
  expect(row, 'the manager reads of the walk').toMatchObject({
    name: task.name,
    createUser: { name: who.name },
    status: day >= task.days[0] && before + 1 >= task.frequency ? 3 : 1,
  })
  // A missing `arrivedTime` becomes empty text, so a row without the field equals one where it is
  // empty.
  const seen = (list: TaskPoint[]) =>
    list.map(({ id, pointName, name, time, arrivedTime = '' }) => [id, pointName, name, time, arrivedTime])
  expect(seen(points), 'the manager reads what the patrolman saw').toEqual(seen(rows))
  // Kept as text, for `holds` to compare with what the pages say much later.
  walks.push({ ...walk, said: same([row, points, logs]) })
  owed.delete(task)
}

/** Within its hours, with walks left to make and none made lately, a task takes a new one. */
const isFree = (book: Book, task: Task) => {
  // Errs on the side of no: the last walk must be more than 8 days back, or 32 with months,
  // whatever the interval. If this says yes, a hint from the office is certainly wrong.
  const day = dayOf(task)
  const made = book.walks.filter(walk => walk.task === task)
  return (
    !!day &&
    countOf(book, task) < task.frequency &&
    !book.owed.has(task) &&
    (!task.every || made.every(walk => walk.day < dayAfter(day, task.unit === 'months' ? -32 : -8)))
  )
}

/** From point to point, as far as somebody gets; managers change things meanwhile. */
const walk = async (who: Person, task: Task, book: Book, dice: Dice) => {
  // Set by the first check-in of a round: the moment until which it surely holds, and its points.
  let begun: { day: string; until: number; points: number[] } | undefined
  for (let more = 1 + dice.below(9); more; more--) {
    // Asked again at each step, as a change may have taken somebody off the patrol, or they may
    // have left.
    if (!tasksOf(book, who).includes(task)) return
    const { rows, missing, hint } = await listFor(book, who, task)
    // After that moment the office may let the round lapse, so nothing is expected of it any more.
    if (begun && Date.now() >= begun.until) begun = undefined
    // Even if the route has changed meanwhile. A point may be lacking only if it was removed from
    // the book too.
    if (begun)
      expect(
        rows.map(({ id }) => id),
        'a walk keeps its points',
      ).toEqual(begun.points.filter(id => rows.some(row => row.id === id) || book.spots.some(spot => spot.id === id)))
    if (!missing.length) {
      // Noted before the report, which clears it. Without a report the round stays owed, and
      // `isFree` says no until somebody hands it in.
      book.owed.add(task)
      if (dice.chance(80))
        await report(
          book,
          who,
          task,
          rows,
          begun?.day ?? dayOfWalk(book, task, rows),
          dice.chance(50) ? some(colleaguesIn(book.town, task.company), dice, 2) : [],
        )
      return
    }
    if (hint) {
      // A hint keeps people from starting, so it may appear neither during a round nor when the
      // task is surely free. A check-in must be refused with the same words.
      expect(begun, `${hint}: a walk that has begun goes on`).toBeUndefined()
      expect(isFree(book, task), hint).toBe(false)
      expect((await checkIn(book, who, task, missing[0].code!)).msg).toBe(hint)
      return
    }
    const next = dice.pick(missing)
    // Both are taken before the check-in, so that time passing meanwhile can't make the promise
    // longer than it is.
    const day = dayOf(task)
    const until = day ? surelyUntil(task, day) : 0
    expect(await checkIn(book, who, task, next.code!)).toMatchObject({ code: 0, msg: '打卡成功' })
    tick(book, who, task, next.id)
    // Only if nothing was checked yet is this the start of a round; somebody who joins one halfway
    // doesn't know when it began.
    if (missing.length === rows.length && day) begun = { day, until, points: rows.map(({ id }) => id) }
    await book.town.world.wait(1 + dice.below(dice.chance(30) ? 18 : 2))
    if (dice.chance(25)) await change(book, task, dice)
  }
}

/** Points, routes and tasks that change all the time; people who walk, with and without a network; what they find and mend. */
export const patrols: Life<Book> = {
  async begins(town) {
    const book: Book = {
      town,
      spots: [],
      ways: [],
      tasks: [],
      ticks: [],
      walks: [],
      faults: [],
      owed: new Set(),
      cellars: [],
    }
    // Dice that count instead of throwing: `below` goes through the numbers in turn and `chance`
    // says yes each time, so the beginning is the same on each run.
    let thrown = 0
    const dice: Dice = { pick: from => from[dice.below(from.length)], below: end => thrown++ % end, chance: () => true }
    // One after the other for each manager, routes before tasks, since a task needs a route.
    for (const boss of bosses(book)) for (const act of [draw, draw, draw, plan, plan]) await act(boss, book, dice)
    return book
  },
  acts: {
    'draws a route': {
      by: bosses,
      does: draw,
    },
    'plans a patrol': {
      often: 2,
      by: book => bosses(book).filter(boss => book.ways.some(({ company }) => company.boss === boss)),
      does: plan,
    },
    'changes a patrol': {
      // A manager is named once for each task, so those with many tasks come up more often.
      by: ({ tasks }) => tasks.map(({ company }) => company.boss),
      does: (who, book, dice) =>
        change(book, dice.pick(book.tasks.filter(({ company }) => company.boss === who)), dice),
    },
    'tidies up': {
      by: bosses,
      async does(who, book, dice) {
        const { town, spots, ways, tasks } = book
        const company = town.ledBy(who)
        const remove = async <T extends { id: number; company: Company }>(
          list: T[],
          isUsed: (it: T) => boolean,
          request: (id: number) => Promise<Envelope>,
        ) => {
          const own = list.filter(it => it.company === company)
          if (!own.length) return
          const it = dice.pick(own)
          const { code, msg } = await town.ask(who, () => request(it.id), company)
          // Works exactly if nothing uses it any more; a refusal of something unused fails here as
          // much as a removal of something in use.
          expect(code === 0, `${msg} (used: ${isUsed(it)})`).toBe(!isUsed(it))
          // The book drops it only if the office did.
          if (!code) list.splice(list.indexOf(it), 1)
        }
        // From the user to the used: a task that goes may free its route, and a route that goes
        // may free its points.
        if (dice.chance(30)) await remove(tasks, () => false, inspectionApi.delTask)
        // Tasks that are over don't hold a route. They can be left with one that is gone, which
        // `change` allows for.
        await remove(ways, way => tasks.some(task => task.way === way && !isOver(task)), inspectionApi.delLine)
        await remove(spots, spot => ways.some(way => way.spots.includes(spot)), inspectionApi.delPoint)
      },
    },
    walks: {
      often: 20,
      by: guards,
      does: (who, book, dice) => walk(who, dice.pick(openFor(book, who)), book, dice),
    },
    'walks through a cellar': {
      often: 4,
      // One cellar at a time for each person, as `comes out of the cellar` looks it up by who is
      // in it.
      by: book => guards(book).filter(who => !book.cellars.some(cellar => cellar.who === who)),
      async does(who, book, dice) {
        const task = dice.pick(openFor(book, who))
        const { rows, missing, hint, patrol } = await listFor(book, who, task)
        const day = dayOf(task)
        // Only a round that nobody has begun, within its hours: the phone then holds all of it.
        if (hint || missing.length < rows.length || !day) return
        // The points are copied, so changes to the route in the meantime don't reach whoever is
        // down there.
        const cellar = {
          who,
          task,
          spots: missing.map(({ id, code }) => ({ id, code: code!, name: '', company: task.company })),
          from: Date.now(),
          day,
          before: workOn(book, task),
          phone: { ...patrol!, plan: planOf(task) },
        }
        book.cellars.push(cellar)
        // As text, since `change` writes into the same objects and a comparison of references
        // would notice nothing.
        const terms = () => same([task.days, task.hours, task.people, task.way.spots])
        const others = task.people.filter(other => other !== who && openFor(book, other).includes(task))
        if (others.length && dice.chance(50)) {
          const before = terms()
          await walk(dice.pick(others), task, book, dice)
          // Nobody down there knows that it is done.
          if (terms() === before && dayOf(task) === day) cellar.from = Date.now()
        }
        await book.town.world.wait(2)
        if (dice.chance(50)) await change(book, task, dice)
      },
    },
    'comes out of the cellar': {
      often: 4,
      by: ({ cellars, town }) => cellars.map(({ who }) => who).filter(town.isHere),
      async does(who, book) {
        const cellar = book.cellars.find(cellar => cellar.who === who)!
        const { task, spots, from, day } = cellar
        // Taken off first, because there are several ways out of this act below.
        book.cellars.splice(book.cellars.indexOf(cellar), 1)
        // One visit each five seconds: with three points at 0, 5 and 10 seconds after `from`.
        const shown = spots.reduce(
          (phone, { id }, index) => after(phone, { userId: who.id, pointId: id, at: from + index * 5000 }),
          cellar.phone,
        )
        // Looked at ten minutes after the start, half of what each route leaves on top.
        expect(missingIn(runFor(shown, who.id, from + onTop / 2)!), 'the phone shows what the office will say').toEqual(
          [],
        )
        // Has to be asked before the visits below are ticked, as they count as work on the task
        // too.
        const isAlone = workOn(book, task) === cellar.before
        // After more than seven days, or without a place in the company, nothing is sent and the
        // visits are lost.
        if (Date.now() - from > 7 * 1440 * minute || !book.town.placeOf(who, task.company)) return
        for (const [index, { id, code }] of spots.entries()) {
          // The same moments as on the phone above; the age of each is what goes along as
          // `waited`.
          const at = from + index * 5000
          expect(await checkIn(book, who, task, code, Date.now() - at), 'what was seen in time counts').toMatchObject({
            code: 0,
            msg: '打卡成功',
          })
          // With the day from down there: by now it may be another one, or outside the hours.
          tick(book, who, task, id, at, day)
        }
        book.owed.add(task)
        // If others worked on the task meanwhile, the list may show their round as well, so
        // nothing more is expected of it; the round stays owed.
        if (!isAlone || !tasksOf(book, who).includes(task)) return
        const { rows, missing } = await listFor(book, who, task)
        expect(missing.length, 'the whole walk has arrived').toBe(0)
        expect(
          rows.every(({ arrivedTime }) => arrivedTime),
          'the list says that it came later',
        ).toBe(true)
        await report(book, who, task, rows, day)
      },
    },
    'finds a fault': {
      by: guards,
      async does(who, book, dice) {
        const { town, faults } = book
        const task = dice.pick(openFor(book, who))
        const { rows } = await listFor(book, who, task)
        // Any point will do, even one that is checked already.
        const { id, code } = dice.pick(rows)
        const what = `坏了${faults.length}`
        const repairers = some(colleaguesIn(town, task.company), dice, 2)
        const body = {
          taskId: task.id,
          pointCode: code,
          description: what,
          status: -1,
          picture: [],
          checkCategory: [],
          repairmen: repairers.map(it => ({ memberId: it.id })),
          organizationId: task.company.id,
        }
        await town.need(who, () => inspectionApi.sumbitFaults(body), task.company)
        // A reported fault is a check-in as well; without this tick `listFor` would come upon a
        // visit the book doesn't know.
        tick(book, who, task, id)
        faults.push({ what, task, repairers })
      },
    },
    'mends a fault': {
      // Managers can mend whatever is open in their company, repairers only as long as they are
      // colleagues there.
      by: ({ town, faults }) =>
        faults
          .filter(({ isMended }) => !isMended)
          .flatMap(({ repairers, task: { company } }) => [
            company.boss,
            ...repairers.filter(who => colleaguesIn(town, company).includes(who)),
          ]),
      async does(who, book, dice) {
        const { town, faults } = book
        // The same condition as in `by`, so there is at least one fault to pick from.
        const fault = dice.pick(
          faults.filter(
            ({ isMended, repairers, task: { company } }) =>
              !isMended &&
              (company.boss === who || (repairers.includes(who) && colleaguesIn(town, company).includes(who))),
          ),
        )
        const { company } = fault.task
        const { records } = await town.need(
          who,
          () => inspectionApi.getFaultsListMe({ ...all, organizationId: company.id } as object),
          company,
        )
        const row = records.find(({ description }) => description === fault.what)
        expect(row, 'the fault is on the list').toBeTruthy()
        const file = {
          key: `p${Date.now()}${dice.below(1e6)}`,
          fileName: 'p.png',
          contentType: 'image/png',
          size: 1,
          bizCode: '1001',
          bizId: '',
          organizationId: null,
          userId: who.id,
        }
        // The photo is put straight into the files of the office, as only its id is needed for the
        // repair.
        const photo = await town.world.inside(({ office }) => office.files.attachments.add(file))
        const body = {
          faultId: row!.id,
          repairTime: '1',
          description: '修好',
          picture: [{ id: photo.id }],
          repairName: who.name,
          repairPhone: who.mobile,
          status: 1,
          organizationId: company.id,
        }
        await town.need(who, () => inspectionApi.sumbitRepairs(body), company)
        fault.isMended = true
      },
    },
  },

  async holds(book) {
    const { town, tasks, walks, faults } = book
    for (const company of town.companies) {
      const own = tasks.filter(task => task.company === company)
      const { records } = await town.need(
        company.boss,
        () => inspectionApi.getTaskList({ ...all, organizationId: company.id } as object),
        company,
      )
      const rows = new Map(records.map((row: InspectionTask) => [row.id, row]))
      // Both sides are sorted alike, so only the set of tasks matters and not the order of the
      // list.
      expect([...rows.keys()].sort()).toEqual(own.map(({ id }) => id).sort())
      for (const task of own) {
        // Status 3 goes with enough walks, counted from the present first day. As a change can
        // lower the frequency or move the days, this is worked out anew each time.
        const { status, count } = rows.get(task.id)!
        expect([task.name, count, status === 3]).toEqual([
          task.name,
          countOf(book, task),
          countOf(book, task) >= task.frequency,
        ])
      }
      const open = await town.need(
        company.boss,
        () => inspectionApi.getFaultsListMe({ ...all, organizationId: company.id } as object),
        company,
      )
      // Faults leave the list once they are mended, so just the open ones of the book are
      // expected.
      expect(open.records.map(({ description }) => description).sort(), 'faults').toEqual(
        faults
          .filter(it => it.task.company === company && !it.isMended)
          .map(({ what }) => what)
          .sort(),
      )
      const there = town.members(company).map(({ id }) => id)
      for (const { repairmen } of open.records)
        expect(
          repairmen.some(({ userId }) => there.includes(userId)),
          'somebody can mend it',
        ).toBe(true)
      const { office } = town.world
      // True only if not one of them has a place in the company any more; being away for a while
      // doesn't count as having left.
      const left = (people: Person[]) => people.every(who => !town.placeOf(who, company))
      for (const { id, name } of own.filter(task => !isOver(task) && left(task.people)))
        expect(lastTold(office, company.boss, id), `nobody walks ${name} any more`).toContain('均已离职')
      for (const { id, description } of open.records)
        if (left(faults.find(({ what }) => what === description)!.repairers))
          expect(lastTold(office, company.boss, id), `nobody mends ${description} any more`).toContain('故障')
    }

    // Each day a few of the reported walks are read again.
    for (const at of [1, 7, 31, 127]) {
      // Moves on with the date: on day 20,000 with 30 walks, the factor 7 gives walk 20. Without
      // walks the index is 0 and finds nothing.
      const walk = walks[(Math.floor(Date.now() / 86_400_000) * at) % (walks.length || 1)]
      if (!walk) continue
      const { row, points, logs } = await read(book, walk)
      expect(same([row, points, logs]), 'a reported walk says the same for ever').toBe(walk.said)
      // The first of those told who is still a member; whoever has left since can't be asked.
      const told = walk.copied.find(who => town.members(walk.task.company).includes(who))
      if (told) {
        const { records } = await town.need(
          told,
          () => inspectionApi.getCopyMe({ ...all, organizationId: walk.task.company.id } as object),
          walk.task.company,
        )
        expect(records, 'whoever was told finds it').toContainEqual(row)
        await town.need(
          told,
          () => inspectionApi.getTaskHistoryPointAll(walk.task.id, { count: walk.count }),
          walk.task.company,
        )
      }
      // Somebody who can log in but has no place in this company. Any answer but code 0 will do.
      const stranger = town.people.find(who => town.isHere(who) && !town.placeOf(who, walk.task.company))
      if (stranger)
        expect(
          (await town.ask(stranger, () => inspectionApi.getTaskHistoryPointAll(walk.task.id, { count: walk.count })))
            .code,
          'strangers read nothing',
        ).not.toBe(0)
    }
  },
}
