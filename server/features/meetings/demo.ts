import { formatDate } from '~/model/rules/dates'
import { bookedOn, readSpan } from '~/model/rules/meetingTimes'
import type { Office } from '../../core/office'
import type { Bookings } from './bookingTimes'
import { accepted, declined, undecided } from './storedBookings'
import type { Invitations } from './invitations'

/** The rooms of a theatre company, who has them these days, and meetings in every state. */
export const furnishMeetings = ({ staff }: Office, { rooms, book }: Bookings, invitations: Invitations) => {
  const id = (name: string) => staff.accounts.first({ name })!.id
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const day = (days: number) => formatDate(new Date(Date.now() + days * 86_400_000))

  const room = (name: string, containNumber: number, position: string, deviceType: string, status = 0) =>
    rooms.add({ organizationId, name, containNumber, position, deviceType, status }).id
  const large = room('一号会议室', 20, '办公楼二层东侧', '3,4,5')
  const rehearsal = room('三楼排练协调室', 12, '剧院三层，排练厅旁', '1,4')
  const script = room('剧本讨论室', 6, '办公楼四层', '4')
  room('贵宾接待室', 8, '剧院一层西门', '1,2')
  room('录音棚会谈间', 4, '剧院地下一层', '', 1)

  const take = (
    roomId: number,
    days: number,
    time: string,
    who: string,
    title?: string,
    others: [name: string, status: number][] = [],
    more: Parameters<typeof book>[1] = {},
  ) => {
    const userId = id(who)
    const participants = [
      { userId, status: accepted },
      ...others.map(([name, status]) => ({ userId: id(name), status })),
    ]
    book(
      { roomId, organizationId, userId, ...bookedOn(day(days), readSpan(time)!) },
      { ...(title ? { title } : {}), participants, ...more },
    )
  }
  take(large, 0, '09:00-10:30', '林晓雯', '人力资源周例会', [
    ['唐一鸣', accepted],
    ['叶思琪', undecided],
  ])
  take(
    large,
    0,
    '14:00-16:00',
    '彭思远',
    '春季巡演宣传方案',
    [
      ['何雨桐', accepted],
      ['钱诗涵', accepted],
      ['陈立远', undecided],
    ],
    { location: '办公楼二层东侧', description: '请各自带上一版海报初稿。' },
  )
  take(large, 0, '19:30-21:00', '郑浩然')
  take(rehearsal, 0, '10:00-12:00', '周子昂', '吊杆检修协调', [
    ['谢天宇', accepted],
    ['袁磊', declined],
    ['宋嘉宁', undecided],
  ])
  take(rehearsal, 0, '16:30-18:00', '宋嘉宁')
  take(script, 0, '13:30-15:00', '何雨桐')
  take(
    large,
    1,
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
  take(rehearsal, 1, '14:00-17:00', '周子昂')
  take(script, 2, '10:00-11:30', '宋嘉宁', '新剧本围读', [
    ['何雨桐', undecided],
    ['陈立远', accepted],
  ])

  const invite = (
    who: string,
    meetingName: string,
    meetingAddress: string,
    meetingAbstract: string,
    days: number,
    from: string,
    to: string,
    people: string[],
  ) =>
    invitations.send(
      {
        userId: id(who),
        organizationId,
        meetingName,
        meetingAddress,
        meetingAbstract,
        startTime: `${day(days)} ${from}:00`,
        endTime: `${day(days)} ${to}:00`,
      },
      people.map(id),
    ).id
  const answer = (meeting: number, who: string, status: 1 | 2, reason = '') =>
    invitations.answer(id(who), meeting, status, { reason })

  // Over by now, and answered by nobody in time.
  invite('林晓雯', '新员工座谈会', '多功能厅', '听听新同事入职一个月的感受。', -2, '15:00', '16:30', [
    '周子昂',
    '唐一鸣',
  ])
  const tour = invite('陈立远', '春季巡演启动会', '剧院排练厅', '确定巡演城市、人员与设备清单。', 1, '14:00', '16:30', [
    '林晓雯',
    '周子昂',
    '何雨桐',
    '宋嘉宁',
  ])
  answer(tour, '林晓雯', 1)
  answer(tour, '何雨桐', 2, '当天下午在苏州拜访合作剧院。')
  const safety = invite('周子昂', '舞台安全培训', '舞台技术组', '升降台与吊杆的操作要点。', 3, '09:30', '11:00', [
    '陈立远',
    '谢天宇',
    '袁磊',
  ])
  answer(safety, '谢天宇', 1)
  invitations.revoke(
    id('何雨桐'),
    invite('何雨桐', '媒体见面会', '一楼大厅', '', 2, '10:00', '12:00', ['陈立远', '周子昂']),
  )
}
