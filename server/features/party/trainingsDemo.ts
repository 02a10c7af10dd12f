import { nowText, timestampToDateTimeString } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import { drawnAsJpeg } from '../../core/data/thumbnails'
import { pageWith } from '~/server/demo/scannedPage'
import type { Courses } from './storedCourses'

const coverOf = (title: string, hue: number) =>
  drawnAsJpeg(
    `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="320"><rect width="480" height="320" fill="hsl(${hue} 55% 45%)"/><circle cx="400" cy="60" r="120" fill="hsl(${hue + 20} 70% 62%)" opacity=".5"/><rect x="40" y="230" width="${title.length * 22}" height="10" rx="5" fill="#fff" opacity=".85"/><rect x="40" y="256" width="120" height="8" rx="4" fill="#fff" opacity=".5"/></svg>`,
  )

/** A course on the safety of a stage, with a training that is under way. */
export const furnishLearning = async (
  { staff, files, store }: Office,
  { resources, courses, sections, trainings, learners, learn }: Courses,
) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, head, tech, planner] = ['陈立远', '林晓雯', '周子昂', '宋嘉宁'].map(
    name => staff.accounts.first({ name })!.id,
  )
  const made = { organizationId, partyBuildingType: 1, userId: boss, createTime: nowText() }
  const receive = async (fileName: string, bytes: Buffer) => {
    const { id } = await files.bring(bytes, { fileName, bizCode: '10501', bizId: '', organizationId, userId: boss })
    return files.taken([{ id }], boss)
  }
  const papers = [
    ['党章学习读本', 'Party Constitution - Reader', 4],
    ['安全生产责任制', 'Safety at Work', 24],
    ['廉洁从业案例', 'Clean Conduct - Cases', 150],
  ] as const
  const taken = await Promise.all(
    papers.map(async ([name, line, hue]) => ({
      name,
      picture: await receive(`${name}.jpg`, await coverOf(name, hue)),
      resource: await receive(`${name}.pdf`, Buffer.from(pageWith(line))),
    })),
  )
  store.atomic(() => {
    const ids = taken.map(paper => resources.add({ ...made, ...paper, type: 2, description: '' }).id)
    const course = courses.add({
      ...made,
      name: '演出一线党员必修课',
      picture: taken[0].picture,
      highlights: '三份材料，一个下午读完',
      isRelease: 1,
    })
    const places = ids.map((resourceId, at) =>
      sections.add({
        courseId: course.id,
        chapterIndex: at < 2 ? 1 : 2,
        sectionIndex: at < 2 ? at + 1 : 1,
        resourceId,
        createTime: made.createTime,
      }),
    )
    const day = (days: number) => `${timestampToDateTimeString(Date.now() + days * 86_400_000).slice(0, 10)} 09:00:00`
    const training = trainings.add({
      ...made,
      name: '年末党员集中学习',
      startTime: day(-2),
      endTime: day(12),
      courses: [course.id],
    })
    learners.set(training.id, [boss, head, tech, planner])
    for (const section of places) learn(head, training.id, section)
    learn(planner, training.id, places[0])
  })
}
