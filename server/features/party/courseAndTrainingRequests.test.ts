/*
 * Drives the learning endpoints against a running test office, from resources and courses through
 * trainings to progress, notices and the exported sheet. The helpers send requests as a given
 * account through `office.ask` and hand back the part that the tests compare. One office serves
 * the whole run, so records of earlier tests remain, and later tests rely on lists that put the
 * newest first or look records up by id or name. Building follows the order that the server
 * demands: resources, a course, its sections, its release, then a training that uses it.
 */
import { strFromU8, unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { partyCourseApi } from '~/model/api'
import { nowText, readMoment, spokenTime, timestampToDateTimeString } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

/**
 * As the tests expect it, `boss` runs branches 1 and 3, `tech` runs none, and `sister` is outside
 * the organization that `company()` gives.
 */
const [boss, head, tech, sister] = ['13800000001', '13800000002', '13800000003', '13900000022']
const id = (mobile: string) => office.account(mobile).id
const company = () => office.office.staff.organizationsOf(id(boss))[0].id
/**
 * Moments are relative to the present, so a training stays past, running or still to come whenever
 * the tests run. Negative days lie in the past: `at(-1)` is 24 hours ago.
 */
const at = (days: number) => timestampToDateTimeString(Date.now() + days * 86_400_000)

/**
 * Adds the attachment's record directly instead of sending a file. Whoever is named owns it, and
 * the ending of the file name decides the content type that the server later checks. The random
 * part keeps keys apart when a file name is used again.
 */
const upload = (who: string, fileName: string) =>
  office.office.files.attachments.add({
    key: `${fileName}${Math.random()}`,
    fileName,
    contentType: fileName.endsWith('pdf') ? 'application/pdf' : fileName.endsWith('mp4') ? 'video/mp4' : 'image/png',
    size: 1,
    bizCode: '10501',
    bizId: '',
    organizationId: company(),
    userId: id(who),
  })
const branch = (type = 1) => ({ projectId: 1, partyBuildingType: type, organizationId: company() })

/**
 * Type 1 is a film and 2 a document, and the default file suits the type. `more` is spread last,
 * so a test can replace even the attachment.
 */
const addResource = async (name: string, type = 2, file = type === 1 ? 'film.mp4' : 'paper.pdf', more: object = {}) =>
  office.ask(boss, () =>
    partyCourseApi.addCourseResources({
      name,
      type,
      description: '',
      ...branch(),
      picture: [upload(boss, 'cover.png')],
      resource: [upload(boss, file)],
      ...more,
    }),
  )
const resources = async () =>
  (await office.ask(boss, () => partyCourseApi.getCourseResourcesList({ page: 1, pageSize: 50, partyBuildingType: 1 })))
    .data.records
const saveCourse = (more: object) =>
  office.ask(boss, () =>
    partyCourseApi.addCourse({
      ...branch(),
      name: '必修课',
      picture: [upload(boss, 'cover.png')],
      highlights: '',
      isRelease: 0,
      ...more,
    }),
  )

/**
 * The names become sections 1, 2, 3 and so on of chapter 1, in the order given. Resources are
 * looked up by name in the first 50 of the list, so a name should be new to the office.
 */
const published = async (names: string[]) => {
  for (const name of names) await addResource(name)
  const known = await resources()
  const { id } = (await saveCourse({})).data
  for (const [place, name] of names.entries())
    await office.ask(boss, () =>
      partyCourseApi.addCourseRelationship(id, {
        ...branch(),
        chapterIndex: '1',
        sectionIndex: String(place + 1),
        resourceId: known.find(it => it.name === name)!.id,
      }),
    )
  // Releasing has to come last: a course without sections can't be released, and a released one
  // takes no further sections.
  await saveCourse({ id, isRelease: 1 })
  return id
}
const sectionsOf = async (who: string, course: number) =>
  (await office.ask(who, () => partyCourseApi.getTrainingCourseAll(course))).data.records.flatMap(
    ({ sections }) => sections,
  )
const trainingBody = (courses: number[], users: string[], more: object = {}) => ({
  ...branch(),
  name: '集中学习',
  startTime: at(-1),
  endTime: at(1),
  courses: courses.map(courseId => ({ courseId })),
  users: users.map(who => ({ memberId: id(who) })),
  ...more,
})
const trainings = async (who: string) =>
  (await office.ask(who, () => partyCourseApi.getTrainingListMe({ partyBuildingType: 1 }))).data.records
const stats = async (training: number) =>
  (await office.ask(boss, () => partyCourseApi.getTrainingStats(training))).data.userDetails.map(
    ({ user, completedSections, totalSections, completionRate }) => [
      user.id,
      completedSections,
      totalSections,
      completionRate,
    ],
  )
/**
 * `waited` is how many milliseconds ago the section was learned; left out, it counts as learned
 * now.
 */
const learn = (who: string, trainingId: number, sectionId: number, waited?: number) =>
  office.ask(who, () => partyCourseApi.getCourseStudy({ trainingId, sectionId, isCompleted: 1, waited, ...branch() }))

test('only who runs a branch may make its courses', async () => {
  for (const [who, type, code] of [
    [boss, 1, 0],
    [boss, 3, 0],
    [tech, 1, 403],
    [sister, 1, 403],
  ] as const)
    expect(
      (
        await office.ask(who, () =>
          partyCourseApi.getCourseList({ partyBuildingType: type, organizationId: company() }),
        )
      ).code,
    ).toBe(code)
  // A film with a PDF attached fails on the content type, before anything is stored.
  expect((await addResource('影片', 1, 'paper.pdf')).msg).toBe('视频资源请上传MP4、MOV或WebM文件')
  // Here the type fits, but the file was uploaded by `tech` while `boss` sends the request.
  expect((await addResource('别人的文件', 2, 'paper.pdf', { resource: [upload(tech, 'paper.pdf')] })).msg).toBe(
    '附件不存在，请重新上传',
  )
})

test('a course is published with sections, one between two others too, and then stays as it is', async () => {
  // Added in reverse because the list returns the newest first: the destructuring below then gets
  // the first, second and third lecture in that order.
  for (const name of ['第三讲', '第二讲', '第一讲']) await addResource(name, 1)
  const [resource, second, third] = await resources()
  const { id: course } = (await saveCourse({ name: '入党课' })).data
  expect((await saveCourse({ id: course, isRelease: 1 })).msg).toBe('请先添加课程章节')
  const place = { ...branch(), chapterIndex: 2, sectionIndex: 1, resourceId: resource.id }
  const structure = async () =>
    (await office.ask(boss, () => partyCourseApi.getCourseRelationshipList(course, { page: 1, pageSize: 10 }))).data
      .records
  // Places a section and returns the whole order as text, such as `1第一讲 2第二讲`, so that one
  // comparison shows both names and positions.
  const put = async (resourceId: number, sectionIndex: number, more: object = {}) => {
    expect(
      (
        await office.ask(boss, () =>
          partyCourseApi.addCourseRelationship(course, { ...place, resourceId, sectionIndex, ...more }),
        )
      ).msg,
    ).toBe('保存成功')
    return (await structure()).map(({ sectionName, sectionIndex }) => `${sectionIndex}${sectionName}`).join(' ')
  }
  await put(resource.id, 1)
  await put(third.id, 2)
  // The third lecture held place 2 and is pushed to 3 by the second one.
  expect(await put(second.id, 2)).toBe('1第一讲 2第二讲 3第三讲')
  const [{ sectionId: first }, , { sectionId }] = await structure()
  // With a `sectionId` the section moves instead of being added. The first lecture leaves place 1,
  // the others close up to 1 and 2, and place 3 is then free for it.
  expect(await put(resource.id, 3, { sectionId: first }), 'moved down').toBe('1第二讲 2第三讲 3第一讲')
  // The third lecture goes from 2 to 1: the one behind it first closes up to 2, then both others
  // shift to 2 and 3.
  expect(await put(third.id, 1, { sectionId }), 'its own place is free again').toBe('1第三讲 2第二讲 3第一讲')
  expect((await office.ask(boss, () => partyCourseApi.delCourseResources(resource.id))).msg).toBe(
    '该资源已被课程使用，不能删除',
  )
  expect((await saveCourse({ id: course, isRelease: 1, name: '入党课' })).msg).toBe('发布成功')

  const [section] = await structure()
  expect(section).toMatchObject({ chapterName: '第2章', sectionName: '第三讲' })
  // The three requests start together as the array is built and are awaited in turn. A released
  // course refuses a change to itself, a new section and the removal of one.
  for (const late of [
    saveCourse({ id: course, name: '别的' }),
    office.ask(boss, () => partyCourseApi.addCourseRelationship(course, { ...place, sectionIndex: 2 })),
    office.ask(boss, () => partyCourseApi.delCourseRelationship(section.sectionId)),
  ])
    expect((await late).msg).toBe('课程已发布不支持修改')
  const row = (
    await office.ask(boss, () => partyCourseApi.getCourseList({ partyBuildingType: 1, isRelease: 1 }))
  ).data.records.find(({ id }) => id === course)
  expect(row).toMatchObject({ name: '入党课', chapterCount: 1, videoCount: 3, textCount: 0 })
})

test('what members learn counts once, for the courses that their training has', async () => {
  const [one, other] = [await published(['甲', '乙', '丙']), await published(['丁'])]
  // No training has the course yet. A colleague is told that it isn't in a training, someone from
  // outside the organization that they have no right to it.
  const refusal = async (who: string) => (await office.ask(who, () => partyCourseApi.getTrainingCourseAll(one))).msg
  expect([await refusal(tech), await refusal(sister)]).toEqual(['该课程已不在培训中', '权限不足'])
  expect((await office.ask(boss, () => partyCourseApi.addTraining(trainingBody([one], [sister])))).msg).toMatch(
    '已不在组织机构中',
  )
  expect(
    (await office.ask(boss, () => partyCourseApi.addTraining(trainingBody([one], [tech], { endTime: at(-2) })))).msg,
  ).toBe('结束时间需晚于开始时间')
  // One training is over, one is running and one is still to come. The list puts the running one
  // first, then status 0, then status 2.
  for (const more of [{ startTime: at(-4), endTime: at(-3) }, {}, { startTime: at(3), endTime: at(4) }])
    await office.ask(boss, () => partyCourseApi.addTraining(trainingBody([one, other], [tech, head], more)))
  const [training, ...others] = await trainings(tech)
  expect(others.map(({ status }) => status)).toEqual([0, 2])
  expect(training).toMatchObject({ status: 1, sectionCount: 4, courseCount: 2, userCount: 2 })

  const [first, second, third] = await sectionsOf(tech, one)
  const [last] = await sectionsOf(tech, other)
  // `first` is sent twice but counts once, which leaves 3 learned sections of 4, or 75 percent.
  for (const section of [first, first, second, last]) expect((await learn(tech, training.id, section.id)).code).toBe(0)
  expect((await learn(sister, training.id, first.id)).msg).toBe('您不在该培训中')
  // `boss` manages the branch without being a learner, so the request succeeds but adds no row to
  // the figures.
  expect((await learn(boss, training.id, first.id)).code).toBe(0)
  expect(await stats(training.id)).toEqual([
    [id(tech), 3, 4, 75],
    [id(head), 0, 4, 0],
  ])

  // Two phones play one film; another film in its place begins anew.
  const watch = async (filmId: number, ...seen: [number, number][]) =>
    (
      await office.ask(head, () =>
        partyCourseApi.getCourseStudy({
          trainingId: training.id,
          sectionId: first.id,
          isCompleted: 0,
          filmId,
          seen,
        }),
      )
    ).data!.seen
  // `[0, 40]` and `[40, 70]` touch and become `[0, 70]`, while `[90, 95]` stays apart. Film 8 in
  // the same section starts with nothing seen.
  expect([await watch(7, [0, 40]), await watch(7, [40, 70], [90, 95]), await watch(8)]).toEqual([
    [[0, 40]],
    [
      [0, 70],
      [90, 95],
    ],
    [],
  ])
  // Watching with `isCompleted: 0` doesn't make the section learned.
  expect((await stats(training.id))[1]).toEqual([id(head), 0, 4, 0])

  // Without the second course its section counts no more; who has left is still among those who were asked.
  const { staff } = office.office
  // `head` leaves the organization for the length of one change. The training still accepts them
  // because they were among its learners before.
  const { id: place, ...kept } = staff.membership(id(head), company())!
  staff.memberships.remove(place)
  expect(
    (await office.ask(boss, () => partyCourseApi.putTraining(training.id, trainingBody([one], [tech, head])))).msg,
  ).toBe('修改成功')
  // The membership returns with a manager's role, which `head` needs for the renaming below.
  staff.memberships.add({ ...kept, roles: ['ROLE_PARTYBUILDING_MANAGER'] })
  // Whose page is older changes only what they have typed.
  const opened = trainingBody([one, other], [tech, head], { startTime: training.startTime, endTime: training.endTime })
  // `opened` is what the page showed when it was loaded. It still lists both courses, but as the
  // sent body lists them too, that isn't a change and the dropped course stays out. The second
  // renaming fails because the name has changed since `opened`.
  const rename = async (name: string) =>
    (await office.ask(head, () => partyCourseApi.putTraining(training.id, { ...opened, name, opened }))).msg
  expect([await rename('年末学习'), await rename('年初学习')]).toEqual(['修改成功', '内容已被他人修改，请核对后提交'])
  // The total fell from 4 to 3 with the second course. Two of three is 66.67 percent, shown as 66,
  // so the figure is rounded down.
  expect(await stats(training.id)).toEqual([
    [id(tech), 2, 3, 66],
    [id(head), 0, 3, 0],
  ])
  expect((await learn(tech, training.id, last.id)).msg).toBe('该课程已不在培训中')

  const sheet = await fetch(`${office.address}/api/v1/py/trainings/admin/${training.id}/export`, {
    headers: { authorization: `Bearer ${office.token(boss)}` },
  })
  expect([sheet.status, decodeURIComponent(sheet.headers.get('content-disposition')!)]).toEqual([
    200,
    expect.stringContaining('年末学习.xlsx'),
  ])
  // An xlsx file is a zip archive of XML parts. Column E yields the heading's cell, whose value
  // doesn't matter here, and then one fraction for each learner: 66 percent is stored as 0.66.
  const cells = strFromU8(unzipSync(new Uint8Array(await sheet.arrayBuffer()))['xl/worksheets/sheet1.xml'])
  expect(
    [...cells.matchAll(/<c r="E\d+"[^>]*><v>([^<]*)/g)].map(([, value]) => Number(value)),
    'figures that office programs sort and add up',
  ).toEqual([expect.anything(), 0.66, 0])

  // It counts when it was learned, however late a phone finds its network.
  for (const [who, days, waited, msg] of [
    [tech, 0, 2, '培训未开始'],
    [tech, 3, 0, '培训已结束'],
    [tech, 1.5, 0, '操作成功'],
    [head, 3, 2.5, '操作成功'],
    [tech, 3, 0, '操作成功'],
  ] as const) {
    // The clock moves by `days`, and the moment that counts is `days - waited`. The training runs
    // from day -1 to day 1: 0 - 2 lies before it, 3 - 2.5 within it, and 1.5 is still accepted
    // after its end. The last row passes because `tech` has learned that section already. Real
    // time returns after each row, or the shifts would add up.
    vi.setSystemTime(Date.now() + days * 86_400_000)
    expect((await learn(who, training.id, third.id, waited * 86_400_000)).msg).toBe(msg)
    vi.useRealTimers()
  }
  // By the real clock the training is still running, so the refusal for a late answer came from
  // the moved clock.
  expect(nowText() < training.endTime).toBe(true)
})

test('a training’s courses say until when they count, also to a page that stands open since before a change', async () => {
  const [one, more] = [await published(['戊']), await published(['己'])]
  await office.ask(boss, () => partyCourseApi.addTraining(trainingBody([one, more], [tech], { endTime: at(5) })))
  const [training] = (await office.ask(boss, () => partyCourseApi.getTrainingList({ page: 1, ...branch() }))).data
    .records
  // The change shortens the training and drops a course at once; the learner's course list must
  // show both.
  const endTime = at(4)
  await office.ask(boss, () => partyCourseApi.putTraining(training.id, trainingBody([one], [tech], { endTime })))
  expect((await office.ask(tech, () => partyCourseApi.getTrainingCourse(training.id))).data).toMatchObject({
    total: 1,
    endTime,
  })
})

test('who learns hears that a training ends earlier; who has just come, of the training alone', async () => {
  const course = await published(['庚'])
  const named = { name: '消防演练', endTime: at(5) }
  await office.ask(boss, () => partyCourseApi.addTraining(trainingBody([course], [tech], named)))
  const [{ id: training }] = (await office.ask(boss, () => partyCourseApi.getTrainingList({ page: 1, ...branch() })))
    .data.records
  const change = (endTime: string) =>
    office.ask(boss, () =>
      partyCourseApi.putTraining(training, trainingBody([course], [tech, head], { ...named, endTime })),
    )
  // Notices of other trainings in the shared office are filtered out by `linkId`. The newest comes
  // first, as the expectation below shows.
  const told = (who: string) =>
    office.office.notices
      .page(id(who), company(), 'NOTICE', { pageSize: 50 })
      .records.flatMap(({ linkId, name }) => (linkId === training ? name : []))
  const endTime = at(2)
  // The same change shortens the training and adds `head`, who should get the invitation but no
  // word of an earlier end they never knew.
  await change(endTime)
  const earlier = `培训“消防演练”提前至${spokenTime(readMoment(endTime))}结束`
  expect([told(tech), told(head)]).toEqual([[earlier, '您有新的培训：消防演练'], ['您有新的培训：消防演练']])
  await change(at(9))
  expect(told(tech), 'more time hurries nobody').toHaveLength(2)
})
