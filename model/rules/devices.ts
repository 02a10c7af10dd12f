import type { DeviceType } from '~/model/records/equipment'
import { calculateDateRange1 } from './dates'
import type { Field, Refused } from './formFields'

// Every kind of device as data: how it is shown, what is measured, what it can be told.

/** `deviceType`; `kinds` describes them. */
export const heating = 1
export const fire = 2
export const pressure = 3
export const climate = 4
export const cooler = 5
export const camera = 6
export const door = 7
export const electricity = 8
export const waterLevel = 9
export const meter = 10
export const singlePhase = 11
export const startStop = 13
export const power = [electricity, meter, singlePhase]

/** `agreementType`: how the office reaches a device. */
export const byTopics = 1
export const byAddress = 2

/** `type` of statistics: how far they look back, which says also how fine they are. */
export const spans = { day: 1, week: 2, month: 3, year: 4 } as const
export const spanNames: Record<number, string> = {
  [spans.day]: '本日',
  [spans.week]: '近一周',
  [spans.month]: '近一月',
  [spans.year]: '近一年',
}
/** What a request for them says. */
export const statisticsOf = (type: number, now: Date) => {
  const { startDate: startTime, endDate: endTime } = calculateDateRange1(type - 1, now) as Record<string, string>
  return { startTime, endTime, type }
}

export interface DeviceKind {
  /** Of its tab; the power ones share theirs. */
  tab: string
  name: string
  icon: string
}
/** Others have no tab. */
export const kinds: Record<number, DeviceKind> = {
  [heating]: { tab: '智慧热力', name: '热力', icon: 'SmartHeat' },
  [fire]: { tab: '智慧消防', name: '消防', icon: 'IntelligentFirefight' },
  [pressure]: { tab: '智慧压力', name: '压力', icon: 'SmartPipeline' },
  [climate]: { tab: '智慧温控', name: '温控', icon: 'SmartTemperatureControl' },
  [cooler]: { tab: '智慧空调', name: '空调', icon: 'SmartAirCondition' },
  [camera]: { tab: '智慧监控', name: '监控', icon: 'IntelligentMonitor' },
  [door]: { tab: '智慧门禁', name: '门禁', icon: 'SmartAccessControl' },
  [electricity]: { tab: '智慧电力', name: '电力', icon: 'SmartPower' },
  [waterLevel]: { tab: '智慧水位', name: '水位', icon: 'WaterLevel' },
  [meter]: { tab: '智慧电力', name: '仪表电力', icon: 'SmartPower' },
  [singlePhase]: { tab: '智慧电力', name: '单相电力', icon: 'SmartPower' },
  [startStop]: { tab: '设备启停', name: '启停', icon: 'SmartStop' },
}

/** Where a device stands that was given no place. */
export const placeOf = (orderNo: unknown) => Number(orderNo) || 1e9

/** "-" for nothing, and for 0. */
export const valueText = (value: unknown, unit = '') =>
  value === undefined || value === null || value === '' || value === 0 ? '-' : `${String(value)}${unit}`

