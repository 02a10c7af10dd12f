import {
  FileMessageContent,
  ImageMessageContent,
  type MessageContent,
  QuoteInfo,
  SoundMessageContent,
  TextMessageContent,
} from '~/model/im'
import type { ConversationKey } from '~/model/im/wire'
import { pianoPhoto, poster, stagePhoto } from '../demo/drawings'
import { melody } from '../demo/melody'
import { paper } from '../demo/papers'
import type { Past } from '../core/demoPast'
import type { Office } from '../core/office'
import { chatIdOf } from './messages/chatIds'

/** What somebody says: words, a picture, a file, or something played. */
type Said =
  | string
  | { photo(part?: number): Promise<Buffer>; size?: [width: number, height: number] }
  | { file: string; title: string; text: string[] }
  | { plays: true }
interface More {
  /** By its place among the lines before: -1 is the last one. */
  answers?: number
  names?: string
}
/** A working day before today with a time, or so many minutes ago. */
type Line = [when: [days: number, time: string] | number, who: string, said: Said, more?: More]
interface Chat {
  /** A chat of two has none. */
  group?: string
  people: string[]
  lines: Line[]
  /** How many of the last lines each of these hasn't read yet. */
  unread?: Record<string, number>
}

const flow = [
  '18:30　观众入场，大厅弦乐四重奏迎宾。',
  '19:30　开场：《节日序曲》，指挥登台，灯光渐亮。',
  '19:38　上半场：管弦乐四首，主持人串场两次。',
  '20:20　中场休息十五分钟，换景，补调钢琴。',
  '20:35　下半场：独唱与合唱，返场两首，全体谢幕。',
]
const programme = [
  '封面：周年音乐会　海澜大剧院',
  '上半场：《节日序曲》《红旗颂》《良宵》《花好月圆》',
  '下半场：《我爱你中国》《长江之歌》《在希望的田野上》',
  '返场：《茉莉花》与《拉德茨基进行曲》',
  '演奏：江畔交响乐团　统筹：宋嘉宁　舞台监督：周子昂',
]
const budget = [
  '演出收入预计一千二百四十万元，其中票房九百八十万元，包场与赞助二百六十万元。',
  '演出成本七百九十万元，最大的一项是外请院团的演出费。',
  '设备更新一百二十万元：小剧场灯光改造、二号升降台大修。',
  '校园巡演单列：八所学校、十二场，支出八十六万元，补贴五十万元。',
  '结余目标一百一十万元，较上年增加百分之六。',
]

