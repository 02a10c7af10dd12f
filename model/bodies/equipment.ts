/*
 * Checks the bodies that `deviceApi` requests send, one zod schema for each request name. Length
 * limits of typed fields come from the device rules by key, so this code holds no second copy of
 * them. Adding and changing a device share one schema, and the queries over time share one pair of
 * moments. The body of a rule is also reshaped: its JSON text is unpacked into one flat object.
 */
import { z } from 'zod'
import { readJson } from '~/model/records/json'
import { count, figure, id, ids, maybeId, moment, text } from '~/model/records/wire'
import { longestOf } from '~/model/rules/devices'

const flag = count(0, 1)
/**
 * The key picks the length limit, so it has to be the one under which `longestOf` lists the field.
 */
const typed = (key: string, need?: string) => text(longestOf(key), need)
const range = { startTime: moment, endTime: moment }
/**
 * Serves both `adddevice` and `putdevice`, so a field demanded here is demanded on a change, too.
 * Keys not listed are dropped by zod.
 */
const device = z.object({
  organizationId: maybeId,
  agreementType: count(1, 2),
  deviceType: count(1, 13),
  name: typed('name', '设备名称不能为空！'),
  number: typed('number', '设备编号不能为空！'),
  marking: typed('marking'),
  manufacturer: typed('manufacturer'),
  addressIP: typed('addressIP', '设备地址IP不能为空！'),
  directorName: typed('directorName', '负责人名称不能为空！'),
  directorPhone: typed('directorPhone', '负责人电话不能为空！'),
  mountAddress: typed('mountAddress', '安装地址不能为空！'),
  orderNo: count(0, 1e6),
  clientId: typed('clientId'),
  subTopic: typed('subTopic'),
  pubTopic: typed('pubTopic'),
  isHaveRule: flag,
  revertType: count(0, 2),
  username: typed('username'),
  password: typed('password'),
  port: typed('port'),
  isPassengerFlow: flag,
  isThermalLmaging: flag,
  isReplay: flag,
  channelNum: typed('channelNum'),
  extranetIP: typed('extranetIP'),
  extranetPort: typed('extranetPort'),
})

/** Its name beside its limits: each is changed by itself. */
const rule = z
  .object({ name: text(100), deviceId: id, content: z.string().max(10_000) })
  .transform(({ name, deviceId, content }, { addIssue }) => {
    const limits = readJson(content)
    // Null, a number or a bare string fails here. `addIssue` doesn't throw, so the next line still
    // runs; spreading null there is harmless, and the parse fails anyway.
    if (!(limits instanceof Object)) addIssue('提交的内容有误，请返回重试')
    // Name and device come after the spread so that they win: limits with a `deviceId` of 9 in a
    // body for device 5 give 5.
    return { ...(limits as Record<string, unknown>), ruleName: name, deviceId }
  })

/** What the requests of `deviceApi` take. */
export const equipmentBodies = {
  getdevicelist: z.object({ deviceTypes: ids }),
  getjklist: z.object({ pageSize: count(-1), agreementType: count(1, 2), deviceTypeValues: ids, name: text(100) }),
  getdevicesdetail: z.object({ deviceTypes: ids, agreementType: count(1, 2), deviceName: text(100) }),
  adddevicegroup: z.object({
    organizationId: maybeId,
    name: typed('name', '区域名称不能为空！'),
    orderNo: count(0, 1e6),
    regionX: typed('regionX', '区域坐标(X)不能为空！'),
    regionY: typed('regionY', '区域坐标(Y)不能为空！'),
    regionZ: typed('regionZ', '区域坐标(Z)不能为空！'),
  }),
  getdeviceregion: z.object({ deviceName: text(100) }),
  joindevicegroup: z.object({ deviceIds: ids }),
  detachdevicegroup: z.object({ deviceIds: ids }),
  adddevice: device,
  putdevice: device,
  getstatisticsregion: z.object({ groupId: id, type: count(1, 4), ...range }),
  getdeviceIdDetail: z.object({ deviceId: id, type: count(1, 4), ...range }),
  getDevicesHistory: z.object({ deviceIds: ids, ...range }),
  getdeviceIdPolice: z.object({ deviceIds: ids, groupId: maybeId, isHandle: flag, ...range }),
  warningReset: z.object({ deviceIds: ids }),
  getpassengerflow: z.object(range),
  adddeviceIdrule: rule,
  /** Topic and content of a command are the office's own: what else comes with it is not read. */
  deviceoperate: z.object({
    deviceId: id,
    type: count(1, 20),
    figure: figure(0, 100),
    condMode: count(1, 2),
    isStartStop: flag,
  }),
}
