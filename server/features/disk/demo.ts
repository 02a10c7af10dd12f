import type { UserId } from '~/model/records/ids'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import { nowText } from '~/model/rules/dates'
import { housePhoto, pianoPhoto, stagePhoto } from '~/server/demo/drawings'
import { paper, uploads } from '~/server/demo/papers'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import type { Disk } from './storedFiles'

/** Papers and pictures of a concert, as its people share them. */
export const furnishDisk = (office: Office, { step, workday }: Past, disk: Disk) => {
  const { staff } = office
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, head, tech, brand, planner, manager] = ['陈立远', '林晓雯', '周子昂', '何雨桐', '宋嘉宁', '郑浩然'].map(
    name => staff.accounts.first({ name })!.id,
  )
  const space = (when: string, ownerId: UserId, name: string, diskType: number, members: UserId[]) =>
    step(
      when,
      () =>
        disk.spaces.add({
          name,
          diskType,
          spaceType: members.length ? spaceTypes.shared : spaceTypes.own,
          partyBuildingType: -1,
          organizationId,
          ownerId,
          members: members.length ? members : [ownerId],
        }).id,
    )
  const put = (
    when: string,
    userId: UserId,
    [place, folder]: [space: () => number, folder?: () => number],
    name: string,
    bytes: () => Buffer | Promise<Buffer>,
  ) =>
    step(when, async () => {
      const found = disk.spaces.get(place())!
      const bizCode = found.diskType === diskTypes.album ? '10101' : '10102'
      const file = await uploads(office, organizationId, bizCode)(userId, name, bytes())
      return disk.addFile(userId, found, folder?.() ?? -1, { file, name: '' }).id
    })
  const share = (
    when: string,
    userId: UserId,
    entryId: () => number,
    members: UserId[],
    [readWhen, readers]: [string, UserId[]],
  ) => {
    const shared = step(
      when,
      () =>
        disk.shares.add({
          entryId: entryId(),
          userId,
          organizationId,
          createTime: nowText(),
          members,
          readTimes: {},
          isCancel: 0,
        }).id,
    )
    step(readWhen, () => {
      disk.shares.change(shared(), { readTimes: Object.fromEntries(readers.map(id => [id, nowText()])) })
    })
  }

  const concert = space(`${workday(-18)} 10:05`, boss, '周年音乐会资料', diskTypes.files, [boss, head, tech, planner])
  const stage = step(
    `${workday(-17)} 09:40`,
    () => disk.addFolder(tech, disk.spaces.get(concert())!, -1, { name: '舞台图纸' }).id,
  )
  put(`${workday(-17)} 09:52`, tech, [concert, stage], '灯位图说明.pdf', () =>
    paper('灯位图说明', [
      '一、面光十二台，挂于二道面光桥，角度四十五度，正面白光铺满乐队区。',
      '二、侧光左右各六台，高低两层，用暖色托住弦乐声部。',
      '三、逆光八台，第三首起渐亮，返场曲目时全部打开。',
      '四、追光两台，由二楼追光室操作，只跟指挥和独唱。',
      '五、装台顺序：先吊杆，后侧光架，最后对光；对光时请乐团空出舞台两小时。',
    ]),
  )
  put(`${workday(-16)} 14:18`, tech, [concert, stage], '音响清单.pdf', () =>
    paper('音响设备清单', [
      '主扩声：线阵音箱左右各八只，超低音四只。',
      '返送：地面返送六只，指挥位单独一只。',
      '话筒：弦乐组吊挂四支，木管三支，独唱无线两支，备用两支。',
      '调音台：数字调音台一台，舞台接口箱两只，备用电源一台。',
      '领用人：袁磊　归还日期：演出结束次日中午前。',
    ]),
  )
  const flow = put(`${workday(-6)} 16:22`, planner, [concert], '演出流程单.pdf', () =>
    paper('周年音乐会流程单', [
      '18:30　观众入场，大厅弦乐四重奏迎宾。',
      '19:30　开场：《节日序曲》，指挥登台，灯光渐亮。',
      '19:38　上半场：管弦乐四首，主持人串场两次。',
      '20:20　中场休息十五分钟，换景，补调钢琴。',
      '20:35　下半场：独唱与合唱，返场两首，全体谢幕；预计 21:30 散场。',
    ]),
  )
  const contract = put(`${workday(-12)} 11:08`, boss, [concert], '演出合同范本.pdf', () =>
    paper('演出合同', [
      '甲方：海澜演艺有限公司　乙方：　　　　　　',
      '一、乙方按约定的日期、曲目和演出人员完成演出，并参加一次带妆彩排。',
      '二、甲方提供场地、灯光、音响和后台用房，并负责售票与现场安全。',
      '三、演出费分两次支付：签约后七日内付百分之三十，演出结束后十日内付清。',
      '四、因不可抗力不能演出的，双方另定日期；一方无故取消的，赔偿对方已发生的费用。',
      '五、本合同一式两份，双方签字盖章后生效。',
    ]),
  )
  const members = [boss, head, tech, planner, manager]
  const album = space(`${workday(-10)} 18:06`, planner, '周年音乐会排练', diskTypes.album, members)
  const photos = 7
  for (let at = 0; at < photos; at++)
    put(
      `${workday(-4 + Math.floor(at / 2))} 1${4 + (at % 4)}:${21 + at * 4}`,
      manager,
      [album],
      `排练${at + 1}.jpg`,
      () => (at % 2 ? pianoPhoto : stagePhoto)((at * 360) / photos, at),
    )

  const own = space(`${workday(-25)} 09:20`, boss, '我的空间', diskTypes.files, [])
  put(`${workday(-13)} 17:12`, boss, [own], '下季度演出计划.pdf', () =>
    paper('下季度演出计划', [
      '第一个月：周年音乐会两场，《四季序曲》四场，亲子场每周日上午。',
      '第二个月：《江南夜话》六场，周末加演下午场。',
      '第三个月：校园巡演启动，八所学校、十二场；大剧场检修一周。',
      '票房目标三百二十万元，团体票占三成。',
      '需要定下来的：巡演车辆、第二套灯光控制台、临时领位员人数。',
    ]),
  )
  const moments = space(`${workday(-24)} 13:31`, boss, '剧场瞬间', diskTypes.album, [boss, head, brand])
  for (const at of [0, 1, 2])
    put(`${workday(-15 + at * 4)} 19:${14 + at * 9}`, boss, [moments], `谢幕${at + 1}.jpg`, () =>
      at % 2 ? housePhoto(at) : stagePhoto(20 + at * 95, at + 3),
    )

  const papersOf: [branch: number, name: string, text: string[]][] = [
    [
      1,
      '支部年度学习计划.pdf',
      [
        '一、每月第一个非演出日集中学习，时间一小时，地点多功能厅。',
        '二、一季度：党章与廉洁自律准则；二季度：安全生产与服务规范。',
        '三、三季度：走进社区剧场，义务演出两场；四季度：总结与民主评议。',
        '四、巡演在外的同志用手机参加，学习记录与现场同等对待。',
        '五、每次学习由一位党员领读，轮值表附后。',
      ],
    ],
    [
      2,
      '廉洁从业承诺书.pdf',
      [
        '一、不私留、不倒卖工作票，不借演出安排为亲友谋取便利。',
        '二、采购按流程比价，不指定供应商，不收受礼金和礼品卡。',
        '三、票款当日入账，退票当面核对。',
        '四、发现问题先停下来，再向纪检委员报告。',
        '五、以上承诺接受同事监督。',
      ],
    ],
    [
      3,
      '职工福利说明.pdf',
      [
        '一、生日当月发放蛋糕卡一张，可在集团餐厅或合作门店使用。',
        '二、春节、端午、中秋发放慰问品，品种每年征求一次意见。',
        '三、每人每年可申请家属观演票四张，提前三天向票务登记。',
        '四、住院慰问、婚育慰问由部门工会小组长代办。',
        '五、羽毛球馆每周两晚开放，凭工牌入场。',
      ],
    ],
  ]
  for (const [at, [partyBuildingType, name, text]] of papersOf.entries())
    step(`${workday(-20)} 10:${12 + at * 9}`, async () => {
      const bytes = paper(name.replace('.pdf', ''), text)
      const file = await uploads(office, organizationId, `1020${partyBuildingType}`)(boss, name, bytes)
      disk.addFile(boss, disk.branchSpace(partyBuildingType, organizationId), -1, { file, name: '' })
    })

  share(`${workday(-11)} 09:33`, boss, contract, [head, planner], [`${workday(-10)} 08:52`, [planner]])
  share(`${workday(-6)} 16:31`, planner, flow, [boss, tech, brand], [`${workday(-6)} 16:58`, [boss, tech]])
}