const chats: Chat[] = [
  {
    group: '周年音乐会筹备',
    people: ['宋嘉宁', '陈立远', '林晓雯', '周子昂', '何雨桐', '郑浩然', '曹雪晴', '钱诗涵', '谢天宇', '袁磊'],
    lines: [
      [[-6, '09:32'], '宋嘉宁', '大家早！周年音乐会的事都在这个群里说：装台、排练、票务、宣传，有变动第一时间同步。'],
      [[-6, '09:36'], '郑浩然', '收到。乐团后天进场排练，排练厅我已经订好了。'],
      [[-6, '09:41'], '曹雪晴', '票务收到，今天先把座位图锁好。'],
      [[-6, '14:10'], '何雨桐', '主视觉出了一版，大家看看颜色'],
      [[-6, '14:10'], '何雨桐', { photo: poster, size: [560, 750] }],
      [[-6, '14:18'], '陈立远', '好看，喜庆又大气。标题再大一点，远处也能看清。', { answers: -2 }],
      [[-6, '14:25'], '钱诗涵', '好的陈总，今晚改。'],
      [[-4, '10:05'], '宋嘉宁', '流程单更新了，各组对一下自己的时间。'],
      [[-4, '10:05'], '宋嘉宁', { file: '周年音乐会流程单.pdf', title: '周年音乐会流程单', text: flow }],
      [[-4, '10:20'], '周子昂', '中场换景十五分钟有点紧，能不能给到二十？'],
      [[-4, '10:26'], '宋嘉宁', '可以，下半场顺延五分钟，我改好再发。', { answers: -1 }],
      [[-4, '10:31'], '曹雪晴', '那散场时间我同步给检票和停车场。'],
      [[-3, '16:42'], '郑浩然', '今天第一次联排，效果比想的好！'],
      [[-3, '16:42'], '郑浩然', { photo: part => stagePhoto(200, 5, part) }],
      [[-3, '16:43'], '郑浩然', { photo: part => pianoPhoto(40, 1, part) }],
      [[-3, '16:50'], '陈立远', '辛苦大家。灯光再收一点，让乐团更突出。'],
      [[-3, '16:53'], '谢天宇', '明白，逆光压到六成，明天再看一遍。'],
      [[-2, '11:15'], '宋嘉宁', '返场想加《茉莉花》，我弹了开头，听听这个速度合不合适'],
      [[-2, '11:15'], '宋嘉宁', { plays: true }],
      [[-2, '11:20'], '袁磊', '速度正好，扩声我留一点混响。'],
      [[-2, '11:24'], '何雨桐', '好听！可以剪进预热视频吗？'],
      [[-2, '11:26'], '宋嘉宁', '当然，晚上给你一个干净的版本。', { answers: -1 }],
      [[-1, '15:30'], '曹雪晴', '第一场只剩八十多张，第二场还有两百一十张。'],
      [[-1, '15:36'], '陈立远', '@何雨桐 不错。亲子家庭这边再推一推，重点带第二场。', { names: '何雨桐' }],
      [[-1, '15:40'], '何雨桐', '好的，今晚八点发一条，配排练花絮。'],
      [58, '周子昂', '二号升降台还停着，等厂家来修，装台请先用一号台。'],
      [52, '郑浩然', '收到，走台改用一号台。'],
      [41, '宋嘉宁', { file: '节目单终稿.pdf', title: '周年音乐会节目单', text: programme }],
      [40, '宋嘉宁', '@陈立远 陈总，节目单准备送印了，您方便时看一眼终稿。', { names: '陈立远' }],
      [23, '钱诗涵', '封面用金色这一版，印厂说来得及。'],
    ],
    unread: { 陈立远: 3, 林晓雯: 5, 周子昂: 1, 何雨桐: 2, 曹雪晴: 3, 袁磊: 5 },
  },
  {
    people: ['陈立远', '顾怀瑾'],
    lines: [
      [[-4, '15:02'], '顾怀瑾', '立远，演艺公司的滚动预算草案什么时候能看到？'],
      [[-4, '15:09'], '陈立远', '顾董，两三天内发给您，校园巡演也放进去。'],
      [[-4, '15:11'], '顾怀瑾', '好，巡演单列一页，董事会会问。'],
      [[-1, '17:10'], '陈立远', { file: '滚动预算草案.pdf', title: '演艺公司滚动预算草案', text: budget }],
      [[-1, '17:11'], '陈立远', '草案发您了，巡演在第二部分。'],
      [70, '顾怀瑾', '看了，思路清楚。音乐会给我留两张票，带家里老人去听。'],
    ],
    unread: { 陈立远: 1 },
  },
  {
    people: ['陈立远', '林晓雯'],
    lines: [
      [[-5, '17:20'], '林晓雯', '陈总，灯光班复试的两位简历发您邮箱了，都不错。'],
      [[-5, '17:42'], '陈立远', '看了，第二位更稳一些，你来定。'],
      [[-5, '17:43'], '林晓雯', '好，那我明天和他谈入职时间。'],
      [[-2, '09:05'], '陈立远', '音乐会的值班表排好了吗？'],
      [[-2, '09:12'], '林晓雯', '排好了，上午发公告。'],
      [95, '林晓雯', '提醒您一下：您的年假还没怎么休，忙完音乐会给自己放几天吧 😊'],
    ],
    unread: { 陈立远: 1 },
  },
  {
    people: ['周子昂', '陈立远'],
    lines: [
      [[-1, '10:02'], '周子昂', '陈总，二号升降台下降到底有异响，我先停用了，维修申请刚提。'],
      [[-1, '10:15'], '陈立远', '做得对，安全第一。申请我看完就批。'],
      [[-1, '10:16'], '周子昂', '谢谢陈总，厂家说配件有现货。'],
    ],
  },
  {
    people: ['何雨桐', '周子昂'],
    lines: [
      [[-2, '12:02'], '何雨桐', '楼下新开的面馆，一起？'],
      [[-2, '12:04'], '周子昂', '十分钟，收完这根线就来。'],
      [[-2, '12:05'], '何雨桐', '给你占座！'],
      [33, '何雨桐', '花絮剪好了，你扛灯架那段特别帅，我留着了哈哈'],
      [33, '何雨桐', { photo: part => stagePhoto(320, 6, part) }],
    ],
    unread: { 周子昂: 2 },
  },
  {
    people: ['钱诗涵', '何雨桐'],
    lines: [
      [[-3, '10:30'], '何雨桐', '诗涵，海报还差一个小程序码，我让票务发你。'],
      [[-3, '10:44'], '钱诗涵', '收到了，放右下角。'],
      [[-1, '18:12'], '钱诗涵', '三个尺寸都导好了，放在共享盘里。'],
      [27, '钱诗涵', '印厂问纸张用哑光还是亮面，你倾向哪个？'],
    ],
    unread: { 何雨桐: 1 },
  },
  {
    people: ['谢天宇', '周子昂'],
    lines: [
      [[-3, '17:05'], '谢天宇', '昂哥，逆光改到六成了，你明天帮我从观众席看一眼。'],
      [[-3, '17:08'], '周子昂', '行，九点半我在池座等你。'],
      [[-2, '09:52'], '周子昂', '比昨天舒服多了，就这样。'],
    ],
  },
  {
    people: ['唐一鸣', '林晓雯'],
    lines: [
      [[-2, '14:30'], '唐一鸣', '林姐，灯光师那位答应了，过两周来报到。'],
      [[-2, '14:33'], '林晓雯', '太好了，工位和工牌提前准备好。'],
      [46, '唐一鸣', '工牌照片他发来了，我先录进系统。'],
    ],
    unread: { 林晓雯: 1 },
  },
  {
    group: '海澜湖灯光节保障',
    people: ['邓丽华', '梁宏伟', '苏小曼', '石磊', '段誉铭', '宋嘉宁'],
    lines: [
      [[-5, '09:10'], '邓丽华', '灯光节开幕夜预计入园一万二，游客服务、巡查和演出三块都在这里对接。'],
      [[-5, '09:18'], '苏小曼', '服务台加到六个，饮用水和雨伞都备好。'],
      [[-5, '09:25'], '梁宏伟', '巡查分四组，临水步道多放两个人。'],
      [[-2, '16:20'], '段誉铭', '湖心舞台搭好了，承重测过，可以上人。'],
      [[-2, '16:27'], '宋嘉宁', '收到，演艺公司这边出四位演员，傍晚先走一遍台。'],
      [64, '邓丽华', '天气不错，风也小。大家按表到位，辛苦了！'],
    ],
    unread: { 宋嘉宁: 1, 石磊: 1 },
  },
  {
    people: ['段誉铭', '宋嘉宁'],
    lines: [
      [[-3, '10:40'], '段誉铭', '嘉宁，湖区灯光秀的节目顺序定了吗？'],
      [[-3, '10:52'], '宋嘉宁', '定了，舞蹈开场，独唱收尾，一共二十五分钟。'],
      [35, '段誉铭', '太好了。我一会儿去看舞台，你几点到？'],
    ],
    unread: { 宋嘉宁: 1 },
  },
  {
    people: ['沈佩兰', '顾怀瑾'],
    lines: [
      [[-2, '09:20'], '沈佩兰', '顾董，董事会材料还差审计部一份，今天下班前给您。'],
      [[-2, '17:46'], '沈佩兰', '都齐了，放在您桌上，电子版也归档了。'],
      [[-2, '17:58'], '顾怀瑾', '好，辛苦。'],
      [49, '沈佩兰', '音乐会的票陈总那边留好了，池座中间。'],
    ],
    unread: { 顾怀瑾: 1 },
  },
]

