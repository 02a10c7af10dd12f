import { nowText, readMoment } from '~/model/rules/dates'
import {
  byAddress,
  byTopics,
  camera,
  climate,
  cooler,
  door,
  electricity,
  fire,
  heating,
  meter,
  pressure,
  singlePhase,
  startStop,
  waterLevel,
} from '~/model/rules/devices'
import type { Past } from '~/server/core/demoPast'
import { seasonBegins, showsBetween } from '~/server/demo/shows'
import type { Office } from '../../core/office'
import { encryptionWith } from '../../core/data/encryption'
import type { Alarms } from './alarms'
import type { Averages } from './measuredAverages'
import type { PassersBy } from './passersBy'
import type { Devices } from './storedDevices'
import { figureAt, measuresOf } from './simulatedDevices'

const day = 86_400_000

/** In the order of their lists. Of 电力 each transformer has its meter, with what hangs on it. */
const names: [type: number, ...names: string[]][] = [
  [heating, '一号换热站'],
  [fire, '一层烟感回路', '二层烟感回路', '三层烟感回路', '地下室烟感回路', '舞台烟感回路'],
  [pressure, '消防主管压力', '喷淋管压力'],
  [climate, '大剧场温湿度', '化妆间温湿度', '服装库温湿度'],
  [cooler, '大剧场空调', '排练厅空调', '票务厅空调'],
  [camera, '正门摄像头', '后台摄像头'],
  [door, '后台入口门禁', '设备间门禁', '办公区门禁'],
  [waterLevel, '消防水池', '集水坑'],
  [meter, 'A变压器仪表'],
  [singlePhase, '舞台单相电'],
  [meter, 'B变压器仪表'],
  [singlePhase, '后台单相电'],
  [electricity, '总配电柜'],
  [startStop, '一号循环泵', '二号循环泵', '排风机'],
]

/** What the second company has around its lake. */
const atLake: [type: number, name: string][] = [
  [heating, '游客中心换热站'],
  [climate, '游客中心温湿度'],
  [waterLevel, '湖心水位'],
]

/** Kinds that stand in the cellar. */
const below = new Set<number>([heating, pressure, electricity, waterLevel, meter, startStop])

/** A theatre full of devices, with the year that lies behind them, and an alarm that somebody has seen to. */
export const furnishEquipment = (
  { staff, settings }: Office,
  { step, now, day: dayFrom, workday }: Past,
  { devices, areas }: Devices,
  { averages, alarms, passersBy, listen }: { averages: Averages; alarms: Alarms; passersBy: PassersBy; listen(): void },
) => {
  const [organizationId, park] = ['海澜演艺有限公司', '海澜文旅有限公司'].map(
    name => staff.organizations.first({ name })!.id,
  )
  const { encrypt } = encryptionWith(settings.secret)
  const places = ['舞台区域', '地下机房'].map((name, at) =>
    step(
      `${workday(-45)} 09:${30 + at * 5}`,
      () =>
        areas.add({
          organizationId,
          name,
          orderNo: at + 1,
          regionX: String(at * 10),
          regionY: '0',
          regionZ: String(-at),
        }).id,
    ),
  )
  const inTheatre = names.flatMap(([type, ...own]) => own.map(name => [type, name] as const))
  const all = [...inTheatre, ...atLake]
  const made = all.map(([deviceType, name], at) => {
    const orderNo = at + 1
    const isAtLake = at >= inTheatre.length
    const number = all.slice(0, orderNo).filter(([type]) => type === deviceType).length
    const isCamera = deviceType === camera
    const isFirst = isCamera && number === 1
    return step(`${workday(-45)} ${10 + Math.floor(at / 12)}:${10 + (at % 12) * 4}`, () => {
      const [stage, cellar] = places.map(id => id())
      const device = devices.add({
        organizationId: isAtLake ? park : organizationId,
        deviceType,
        agreementType: isCamera ? byAddress : byTopics,
        name,
        number: `${String(deviceType).padStart(2, '0')}${String(number).padStart(3, '0')}`,
        marking: '',
        manufacturer: '',
        addressIP: `192.0.2.${orderNo}`,
        ...(isAtLake
          ? { directorName: '孟祥瑞', directorPhone: '13900000031' }
          : { directorName: '周子昂', directorPhone: '13800000003' }),
        mountAddress:
          below.has(deviceType) && !isAtLake
            ? '地下机房'
            : name.replace(/(烟感回路|温湿度|空调|摄像头|门禁|单相电|水位|换热站)$/, ''),
        orderNo,
        clientId: `demo-${orderNo}`,
        subTopic: isCamera ? '' : `demo/${orderNo}/hear`,
        pubTopic: isCamera ? '' : `demo/${orderNo}/say`,
        isHaveRule: deviceType === waterLevel ? 1 : 0,
        revertType: deviceType === meter ? number : 0,
        username: isCamera ? 'viewer' : '',
        password: isCamera ? encrypt('viewer') : '',
        port: isCamera ? '554' : '',
        isPassengerFlow: isFirst ? 1 : 0,
        isThermalLmaging: 0,
        isReplay: isFirst ? 1 : 0,
        channelNum: isCamera ? `${number}01` : '',
        extranetIP: '',
        extranetPort: '',
        groups: isAtLake
          ? []
          : [climate, cooler].includes(deviceType)
            ? [stage]
            : [heating, waterLevel, startStop].includes(deviceType)
              ? [cellar]
              : [],
        createTime: nowText(),
        ...(deviceType === waterLevel
          ? { isHaveRule: 1, ruleName: '水位', limits: { waterLevelUpperValue: 240, waterLevelLowerValue: 80 } }
          : {}),
        isSimulated: 1,
      })
      const measures = measuresOf(deviceType)
      const keep = (time: number) =>
        averages.add(device.id, time, {
          count: 20,
          points: Object.fromEntries(measures.map(key => [key, figureAt(key, device, time)])),
        })
      if (!isCamera && measures.length) for (let back = isAtLake ? 60 : 400; back > 0; back--) keep(now - back * day)
      for (let hour = 1; hour < 24 && measures.length; hour++) keep(now - hour * 3_600_000)
      return device.id
    })
  })

  const pool = made[all.findIndex(([, name]) => name === '消防水池')]
  const measured = (time: string, waterLevelValue: number) =>
    step(`${workday(-4)} ${time}`, () => void alarms.watch(devices.get(pool())!, {}, { waterLevelValue }))
  measured('15:20', 76)
  measured('15:21', 71)
  step(`${workday(-4)} 15:48`, () => alarms.reset([pool()], staff.accounts.first({ name: '陈立远' })!.id))
  measured('15:49', 164)
  // Who sees a show comes through the main entrance.
  const entrance = made[all.findIndex(([type]) => type === camera)]
  for (const { date, begins, guests } of showsBetween(seasonBegins({ workday }), dayFrom(0)))
    if (readMoment(`${date} ${begins}`).getTime() + 3 * 3_600_000 < now)
      step(`${date} ${begins}`, () => {
        passersBy.pass(entrance(), guests, guests)
        passersBy.flush()
      })
  step(now, listen)
}
