import type { UserId } from '~/model/records/ids'
import { formatDate, timestampToDateTimeString } from '~/model/rules/dates'
import { reportKindOf } from '~/model/rules/reportForms'
import type { Office } from '../../core/office'
import type { Kind } from '../../core/data/records'
import type { Report } from './storedReports'
import type { Templates } from './reportTemplates'

const work = [
  '整理舞台设备台账，完成灯光回路检查',
  '与巡演方确认装台时间，更新技术清单',
  '跟进票务系统对账，处理两起退票',
  '完成宣传海报终稿，提交印刷',
]
const plans = ['继续核对音响线路', '准备周末演出的人员排班', '走访两家渠道伙伴', '整理本月费用票据']

/** Each week's, by days after Monday. */
const shows = [
  ['冬日序曲', '首演场', 1, '19:30'],
  ['小号与星空', '亲子场', 2, '14:30'],
  ['冬日序曲', '第二场', 4, '19:30'],
  ['江南夜话', '周末场', 5, '19:30'],
  ['小号与星空', '加演场', 6, '10:30'],
] as const

/** Some weeks of reports, so that lists and statistics show something. */
export const furnishReports = ({ staff, store }: Office, templates: Templates, reports: Kind<Report>) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const people = staff.people(organizationId)
  const head = (name: string) => staff.accounts.first({ name })!.id
  const receivers = [head('陈立远'), head('林晓雯')]
  const kinds = templates.of(organizationId)

  const write = (
    type: number,
    userId: UserId,
    time: number,
    values: string[],
    performDetails: Report['performDetails'] = [],
  ) => {
    const template = kinds.find(({ reportType }) => reportType === type)!
    const fields = reportKindOf(type)!.fields
    const readers = receivers.filter(id => id !== userId)
    const period = templates.periodAt(template, time)
    const isOld = Date.now() - time > 3 * 86_400_000
    reports.add({
      organizationId,
      reportTemplateId: template.id,
      reportType: type,
      userId,
      createTime: timestampToDateTimeString(time),
      reportDate: formatDate(new Date(time)),
      period: timestampToDateTimeString(period.from),
      reportDateInterval: period.text,
      reportParams: values.map((value, at) => ({ code: fields[at].code, value, name: fields[at].name })),
      performDetails,
      reportAttachments: [],
      receivers: readers,
      unread: isOld ? [] : readers,
      readTimes: isOld ? Object.fromEntries(readers.map(id => [id, timestampToDateTimeString(time + 7_200_000)])) : {},
    })
  }
  store.atomic(() => {
    const start = new Date()
    // Whoever tries the demo writes of today themselves.
    for (let back = 28; back > 0; back--) {
      const day = new Date(start.getFullYear(), start.getMonth(), start.getDate() - back, 17, 30).getTime()
      const weekday = new Date(day).getDay()
      people.forEach(({ userId }, at) => {
        const time = day + at * 97_000
        if (weekday % 6 && (at + back) % 5) write(1, userId, time, [work[(at + back) % 4], plans[(at * 3 + back) % 4]])
        if (weekday === 5 && (at + back) % 3)
          write(2, userId, time + 600_000, [work[at % 4], plans[(at + 1) % 4], String((at % 3) + 1)])
      })
      const seller = staff.accounts.first({ name: '曹雪晴' })!.id
      write(10, seller, day + 9e6, [
        String(180 + ((back * 37) % 120)),
        String(42_000 + ((back * 1_731) % 30_000)),
        '周末场次余票不多，建议加开线上直播票。',
      ])
      if (weekday === 1)
        write(
          9,
          seller,
          day,
          [],
          shows.map(([performName, rondaName, after, hour]) => ({
            performName,
            rondaName,
            performTime: `${formatDate(new Date(day + after * 86_400_000))} ${hour}:00`,
          })),
        )
    }
  })
}
