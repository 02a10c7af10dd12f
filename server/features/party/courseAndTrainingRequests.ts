/*
 * Answers the requests about learning resources, the courses built from them, trainings, and what
 * their members have learned. Requests that manage a branch first settle its organization and the
 * asker's right, through `placeOf` for lists and new records and `own` for existing ones; learners
 * pass through `joined` or a check of their trainings instead. `written` and `planned` then check
 * the content as a whole before anything is stored. A course is open to change until its release,
 * and a training accepts released courses only, so the sections that progress is counted against
 * stay put. Records and progress live in `book`, which is handed back to the caller.
 */
import { partyCourseApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { learningBodies } from '~/model/bodies/learning'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { Chapter, Training as TrainingRow, TrainingDetail } from '~/model/records/learning'
import { nowText, spokenTime, readMoment } from '~/model/rules/dates'
import { closedAt } from '~/model/rules/learnedLessons'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { Asked } from '../../core/requests/http'
import { done, file } from '../../core/requests/replies'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { FeatureContext } from '../../core/featureContext'
import { first, guard } from './branches'
import { openCourses, type Resource, type Section, type Training } from './storedCourses'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { trainingSheet } from './trainingSheet'

/** The phone fetches sheets without the app's headers. */
const sheets = service()({ progress: get('py/trainings/admin/{id}/export') })
/**
 * Any other type is treated as a document: it needs a PDF and counts as text.
 */
const film = 1

type Who = Pick<Asked, 'user' | 'here' | 'belongs'>
/**
 * As sent, both parts may be missing. `Required<Place>` is the settled form that stored records
 * carry.
 */
type Place = { organizationId?: OrganizationId; partyBuildingType?: number }

/** Films and documents, courses made of them, trainings, and how far their members are. */
export const serveLearning = ({ office, serve }: Pick<FeatureContext, 'office' | 'serve'>) => {
  const { staff, files, notices, store } = office
  const book = openCourses(store, staff, office.resumableWork)
  const { resources, courses, sections, trainings, learners, sectionsOf } = book
  const { manages, deny, managed } = guard(office)
  files.forColleagues(resources)
  files.forColleagues(courses)

  /** Where the asker runs the branch that is meant. */
  const placeOf = (asked: Who, { organizationId, partyBuildingType = first }: Place) => ({
    organizationId: managed(asked, partyBuildingType, organizationId),
    partyBuildingType,
  })
  /** A record that is still there, for those who run its branch. */
  const own = <T extends Required<Place> & { removed?: 1 }>(
    { user }: Pick<Who, 'user'>,
    found: Stored<T> | undefined,
    gone: string,
  ) => {
    // A missing record is reported before any right is checked. The right itself depends on the
    // organization and branch stored with the record, not on what the request names.
    if (!found || found.removed) return refuse(gone)
    return manages(user.id, found.organizationId, found.partyBuildingType) ? found : deny(found.partyBuildingType)
  }
  // Without a name there must be no condition at all, so an empty object is spread into the
  // filter.
  const named = (name?: string) => (name ? { name: { like: name } } : {})

  const resourceOf = (asked: Who, id: GivenId) => own(asked, resources.get(id), '学习资源不存在或已删除')
  const courseOf = (asked: Who, id: GivenId) => own(asked, courses.get(id), '课程不存在或已删除')
  // Every change to a course or its sections has to pass here. Trainings count sections of
  // released courses, so a later change would shift the totals and percentages of people who are
  // already learning.
  const openCourse = (asked: Who, id: GivenId) => {
    const course = courseOf(asked, id)
    return course.isRelease ? refuse('课程已发布不支持修改') : course
  }
  const trainingOf = (asked: Who, id: GivenId) => own(asked, trainings.get(id), '培训不存在或已删除')

  type SentResource = {
    name: string
    type?: number
    description: string
    picture: { id: number; name?: string }[]
    resource: { id: number; name?: string }[]
  }
  // Serves new and changed resources alike. For a change, `known` hands `files.taken` the
  // attachments that the record already has, beside the user who sends the request.
  const written = ({ name, type, description, picture, resource }: SentResource, userId: UserId, known?: Resource) => {
    if (!type) return refuse('资源类型不能为空')
    if (!picture.length) refuse('资源封面不能为空')
    if (!resource.length) refuse('资源附件不能为空')
    const attached = files.taken(resource, userId, known?.resource)
    // The content type comes from the stored attachment, as the request carries just id and name.
    // One unfitting file refuses the whole resource.
    if (
      attached.some(({ contentType }) =>
        type === film ? !contentType.startsWith('video/') : contentType !== 'application/pdf',
      )
    )
      refuse(type === film ? '视频资源请上传MP4、MOV或WebM文件' : '图文资源请上传PDF文件')
    return { name, type, description, picture: files.taken(picture, userId, known?.picture), resource: attached }
  }

  // Three films in chapter 2 give 1 chapter, 3 videos and 0 texts. The lookup of each resource
  // relies on `delCourseResources`, which keeps those in use from being removed.
  const figuresOf = (id: number) => {
    const found = sections.find({ courseId: id })
    const films = found.filter(({ resourceId }) => resources.get(resourceId)!.type === film).length
    return {
      chapterCount: new Set(found.map(({ chapterIndex }) => chapterIndex)).size,
      videoCount: films,
      textCount: found.length - films,
    }
  }

  // Both titles are derived on reading: chapter 2 becomes `第2章`, and a section bears its
  // resource's name, so renaming the resource renames the section. `addCourseRelationship` also
  // uses this row as the view that a page has of a section.
  const rowOf = ({ id, chapterIndex, sectionIndex, resourceId, createTime }: Stored<Section>) => ({
    sectionId: id,
    chapterIndex,
    sectionIndex,
    resourceId,
    chapterName: `第${chapterIndex}章`,
    sectionName: resources.get(resourceId)!.name,
    createdTime: createTime,
  })

  // 0 is still to come, 1 running, 2 over. The start belongs to the training and the end doesn't:
  // at exactly `endTime` it is over. The moments are compared as text, so they must share one
  // format that sorts by time.
  const statusOf = ({ startTime, endTime }: Training, now = nowText()) => (now < startTime ? 0 : now < endTime ? 1 : 2)
  const trainingRow = (training: Stored<Training>): TrainingRow => ({
    id: training.id,
    name: training.name,
    status: statusOf(training),
    startTime: training.startTime,
    endTime: training.endTime,
    sectionCount: book.countOf(training.courses),
    userCount: learners.count(training.id),
    courseCount: training.courses.length,
    createdTime: training.createTime,
  })

  // Besides answering the detail request, this is the view against which `putTraining` compares
  // what a page sends. A change of its shape therefore affects how edits are recognized.
  const detailOf = ({
    id,
    name,
    startTime,
    endTime,
    organizationId,
    courses: chosen,
  }: Stored<Training>): TrainingDetail => ({
    id,
    name,
    startTime,
    endTime,
    learned: book.learnedIn(id),
    courses: chosen.map(id => ({ id, courseId: id, name: courses.get(id)!.name })),
    users: peopleAt(staff, organizationId)
      .named(learners.of(id))
      .map(({ userId: id, ...person }) => ({ id, memberId: id, ...person })),
  })

  // Users and courses are plain ids here, whereas the client sends objects with `memberId` and
  // `courseId`.
  type SentTraining = { name: string; startTime?: string; endTime?: string; users: number[]; courses: number[] }
  // Checks a training as a whole, for creation and change, and stores nothing. `before` holds
  // those who already learn in it, so that somebody who has since left the organization can remain
  // among them.
  const planned = (
    { name, startTime, endTime, users, courses: wanted }: SentTraining,
    place: Required<Place>,
    before: number[] = [],
  ) => {
    if (!startTime) return refuse('培训开始时间不能为空')
    if (!endTime) return refuse('培训结束时间不能为空')
    if (endTime <= startTime) refuse('结束时间需晚于开始时间')
    // A course named twice would count its sections twice: `[3, 3, 5]` becomes `[3, 5]`, in the
    // same order.
    const courseIds = [...new Set(wanted)]
    if (!courseIds.length) refuse('培训课程不能为空')
    if (!users.length) refuse('培训人员不能为空')
    for (const id of courseIds) {
      const course = courses.get(id)
      // For an unknown course the optional access gives `undefined`, the comparison fails, and
      // `!isOurs` refuses before `course` is read again.
      const isOurs =
        course?.organizationId === place.organizationId && course.partyBuildingType === place.partyBuildingType
      if (!isOurs || !course.isRelease || course.removed) refuse('所选课程不存在或未发布，请重新选择')
    }
    const members = peopleAt(staff, place.organizationId).meant(users, before)
    // Refused just when nobody remains. Whoever `meant` leaves out doesn't hold up the others.
    if (!members.length) refuse('所选人员已不在组织机构中，请重新选择')
    return { members, training: { name, startTime, endTime, courses: courseIds } }
  }
  // `linkId` ties the notice to the training, and `notices.withdraw` is later called with that
  // same id. Without `said` the text announces a new training.
  const tell = (
    { id, name, organizationId, partyBuildingType }: Stored<Training>,
    userIds: UserId[],
    said = `您有新的培训：${name}`,
  ) =>
    notices.send(userIds, {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.training,
      name: said,
      asks: false,
      linkId: id,
      organizationId,
      params: { partyBuildingType, createTime: nowText() },
    })

  /** One's own training, or one of a branch that one runs. */
  const joined = (userId: UserId, id: GivenId) => {
    const training = trainings.get(id)
    if (!training || training.removed) return refuse('培训不存在或已删除')
    // A learner's record can outlast their membership, since leaving removes them just from
    // trainings still to come. Both are therefore needed to get in as a learner.
    const isMember = learners.has(userId, training.id) && !!staff.membership(userId, training.organizationId)
    return isMember || manages(userId, training.organizationId, training.partyBuildingType)
      ? training
      : refuse('您不在该培训中')
  }

  // What has begun keeps its learners; what is still to come is for who will be there.
  staff.whenLeaving('a place among learners', ({ userId, organizationId }) => {
    for (const training of trainings.find({ id: learners.recordsOf(userId), organizationId }))
      if (!statusOf(training)) learners.drop(userId, training.id)
  })

  serve(partyCourseApi, learningBodies, {
    getCourseResourcesList(asked) {
      const { type, name } = asked.query
      const { records, total } = resources.page(
        asked.query,
        { ...placeOf(asked, asked.query), type, ...named(name) },
        '-id',
      )
      return {
        records: records.map(({ id, name, type, description, picture, resource, partyBuildingType }) => ({
          id,
          name,
          type,
          description,
          picture,
          resource,
          partyBuildingType,
        })),
        total,
      }
    },
    addCourseResources(asked) {
      const { body, user } = asked
      // `placeOf` comes first in the object and is evaluated first, so someone without the right
      // is turned away before the files are looked at.
      resources.add({ ...placeOf(asked, body), userId: user.id, createTime: nowText(), ...written(body, user.id) })
      return done('添加成功')
    },
    putCourseResources(asked) {
      const { params, body, user } = asked
      const before = resourceOf(asked, params.id)
      // Sections already count this resource as a film or a text, so its type is fixed while a
      // course uses it.
      if (body.type !== before.type && sections.first({ resourceId: before.id }))
        refuse('该资源已被课程使用，不能修改类型')
      // The stored record lies beneath and `asked.changes` lays over it what the sender has
      // edited, so `written` checks the complete result and not just the sent part. The view
      // passed along repeats the attachments under `film` or `papers`, according to the type that
      // the record had.
      resources.change(
        before.id,
        written(
          {
            ...before,
            ...asked.changes(before, () => ({
              ...before,
              [before.type === film ? 'film' : 'papers']: before.resource,
            })),
          },
          user.id,
          before,
        ),
      )
      return done('修改成功')
    },
    delCourseResources(asked) {
      const { id } = resourceOf(asked, asked.params.id)
      // Sections look up their resource without allowing for its absence; removing one in use
      // would break the course's lists and figures.
      if (sections.first({ resourceId: id })) refuse('该资源已被课程使用，不能删除')
      resources.remove(id)
      return done('删除成功')
    },

    getCourseList(asked) {
      const { isRelease, name } = asked.query
      const { records, total } = courses.page(
        asked.query,
        { ...placeOf(asked, asked.query), isRelease, ...named(name), removed: null },
        '-id',
      )
      return {
        records: records.map(({ id, name, picture, highlights, isRelease, partyBuildingType }) => ({
          id,
          name,
          picture,
          highlights,
          isRelease,
          partyBuildingType,
          ...figuresOf(id),
        })),
        total,
      }
    },
    /** Creates a course, changes it, or publishes it. */
    addCourse(asked) {
      const { body, user } = asked
      // An id in the body means a change, none means a new course. A released course stops here,
      // so there is no way back from release.
      const known = body.id ? openCourse(asked, body.id) : undefined
      if (!body.picture.length) refuse('课程封面不能为空')
      const isRelease = body.isRelease ?? 0
      // A new course can't be released in the same request, as it has no sections yet. A missing
      // `isRelease` means 0, a plain save.
      if (isRelease && !(known && sections.first({ courseId: known.id }))) refuse('请先添加课程章节')
      const { name, highlights, picture } = known ? { ...known, ...asked.changes(known) } : body
      const fields = { name, highlights, picture: files.taken(picture, user.id, known?.picture), isRelease }
      const { id } = known
        ? courses.change(known.id, fields)
        : courses.add({ ...placeOf(asked, body), userId: user.id, createTime: nowText(), ...fields })
      return done(isRelease ? '发布成功' : '保存成功', { id })
    },

    getCourseRelationshipList(asked) {
      // Uses `courseOf` and not `openCourse`, since the sections of a released course can still be
      // read.
      const { records, total } = pageOf(sectionsOf(courseOf(asked, asked.params.id).id), asked.query)
      return { records: records.map(rowOf), total }
    },
    addCourseRelationship(asked) {
      const { id: courseId, organizationId, partyBuildingType } = openCourse(asked, asked.params.id)
      const { sectionId } = asked.body
      const known = sectionId ? sections.get(sectionId) : undefined
      // The section must belong to the course in the path, whose openness was checked above.
      // Otherwise an id from another course would get past that check.
      if (sectionId && known?.courseId !== courseId) refuse('小节不存在或已删除')
      // It may have moved on since, for another one before it.
      const { chapterIndex, sectionIndex, resourceId } = known
        ? { ...known, ...asked.changes(known, () => rowOf(known)) }
        : asked.body
      // Zero is refused like a missing number, here and for the section.
      if (!chapterIndex) return refuse('章节序列不能为空')
      if (!sectionIndex) return refuse('小节序列不能为空')
      const resource = resourceOf(asked, resourceId)
      // The asker may run several branches, so the right to the resource isn't enough: it must
      // share the course's organization and branch.
      if (resource.organizationId !== organizationId || resource.partyBuildingType !== partyBuildingType)
        refuse('学习资源不存在或已删除')
      /** Of the others, as far as there is no gap. */
      const move = (chapterIndex: number, from: number, by: 1 | -1) => {
        // Maps positions to section ids, without the section being placed. It is read once before
        // anything shifts, so the changes below don't disturb the walk.
        const others = new Map(
          sections
            .find({ courseId, chapterIndex })
            .flatMap(other => (other.id === sectionId ? [] : [[other.sectionIndex, other.id]])),
        )
        // Stops at the first free position. With others at 2, 3 and 5, making room from 2 gives 3,
        // 4 and 5: the last one stays where it is.
        for (let at = from; others.has(at); at++) sections.change(others.get(at), { sectionIndex: at + by })
      }
      // Those behind it take the place that it leaves, and those from where it comes make room.
      if (known) move(known.chapterIndex, known.sectionIndex + 1, -1)
      move(chapterIndex, sectionIndex, 1)
      const section = { chapterIndex, sectionIndex, resourceId }
      if (sectionId) sections.change(sectionId, section)
      else sections.add({ courseId, ...section, createTime: nowText() })
      return done('保存成功')
    },
    delCourseRelationship(asked) {
      const section = sections.get(asked.params.id) ?? refuse('小节不存在或已删除')
      openCourse(asked, section.courseId)
      // The sections behind keep their numbers, so this can leave a gap, at which `move` later
      // stops.
      sections.remove(section.id)
      return done('删除成功')
    },

    getTrainingList(asked) {
      const { records, total } = trainings.page(
        asked.query,
        { ...placeOf(asked, asked.query), ...named(asked.query.name), removed: null },
        '-id',
      )
      return { records: records.map(trainingRow), total }
    },
    getTrainingDetail: asked => detailOf(trainingOf(asked, asked.params.id)),
    addTraining(asked) {
      const place = placeOf(asked, asked.body)
      const { members, training: fields } = planned(asked.body, place)
      const training = trainings.add({ ...place, userId: asked.user.id, createTime: nowText(), ...fields })
      // `learners.set` reports who is new; for a new training those are the people to tell.
      tell(training, learners.set(training.id, members).came)
      return done('添加成功')
    },
    putTraining(asked) {
      const before = trainingOf(asked, asked.params.id)
      // The learners are kept apart from the training's record and are added here, so that a
      // request that doesn't touch them leaves them as they are.
      const stands = { ...before, users: learners.of(before.id) }
      const { members, training: fields } = planned(
        { ...stands, ...asked.changes(stands, () => detailOf(before)) },
        before,
        stands.users,
      )
      const training = trainings.change(before.id, fields)
      const { came, gone } = learners.set(training.id, members)
      // Who is no longer a learner loses the notice, and newcomers get the invitation.
      notices.withdraw(training.id, gone)
      tell(training, came)
      // A later end is not announced. With an earlier one, those who were learners before are
      // told; newcomers are left out because their invitation has just gone out. If the end moves
      // from day 5 to day 2, an existing learner gets this notice and a new one doesn't.
      if (training.endTime < before.endTime)
        tell(
          training,
          members.filter(id => !came.includes(id)),
          `培训“${training.name}”提前至${spokenTime(readMoment(training.endTime))}结束`,
        )
      return done('修改成功')
    },
    delTraining(asked) {
      const { id } = trainingOf(asked, asked.params.id)
      // The record stays, marked as removed. `own` and `joined` refuse it, and the lists filter it
      // out.
      trainings.change(id, { removed: 1 })
      notices.withdraw(id)
      return done('删除成功')
    },
    getTrainingStats: asked => ({ userDetails: book.progressOf(trainingOf(asked, asked.params.id)) }),

    /** First what runs and ends soonest, then what comes next, and what is over. */
    getTrainingListMe({ query, user, here }) {
      // Sorted by end, an order that the filtering below keeps within each status. The reversal
      // puts what ended last at the head of the finished ones.
      const found = trainings.find(
        {
          id: learners.recordsOf(user.id),
          organizationId: here(),
          partyBuildingType: query.partyBuildingType ?? first,
          removed: null,
        },
        'endTime',
      )
      const those = (status: number) => found.filter(training => statusOf(training) === status)
      // Paging follows the sorting, because the status depends on the present moment and isn't
      // stored.
      const { records, total } = pageOf([...those(1), ...those(0), ...those(2).reverse()], query)
      return { records: records.map(trainingRow), total }
    },
    getTrainingCourse({ params, user }) {
      const training = joined(user.id, params.id)
      const records = training.courses.map(courseId => {
        const { name, picture, highlights } = courses.get(courseId)!
        return {
          id: courseId,
          name,
          picture,
          highlights,
          totalSections: sections.count({ courseId }),
          learnedUserCount: book.learnersOf(training, courseId),
        }
      })
      const { startTime, endTime } = training
      // The end travels with the courses, so a page that loads them again also learns of a changed
      // end.
      return { records, total: records.length, startTime, endTime }
    },
    getTrainingCourseAll({ params, user }) {
      const course = courses.get(params.id) ?? refuse('课程不存在或已删除')
      const isColleague = staff.membership(user.id, course.organizationId)
      // Any training of theirs that has the course and isn't removed will do, even one that is
      // over or hasn't begun. The id in the path is the course's, not a training's.
      const learns =
        isColleague && trainings.first({ id: learners.recordsOf(user.id), courses: { has: course.id }, removed: null })
      if (!learns && !manages(user.id, course.organizationId, course.partyBuildingType))
        refuse(isColleague ? '该课程已不在培训中' : '权限不足', codes.noRight)
      // A `Map` keeps the order of insertion, so chapters appear in the order in which
      // `sectionsOf` first reaches them.
      const chapters = new Map<number, Chapter>()
      for (const { id, chapterIndex, resourceId } of sectionsOf(course.id)) {
        const { name, type, resource } = resources.get(resourceId)!
        const chapter = chapters.get(chapterIndex) ?? { id: chapterIndex, title: `第${chapterIndex}章`, sections: [] }
        chapter.sections.push({ id, title: name, resource: { name, type, resource } })
        chapters.set(chapterIndex, chapter)
      }
      return { records: [...chapters.values()], total: chapters.size }
    },
    getCourseStudy({ body: { trainingId, sectionId, isCompleted, filmId, seen, waited = 0 }, user }) {
      // The moment of learning, not of arrival: a phone that was offline sends how many
      // milliseconds have passed since.
      const at = Date.now() - waited
      const training = joined(user.id, trainingId)
      const section = sections.get(sectionId)
      // A manager may look into everything without being counted.
      if (!learners.has(user.id, training.id)) return
      if (!section || !training.courses.includes(section.courseId)) return refuse('该课程已不在培训中')
      // A report on the way through a film, which marks nothing as learned and doesn't depend on
      // the training's times. The reply holds the spans seen so far; without a film it is empty.
      if (isCompleted === 0)
        return { seen: filmId ? book.watch(user.id, training.id, { sectionId: section.id, filmId, spans: seen }) : [] }
      // Must precede the check of the time. A phone that repeats an answer after the end then
      // still gets a success, and nothing counts twice.
      if (book.hasLearned(user.id, training.id, section.id)) return
      // `closedAt` gives the reason for a refusal, or nothing while learning still counts.
      const closed = closedAt(training, at)
      if (closed) refuse(closed)
      book.learn(user.id, training.id, section)
    },
  })

  serve(sheets, {
    progress(asked) {
      // The right to the training is checked here, before the sheet is built in the read thread
      // from its id.
      const { id, name } = trainingOf(asked, asked.params.id)
      return file(`${name}.xlsx`, office.inReadThread(trainingSheet, id, asked.user.id))
    },
  })

  return book
}
