import { bookedOn, readSpan } from '~/model/rules/meetingTimes'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import type { Bookings } from './bookingTimes'
import { accepted, declined, undecided } from './storedBookings'
import type { Invitations } from './invitations'

/** The rooms of a theatre company, who has them these days, and meetings in every state. */
export const furnishMeetings = (
  { staff }: Office,
  { step, day, workday, shiftOn }: Past,
  { rooms, bookings, book, answer }: Bookings,
  invitations: Invitations,
) => {
  const id = (name: string) => staff.accounts.first({ name })!.id
  const theatre = staff.organizations.first({ name: '海澜演艺有限公司' })!.id

  const park = staff.organizations.first({ name: '海澜文旅有限公司' })!.id
  const room = (
    name: string,
    containNumber: number,
    position: string,
    deviceType: string,
    status = 0,
    organizationId = theatre,
  ) =>
    step(
      `${workday(-30)} 09:30`,
      () => rooms.add({ organizationId, name, containNumber, position, deviceType, status }).id,
    )
  const large = room('一号会议室', 20, '办公楼二层东侧', '3,4,5')
  const rehearsal = room('三楼排练协调室', 12, '剧院三层，排练厅旁', '1,4')
  const script = room('剧本讨论室', 6, '办公楼四层', '4')
  room('贵宾接待室', 8, '剧院一层西门', '1,2')
  room('录音棚会谈间', 4, '剧院地下一层', '', 1)
  const holding = staff.organizations.first({ name: '海澜文化集团' })!.id
  const board = room('董事会会议室', 16, '集团总部九层', '3,4,5', 0, holding)
  const lake = room('湖畔会议室', 14, '游客中心二层', '3,4', 0, park)
  room('码头接待室', 6, '东码头旁', '1', 0, park)

  let minute = 0
  const take = (
    roomId: () => number,
    date: string,
    time: string,
    who: string,
    title?: string,
    others: [name: string, status: number][] = [],
    more: Parameters<typeof book>[1] = {},
    organizationId = theatre,
  ) => {
    minute += 3
    const participants = [
      { userId: id(who), status: accepted },
      ...others.map(([name]) => ({ userId: id(name), status: undecided })),
    ]
    // Long before the earliest of them.
    const booking = step(
      `${workday(-4)} 10:${10 + minute}`,
      () =>
        book(
          { roomId: roomId(), organizationId, userId: id(who), ...bookedOn(date, readSpan(time)!) },
          { ...(title ? { title } : {}), participants, ...more },
        ).id,
    )
    for (const [at, [name, status]] of others.entries())
      if (status !== undecided)
        step(`${workday(-4)} ${13 + at}:${10 + minute}`, () => answer(bookings.get(booking())!, id(name), status))
  }
  take(large, workday(-2), '15:00-16:30', '郑浩然', '音乐会排练进度会', [
    ['周子昂', accepted],
    ['宋嘉宁', accepted],
    ['陈立远', accepted],
  ])
  // Offices meet again after the holidays; of the stage and the guards somebody is there every day.
  const onStage = ['宋嘉宁', '董婉清', '冯海燕'].find(name => shiftOn(name, day(0)))!
  const atLake = ['梁宏伟', '石磊', '龙飞', '万里'].find(name => shiftOn(name, day(0)) === 'day')!
  take(large, workday(0), '09:00-10:30', '林晓雯', '人力资源周例会', [
    ['唐一鸣', accepted],
    ['叶思琪', undecided],
  ])
  take(
    large,
    workday(0),
    '14:00-16:00',
    '彭思远',
    '校园巡演宣传方案',
    [
      ['何雨桐', accepted],
      ['钱诗涵', accepted],
      ['陈立远', undecided],
    ],
    { location: '办公楼二层东侧', description: '请各自带上一版海报初稿。' },
  )
  take(large, workday(0), '19:30-21:00', '郑浩然')
  take(rehearsal, workday(0), '10:00-12:00', '周子昂', '吊杆检修协调', [
    ['谢天宇', accepted],
    ['袁磊', declined],
    ['宋嘉宁', undecided],
  ])
  take(rehearsal, day(0), '16:30-18:00', onStage)
  take(script, workday(0), '10:30-12:00', '何雨桐')
  take(
    large,
    workday(1),
    '09:30-11:30',
    '陈立远',
    '经营分析会',
    [
      ['林晓雯', accepted],
      ['周子昂', undecided],
      ['何雨桐', undecided],
      ['郑浩然', accepted],
    ],
    { location: '办公楼二层东侧', description: '各部门汇报上月经营情况，每人十分钟。' },
  )
  take(rehearsal, workday(1), '16:30-18:00', '周子昂')
  take(script, workday(2), '10:00-11:30', '宋嘉宁', '新剧本围读', [
    ['何雨桐', undecided],
    ['陈立远', accepted],
  ])
  take(
    board,
    workday(0),
    '15:00-17:00',
    '沈佩兰',
    '季度经营会',
    [
      ['顾怀瑾', undecided],
      ['罗振华', accepted],
      ['蒋文静', accepted],
    ],
    { location: '集团总部九层', description: '两家公司的经营数据已发给各位，请会前看完。' },
    holding,
  )
  take(
    lake,
    workday(0),
    '13:30-15:00',
    '梁宏伟',
    '灯光节保障碰头会',
    [
      ['宋嘉宁', accepted],
      ['邓丽华', undecided],
    ],
    {},
    park,
  )
  take(lake, day(0), '16:00-17:00', atLake, undefined, [], {}, park)

  const invite = (
    when: string,
    who: string,
    meetingName: string,
    meetingAddress: string,
    meetingAbstract: string,
    date: string,
    [from, to]: [string, string],
    people: string[],
    organizationId = theatre,
  ) =>
    step(
      when,
      () =>
        invitations.send(
          {
            userId: id(who),
            organizationId,
            meetingName,
            meetingAddress,
            meetingAbstract,
            startTime: `${date} ${from}:00`,
            endTime: `${date} ${to}:00`,
          },
          people.map(id),
        ).id,
    )
  const says = (when: string, meeting: () => number, who: string, status: 1 | 2, reason = '') =>
    step(when, () => void invitations.answer(id(who), meeting(), status, { reason }))

  // Over by now.
  const welcome = invite(
    `${workday(-5)} 11:20`,
    '林晓雯',
    '新员工座谈会',
    '多功能厅',
    '听听新同事入职一个月的感受。',
    workday(-3),
    ['15:00', '16:30'],
    ['陈立远', '周子昂', '唐一鸣'],
  )
  says(`${workday(-5)} 13:08`, welcome, '陈立远', 1)
  says(`${workday(-5)} 14:31`, welcome, '唐一鸣', 1)
  says(`${workday(-5)} 15:06`, welcome, '周子昂', 1)
  const tour = invite(
    `${workday(-2)} 09:15`,
    '陈立远',
    '校园巡演启动会',
    '剧院排练厅',
    '确定巡演城市、人员与设备清单。',
    workday(1),
    ['14:00', '16:30'],
    ['林晓雯', '周子昂', '何雨桐', '宋嘉宁'],
  )
  says(`${workday(-2)} 09:41`, tour, '林晓雯', 1)
  says(`${workday(-2)} 11:12`, tour, '何雨桐', 2, '当天下午在苏州拜访合作剧院。')
  const safety = invite(
    `${workday(-1)} 10:05`,
    '周子昂',
    '舞台安全培训',
    '舞台技术组',
    '升降台与吊杆的操作要点。',
    workday(3),
    ['09:30', '11:00'],
    ['陈立远', '谢天宇', '袁磊'],
  )
  says(`${workday(-1)} 10:47`, safety, '谢天宇', 1)
  const opening = invite(
    `${workday(-1)} 11:02`,
    '梁宏伟',
    '灯光节现场会',
    '湖心舞台',
    '走一遍入园、候场和散场的路线，各带一位同事。',
    workday(1),
    ['10:00', '11:30'],
    ['邓丽华', '段誉铭', '宋嘉宁'],
    park,
  )
  says(`${workday(-1)} 11:26`, opening, '段誉铭', 1)
  const press = invite(
    `${workday(-1)} 11:30`,
    '何雨桐',
    '媒体见面会',
    '一楼大厅',
    '',
    workday(2),
    ['10:00', '12:00'],
    ['陈立远', '周子昂'],
  )
  step(`${workday(-1)} 13:24`, () => void invitations.revoke(id('何雨桐'), press()))
}
