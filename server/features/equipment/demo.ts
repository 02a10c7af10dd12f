import { getDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import { encryptionWith } from '../../core/data/encryption'
import type { Averages } from './averages'
import type { Devices } from './devices'
import { figureAt, measuresOf } from './simulator'

const day = 86_400_000

const names: Record<number, string[]> = {
  1: ['一号换热站'],
  2: ['一层烟感回路', '二层烟感回路', '三层烟感回路', '地下室烟感回路', '舞台烟感回路'],
  3: ['消防主管压力', '喷淋管压力'],
  4: ['大剧场温湿度', '化妆间温湿度', '服装库温湿度'],
  5: ['大剧场空调', '排练厅空调', '票务厅空调'],
  6: ['正门摄像头', '后台摄像头'],
  7: ['后台入口门禁', '设备间门禁', '办公区门禁'],
  8: ['总配电柜'],
  9: ['消防水池', '集水坑'],
  10: ['A变压器仪表', 'B变压器仪表'],
  11: ['舞台单相电'],
  13: ['一号循环泵', '二号循环泵', '排风机'],
}

/** Kinds that stand in the cellar. */
const below = new Set([1, 3, 8, 9, 10, 13])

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
        const isCamera = deviceType === 6
        const device = devices.add({
          organizationId,
          deviceType,
          agreementType: isCamera ? 2 : 1,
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
          isHaveRule: deviceType === 9 ? 1 : 0,
          revertType: deviceType === 10 ? at + 1 : 0,
          username: isCamera ? 'viewer' : '',
          password: isCamera ? encrypt('viewer') : '',
          port: isCamera ? '554' : '',
          isPassengerFlow: isCamera && !at ? 1 : 0,
          isThermalLmaging: 0,
          isReplay: isCamera && !at ? 1 : 0,
          channelNum: isCamera ? `${at + 1}01` : '',
          extranetIP: '',
          extranetPort: '',
          groups: [4, 5].includes(deviceType) ? [stage] : [1, 9, 13].includes(deviceType) ? [cellar] : [],
          createTime: getDate(),
          ...(deviceType === 9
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
