import { nowText } from '~/model/rules/dates'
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
import type { Office } from '../../core/office'
import { encryptionWith } from '../../core/data/encryption'
import type { Averages } from './measuredAverages'
import type { Devices } from './storedDevices'
import { figureAt, measuresOf } from './simulatedDevices'

const day = 86_400_000

const names: Record<number, string[]> = {
  [heating]: ['一号换热站'],
  [fire]: ['一层烟感回路', '二层烟感回路', '三层烟感回路', '地下室烟感回路', '舞台烟感回路'],
  [pressure]: ['消防主管压力', '喷淋管压力'],
  [climate]: ['大剧场温湿度', '化妆间温湿度', '服装库温湿度'],
  [cooler]: ['大剧场空调', '排练厅空调', '票务厅空调'],
  [camera]: ['正门摄像头', '后台摄像头'],
  [door]: ['后台入口门禁', '设备间门禁', '办公区门禁'],
  [electricity]: ['总配电柜'],
  [waterLevel]: ['消防水池', '集水坑'],
  [meter]: ['A变压器仪表', 'B变压器仪表'],
  [singlePhase]: ['舞台单相电'],
  [startStop]: ['一号循环泵', '二号循环泵', '排风机'],
}

/** Kinds that stand in the cellar. */
const below = new Set<number>([heating, pressure, electricity, waterLevel, meter, startStop])

/** A theatre full of devices, with the year that lies behind them. */
export const furnishEquipment = (
  { staff, store, settings }: Office,
  { devices, areas }: Devices,
  averages: Averages,
) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const { encrypt } = encryptionWith(settings.secret)
  store.atomic(() => {
    const [stage, cellar] = ['舞台区域', '地下机房'].map(
      (name, at) =>
        areas.add({
          organizationId,
          name,
          orderNo: at + 1,
          regionX: String(at * 10),
          regionY: '0',
          regionZ: String(-at),
        }).id,
    )
    let orderNo = 0
    for (const [type, all] of Object.entries(names))
      for (const [at, name] of all.entries()) {
        const deviceType = Number(type)
        const isCamera = deviceType === camera
        const device = devices.add({
          organizationId,
          deviceType,
          agreementType: isCamera ? byAddress : byTopics,
          name,
          number: `${type.padStart(2, '0')}${String(at + 1).padStart(3, '0')}`,
          marking: '',
          manufacturer: '',
          addressIP: `192.0.2.${++orderNo}`,
          directorName: '周子昂',
          directorPhone: '13800000003',
          mountAddress: below.has(deviceType)
            ? '地下机房'
            : name.replace(/(烟感回路|温湿度|空调|摄像头|门禁|单相电)$/, ''),
          orderNo,
          clientId: `demo-${orderNo}`,
          subTopic: isCamera ? '' : `demo/${orderNo}/hear`,
          pubTopic: isCamera ? '' : `demo/${orderNo}/say`,
          isHaveRule: deviceType === waterLevel ? 1 : 0,
          revertType: deviceType === meter ? at + 1 : 0,
          username: isCamera ? 'viewer' : '',
          password: isCamera ? encrypt('viewer') : '',
          port: isCamera ? '554' : '',
          isPassengerFlow: isCamera && !at ? 1 : 0,
          isThermalLmaging: 0,
          isReplay: isCamera && !at ? 1 : 0,
          channelNum: isCamera ? `${at + 1}01` : '',
          extranetIP: '',
          extranetPort: '',
          groups: [climate, cooler].includes(deviceType)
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
        const now = Date.now()
        const points = (time: number) => ({
          count: 20,
          points: Object.fromEntries(measuresOf(deviceType).map(key => [key, figureAt(key, device, time)])),
        })
        if (!isCamera && measuresOf(deviceType).length)
          for (let back = 400; back > 0; back--) averages.add(device.id, now - back * day, points(now - back * day))
        for (let hour = 1; hour < 24 && measuresOf(deviceType).length; hour++)
          averages.add(device.id, now - hour * 3_600_000, points(now - hour * 3_600_000))
      }
  })
}