/** "key unit title", or "key title" */
const phases = (text: string) => ['A', 'B', 'C'].map(phase => text.replaceAll('?', phase))
const number = 'deviceNum 设备编号'
const water = ['inWaterTemp °C 进水温度', 'outWaterTemp °C 出水温度']
const both = ['status 状态', 'warningStatus 告警']
const electric = {
  table: ['currentValue A 电流/N', ...phases('?PhaseElectricCurrent A 电流?'), ...phases('?PhaseVoltage V 电压?')],
  popup: [],
  card: [...phases('?PhaseElectricCurrent A ?相电流'), 'currentValue A 电流'],
  history: [],
}
interface View {
  table?: string[]
  popup?: string[]
  card?: string[]
  history?: string[]
}
const views: Record<number, View> = {
  [heating]: { table: both, popup: [], card: [number] },
  [fire]: { table: both, popup: [], history: [number] },
  [pressure]: { table: ['pressureValue MPA 压力值'], history: ['pressureValue MPa 压力值'] },
  [climate]: {
    table: ['temperature °C 温度/出', 'humidity %RH 湿度/进'],
    popup: [number, 'temperature °C 温度', 'humidity %RH 湿度'],
    history: [number, 'temperature °C 温度/一路温度', 'twoWayTemp °C 二路温度', 'humidity %RH 湿度'],
  },
  [cooler]: {
    table: water,
    popup: ['getCondTemp °C 获取温度', 'setPoint °C 设置温度', 'condStatus 开关', 'condMode 模式'],
    card: [...water, 'setPoint °C 设置温度'],
    history: water,
  },
  [camera]: { table: both, popup: [] },
  [door]: { table: ['status 状态'], card: ['accessStatus 开关'], history: [number] },
  [electricity]: { ...electric, history: phases('?PhaseElectricCurrent A ?相电流') },
  [waterLevel]: { table: ['waterLevelValue CM 水位值'], popup: [number, 'waterLevelValue CM 水位值'] },
  [meter]: electric,
  [singlePhase]: electric,
  [startStop]: { table: ['status 状态'], popup: [] },
}
export interface Column {
  key: string
  unit: string
  title: string
}
const columnOf = (text: string): Column => {
  const [key, unit, title] = text.split(' ')
  return title ? { key, unit, title } : { key, unit: '', title: unit }
}
/** What a place shows of a kind; what isn't named there is that of the place before. */
export const columnsOf = (deviceType: number, place: keyof View): Column[] => {
  const order = ['table', 'popup', 'card', 'history'] as const
  const view = views[deviceType] ?? {}
  const found = order.slice(0, order.indexOf(place) + 1).findLast(name => view[name])
  return (found ? view[found]! : []).map(columnOf)
}

export interface Measured {
  /** Its limits: with `UpperValue` and `LowerValue`. */
  limit: string
  /** What the device reports. */
  reading: string
}
const phaseOf = (phase: string) =>
  [
    'me MeritoriousElectricity',
    're ReactiveElectricity',
    'v Voltage',
    'e ElectricCurrent',
    'ap ActivePower',
    'rp ReactivePower',
    'rf PowerFactor',
  ].map(text => {
    const [short, long] = text.split(' ')
    return `${phase.toLowerCase()}p${short} ${phase}Phase${long}`
  })
/** Alarm codes 1, 2, … of a kind: "key of the limits, key of the reading", or one for both. */
const points: Record<number, string[]> = {
  [heating]: [
    'osTemperature',
    'noceTemperature',
    'osPressure',
    'nocePressure',
    'tsTemperature',
    'bisTemperature',
    'tsPressure',
    'bisPressure',
    'rvFeedback',
    'rvHotWaterFeedback',
    'tsHotWaterTemperature',
    'bisHotWaterTemperature',
    'tsHotWaterPressure',
    'bisHotWaterPressure',
    'instantTraffic',
    'accrueTraffic',
    'instantHeat',
    'accrueHeat',
  ],
  [pressure]: ['pressure pressureValue'],
  [climate]: ['humidity', 'temperature'],
  [cooler]: ['inWaterTemp', 'outWaterTemp'],
  [electricity]: [
    'mte meritoriousTotalElectricity',
    'ate activeTotalElectricity',
    'mp meritoriousPower',
    'rp reactivePower',
    ...phaseOf('A'),
    ...phaseOf('B'),
    ...phaseOf('C'),
    '',
    'gridFrequency',
  ],
  [waterLevel]: ['waterLevel waterLevelValue'],
  [meter]: ['current currentValue', 'meterPower'],
  [singlePhase]: ['singlePhaseCurrent currentValue', 'APhaseVoltage'],
}
const twoPipes = ['temperature', 'twoWayTemp']
export const measuredOf = (deviceType: number, isPipeTemp = 0): (Measured | undefined)[] =>
  (deviceType === climate && isPipeTemp === 1 ? twoPipes : (points[deviceType] ?? [])).map(text => {
    const [limit, reading = limit] = text.split(' ')
    return limit ? { limit, reading } : undefined
  })

