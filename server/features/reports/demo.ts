import type { UserId } from '~/model/records/ids'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nowText, readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { reportKindOf } from '~/model/rules/reportForms'
import type { Past } from '~/server/core/demoPast'
import { seasonBegins, showsBetween } from '~/server/demo/shows'
import type { Office } from '../../core/office'
import type { Kind } from '../../core/data/records'
import type { Report } from './storedReports'
import type { Templates } from './reportTemplates'

/** What a day went on, and what comes next, in the words of each department: as many as it has people, so that no two say the same. */
type Work = Record<string, [done: string, next: string][]>
const ofTheatre: Work = {
  总经理办公室: [
    ['与江畔交响乐团确认两场音乐会的合同细节，下午开经营例会', '拜访省演出行业协会，谈校园巡演的剧场'],
    ['审阅下季度演出计划和预算，和票务对了一遍预售', '听市场部汇报校园巡演宣传方案'],
    ['到排练厅看合成，灯光还要再收一收', '和工程设备部定升降台检修时间'],
  ],
  人力资源部: [
    ['面试三位舞台技术岗候选人，两位进入复试', '整理试用期转正材料'],
    ['核对本月考勤，找两位同事补了外出说明', '准备工资表初稿'],
    ['更新员工手册里的调休规则，发各部门征求意见', '汇总意见，周内定稿'],
    ['办理两位新同事入职，带他们走了一遍剧院', '安排消防和舞台安全培训'],
  ],
  演出运营部: [
    ['整理舞台设备台账，完成灯光回路检查', '继续核对音响线路'],
    ['与乐团确认装台时间，更新技术清单', '准备周末演出的人员排班'],
    ['周末场演出顺利，散场后复位灯杆和话筒', '检修两支有杂音的无线话筒'],
    ['跟进票务系统对账，处理两起退票', '核对周年音乐会的工作票'],
    ['陪导演走台，记下七处换景时间', '把换景表发给各班组'],
  ],
  舞台技术组: [
    ['检查一号升降台的限位和护栏，记下运行读数', '把读数发给工程设备部'],
    ['吊杆逐根试运行，更换一处磨损的钢丝绳卡', '复核配重，贴好限重牌'],
    ['换灯泡六只，重新对了一遍面光', '清点色纸和备用灯泡'],
    ['侧光架加固，理顺舞台两侧的线缆', '检修两支有杂音的无线话筒'],
    ['校了一遍返送音箱，乐手听得更清楚', '补做两根话筒线'],
  ],
  市场营销部: [
    ['完成宣传海报终稿，提交印刷', '盯印厂打样，准备节目单文字'],
    ['走访两家旅行社，谈成一笔团体票', '把团体票的座区报价发过去'],
    ['剪好排练花絮短视频，晚上八点发布', '整理评论区的问题，统一回复'],
    ['和三家媒体约了首演前的后台探访', '准备媒体通稿和照片'],
    ['更新三处路牌广告，拍照留档', '对比各渠道的购票情况'],
  ],
  工程设备部: [
    ['巡查地下水泵房和配电间，读数正常', '更换三楼走廊两盏应急灯'],
    ['二号升降台加注润滑油，异响减轻，仍需停机细查', '联系厂家确认检修日期'],
    ['清洗大剧场空调滤网，回风温度恢复正常', '排练厅空调同样处理'],
    ['检查监控和门禁，后台摄像头重新对焦', '整理维保记录'],
  ],
  场馆管理部: [
    ['安排周末场领位和存包，补充了两处指示牌', '清点雨伞架和婴儿车'],
    ['接待两批参观，整理失物招领登记', '联系三位失主来取'],
    ['排好临时领位员的班次，逐一电话确认', '检查座椅和扶手'],
  ],
  艺术教育部: [
    ['少儿舞蹈班排完第二段，请假两人', '周六补一节排练'],
    ['声乐班试唱音乐会返场曲目，效果不错', '和乐团对一次伴奏速度'],
    ['整理假期课程表，发给家长群', '统计报名人数，确定教室'],
    ['走访两所小学，约好下月的艺术课', '寄送课程介绍'],
    ['补齐九份学员安全告知书', '制作结业证书'],
  ],
}