/** What colleagues have said to each other these days; half of it is still to be read. */
export const furnishChats = (office: Office, { step, now, workday, lately }: Past) => {
  const { im, staff, files } = office
  const account = (name: string) => staff.accounts.first({ name })!
  const personOf = (name: string) => account(name).imId

  const contentOf = async (said: Said, who: string, { names }: More): Promise<MessageContent> => {
    if (typeof said === 'string') return new TextMessageContent(said, names ? 1 : 0, names ? [personOf(names)] : [])
    const about = { bizCode: 'im', bizId: '', organizationId: null, userId: account(who).id, secret: true }
    const upload = async (fileName: string, bytes: Buffer) => {
      const saved = await files.bring(bytes, { ...about, fileName })
      return files.address({ ...saved, secret: false })
    }
    if ('photo' in said) {
      const [imageWidth, imageHeight] = said.size ?? [750, 560]
      const [bytes, preview] = [await said.photo(), (await said.photo(0.24)).toString('base64')]
      const address = await upload(`IMG_${2000 + (bytes.length % 1000)}.jpg`, bytes)
      return Object.assign(new ImageMessageContent(undefined, address, preview), { imageWidth, imageHeight })
    }
    if ('plays' in said) {
      const { bytes, seconds } = melody()
      return new SoundMessageContent(undefined, await upload('voice.wav', bytes), seconds)
    }
    const page = paper(said.title, said.text)
    return new FileMessageContent(undefined, await upload(said.file, page), said.file, page.length)
  }

  for (const { group, people, lines, unread = {} } of chats) {
    const momentOf = ([when]: Line) => (typeof when === 'number' ? lately(when) : `${workday(when[0])} ${when[1]}`)
    const first = lines[0]
    const [begins] = Array.isArray(first[0]) ? [`${workday(first[0][0])} ${first[0][1].slice(0, 3)}01`] : [now]
    const target = group
      ? step(begins, () => {
          const [{ id: userId, imId: person }, ...others] = people.map(account)
          const members = others.map(({ imId }) => imId)
          const device = { person, userId } as Parameters<typeof im.createGroup>[1]
          return im.createGroup({ name: group, portrait: '', extra: '', type: 1, members }, device).groupId
        })
      : undefined
    const chatFor = (who: string): ConversationKey => ({
      type: target ? 1 : 0,
      target: target?.() ?? personOf(people.find(name => name !== who)!),
      line: 0,
    })
    const sent: (() => { uid: number; time: number })[] = []
    for (const [at, line] of lines.entries()) {
      const [, who, said, more = {}] = line
      const uid = step(momentOf(line), async () => {
        const content = await contentOf(said, who, more)
        if (more.answers && content instanceof TextMessageContent) {
          const [, author, quoted] = lines[at + more.answers]
          content.quoteInfo = Object.assign(new QuoteInfo(), {
            messageUid: BigInt(sent[at + more.answers]().uid),
            userId: personOf(author),
            userDisplayName: author,
            messageDigest: quoted as string,
          })
        }
        const { uid, time } = im.send(personOf(who), chatFor(who), content.encode())
        return { uid, time }
      })
      sent.push(uid)
    }
    step(now, () => {
      for (const who of people) {
        const read = sent.at(-1 - (unread[who] ?? 0))!().time
        im.markRead(personOf(who), chatIdOf(personOf(who), chatFor(who)), read)
      }
    })
  }
}