/** `type` of a command. */
export const orders = {
  coolerOn: 2,
  coolerOff: 3,
  heat: 4,
  cool: 5,
  openDoor: 6,
  closeDoor: 7,
  setTemperature: 8,
  start: 9,
  stop: 10,
  readTemperature: 11,
} as const
/** `condMode` of a cooler that has said so. */
export const modes = { cool: 1, heat: 2 } as const

/** A command is the state that is wished for, in the words in which the device reports it. */
interface Command {
  deviceType: number
  /** Only while the device is in this state. */
  while?: Record<string, number>
  wish: Record<string, unknown>
}
export const commands: Record<number, Command> = {
  [orders.coolerOn]: { deviceType: cooler, while: { condStatus: 0 }, wish: { condStatus: 1 } },
  [orders.coolerOff]: { deviceType: cooler, while: { condStatus: 1 }, wish: { condStatus: 0 } },
  [orders.heat]: { deviceType: cooler, while: { condStatus: 0 }, wish: { condMode: modes.heat } },
  [orders.cool]: { deviceType: cooler, while: { condStatus: 0 }, wish: { condMode: modes.cool } },
  [orders.openDoor]: { deviceType: door, while: { accessStatus: 0 }, wish: { accessStatus: 1 } },
  [orders.closeDoor]: { deviceType: door, while: { accessStatus: 1 }, wish: { accessStatus: 0 } },
  [orders.setTemperature]: { deviceType: cooler, wish: {} },
  [orders.start]: { deviceType: startStop, while: { firingStatus: 0 }, wish: { firingStatus: 1 } },
  [orders.stop]: { deviceType: startStop, while: { firingStatus: 1 }, wish: { firingStatus: 0 } },
  [orders.readTemperature]: { deviceType: cooler, wish: { read: 'getCondTemp' } },
}
/** °C, by `condMode`. */
export const setPoints: Record<number, { key: string; from: number; to: number }> = {
  [modes.cool]: { key: 'coolCondTemp', from: 10, to: 25 },
  [modes.heat]: { key: 'hotCondTemp', from: 25, to: 50 },
}
/** The next whole degree; nothing leads further out of the range, but from outside each step back counts. */
export const stepped = ({ from, to }: { from: number; to: number }, now: number, by: 1 | -1) => {
  if (by > 0) return now < to ? Math.floor(now) + 1 : undefined
  return now > from ? Math.ceil(now) - 1 : undefined
}

