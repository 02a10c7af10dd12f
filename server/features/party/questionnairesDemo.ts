import type { UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { added, changed } from '~/model/rules/questionnaireDesign'
import { answered, type FormQuestion } from '~/model/rules/templateFields'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import type { Kind } from '../../core/data/records'
import type { Filled, Template } from './questionnaires'
import type { Members } from './participants'

type Asked = [type: number, title: string, options?: string[]]
const questionsOf = (asked: Asked[]) =>
  asked.reduce<FormQuestion[]>((questions, [type, title, options], at) => {
    const more = added(questions, type)
    return changed(more, at, {
      title,
      isRequired: type < 13,
      ...(options
        ? {
            popupList: more[at]
              .popupList!.slice(0, 1)
              .flatMap(({ uid }) => options.map((value, number) => ({ uid: `${uid}-${number}`, value }))),
          }
        : {}),
    })
  }, [])

/** What the branches ask of a theatre company's people, and who has answered. */
export const furnishQuestionnaires = (
  { staff }: Office,
  { step, workday }: Past,
  { templates, records, fillers }: { templates: Kind<Template>; records: Kind<Filled>; fillers: Members },
) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, head, tech, brand, planner] = ['陈立远', '林晓雯', '周子昂', '何雨桐', '宋嘉宁'].map(
    name => staff.accounts.first({ name })!.id,
  )
  const add = (
    days: number,
    partyBuildingType: number,
    type: number,
    name: string,
    asked: Asked[],
    members: number[],
    answers: [userId: UserId, values: unknown[]][] = [],
  ) => {
    const questions = questionsOf(asked)
    const templateId = step(`${workday(-days)} 09:12`, () => {
      const { id } = templates.add({
        name,
        questions,
        partyBuildingType,
        type,
        organizationId,
        creatorId: boss,
        createTime: nowText(),
      })
      fillers.set(id, members)
      return id
    })
    for (const [at, [userId, values]] of answers.entries()) {
      const chosen = (value: unknown, question: FormQuestion) =>
        typeof value === 'number'
          ? question.popupList![value].uid
          : Array.isArray(value)
            ? value.map(number => question.popupList![number as number].uid)
            : value
      step(`${workday(1 - days)} 1${at}:${26 + at * 9}`, () => {
        records.add({
          templateId: templateId(),
          name,
          questions: answered(
            questions,
            Object.fromEntries(questions.map((question, at) => [at, chosen(values[at], question)])),
          ),
          userId,
          createTime: nowText(),
        })
      })
    }
  }

  add(
    11,
    1,
    1,
    `第${'一二三四'[Math.floor((Number(workday(-11).slice(5, 7)) - 1) / 3)]}季度党费收缴登记`,
    [
      [8, '缴纳方式', ['银行转账', '现场缴纳']],
      [1, '缴纳金额（元）'],
      [13, '转账凭证'],
    ],
    [head, tech, brand, planner],
    [
      [head, [0, '180']],
      [planner, [1, '120']],
    ],
  )
  add(
    5,
    1,
    1,
    '主题党日活动报名',
    [
      [8, '是否参加', ['参加', '请假']],
      [9, '可以协助的工作', ['签到', '摄影', '宣传', '场地布置']],
      [1, '意见和建议'],
    ],
    [boss, head, tech, brand],
    [[brand, [0, [1, 2], '建议安排在周五下午']]],
  )
  add(
    4,
    3,
    1,
    '节日慰问品意向征集',
    [
      [8, '慰问品', ['米面粮油', '坚果礼盒', '水果礼盒']],
      [1, '领取地点'],
    ],
    [head, tech, planner],
    [[tech, [1, '剧场前台']]],
  )
  add(
    3,
    1,
    2,
    '《安全生产法》学习心得',
    [
      [1, '学习心得'],
      [17, '学习笔记'],
    ],
    [head, tech],
    [],
  )
}
