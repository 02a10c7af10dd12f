/*
 * Drives a branch's forms, course material, courses and trainings through the API as different
 * people would, and checks the replies against a model kept in memory. The book made by `open` is
 * that model and is shared by the acts: an act sends a request, works out from the book whether it
 * should be accepted, compares, and then writes the outcome back. Several acts send an earlier
 * state as `opened`, as an old page would, so the book keeps histories of names, places and
 * versions. `begins` prepares one published course, and `holds` compares lists, statistics and a
 * sheet with the book without changing it.
 */
import { expect } from 'vitest'
import { cloudDiskApi, noticeApi, partyCourseApi, roleManagerApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { linesOf } from '~/tests/sheet'
import type { Dice, Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

interface Form {
  id: number
  name: string
  by: Person
  /** 1 to collect with, 2 one of courses. */
  type: number
  /**
   * Places rather than people, so somebody who leaves and comes back under another place isn't
   * taken for the one who was asked.
   */
  asked: Place[]
  /** Whom pages have shown as asked. */
  shown: Person[][]
  /**
   * One entry for each sending in the order sent, so a person can stand here several times;
   * whoever needs people rather than records has to remove the duplicates.
   */
  sent: Person[]
  /** When somebody last pressed to remind them. */
  reminded: Map<Person, number>
}
interface Course {
  id: number
  picture: object
  /** As it was called one after the other. */
  names: string[]
  /**
   * In the order the last listing gave. The array is replaced after a section is added or moved,
   * while the course object stays the same, so trainings that refer to the course see the change.
   */
  sections: Section[]
  /**
   * Set once publishing succeeds and not reset here. From then on sections are refused, which
   * keeps the section count of a training's courses steady.
   */
  isOut: boolean
}
/**
 * Sections refer to this very object, so a name pushed here is at once the name expected for the
 * sections that use it. The last name is the current one.
 */
interface Resource {
  id: number
  names: string[]
}
interface Section {
  id: number
  resource: Resource
  /** Where pages have shown it, the last one as it stands. */
  places: { chapterIndex: number; sectionIndex: number }[]
}
/** What a page shows of a training. */
interface Version {
  end: number
  courses: Course[]
  people: Person[]
}
interface Training {
  id: number
  name: string
  start: number
  end: number
  courses: Course[]
  asked: Place[]
  /**
   * What earlier visits to the change page showed, oldest first. A later change may start from one
   * of these instead of from the present state.
   */
  versions: Version[]
  /**
   * Section ids by person. Ids stay here when their course is dropped from the training; `doneIn`
   * counts just those that the present courses contain.
   */
  learned: Map<Person, Set<number>>
}

const [hour, day] = [3_600_000, 86_400_000]
const sheets = service<{ progress: Uint8Array }>()({ progress: get('py/trainings/admin/{id}/export') })
/**
 * The same single required question serves for a form and for its answer: without an argument the
 * value is empty, as in a template, and with one it is a filled-in record.
 */
const asks = (value = '') => JSON.stringify([{ type: 1, title: '怎么样', isRequired: true, value }])
/**
 * Sorted, so that comparisons don't depend on order. `map` makes a new array first, so the list
 * passed in keeps its own order.
 */
const names = (people: readonly Person[]) => people.map(({ name }) => name).sort()

const open = async (town: Town) => {
  const company = town.companies.find(({ boss }) => boss.mobile === '13800000001')!
  // The functions below refer to `book` and not to `this`, so acts can take them out by
  // destructuring and they still read the current lists. The lists themselves must be changed in
  // place, since replacing one on the book would leave destructured references behind.
  const book = {
    town,
    company,
    place: { organizationId: company.id, projectId: 1, partyBuildingType: 1 },
    /** Who runs the branch beside the boss. */
    managers: [] as Place[],
    forms: [] as Form[],
    resources: [] as Resource[],
    courses: [] as Course[],
    trainings: [] as Training[],
    count: 0,
    // The `!` only quiets the type checker: somebody who has left may have no place, which is why
    // some callers still fall back with `??`.
    placeOf: (person: Person) => town.placeOf(person, company)!,
    there: () => town.colleagues(company).map(({ person }) => person),
    // The boss always counts while present; a manager counts only as long as the very place that
    // was given the role is still listed. Going through `there` keeps a person from appearing
    // twice, even if the boss is among the managers.
    runs: (): Person[] =>
      book
        .there()
        .filter(
          person =>
            person === company.boss || book.managers.some(place => place.person === person && town.isListed(place)),
        ),
    /** Whoever designed it, or the boss while that one doesn't run the branch. */
    ownerOf: ({ by }: Form) => (book.runs().includes(by) ? by : company.boss),
    /** A form asks those who are there; who comes back begins anew. */
    asked: (form: Form) => form.asked.filter(town.isListed).map(({ person }) => person),
    /** A training that had begun keeps those who have left since. */
    learners: ({ start, asked }: Training) =>
      asked.filter(
        place =>
          town.isListed(place) || start <= (place.ended ?? new Date(`${place.until}T00:00:00+08:00`).getTime() + day),
      ),
    // Puts the file straight among the office's attachments and returns the id and name that
    // requests refer to. The counter makes keys differ: the first is 23 times x followed by 0.
    async upload(by: Person, fileName: string) {
      const file = {
        key: `${book.count++}`.padStart(24, 'x'),
        fileName,
        contentType: fileName.endsWith('pdf') ? 'application/pdf' : 'image/png',
        size: 1,
        bizCode: '10501',
        bizId: '',
        organizationId: company.id,
        userId: by.id,
      }
      const { id } = await town.world.inside(({ office }) => office.files.attachments.add(file))
      return { id, fileName }
    },
  }
  return book
}
type Book = Awaited<ReturnType<typeof open>>

/**
 * Reads the courses as they are now, in their order. For a published course this isn't empty,
 * because publishing without sections is refused.
 */
const sectionsIn = ({ courses }: Training) => courses.flatMap(({ sections }) => sections.map(({ id }) => id))
const doneIn = (training: Training, person: Person) =>
  sectionsIn(training).filter(id => training.learned.get(person)?.has(id)).length
/**
 * Acts that have just added something take `records[0]` from this page as their own, so they rely
 * on the newest coming first and on nothing being added in between.
 */
const newest = { pageSize: 10, page: 1, pageNumber: 1 }
/**
 * Meant to bring a whole list on one page; comparisons with the book would fail once a list grew
 * beyond 500.
 */
const all = { pageSize: 500, page: 1, pageNumber: 1 }

/** What they read first among their notices. */
const hears = async (town: Town, company: Company, people: Person[], notice: object) => {
  for (const person of people.slice(0, 2)) {
    const { records } = await town.need(
      person,
      () =>
        noticeApi.querynoticelist({
          typeCode: 'NOTICE',
          organizationId: company.id,
          pageNumber: 1,
          pageSize: 5,
        } as object),
      company,
    )
    // Only the fields given in `notice` are compared; the record may have more.
    expect(records[0], `what ${person.name} reads first`).toMatchObject(notice)
  }
}

/** Managers ask people to fill in forms and to learn, while these join, move and leave. */
export const learning: Life<Book> = {
  async begins(town) {
    const book = await open(town)
    // Fixed dice make the start the same each time: the first of a list, 0, and no chance taken.
    // That yields 读本0 and 课程1 with one new section at chapter 1, section 1, and the last step
    // publishes it. The order matters, as a section needs both a resource and a course, and
    // publishing needs a section.
    const dice: Dice = { pick: from => from[0], below: () => 0, chance: () => false }
    // There is something to learn from the first day on.
    for (const act of [
      'adds something to learn from',
      'begins a course',
      'puts a section into a course, or an old one elsewhere',
      'publishes a course',
    ])
      await learning.acts[act].does(book.company.boss, book, dice)
    return book
  },
  acts: {
    'hands the branch to a colleague, too': {
      often: 1,
      by: ({ company }) => [company.boss],
      async does(who, { town, company, managers }, dice) {
        const next = dice.pick(town.colleagues(company))
        // Compares places, not people, so a colleague who has come back under a new place can be
        // given the role again.
        if (managers.includes(next)) return
        const code = 'ROLE_PARTYBUILDING_MANAGER'
        const seen = (await town.need(who, () => roleManagerApi.roleallocation({ code }), company)).map(({ id }) => id)
        // The request carries the complete list of holders with the new one appended, and beside
        // it the list this was based on. Sending the new id alone would not say that the others
        // stay.
        await town.need(who, () => roleManagerApi.addrole({ code, userIds: [...seen, next.person.id], seen }), company)
        managers.push(next)
      },
    },

    'designs a form': {
      by: book => book.runs(),
      async does(who, { town, company, place, forms }, dice) {
        // Gives type 1 or 2. The number in the name comes from the count of forms, and since no
        // act removes a form, the first is 登记表1 and numbers don't repeat.
        const [type, name] = [1 + dice.below(2), `登记表${forms.length + 1}`]
        await town.need(who, () => cloudDiskApi.addFormTemplate({ ...place, type, name, content: asks() }), company)
        const { records } = await town.need(
          who,
          () => cloudDiskApi.getFormTemplate({ ...newest, ...place, type } as object),
          company,
        )
        expect(records[0]).toMatchObject({ name, isSetMember: 0, submitRecordQuantity: 0 })
        forms.push({ id: records[0].id, name, by: who, type, asked: [], shown: [], sent: [], reminded: new Map() })
      },
    },
    'says who fills it in': {
      // One entry per form, so a person without a form isn't listed, and the pick among the
      // actor's own forms below finds at least one.
      by: book => book.forms.map(book.ownerOf),
      async does(who, { town, company, forms, ownerOf, asked, placeOf, there }, dice) {
        const form = dice.pick(forms.filter(form => ownerOf(form) === who))
        const opened = await town.need(who, () => cloudDiskApi.getFormMember(form.id), company)
        // Those asked but locked out are missing from what the page shows, so they are filtered
        // out before comparing.
        expect(opened.map(({ creatorName }) => creatorName).sort()).toEqual(names(asked(form).filter(town.isHere)))
        const now = asked(form).filter(town.isHere)
        // Recorded before `before` is chosen, so there is at least one state to pick from, and the
        // present one may be picked too.
        form.shown.push(now)
        // The picker began with whom the page showed then, and knows who has left since.
        const before = dice.pick(form.shown.slice(-3))
        const said = there().filter(() => dice.chance(60))
        const ids = (people: Person[]) => people.map(({ id }) => id)
        await town.need(
          who,
          () =>
            cloudDiskApi.putFormTemplateMember(form.id, {
              organizationId: company.id,
              projectId: 1,
              members: ids(said),
              opened: { members: ids(before) },
            }),
          company,
        )
        // Joins the three lists. If A, B and C are asked now, the page opened with A and B, and A
        // and D are sent, then B goes, C stays because this page never showed it, and D is added:
        // A, C, D.
        const next = mixed(now, said, before)
        // Only newly asked people get a notice. Somebody missing from `now` whose current place
        // was already on the list was just hidden, and so isn't counted as new.
        await hears(
          town,
          company,
          next.filter(
            person =>
              !now.includes(person) && !form.asked.some(place => place.person === person && placeOf(person) === place),
          ),
          { name: `您有新的表单需要填写：${form.name}`, linkId: form.id },
        )
        // Who is locked out can't be taken off a list that doesn't show them.
        // Who goes at midnight stays until then, though nothing is open to them any more.
        const placeThere = (person: Person) => placeOf(person) ?? form.asked.findLast(place => place.person === person)!
        // Places of people who can't be seen are carried over untouched; the rest is rebuilt from
        // `next`, with the current place where there is one.
        form.asked = [...form.asked.filter(place => !town.isHere(place.person)), ...next.map(placeThere)]
      },
    },
    'gives a form another name': {
      often: 1,
      by: book => book.forms.map(book.ownerOf),
      async does(who, { town, company, place, forms, ownerOf }, dice) {
        const form = dice.pick(forms.filter(form => ownerOf(form) === who))
        // Cutting to 12 characters keeps repeated renaming from growing without end: 登记表1 may
        // become 登记表1改7, then 登记表1改7改42, but at most 15 characters.
        form.name = `${form.name.slice(0, 12)}改${dice.below(100)}`
        await town.need(
          who,
          () => cloudDiskApi.putFormTemplate(form.id, { ...place, type: form.type, name: form.name }),
          company,
        )
      },
    },
    'fills in a form': {
      often: 6,
      // Takes in people who weren't asked, so that the refusal is tried as well. As this doesn't
      // look at the forms, `does` has to return early when there are none.
      by: book => book.there(),
      async does(who, { town, company, place, forms, asked }, dice) {
        if (!forms.length) return
        const form = dice.pick(forms.slice(-5))
        const { code, msg } = await town.ask(
          who,
          () =>
            cloudDiskApi.addFormRecord({
              ...place,
              type: form.type,
              formTemplateId: form.id,
              content: asks('很好'),
            } as never),
          company,
        )
        const isAsked = asked(form).includes(who)
        expect([code === 0, msg]).toEqual([isAsked, isAsked ? '提交成功' : '您不是该表单的填写人员'])
        // Each accepted sending is added, including a second one by the same person, as the
        // statistics count records and people separately.
        if (isAsked) form.sent.push(who)
      },
    },
    'reminds who hasn’t filled it in': {
      by: book => book.forms.map(book.ownerOf),
      async does(who, { town, company, forms, ownerOf, asked }, dice) {
        const form = dice.pick(forms.filter(form => ownerOf(form) === who))
        const late = asked(form).filter(person => town.isHere(person) && !form.sent.includes(person))
        const { msg } = await town.ask(
          who,
          () => cloudDiskApi.remind(form.id, { members: late.map(({ id }) => id) }),
          company,
        )
        expect(msg).toBe(late.length ? '提醒成功' : '暂无需要提醒的人员')
        // Nobody is rung of the same again within an hour.
        const rung = late.filter(person => Date.now() >= (form.reminded.get(person) ?? 0) + hour)
        await hears(town, company, rung, { name: `请尽快填写表单：${form.name}`, linkId: form.id })
        // Renews the time for those who weren't rung, too, so the hour runs from the last press.
        // Presses at 0, 50 and 100 minutes ring just once, at 0.
        for (const person of late) form.reminded.set(person, Date.now())
      },
    },

    'adds something to learn from': {
      by: book => book.runs(),
      async does(who, { town, company, place, resources, upload }, dice) {
        const name = `读本${dice.below(1000)}`
        const sent = {
          ...place,
          name,
          type: 2,
          description: '',
          picture: [await upload(who, '封面.png')],
          resource: [await upload(who, '读本.pdf')],
        }
        await town.need(who, () => partyCourseApi.addCourseResources(sent as never), company)
        const { records } = await town.need(
          who,
          () => partyCourseApi.getCourseResourcesList({ ...newest, ...place } as object),
          company,
        )
        // The id is read from the newest entry of the list. The name starts the history that later
        // edits choose their old page from.
        resources.push({ id: records[0].id, names: [name] })
      },
    },
    'changes or removes something to learn from, maybe on an old page': {
      by: book => (book.resources.length ? book.runs() : []),
      async does(who, { town, company, place, courses, resources }, dice) {
        const resource = dice.pick(resources)
        // Compares the object itself, which works because sections keep the reference when they
        // are copied.
        const isUsed = courses.some(({ sections }) => sections.some(section => section.resource === resource))
        if (dice.chance(30)) {
          const { code } = await town.ask(who, () => partyCourseApi.delCourseResources(resource.id), company)
          expect(code === 0, 'a used one stays').toBe(!isUsed)
          if (!isUsed) resources.splice(resources.indexOf(resource), 1)
          return
        }
        const { records } = await town.need(
          who,
          () => partyCourseApi.getCourseResourcesList({ ...all, ...place } as object),
          company,
        )
        // Picture and paper are taken as they stand now, so the name is the one thing in which the
        // opened state can be out of date.
        const { picture, resource: paper } = records.find(({ id }) => id === resource.id)!
        const [opened, name] = [
          { name: dice.pick(resource.names), type: 2, description: '', picture, resource: paper },
          `读本改${dice.below(1000)}`,
        ]
        const { code } = await town.ask(
          who,
          () => partyCourseApi.putCourseResources(resource.id, { ...place, ...opened, name, opened } as never),
          company,
        )
        // Refused when the current name is neither the one the page opened with nor the one being
        // set. After names A and B, a page opened at A that sets C clashes; one opened at B
        // doesn't.
        const isClash = ![name, opened.name].includes(resource.names.at(-1)!)
        expect(code === 0).toBe(!isClash)
        if (!isClash) resource.names.push(name)
      },
    },
    'begins a course': {
      by: book => book.runs(),
      async does(who, { town, company, place, courses, upload }) {
        const [name, picture] = [`课程${courses.length + 1}`, await upload(who, '封面.png')]
        const { id } = await town.need(
          who,
          () => partyCourseApi.addCourse({ ...place, name, picture: [picture], highlights: '', isRelease: 0 } as never),
          company,
        )
        // Starts unpublished and without sections, matching `isRelease: 0`. The picture is kept
        // because later edits must send the same one, both as new and as opened.
        courses.push({ id, picture, names: [name], sections: [], isOut: false })
      },
    },
    'gives a course another name, maybe on an old page': {
      by: book => (book.courses.some(({ isOut }) => !isOut) ? book.runs() : []),
      async does(who, { town, company, place, courses }, dice) {
        const course = dice.pick(courses.filter(({ isOut }) => !isOut))
        const [opened, name] = [dice.pick(course.names), `课程改${dice.below(1000)}`]
        const said = { picture: [course.picture], highlights: '' }
        const { code } = await town.ask(
          who,
          () =>
            partyCourseApi.addCourse({
              ...place,
              id: course.id,
              isRelease: 0,
              ...said,
              name,
              opened: { ...said, name: opened },
            } as never),
          company,
        )
        const isClash = ![name, opened].includes(course.names.at(-1)!)
        expect(code === 0).toBe(!isClash)
        if (!isClash) course.names.push(name)
      },
    },
    'puts a section into a course, or an old one elsewhere': {
      often: 6,
      // Published courses aren't left out, so that their refusal is tried as well.
      by: book => (book.resources.length && book.courses.length ? book.runs() : []),
      async does(who, { town, company, place, courses, resources }, dice) {
        const [course, spot] = [
          dice.pick(courses.slice(-4)),
          { chapterIndex: 1 + dice.below(2), sectionIndex: 1 + dice.below(6) },
        ]
        // Either an existing section to move or `undefined` for a new one; an empty course always
        // gets a new one.
        const known = dice.chance(40) && course.sections.length ? dice.pick(course.sections) : undefined
        const resource = known?.resource ?? dice.pick(resources)
        // An old place of the section stands for a page opened earlier. For a new section this
        // stays `undefined`, and neither `sectionId` nor `opened` is sent.
        const opened = known && { ...dice.pick(known.places), resourceId: resource.id }
        const said = { ...spot, resourceId: resource.id }
        const { code, msg } = await town.ask(
          who,
          () =>
            partyCourseApi.addCourseRelationship(course.id, {
              ...place,
              ...said,
              ...(known && { sectionId: known.id, opened }),
            } as never),
          company,
        )
        // Whoever moves it to where it has stood before leaves it where it is now.
        const now = known?.places.at(-1)
        const keys = ['chapterIndex', 'sectionIndex'] as const
        // Chapter and section number are judged separately. Opened at 1.2 and standing at 1.5 now,
        // a move to 1.4 clashes, since 5 is neither 2 nor 4; a move to 1.5 passes, and so does one
        // to 2.2, which leaves the section number alone.
        const isClash =
          !!opened && keys.some(key => said[key] !== opened[key] && ![opened[key], said[key]].includes(now![key]))
        // The order decides the message: a published course is refused as such even if the place
        // clashes, too.
        const refusal = course.isOut ? '课程已发布不支持修改' : isClash && '内容已被他人修改，请核对后提交'
        expect([code === 0, msg]).toEqual([!refusal, refusal || '保存成功'])
        if (refusal) return
        const { records } = await town.need(
          who,
          () => partyCourseApi.getCourseRelationshipList(course.id, { ...all, ...place } as object),
          company,
        )
        // A new section is recognised as the one id the book doesn't know yet, so this has to come
        // before `course.sections` is replaced.
        const mine = records.find(({ sectionId }) =>
          known ? sectionId === known.id : !course.sections.some(({ id }) => id === sectionId),
        )!
        // A number the page didn't change keeps its current value: opened at 1.2, standing at 1.5
        // and sent as 2.2, the section ends at 2.5.
        for (const key of keys) expect(mine[key]).toBe(opened && said[key] === opened[key] ? now![key] : said[key])
        const others = course.sections.filter(section => section !== known)
        expect(
          records.filter(row => row !== mine).map(({ sectionId }) => sectionId),
          'the others stay in their order',
        ).toEqual(others.map(({ id }) => id))
        // If the chosen place was taken, the other section has to give way, as the moved one was
        // just checked to be where it should.
        expect(
          new Set(records.map(row => `${row.chapterIndex}.${row.sectionIndex}`)).size,
          'each in a place of its own',
        ).toBe(records.length)
        // Takes order and places from the reply, because sections other than the moved one may
        // have been shifted. Everybody's place is appended, so the last entry in `places` is the
        // current one.
        course.sections = records.map(({ sectionId, chapterIndex, sectionIndex, sectionName }) => {
          const section = course.sections.find(({ id }) => id === sectionId) ?? { id: sectionId, resource, places: [] }
          expect(sectionName).toBe(section.resource.names.at(-1))
          return { ...section, places: [...section.places, { chapterIndex, sectionIndex }] }
        })
      },
    },
    'takes a section out': {
      often: 1,
      // Leaves published courses out, so the sections that trainings count can't disappear.
      by: book => (book.courses.some(({ sections, isOut }) => sections.length && !isOut) ? book.runs() : []),
      async does(who, { town, company, courses }, dice) {
        const course = dice.pick(courses.filter(({ sections, isOut }) => sections.length && !isOut))
        const section = dice.pick(course.sections)
        await town.need(who, () => partyCourseApi.delCourseRelationship(section.id), company)
        course.sections.splice(course.sections.indexOf(section), 1)
      },
    },
    'publishes a course': {
      by: book => (book.courses.some(({ isOut }) => !isOut) ? book.runs() : []),
      async does(who, { town, company, place, courses }, dice) {
        const course = dice.pick(courses.filter(({ isOut }) => !isOut))
        // The same state is sent as new and as opened, so even an old name means no change, and
        // the course must keep its latest name, as checked below.
        const shown = { name: dice.pick(course.names), picture: [course.picture], highlights: '' }
        const { code, msg } = await town.ask(
          who,
          () => partyCourseApi.addCourse({ ...place, id: course.id, isRelease: 1, ...shown, opened: shown } as never),
          company,
        )
        // Publishing is accepted only with at least one section; otherwise the course stays as it
        // was and can be tried again.
        course.isOut = course.sections.length > 0
        expect([code === 0, msg]).toEqual([course.isOut, course.isOut ? '发布成功' : '请先添加课程章节'])
        const { records } = await town.need(
          who,
          () => partyCourseApi.getCourseList({ ...all, ...place } as object),
          company,
        )
        expect(records.find(({ id }) => id === course.id)).toMatchObject({
          name: course.names.at(-1),
          isRelease: course.isOut ? 1 : 0,
        })
      },
    },

    'plans a training': {
      often: 5,
      by: book => (book.courses.some(({ isOut }) => isOut) ? book.runs() : []),
      async does(who, { town, company, place, courses, trainings, placeOf, there }, dice) {
        const midnight = new Date(`${town.today()}T00:00:00+08:00`).getTime()
        // From three days ago to eight days ahead, so a training may be running, or even be over,
        // when it is planned.
        const start = midnight + (dice.below(12) - 3) * day
        const [end, name] = [start + (1 + dice.below(30)) * day, `培训${trainings.length + 1}`]
        const out = courses.filter(({ isOut }) => isOut)
        // Two picks may hit the same course; the set then leaves one, so a training starts with
        // one or two courses.
        const [chosen, people] = [
          [...new Set([dice.pick(out), dice.pick(out)])],
          there().filter(person => person === who || dice.chance(60)),
        ]
        await town.need(
          who,
          () => partyCourseApi.addTraining(body(place, { name, start }, { end, courses: chosen, people }) as never),
          company,
        )
        const { records } = await town.need(
          who,
          () => partyCourseApi.getTrainingList({ ...newest, ...place } as object),
          company,
        )
        await hears(town, company, people, { linkId: records[0].id })
        trainings.push({
          id: records[0].id,
          name,
          start,
          end,
          courses: chosen,
          asked: people.map(placeOf),
          versions: [],
          learned: new Map(),
        })
      },
    },
    'changes a training, maybe on a page that has been open for days': {
      often: 5,
      by: book => (book.trainings.length ? book.runs() : []),
      async does(who, { town, company, place, courses, trainings, learners, placeOf, there }, dice) {
        const training = dice.pick(trainings.slice(-6))
        const detail = await town.need(who, () => partyCourseApi.getTrainingDetail(training.id), company)
        // People who left after the start are still expected here, unlike on a form.
        expect(detail.users.map(({ name }) => name).sort()).toEqual(
          names(learners(training).map(({ person }) => person)),
        )
        const now: Version = {
          end: training.end,
          courses: training.courses,
          people: learners(training).map(({ person }) => person),
        }
        // Added before the pick, so the page may also be a fresh one.
        training.versions.push(now)
        const opened = dice.pick(training.versions.slice(-4))

        // A shallow copy is enough, since a changed field is replaced and the arrays shared with
        // the stored version aren't altered.
        const said = { ...opened }
        const what = dice.pick(['end', 'courses', 'people'] as const)
        if (what === 'end') said.end = training.start + (1 + dice.below(40)) * day
        if (what === 'courses') said.courses = [dice.pick(courses.filter(({ isOut }) => isOut))]
        if (what === 'people') said.people = there().filter(person => person === who || dice.chance(60))
        const { code, msg } = await town.ask(
          who,
          () =>
            partyCourseApi.putTraining(training.id, {
              ...body(place, training, said),
              opened: body(place, training, opened),
            } as never),
          company,
        )

        // Only what they have changed counts, and nobody's change is lost under it.
        const isClash = what === 'end' && said.end !== opened.end && now.end !== opened.end && now.end !== said.end
        // Merging can leave nothing: opened with A and B, only B there now, and A sent. B is taken
        // out, and A isn't added since the page already had it. That is the refusal for empty
        // courses below.
        const chosen = mixed(now.courses, said.courses, opened.courses)
        // Who is locked out, or has left today, can't be seen in a picker.
        const asked = mixed(now.people, said.people, opened.people)
        // These stay on the training although the page couldn't show them. They are added after
        // the merge and don't count when checking whether anybody was asked.
        const hidden = now.people.filter(
          person => !there().includes(person) && town.listedIn(person).includes(company) && !asked.includes(person),
        )
        const people = [...asked, ...hidden]
        const refusal = isClash
          ? '内容已被他人修改，请核对后提交'
          : !chosen.length
            ? '培训课程不能为空'
            : !asked.length && '培训人员不能为空'
        expect([code === 0, msg]).toEqual([!refusal, refusal || '修改成功'])
        if (refusal) return
        training.end = what === 'end' && said.end !== opened.end ? said.end : now.end
        training.courses = chosen
        // Keeps the place a learner was asked under, and looks up a current one just for
        // newcomers. `learners` still reads the old list here, as the assignment comes after the
        // mapping.
        training.asked = people.map(
          person => learners(training).find(place => place.person === person) ?? placeOf(person),
        )
      },
    },
    'deletes a training': {
      often: 1,
      by: book => (book.trainings.length ? book.runs() : []),
      async does(who, { town, company, trainings }, dice) {
        const training = dice.pick(trainings)
        await town.need(who, () => partyCourseApi.delTraining(training.id), company)
        trainings.splice(trainings.indexOf(training), 1)
      },
    },
    learns: {
      often: 12,
      // Includes people who aren't in the training, to try the refusal.
      by: book => (book.trainings.length ? book.there() : []),
      async does(who, { town, company, place, trainings, learners, runs }, dice) {
        const training = dice.pick(trainings.slice(-5))
        const sectionId = dice.pick(sectionsIn(training))
        const { code, msg } = await town.ask(
          who,
          () =>
            partyCourseApi.getCourseStudy({ ...place, trainingId: training.id, sectionId, isCompleted: 1 } as never),
          company,
        )
        const isAsked = learners(training).some(({ person }) => person === who)
        const mine = training.learned.get(who) ?? new Set<number>()
        // Those who run the branch may open a section without being asked, but nothing is recorded
        // for them. For learners, a section already done opens at any time; a new one only from
        // the start until one day after `end`, so the last day counts in full.
        const refusal = !isAsked
          ? !runs().includes(who) && '您不在该培训中'
          : !mine.has(sectionId) &&
            (Date.now() < training.start ? '培训未开始' : Date.now() > training.end + day && '培训已结束')
        // On success the message just has to be present; on refusal it has to match exactly.
        expect([code === 0, msg], training.name).toEqual([!refusal, refusal || expect.anything()])
        if (isAsked && !refusal) training.learned.set(who, mine.add(sectionId))
      },
    },
  },

  async holds({ town, company, place, forms, trainings, asked, learners, runs, there }) {
    const { boss } = company
    for (const form of forms) {
      const late = asked(form).filter(person => town.isHere(person) && !form.sent.includes(person))
      // The remaining fields go into `figures` and are compared as a whole further down, so an
      // additional figure in the reply would fail the check.
      const { submitMembers, noSubmitMembers, ...figures } = await town.need(
        boss,
        () => cloudDiskApi.getStatisticsDetail(form.id, place),
        company,
      )
      // Somebody who has sent the form stays among the senders even when no longer asked.
      const sent = [...new Set(form.sent)]
      expect(
        [submitMembers, noSubmitMembers].map(people => people.map(({ creatorName }) => creatorName).sort()),
        `who has filled in ${form.name}, and who hasn't`,
      ).toEqual([names(sent), names(late)])
      // Brings ten records at most, hence the cut to ten below. `toReversed` copies, so the order
      // in the book isn't touched.
      const records = await town.need(
        boss,
        () => cloudDiskApi.getRecordListHistory({ ...place, ...newest, formTemplateIds: [form.id] } as never),
        company,
      )
      expect(
        records.records.map(({ creatorName }) => creatorName),
        `what was sent for ${form.name}, the last first`,
      ).toEqual(
        form.sent
          .toReversed()
          .slice(0, 10)
          .map(({ name }) => name),
      )
      // Sendings by A, B and A again make two people and three records.
      expect(figures).toEqual({
        submitPeopleQuantity: sent.length,
        submitRecordQuantity: form.sent.length,
        noSubmitPeopleQuantity: late.length,
      })
    }

    // 0 before the start, 1 while it runs, 2 from `end` on. Learning is still accepted for a day
    // after that, so status 2 doesn't yet mean closed.
    const stateOf = ({ start, end }: Training) => (Date.now() < start ? 0 : Date.now() < end ? 1 : 2)
    for (const training of trainings) {
      const { userDetails } = await town.need(boss, () => partyCourseApi.getTrainingStats(training.id), company)
      const total = sectionsIn(training).length
      const lines = learners(training).map(
        ({ person }) =>
          `${person.name} ${doneIn(training, person)}/${total}${town.placeOf(person, company) ? '' : ' left'}`,
      )
      expect(
        userDetails
          .map(
            ({ user, completedSections, totalSections }) =>
              `${user.name} ${completedSections}/${totalSections}${user.hasLeft ? ' left' : ''}`,
          )
          .sort(),
        `who learns in ${training.name}`,
      ).toEqual(lines.sort())
    }

    // Each day somebody else looks at what they have to do, and somebody at a sheet.
    const dayNumber = Math.floor(Date.now() / day)
    const [colleagues, managers] = [there(), runs()]
    // The day number goes round the lists: with three colleagues, day 10 takes the one at index 1.
    // The lists may change from day to day, so the turn isn't strictly even.
    const [who, manager] = [colleagues[dayNumber % colleagues.length], managers[dayNumber % managers.length]]
    // Forms whose designer no longer runs the branch are expected in the list of whichever manager
    // looks, not just the boss's, unlike with `ownerOf`.
    const designed = forms.filter(({ type, by }) => type === 1 && (by === manager || !managers.includes(by)))
    const own = await town.need(
      manager,
      () => cloudDiskApi.getFormTemplate({ ...all, ...place, type: 1 } as object),
      company,
    )
    expect(
      own.records.map(({ name }) => name),
      `forms that ${manager.name} looks after`,
    ).toEqual(designed.map(({ name }) => name).reverse())
    for (const type of [1, 2]) {
      const mine = forms
        .filter(form => form.type === type && asked(form).includes(who))
        .map(({ id, name, sent }) => ({ id, name, isSubmit: sent.includes(who) ? 1 : 0 }))
      const { records } = await town.need(
        who,
        () => cloudDiskApi.getFormTemplateMember({ ...all, ...place, type } as object),
        company,
      )
      // Unsent forms (0) come before sent ones (1), and within each group the higher id, that is
      // the newer form, comes first.
      expect(
        records.map(({ id, name, isSubmit }) => ({ id, name, isSubmit })),
        `what ${who.name} has to fill in, first what waits`,
      ).toEqual(mine.sort((one, other) => one.isSubmit - other.isSubmit || other.id - one.id))
    }
    const { records } = await town.need(
      who,
      () => partyCourseApi.getTrainingListMe({ ...all, ...place, type: 2 } as object),
      company,
    )
    const learns = trainings.filter(training => learners(training).some(({ person }) => person === who))
    expect(records.map(({ name, status }) => `${name} ${status}`).sort(), `what ${who.name} has to learn`).toEqual(
      learns.map(training => `${training.name} ${stateOf(training)}`).sort(),
    )

    // Without trainings the index is `NaN` and this is `undefined`, so the sheet is skipped.
    const training = trainings[dayNumber % trainings.length]
    if (training) {
      const sheet = linesOf(await town.need(boss, () => sheets.progress(training.id), company))
      // Shares are rounded down to whole percent: two of three sections give 0.66. `sort` without
      // a function orders numbers as text, which does no harm as both sides are sorted alike.
      expect(sheet.map(line => parseInt(line.完成率) / 100).sort(), `the sheet of ${training.name}`).toEqual(
        learners(training)
          .map(({ person }) => Math.floor((doneIn(training, person) / sectionsIn(training).length) * 100) / 100)
          .sort(),
      )
    }

    const stranger = town.people.find(
      person => town.isHere(person) && !town.placeOf(person, company) && person.mobile !== '13800000007',
    )
    // Checks that someone without a place in the company is refused, whatever the code, on the
    // last two trainings at most.
    if (stranger)
      for (const { id } of trainings.slice(-2))
        expect(
          (await town.ask(stranger, () => partyCourseApi.getTrainingCourse(id))).code,
          `${stranger.name} reads a training of ${company.name}`,
        ).not.toBe(0)
  },
}

/** As the page sends it. */
const body = (
  place: Book['place'],
  { name, start }: Pick<Training, 'name' | 'start'>,
  { end, courses, people }: Version,
) => ({
  ...place,
  name,
  startTime: timestampToDateTimeString(start),
  endTime: timestampToDateTimeString(end),
  users: people.map(({ id }) => ({ memberId: id })),
  courses: courses.map(({ id }) => ({ courseId: id })),
})
/** What others have added since stays, what this page takes out goes. */
const mixed = <T>(now: T[], said: T[], opened: T[]) => [
  ...now.filter(one => said.includes(one) || !opened.includes(one)),
  ...said.filter(one => !opened.includes(one) && !now.includes(one)),
]
