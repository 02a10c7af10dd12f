import { nowText } from '~/model/rules/dates'
import { cover } from '~/server/demo/drawings'
import { paper, uploads } from '~/server/demo/papers'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import type { Courses } from './storedCourses'

const papers: [name: string, hue: number, text: string[]][] = [
  [
    '党章学习读本',
    4,
    [
      '一、学习的重点是党员的义务和权利，先通读，再对照自己的岗位想一想。',
      '二、党员要认真学习业务知识，努力提高为人民服务的本领。',
      '三、在演出一线，先锋作用体现在准点、稳当、把观众放在心上。',
      '四、支部每月集中学习一次，时间避开演出日。',
      '五、学完后写三五行心得，说真话，不抄稿。',
    ],
  ],
  [
    '安全生产责任制',
    24,
    [
      '一、谁主管谁负责，谁在岗谁负责；班组长是本班安全第一责任人。',
      '二、吊杆、升降台、转台运行时，台下不得站人，操作者不得离开控制台。',
      '三、高处作业两人一组，系好安全带，工具用绳系牢。',
      '四、每场演出前检查消防通道、应急灯和灭火器，检查人当场签字。',
      '五、发现隐患先停用，再上报，不带病演出。',
    ],
  ],
  [
    '廉洁从业案例',
    150,
    [
      '案例一：某剧场票务人员私留工作票转卖，被解除合同并追回款项。',
      '案例二：某单位采购舞台耗材未经比价，多付四万余元，经办人赔偿差额。',
      '提醒一：工作票登记到人，用不完的当天退回票务。',
      '提醒二：五千元以上的采购至少三家比价，比价单随申请一起提交。',
      '提醒三：合作方的礼品一律登记，拿不准的先问。',
    ],
  ],
]

/** A course on the safety of a stage, with a training that is under way. */
export const furnishLearning = (
  office: Office,
  { step, day, workday }: Past,
  { resources, courses, sections, trainings, learners, learn }: Courses,
) => {
  const { staff, files } = office
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, head, tech, planner] = ['陈立远', '林晓雯', '周子昂', '宋嘉宁'].map(
    name => staff.accounts.first({ name })!.id,
  )
  const made = () => ({ organizationId, partyBuildingType: 1, userId: boss, createTime: nowText() })
  const upload = uploads(office, organizationId, '10501')
  const ids = papers.map(([name, hue, text], at) =>
    step(`${workday(-11)} 14:${10 + at * 8}`, async () => {
      const picture = files.taken([await upload(boss, `${name}.jpg`, cover(name, hue))], boss)
      const resource = files.taken([await upload(boss, `${name}.pdf`, paper(name, text, '海澜演艺党支部'))], boss)
      return resources.add({ ...made(), name, picture, resource, type: 2, description: '' }).id
    }),
  )
  const places = step(`${workday(-11)} 15:02`, () => {
    const course = courses.add({
      ...made(),
      name: '演出一线党员必修课',
      picture: resources.get(ids[0]())!.picture,
      highlights: '三份材料，一个下午读完',
      isRelease: 1,
    })
    return ids.map(
      (id, at) =>
        sections.add({
          courseId: course.id,
          chapterIndex: at < 2 ? 1 : 2,
          sectionIndex: at < 2 ? at + 1 : 1,
          resourceId: id(),
          createTime: nowText(),
        }).id,
    )
  })
  const training = step(`${workday(-10)} 10:16`, () => {
    const { id } = trainings.add({
      ...made(),
      name: '党员集中学习',
      startTime: `${workday(-7)} 09:00:00`,
      endTime: `${day(12)} 18:00:00`,
      courses: [sections.get(places()[0])!.courseId],
    })
    learners.set(id, [boss, head, tech, planner])
    return id
  })
  for (const at of [0, 1, 2])
    step(`${workday(-6 + at)} 12:4${at}`, () => learn(head, training(), sections.get(places()[at])!))
  step(`${workday(-4)} 12:26`, () => learn(planner, training(), sections.get(places()[0])!))
  step(`${workday(-3)} 13:05`, () => learn(boss, training(), sections.get(places()[0])!))
}