const ofPark: Work = {
  总经理办公室: [
    ['和演艺公司对接灯光节演出，下午巡看临水步道', '听各部门汇报开幕夜准备情况'],
    ['审阅客流预测和班次安排，和两家旅行社通了电话', '主持安全例会'],
  ],
  景区运营部: [
    ['日常巡查两圈，临水步道清出落叶和一处松动的石板', '继续盯护栏施工，做好绕行引导'],
    ['接待团队十一批，讲解设备充电时多备了六套', '更新服务台的中英文导览图'],
    ['处理走失物品四件，全部联系到游客', '清点雨伞和轮椅'],
    ['整理夜间巡查记录，补了两处照明报修', '和后勤确认更换时间'],
    ['带四位临时讲解员走了一遍路线', '抽查讲解词'],
    ['重贴夜游路线的地面导向', '试走一遍散场路线'],
  ],
  项目管理部: [
    ['湖心舞台钢架验收通过，补了两处防滑条', '协调灯光设备上船运输'],
    ['整理步道改造的工程量清单，和施工方核对', '提交付款资料'],
    ['和演艺公司过了一遍灯光秀节目顺序', '现场确认演员候场位置'],
    ['检查湖区线缆和配电箱，贴好警示牌', '安排灯具试亮'],
  ],
  后勤保障部: [
    ['核对仓库饮用水和雨具库存，下了补货单', '安排灯光节加班餐'],
    ['检修接驳车两辆，更换一组刹车片', '清洗其余三辆'],
  ],
}

const ofHolding: Work = {
  总裁办: [
    ['汇总两家公司的经营周报，标出三处要追问的数字', '准备季度经营会议程'],
    ['陪同来访的文旅投资方参观剧院和湖区', '整理会谈纪要，发给与会各方'],
    ['审阅校园巡演和灯光节的合作协议', '与法务核对违约条款'],
  ],
  财务管理部: [
    ['核对两家公司的资金日报，余额相符', '测算下季度资金安排'],
    ['完成审计所需的银行函证', '补齐两份合同的付款凭证'],
    ['和票务组对账，差额为两笔在途退款', '更新预算执行表'],
  ],
  审计部: [
    ['抽查物资采购三笔，手续齐全', '继续抽查差旅报销'],
    ['整理灯光节工程的签证单，列出两处疑问', '约项目管理部当面核对'],
  ],
}

const remarksOfTheatre = [
  '周末场次余票不多，建议加开线上直播票。',
  '亲子场咨询较多，家庭套票卖得最好。',
  '团体票到账两笔，散客与昨天持平。',
  '下雨，窗口人少，线上补回来一些。',
]
const remarksOfPark = [
  '游船票上午售完，下午加了两班。',
  '夜游船票占四成，扫码入园顺畅。',
  '两个学校团队入园，讲解设备全部租出。',
]
const remarksOfHolding = ['两家联票卖得最好，多为家庭。', '企业团购年卡四十张，月底统一开票。', '礼品卡线上销量平稳。']
const [ofDay, ofWeek, ofMonth, ofShows, ofSales] = [1, 2, 3, 9, 10]
/** So many days statistics look back: at months, and at days and weeks. */
const [year, quarter] = [366, 66]

/** Reports for as long as statistics look back, so that nobody seems to have owed them until the demo began. */
export const furnishReports = (
  { staff }: Office,
  { step, day, workday, isFree, shiftOn }: Past,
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
      // The last ones are still coming in; the boss reads the others with the first coffee.
      const isNew = date >= lastWorkday && userId % 3 === 0
      const read = timestampToDateTimeString(
        readMoment(`${nextWorkday(date)} 08:35:00`).getTime() + (userId % 25) * 47_000,
      )
      const isRead = date < lastWorkday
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
        unread: isNew ? readers : [],
        readTimes: isNew
          ? {}
          : Object.fromEntries(readers.map(id => [id, isRead ? read : timestampToDateTimeString(at + 240_000)])),
      })
    })
  }

  const sales = [
    { company: theatre, seller: idOf('曹雪晴'), remarks: remarksOfTheatre },
    { company: park, seller: idOf('苏小曼'), remarks: remarksOfPark },
    { company: holding, seller: idOf('沈佩兰'), remarks: remarksOfHolding },
  ]
  // Whoever tries the demo writes of today themselves.
  for (let back = year; back > 0; back--) {
    const date = day(-back)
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
        const daysAgo = (days: number) => texts[(seat + back + days) % texts.length]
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