/** One odd topic ends the line of all devices. */
export const isTopic = (topic: string) => !/^\$|[+#\p{C}]/u.test(topic) && topic.split('/').length <= 20

// Alarms in words.

const names = {
  [heating]: [
    '一供温度',
    '一回温度',
    '一供压力',
    '一回压力',
    '二供温度',
    '二回温度',
    '二供压力',
    '二回压力',
    '阀门反馈',
    '热水阀门反馈',
    '热水二供温度',
    '热水二回温度',
    '热水二供压力',
    '热水二回压力',
    '瞬时流量',
    '累积流量',
    '瞬时热量',
    '累积热量',
  ],
  [cooler]: ['进水温度', '出水温度'],
  [electricity]: [
    '有功总电能',
    '无功总电能',
    '有功功率',
    '无功功率',
    ...['A', 'B', 'C'].flatMap(phase =>
      ['有功电能', '无功电能', '电压', '电流', '有功功率', '无功功率', '功率因数'].map(name => `${phase}相${name}`),
    ),
    '三相电流不平衡',
    '电网频率',
  ],
} as Record<number, string[]>
const pipes: Record<number, string[]> = { 0: ['湿度', '温度'], 1: ['一路温度', '二路温度'] }
const single: Record<number, string> = {
  [pressure]: '压力值',
  [waterLevel]: '水位值',
  [meter]: '仪表电力',
  [singlePhase]: '单相电力',
}

export interface AlarmContent {
  type?: number | string
  isPipeTemp?: number | string
  address?: string
  command?: string
  typeName?: string
  time?: string
  tempAlarmName?: string
  tempLevel?: string
}
export const readContent = <T = AlarmContent>(text: unknown): T => {
  if (typeof text !== 'string') return (text ?? {}) as T
  try {
    return (JSON.parse(text) ?? {}) as T
  } catch {
    return {} as T
  }
}
/** Whatever a fire system says in words that aren't known is a fire, too. */
export const isFire = ({ deviceType, content }: { deviceType: number; content?: string }) => {
  const { command = '' } = readContent(content)
  return Number(deviceType) === fire && (/火/.test(command) || !/故障|屏蔽|恢复/.test(command))
}
/** Of a device's open alarms, the newest first: no fault hides a fire, and no fire that is over another one. */
export const mostUrgent = <A extends { deviceType: number; content?: string; isOver?: 1 }>(alarms: A[]) =>
  alarms.find(alarm => isFire(alarm) && !alarm.isOver && !readContent(alarm.content).command?.includes('恢复')) ??
  alarms.at(0)
export const alarmText = ({
  type,
  deviceType,
  ruleType,
  content,
}: {
  type: number
  deviceType: number
  ruleType?: number | null
  content?: string
}) => {
  const prefix = { 1: '大于', 2: '小于' }[Number(ruleType)] ?? ''
  const {
    type: code,
    isPipeTemp = 0,
    address = '',
    command = '',
    tempAlarmName = '',
    tempLevel = '',
  } = readContent(content)
  const kind = Number(deviceType)
  const said = (name?: string) => (name ? `${name}-报警` : '-')
  if (Number(type) === 1) return prefix + said(single[kind])
  if (Number(type) !== 2) return `${prefix}-`
  if (kind === fire) return `${prefix}${address}-${command}`
  if (kind === camera) return `${prefix}${tempAlarmName}-${tempLevel}`
  return prefix + said((kind === climate ? pipes[Number(isPipeTemp)] : names[kind])?.[Number(code) - 1])
}

/** The label of a limit, by its key. */
export const limitLabel = (key: string): string => {
  const hot = (start: string) => (key.startsWith(`${start}HotWater`) ? '热水' : '')
  const phase = (letter: string) =>
    Object.entries({
      me: '有功电能',
      re: '无功电能',
      v: '电压',
      e: '电流',
      ap: '有功功率',
      rp: '无功功率',
      rf: '功率因数',
    }).map(([short, name]) => [`${letter.toLowerCase()}p${short}`, `${letter}相${name}`] as const)
  const prefixes = [
    ['os', '一供'],
    ['noce', '一回'],
    ['ts', `${hot('ts')}二供`],
    ['bis', `${hot('bis')}二回`],
    ['rv', `${hot('rv')}阀门`],
    ['instant', '瞬时'],
    ['accrue', '累积'],
    ['inWater', '进水'],
    ['outWater', '出水'],
    ['current', '电流'],
    ['singlePhaseCurrent', '单相电流'],
    ['waterLevel', '水位'],
    ['mte', '有功总电能'],
    ['ate', '无功总电能'],
    ['mp', '有功功率'],
    ['rp', '无功功率'],
    ...phase('A'),
    ...phase('B'),
    ...phase('C'),
    ['gridFrequency', '电网频率'],
  ] as const
  const measures = { temp: '温度', humidity: '湿度', pressure: '压力', traffic: '流量', heat: '热量', feedback: '反馈' }
  const measure = Object.entries(measures).find(([word]) => key.toLowerCase().includes(word))?.[1] ?? ''
  const bound = key.includes('UpperValue') ? '上限值' : key.includes('LowerValue') ? '下限值' : ''
  // The second pipe is measured by the same word.
  const second = key.startsWith('twoWayTemp') ? '二路' : ''
  return second + (prefixes.find(([prefix]) => key.startsWith(prefix))?.[1] ?? '') + measure + bound
}

// Series of the charts.

const series = (text: string) =>
  text
    .split(' ')
    .map(pair => pair.split('='))
    .map(([name, key]) => ({ name, key: `${key}AverageValue` }))
const heat = series(
  '一供温度=osTemperature 一供压力=osPressure 阀门开合度=rvFeedback 一回温=noceTemperature 一回压=nocePressure 二供压=tsPressure 二供温=tsTemperature 二回压=bisPressure 二回温=bisTemperature 热水阀门开合度=rvHotWaterFeedback 热水二供压=tsHotWaterPressure 热水二供温=tsHotWaterTemperature 热水二回压=bisHotWaterPressure 热水二回温=bisHotWaterTemperature 瞬时流量=instantTraffic 累计流量=accrueTraffic 瞬时热量=instantHeat 累计热量=accrueHeat',
)
const grid = [
  ...[
    '电压=?PhaseVoltage',
    '电流=?PhaseElectricCurrent',
    '有功功率=?PhaseActivePower',
    '无功功率=?PhaseReactivePower',
    '功率因数=?PhasePowerFactor',
    '有功电能=?PhaseMeritoriousElectricity',
    '无功电能=?PhaseReactiveElectricity',
  ].flatMap(text =>
    phases(text).flatMap((one, at) => series(one).map(({ name, key }) => ({ name: `${'ABC'[at]}相${name}`, key }))),
  ),
  ...series(
    '总有功功率=meritoriousPower 总有功电能=meritoriousTotalElectricity 总无功功率=reactivePower 总无功电能=activeTotalElectricity 电网频率=gridFrequency',
  ),
]
/** Kinds of which one measure at a time is drawn. */
export const chosenSeries: Record<number, { name: string; key: string }[]> = { [heating]: heat, [electricity]: grid }
const drawn: Record<number, string> = {
  [pressure]: '压力值=pressure',
  [cooler]: '进水温度=inWaterTemp 出水温度=outWaterTemp',
  [waterLevel]: '水位值=waterLevel',
  [meter]: '电力=meterPower',
  [singlePhase]: 'A相电压=APhaseVoltage',
}
export const seriesOf = (
  deviceType: number,
  { isPipeTemp = 0, chosen }: { isPipeTemp?: number; chosen?: string } = {},
) => {
  const all = chosenSeries[deviceType]
  if (all) return [all.find(({ key }) => key === chosen) ?? all[0]]
  if (deviceType === climate)
    return series(isPipeTemp === 1 ? '一路温度=temperature 二路温度=twoWayTemp' : '温度=temperature 湿度=humidity')
  return drawn[deviceType] ? series(drawn[deviceType]) : []
}

// Forms.

/** How many characters the fields of devices, areas and rules hold. */
export const longestOf = (key: string): number =>
  ({
    name: 100,
    number: 100,
    username: 100,
    ruleName: 100,
    directorName: 50,
    regionX: 50,
    regionY: 50,
    regionZ: 50,
    directorPhone: 30,
    port: 10,
    channelNum: 10,
    extranetPort: 10,
  })[key] ?? 200

const text = (key: string, label: string, need: string | undefined = `${label}不能为空！`): Field => ({
  key,
  label,
  kind: 'text',
  hint: '请输入',
  need,
  max: longestOf(key),
})
const spare = (key: string, label: string) => ({ ...text(key, label), need: undefined })
const yes = (key: string, label: string): Field => ({
  key,
  label,
  kind: 'choice',
  options: [
    { code: 0, name: '否' },
    { code: 1, name: '是' },
  ],
  need: `${label}不能为空！`,
})

const protocols = [
  { code: byTopics, name: 'mqtt' },
  { code: byAddress, name: 'haikang' },
]
const mqttFields: Field[] = [
  text('clientId', '客户端Id'),
  // As the device sees them.
  { ...text('subTopic', '订阅主题'), hint: '设备在此接收指令' },
  { ...text('pubTopic', '发布主题'), hint: '设备在此上报数据' },
  yes('isHaveRule', '设置规则'),
  {
    key: 'revertType',
    label: '归属值',
    kind: 'choice',
    options: [
      { code: 0, name: '请选择' },
      { code: 1, name: 'A变压器' },
      { code: 2, name: 'B变压器' },
    ],
    need: '请选择',
    when: ({ deviceType }) => Number(deviceType) === meter,
  },
]
/** The office keeps the login of a camera to itself: left empty, it stays. */
const loginOf = (isKnown: boolean): Field[] =>
  [text('username', '登录用户名'), { ...text('password', '登录密码'), masked: true }].map(field =>
    isKnown ? { ...field, need: undefined, hint: '不修改请留空' } : field,
  )
const cameraFields: Field[] = [
  text('port', '端口号'),
  yes('isPassengerFlow', '统计客流量'),
  yes('isThermalLmaging', '热成像'),
  yes('isReplay', '可回放'),
  { ...spare('channelNum', '通道号'), when: ({ isReplay }) => Number(isReplay) === 1 },
  spare('extranetIP', '外网IP'),
  spare('extranetPort', '外网端口'),
]
const lastFields: Field[] = [
  text('addressIP', '设备地址IP'),
  text('directorName', '负责人名称'),
  text('directorPhone', '负责人电话'),
  text('mountAddress', '安装地址'),
  spare('marking', '设备型号'),
  spare('manufacturer', '设备厂家'),
  { key: 'orderNo', label: '排序值', kind: 'stepper', spare: true },
]
/** What a device is registered with, by how the office reaches it. */
export const deviceFields = (agreementType: number, types: DeviceType[], { isKnown = false } = {}): Field[] => [
  {
    key: 'agreementType',
    label: '协议类型',
    kind: 'choice',
    options: protocols,
    need: '请选择协议类型！',
    clears: ['password'],
  },
  agreementType === byAddress
    ? { key: 'deviceType', label: '设备类型', kind: 'computed', says: () => '摄像头' }
    : {
        key: 'deviceType',
        label: '设备类型',
        kind: 'choice',
        options: types.filter(({ value }) => value !== camera).map(({ value, name }) => ({ code: value, name })),
        need: '请选择设备类型！',
      },
  text('name', '设备名称'),
  text('number', '设备编号'),
  ...(agreementType === byAddress ? [...loginOf(isKnown), ...cameraFields] : mqttFields),
  ...lastFields,
]
export const areaFields: Field[] = [
  text('name', '区域名称'),
  ...['X', 'Y', 'Z'].map(axis => text(`region${axis}`, `区域坐标(${axis})`)),
  { key: 'orderNo', label: '排序', kind: 'stepper' },
]
/** What is wrong with limits as they were typed; both of a measure have the same key but for its end. */
export const wrongLimit = (limits: object): Refused | undefined => {
  const typed = Object.entries(limits).map(([key, value]) => [key, String(value ?? '').trim()] as const)
  const figures = new Map(typed.filter(([, text]) => text).map(([key, text]) => [key, Number(text)]))
  for (const [key, figure] of figures) {
    if (!Number.isFinite(figure)) return { key, text: '限值必须为数字' }
    const lower = key.replace('UpperValue', 'LowerValue')
    if (figure < figures.get(lower)!) return { key, with: lower, text: '下限值不能高于上限值' }
  }
}
/** A rule's name and one field for each of its limits. */
export const ruleFields = (limits: object): Field[] => [
  text('ruleName', '规则名称'),
  ...Object.keys(limits).map((key, at) => ({ ...spare(key, limitLabel(key)), apart: !at })),
]
