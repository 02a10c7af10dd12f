import type { UserId } from '~/model/records/ids'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nowText, readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { reportKindOf } from '~/model/rules/reportForms'
import type { Past } from '~/server/core/demoPast'
import { seasonBegins, showsBetween } from '~/server/demo/shows'
import type { Office } from '../../core/office'
import { kind, type Kind } from '../../core/data/records'
import type { Report } from './storedReports'
import type { Template, Templates } from './reportTemplates'

/**
 * What a day went on, and what comes next, in the words of each department: at least as many as it has people, so that no
 * two say the same, and all of it work that comes again on any day. They go up the list from day to day.
 */
type Work = Record<string, [done: string, next: string][]>
const ofTheatre: Work = {
  总经理办公室: [
    ['批了几份申请和合同，给合作院团回了电话', '去后台和观众厅转转'],
    ['开例会，和各部门对了一遍票房和预算', '看合同和待批的申请'],
    ['在后台和观众厅走了一圈，听大家说说难处', '开经营例会'],
  ],
  人力资源部: [
    ['看请假和补卡申请，答了几位同事关于调休的问题', '更新花名册'],
    ['和用人部门碰面试人选', '处理请假和补卡'],
    ['更新花名册，合同快到期的先问本人意向', '和用人部门碰面试人选'],
  ],
  招聘组: [
    ['筛简历，打电话约面试', '更新岗位信息'],
    ['陪用人部门面试，评价当天录好', '继续筛简历'],
    ['更新招聘网站上的岗位，回复应聘的人', '安排面试'],
  ],
  薪酬组: [
    ['核对考勤，漏打卡的已提醒', '整理加班和调休'],
    ['登记人员变动，社保和公积金跟着更新', '核对考勤'],
    ['整理加班和调休，对不上的找本人核实', '登记人员变动'],
  ],
  演出运营部: [
    ['和院团对技术要求，更新装台清单', '盯排练'],
    ['排化妆间和后台通道的使用时间，发给各班组', '继续对装台清单'],
    ['盯排练，把换景时间记下来发给舞台', '排化妆间'],
  ],
  票务组: [
    ['对账，线上和窗口都平', '核对团体票和工作票'],
    ['窗口值班，帮观众改签、退票', '和财务对账'],
    ['核对团体票和工作票，座位锁好', '窗口值班'],
  ],
  舞台技术组: [
    ['试运行吊杆，检查限位和护栏，读数已登记', '清点工具'],
    ['排练换景，道具归位', '检查吊杆'],
    ['理顺舞台两侧的线缆，清点工具', '配合排练换景'],
  ],
  灯光班: [
    ['对光，坏灯泡换掉', '跟排练走灯光'],
    ['擦灯，色纸按号放回', '继续对光'],
    ['跟排练走灯光，改过的亮度存进调光台', '擦灯、理色纸'],
  ],
  音响班: [
    ['话筒逐支试音，换电池', '跟排练录音'],
    ['调返送，台上说听得清了', '试话筒'],
    ['跟排练录音，有杂音的线挑出来修', '调返送'],
  ],
  市场营销部: [
    ['看各渠道售票，和票务对数', '联系媒体'],
    ['审推文和短视频，提了修改意见', '看售票数据'],
    ['和媒体、合作商家沟通后面的宣传', '审推文'],
  ],
  品牌组: [
    ['跟进海报和节目单，校对文字', '剪短视频'],
    ['写推文，挑图', '继续跟进海报'],
    ['剪排练花絮，回复评论区', '写推文'],
  ],
  渠道组: [
    ['给旅行社和学校报团体票价，答应的先留座', '和代售点对账'],
    ['回访老客户', '继续谈团体票'],
    ['和代售点对账，看各平台余票', '回访客户'],
  ],
  工程设备部: [
    ['看报修单，派给各班组，急的先修', '抽查巡检记录'],
    ['催配件和报价', '处理报修单'],
    ['到机房转了一圈，抽查巡检记录', '联系厂家'],
  ],
  机电组: [
    ['巡查水泵房和配电间，读数正常', '清洗空调滤网'],
    ['处理报修：灯、插座、门锁', '巡查机房'],
    ['清洗空调滤网，测回风温度', '处理报修'],
  ],
  安防组: [
    ['看监控，试门禁，正常', '登记施工人员'],
    ['检查灭火器和消防通道，挡路的杂物请人搬走', '检查监控和门禁'],
    ['登记进场施工人员，收回临时门卡', '检查消防通道'],
  ],
  场馆管理部: [
    ['巡场，松动的座椅和扶手报修', '确认领位班次'],
    ['接待参观，带他们走了一圈', '巡场'],
    ['登记失物，联系失主来取', '接待参观'],
    ['排领位和存包的班次，逐个打电话确认', '整理失物招领'],
  ],
  艺术教育部: [
    ['跟班上课，请假的约时间补', '整理服装和教具'],
    ['陪学员排练，录下来发给家长', '跟班上课'],
    ['接待咨询的家长，带他们看教室', '陪学员排练'],
    ['核对出勤和课时', '接待家长'],
    ['备课，选曲子，把要练的段落发到家长群', '核对出勤'],
    ['整理服装和教具，破的送去补', '备课'],
  ],
}

