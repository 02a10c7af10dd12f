/** A place: the organization's number, the department's path, the position. */
type Place = [organization: number, department: string, position: string]

export interface DemoPerson {
  mobile: string
  name: string
  places: Place[]
  heads?: boolean
  manages?: boolean
  roles?: string[]
  superAdmin?: boolean
  disabled?: boolean
  /** Came some weeks ago, on trial. */
  isNew?: boolean
  real?: boolean
  picture?: string
  about?: string
}

export const organizations = ['海澜文化集团', '海澜演艺有限公司', '海澜文旅有限公司']

export const departments = [
  ['总裁办', '财务管理部', '审计部'],
  [
    '总经理办公室',
    '人力资源部/招聘组',
    '人力资源部/薪酬组',
    '演出运营部/舞台技术组/灯光班',
    '演出运营部/舞台技术组/音响班',
    '演出运营部/票务组',
    '市场营销部/品牌组',
    '市场营销部/渠道组',
    '工程设备部/机电组',
    '工程设备部/安防组',
    '场馆管理部/综合科',
    '艺术教育部/综合科',
  ],
  [
    '总经理办公室',
    '景区运营部/游客服务组',
    '景区运营部/安全巡查组/日班',
    '景区运营部/安全巡查组/夜班',
    '项目管理部/前期组',
    '项目管理部/建设组',
    '后勤保障部',
  ],
]

export const fixed: (DemoPerson & { about: string })[] = [
  {
    mobile: '13800000001',
    name: '陈立远',
    places: [[1, '总经理办公室', '总经理']],
    heads: true,
    manages: true,
    about: '陈立远, holds every manager role',
  },
  {
    mobile: '13800000002',
    name: '林晓雯',
    places: [[1, '人力资源部', '人事主管']],
    heads: true,
    roles: ['ROLE_HUMAN_MANAGER'],
    about: '林晓雯, heads 人力资源部 and its HR assistant',
  },
  { mobile: '13800000003', name: '周子昂', places: [[1, '演出运营部/舞台技术组', '舞台监督']], about: '周子昂, staff' },
  { mobile: '13800000004', name: '何雨桐', places: [[1, '市场营销部/品牌组', '品牌专员']], about: '何雨桐, staff' },
  {
    mobile: '13800000005',
    name: '宋嘉宁',
    places: [
      [1, '演出运营部', '演出统筹'],
      [2, '项目管理部', '项目顾问'],
    ],
    about: '宋嘉宁, works for two organizations',
  },
  {
    mobile: '13800000006',
    name: '新同事',
    places: [],
    real: false,
    picture: '',
    about: 'a new account: identity not verified, no organization',
  },
  {
    mobile: '13800000007',
    name: '系统管理员',
    places: [[0, '', '系统管理员']],
    superAdmin: true,
    about: 'super administrator',
  },
  {
    mobile: '13800000008',
    name: '方志强',
    places: [[1, '工程设备部', '工程师']],
    disabled: true,
    about: 'disabled account',
  },
  { mobile: '13800000009', name: '许静怡', places: [], about: '许静怡, identity verified, no organization' },
]

/** One for each company that has no manager among those above. */
const managing = ['顾怀瑾', '邓丽华']

const rest: [name: string, ...place: Place][] = [
  ['顾怀瑾', 0, '总裁办', '董事长'],
  ['沈佩兰', 0, '总裁办', '总裁助理'],
  ['罗振华', 0, '财务管理部', '财务总监'],
  ['蒋文静', 0, '审计部', '审计专员'],
  ['唐一鸣', 1, '人力资源部/招聘组', '招聘专员'],
  ['叶思琪', 1, '人力资源部/薪酬组', '薪酬专员'],
  ['郑浩然', 1, '演出运营部', '运营经理'],
  ['曹雪晴', 1, '演出运营部/票务组', '票务主管'],
  ['马骏', 1, '演出运营部/票务组', '票务员'],
  ['谢天宇', 1, '演出运营部/舞台技术组/灯光班', '灯光师'],
  ['董婉清', 1, '演出运营部/舞台技术组/灯光班', '灯光师'],
  ['袁磊', 1, '演出运营部/舞台技术组/音响班', '音响师'],
  ['冯海燕', 1, '演出运营部/舞台技术组/音响班', '音响师'],
  ['彭思远', 1, '市场营销部', '市场经理'],
  ['钱诗涵', 1, '市场营销部/品牌组', '设计师'],
  ['吕志远', 1, '市场营销部/渠道组', '渠道经理'],
  ['丁晨曦', 1, '市场营销部/渠道组', '渠道专员'],
  ['魏建国', 1, '工程设备部', '设备经理'],
  ['姚远', 1, '工程设备部/机电组', '机电工程师'],
  ['潘晓东', 1, '工程设备部/机电组', '电工'],
  ['韩冬', 1, '工程设备部/安防组', '安防员'],
  ['邓丽华', 2, '总经理办公室', '总经理'],
  ['梁宏伟', 2, '景区运营部', '运营经理'],
  ['苏小曼', 2, '景区运营部/游客服务组', '服务主管'],
  ['白露', 2, '景区运营部/游客服务组', '讲解员'],
  ['石磊', 2, '景区运营部/安全巡查组/日班', '巡查员'],
  ['龙飞', 2, '景区运营部/安全巡查组/日班', '巡查员'],
  ['万里', 2, '景区运营部/安全巡查组/夜班', '巡查员'],
  ['段誉铭', 2, '项目管理部', '项目经理'],
  ['侯佳怡', 2, '项目管理部/前期组', '策划'],
  ['孟祥瑞', 2, '项目管理部/建设组', '工程师'],
  ['江映月', 2, '后勤保障部', '后勤主管'],
  ['秦川', 2, '后勤保障部', '仓库管理员'],
  // Names as real companies have them.
  ['张伟', 1, '场馆管理部/综合科', '综合专员'],
  ['单文静', 1, '场馆管理部/综合科', '文员'],
  ['解小红', 1, '场馆管理部', '领位员'],
  ['𠮷田惠', 1, '艺术教育部', '舞蹈教师'],
  ['张伟', 1, '艺术教育部/综合科', '综合专员'],
  ['曾国强', 1, '艺术教育部/综合科', '统计员'],
  ['阿依古丽·买买提江', 1, '艺术教育部', '舞蹈编导'],
  ["Sean O'Neill", 1, '艺术教育部', '声乐教师'],
]

export const people: DemoPerson[] = rest.map(([name, ...place], at) => ({
  mobile: String(13900000001 + at),
  name,
  places: [place],
  manages: managing.includes(name),
  isNew: at === rest.length - 1,
}))

/** Visitors log in as these: what people do themselves is left to them. */
const tried = new Set([...fixed, ...people.filter(({ manages }) => manages)].map(({ mobile }) => mobile))
export const isTried = ({ mobile }: { mobile: string }) => tried.has(mobile)