const ofPark: Work = {
  总经理办公室: [
    ['看客流和班次，和两家旅行社通了电话', '沿湖走一圈'],
    ['开晨会，处理各部门的申请', '看客流和班次'],
    ['沿湖走了一圈，和游客聊了几句', '开晨会'],
  ],
  景区运营部: [
    ['按客流调整游船和接驳车', '抽查服务台和讲解'],
    ['和各班组对班次，缺岗的找人顶上', '看客流，调班次'],
    ['抽查服务台和讲解，当场提醒', '对班次'],
  ],
  游客服务组: [
    ['接待团队，收回讲解器充电', '清点雨伞和轮椅'],
    ['服务台值班，问路和改票的最多', '接待团队'],
    ['清点雨伞、轮椅和导览图，捡到的东西联系游客', '服务台值班'],
  ],
  安全巡查组: [
    ['沿湖巡查，护栏和步道正常', '检查消防栓'],
    ['检查照明，不亮的报修', '沿湖巡查'],
    ['检查消防栓和岗亭，交接清楚', '检查照明'],
  ],
  项目管理部: [
    ['到工地看进度和安全，问题当场整改', '整理付款资料'],
    ['和施工方核对工程量', '去工地'],
    ['更新进度表', '核对工程量'],
    ['整理签证单和付款资料，缺的章请对方补', '更新进度表'],
  ],
  后勤保障部: [
    ['盘点仓库，快用完的下单', '安排员工餐'],
    ['检查接驳车的刹车、胎压和电量', '盘点仓库'],
    ['收货入库，安排员工餐', '检查接驳车'],
  ],
}

const ofHolding: Work = {
  总裁办: [
    ['汇总两家公司的经营数据，不明白的地方打电话问清', '准备会议材料'],
    ['接待来访，整理纪要', '汇总经营数据'],
    ['审阅合同和请示，准备会议材料', '接待来访'],
  ],
  财务管理部: [
    ['核对资金日报，余额相符', '更新预算执行表'],
    ['审付款单，缺附件的退回', '核对资金日报'],
    ['更新预算执行表，和两家公司的财务对数', '审付款单'],
  ],
  审计部: [
    ['抽查采购，看比价和验收单', '整理底稿'],
    ['抽查报销，疑问发给经办人', '继续抽查采购'],
    ['整理底稿，更新整改清单', '抽查报销'],
  ],
}

const remarksOfTheatre = [
  '前排余票不多，后排可以再推一推。',
  '亲子场咨询较多，家庭套票卖得最好。',
  '团体票到账两笔，散客与昨天持平。',
  '窗口人少，线上补回来一些。',
]
const remarksOfPark = ['游船票上午售完，下午加了两班。', '夜游船票占四成，扫码入园顺畅。', '团队多，讲解设备全部租出。']
const remarksOfHolding = ['两家联票卖得最好，多为家庭。', '几家企业来问年卡，已报价。', '礼品卡线上销量平稳。']
const [ofDay, ofWeek, ofMonth, ofShows, ofSales] = [1, 2, 3, 9, 10]
/** So many days statistics look back: at months, and at days and weeks. */
const [year, quarter] = [366, 66]

/** Reports for as long as statistics look back, so that nobody seems to have owed them until the demo began. */
export const furnishReports = (
  { staff, store }: Office,
  { step, now, day, workday, isFree, shiftOn }: Past,
  templates: Templates,
  reports: Kind<Report>,
) => {
  const idOf = (name: string) => staff.accounts.first({ name })!.id
  const company = (name: string, work: Work, ...receivers: string[]) => ({
    organizationId: staff.organizations.first({ name })!.id,
    work,
    receivers: receivers.map(idOf),
  })
  const theatre = company('海澜演艺有限公司', ofTheatre, '陈立远', '林晓雯')
  const park = company('海澜文旅有限公司', ofPark, '邓丽华', '宋嘉宁')
  const holding = company('海澜文化集团', ofHolding, '顾怀瑾', '沈佩兰')
  const companies = [theatre, park, holding]
  /** Of the department at the top, whose name each of these has. */
  const workOf = (work: Work, departmentId: number | null): Work[string] => {
    const { name, parentId } = staff.departments.get(departmentId)!
    return work[name] ?? workOf(work, parentId)
  }

  const nextWorkday = (date: string): string => (isFree(dayAfter(date)) ? nextWorkday(dayAfter(date)) : dayAfter(date))
  const mondayOf = (date: string) => dayAfter(date, -((readMoment(date).getDay() + 6) % 7))
  const [lastWorkday, season] = [workday(-1), seasonBegins({ workday })]

  const write = (
    type: number,
    userId: UserId,
    [date, minute]: [date: string, minute: number],
    values: string[],
    performDetails: Report['performDetails'] = [],
    { organizationId, receivers } = theatre,
  ) => {
    const at = readMoment(`${date} 00:00:00`).getTime() + Math.round(minute * 60_000)
    step(at, () => {
      const template = templates.ofType(organizationId, type)
      const { fields } = reportKindOf(type)!
      const readers = receivers.filter(id => id !== userId)
      const period = templates.periodAt(template)
      // Some of the last ones are still to be read; the others were with the first coffee, by one after the other.
      const isNew = date >= lastWorkday && userId % 3 === 0
      const coffee = readMoment(`${nextWorkday(date)} 08:35:00`).getTime() + (userId % 25) * 47_000
      const readTimes = readers
        .map((id, at) => [id, coffee + at * 380_000] as const)
        .filter(([, time]) => !isNew && time < now)
      reports.add({
        organizationId,
        reportTemplateId: template.id,
        reportType: type,
        userId,
        createTime: nowText(),
        reportDate: date,
        period: timestampToDateTimeString(period.from),
        reportDateInterval: period.text,
        reportParams: values.map((value, at) => ({ code: fields[at].code, value, name: fields[at].name })),
        performDetails,
        reportAttachments: [],
        receivers: readers,
        unread: readers.slice(readTimes.length),
        readTimes: Object.fromEntries(readTimes.map(([id, time]) => [id, timestampToDateTimeString(time)])),
      })
    })
  }

  const sales = [
    { company: theatre, seller: idOf('曹雪晴'), remarks: remarksOfTheatre },
    { company: park, seller: idOf('苏小曼'), remarks: remarksOfPark },
    { company: holding, seller: idOf('沈佩兰'), remarks: remarksOfHolding },
  ]
  // The chairman reads what the companies do, and tells of his own work in the group.
  step(now, () => {
    for (const { organizationId } of [theatre, park])
      for (const type of [ofDay, ofWeek, ofMonth])
        kind<Template>(store, 'report template').change(templates.ofType(organizationId, type).id, {
          lists: [{ since: 0, leftOut: [idOf('顾怀瑾')] }],
        })
  })
  // Whoever tries the demo writes of today themselves. After days off, work goes on where it stood.
  let workdays = year
  for (let back = year; back > 0; back--) {
    const date = day(-back)
    if (!isFree(date)) workdays--
    const next = nextWorkday(date)
    const [endsWeek, endsMonth] = [mondayOf(next) > date, next.slice(0, 7) > date.slice(0, 7)]
    const isLong = back > quarter
    for (const company of isFree(date) || (isLong && !endsMonth) ? [] : companies) {
      const seats = new Map<Work[string], number>()
      staff.people(company.organizationId).forEach(({ userId, departmentId, joined, account }, at) => {
        if (!departmentId) return
        const texts = workOf(company.work, departmentId)
        const seat = seats.get(texts) ?? 0
        seats.set(texts, seat + 1)
        const shift = shiftOn(account.name, date)
        if (!shift || joined > readMoment(date).getTime()) return
        const daysAgo = (days: number) => texts[(seat + workdays + days) % texts.length]
        const [done, plan] = daysAgo(0)
        const minute = (shift === 'day' ? 17 : 22) * 60 + 20 + ((at * 23 + back * 7) % 61) + (at % 10) / 10
        const luck = ((Math.abs(Math.sin(at * 13 + back * 78)) * 10_000) % 1) * 100
        if (!isLong && luck > 16) write(ofDay, userId, [date, minute], [done, plan], [], company)
        const sumUp = (...days: number[]) => [
          [...new Set(days.map(days => daysAgo(days)[0]))].join('；'),
          daysAgo(days[0])[1],
          String((at % 3) + 1),
        ]
        if (!isLong && endsWeek && luck > 24) write(ofWeek, userId, [date, minute + 8], sumUp(0, 2), [], company)
        if (endsMonth && luck > 12) write(ofMonth, userId, [date, minute + 15], sumUp(1, 3, 4), [], company)
      })
    }
    if (isLong) continue
    for (const { company, seller, remarks } of sales) {
      const [orders, income] = [180 + ((back * 37 + seller) % 120), 42_000 + ((back * 1_731 + seller * 97) % 30_000)]
      const values = [String(orders), String(income), remarks[back % remarks.length]]
      // Tickets are sold on days off, too.
      write(ofSales, seller, [date, 20 * 60 + ((back * 7) % 20)], values, [], company)
    }
    const coming = showsBetween(dayAfter(mondayOf(date), 7), dayAfter(mondayOf(next), 6)).filter(
      show => show.date >= season,
    )
    if (endsWeek && !isFree(date) && coming.length)
      write(
        ofShows,
        sales[0].seller,
        [date, 16 * 60 + 12],
        [],
        coming.map(({ name, round, date, begins }) => ({
          performName: name,
          rondaName: round,
          performTime: `${date} ${begins}:00`,
        })),
      )
  }
}
