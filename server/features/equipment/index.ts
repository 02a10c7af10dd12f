import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import type { Device as DeviceRecord, DeviceAlarmRecord, DeviceRow } from '~/model/records/equipment'
import { camera, commands, door, fire, kinds, measuredOf, setPoints } from '~/model/rules/devices'
import { getDate, readMoment, timestampToDateTimeString } from '~/model/rules/days'
import { daysAt } from '../../core/clock'
import { type Asked, done } from '../../core/http'
import { codes, refuse } from '../../core/refusal'
import type { Rooms } from '../../core/rooms'
import { sealer } from '../../core/sealed'
import { openAlarms } from './alarms'
import { openAverages } from './averages'
import { serveCameras } from './cameras'
import { furnishEquipment } from './demo'
import { type Alarm, type Device, openDevices, type StoredDevice } from './devices'
import { openGateway, topicOf } from './gateway'
import { openLive } from './live'

const manager = 'ROLE_OPERATION_MANAGER'
/** How long one answer of the live lists is good for all who ask, whatever devices say meanwhile; what people do shows at once. */
const fresh = 250
const slot = 10 * 60_000

/** Devices as they stand now, what they may be told, their limits and alarms, and what they have measured. */
export default ({ app, office, serve }: Rooms) => {
  const { staff, store } = office
  const cameras = office.settings.cameras ?? { livePort: 554, livePath: '/' }
  const book = openDevices(store)
  const { devices, areas, alarms } = book
  const averages = openAverages(store)
  const watch = openAlarms(office, book)
  const live = openLive(averages, watch.watch)
  const { seal } = sealer(office.settings.secret)
  store.steps([{ name: 'passengers', run: 'CREATE TABLE passengers (deviceId INTEGER NOT NULL, at INTEGER NOT NULL, entered INTEGER NOT NULL, gone INTEGER NOT NULL, PRIMARY KEY (deviceId, at)) WITHOUT ROWID' }])

  const count = (value: unknown) => (typeof value === 'number' && value > 0 && value < 1000 ? Math.trunc(value) : 0)
  const gateway = openGateway(office.settings.mqtt, cameras.livePort, (device, said) => {
    live.hear(device, said)
    if (said.alarm) watch.hear(device, said.alarm)
    const [entered, gone] = [count(said.enter), count(said.leave)]
    if (device.deviceType === camera && (entered || gone))
      store.query('INSERT INTO passengers VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET entered = entered + excluded.entered, gone = gone + excluded.gone').run(device.id, Math.floor(Date.now() / slot) * slot, entered, gone)
  })
  const listen = () => gateway.hear(devices.find({ removed: null }))
  listen()
  app.addHook('preClose', finished => {
    gateway.close()
    office.atomic(live.flush)
    finished()
  })
  office.clock.at('averages of devices', {
    run(span) {
      if (span.to % (5 * 60_000) === 0) live.flush()
      if (daysAt('03:10', span).length) averages.tidy()
    },
  })

  type Who = Pick<Asked, 'user' | 'here' | 'belongs'>
  const runs = (userId: number, organizationId: number) => staff.rolesOf(userId, organizationId).includes(manager)
  const managed = ({ user, here, belongs }: Who, named?: number) => {
    const organizationId = named ? belongs(named) : here()
    return runs(user.id, organizationId) ? organizationId : refuse('权限不足', codes.noRight)
  }
  /** One that the asker may look at, or with `runs` change. */
  const seen = ({ user, belongs }: Who, id: unknown, changes = false) => {
    const device = devices.get(id)
    if (!device || device.removed) return refuse('设备不存在或已删除')
    belongs(device.organizationId)
    return changes && !runs(user.id, device.organizationId) ? refuse('权限不足', codes.noRight) : device
  }
  const areaOf = ({ user, belongs }: Who, id: unknown, changes = false) => {
    const area = areas.get(id) ?? refuse('区域不存在')
    belongs(area.organizationId)
    return changes && !runs(user.id, area.organizationId) ? refuse('权限不足', codes.noRight) : area
  }
  const ordered = (found: StoredDevice[]) => [...found].sort((one, other) => (one.orderNo ?? 0) - (other.orderNo ?? 0) || one.id - other.id)
  const ofTypes = (organizationId: number, deviceTypes: number[]) => (deviceTypes.length ? ordered(devices.find({ organizationId, deviceType: deviceTypes, removed: null })) : [])

  const standing = (device: StoredDevice) => ({ status: live.isOnline(device.id) ? 1 : 0, warningStatus: watch.isOpen(device.id) ? 0 : 1 })
  const rowOf = (device: StoredDevice): DeviceRow => {
    const { loop, isOperable, ...state } = live.stateOf(device.id)
    const now = standing(device)
    const { deviceType } = device
    return {
      deviceId: device.id,
      deviceName: device.name,
      deviceNum: device.number,
      deviceType,
      orderNo: device.orderNo ?? 0,
      ...state,
      ...now,
      ...(deviceType === 4 ? { isPipeTemp: state.isPipeTemp ?? 0 } : {}),
      ...(deviceType === fire ? { deviceLoopNum: loop ?? 1 } : {}),
      ...(device.revertType ? { belongValue: device.revertType } : {}),
      content: [fire, door, 13].includes(deviceType) ? JSON.stringify({ ...now, ...(deviceType === 13 ? { isOperable: isOperable ?? 1 } : {}) }) : '{}',
    }
  }
  /** Logins stay here. */
  const recordOf = (device: StoredDevice): DeviceRecord => {
    const { username: _, password: __, organizationId: ___, groups: ____, limits: _____, isSimulated: ______, orderNo = null, ...record } = device
    return { ...record, orderNo, deviceId: device.id, ...standing(device) }
  }

  /** Hundreds look at the same tables: each answer is written once. */
  const lists = new Map<string, { at: number; heard: number; turn: string; found: object }>()
  const listOf = (organizationId: number, deviceTypes: number[]) => {
    const key = `${organizationId} ${deviceTypes.join()}`
    const known = lists.get(key)
    const now = performance.now()
    const heard = live.turn()
    const turn = `${devices.turn()} ${alarms.turn()}`
    if (known?.turn === turn && now - known.at < (known.heard === heard ? 10_000 : fresh)) return known.found
    const found = Object.freeze(Object.fromEntries(deviceTypes.map(type => [type, ofTypes(organizationId, [type]).map(rowOf)])))
    if (lists.size > 500) lists.clear()
    lists.set(key, { at: now, heard, turn, found })
    return found
  }

  type Sent = Partial<Record<keyof Device, unknown>> & { agreementType?: number; deviceType?: number; password: string; subTopic: string; pubTopic: string; organizationId?: number }
  const registered = ({ organizationId: _, password, ...sent }: Sent, organizationId: number, before?: StoredDevice) => {
    const agreementType = sent.agreementType ?? 1
    const deviceType = agreementType === 2 ? camera : (sent.deviceType ?? refuse('请选择设备类型！'))
    if (!(deviceType in kinds) || (agreementType === 1 && deviceType === camera)) refuse('请选择设备类型！')
    const need = (fields: [key: keyof typeof sent, label: string][]) => {
      for (const [key, label] of fields) if (!sent[key]) refuse(`${label}不能为空！`)
    }
    if (agreementType === 1) {
      need([['clientId', '客户端Id'], ['subTopic', '订阅主题'], ['pubTopic', '发布主题']])
      for (const topic of [sent.subTopic, sent.pubTopic]) {
        if (/[+#\0]|^\$/.test(topic)) refuse('主题不能包含 + 或 #，也不能以 $ 开头')
        const others = [...devices.find({ pubTopic: topic, removed: null }), ...devices.find({ subTopic: topic, removed: null })]
        if (others.some(other => other.organizationId !== organizationId)) refuse('该主题已被其他设备使用')
      }
    } else {
      if (!before) need([['username', '登录用户名']])
      if (!before && !password) refuse('登录密码不能为空！')
      need([['port', '端口号']])
    }
    const device = {
      ...(sent as Omit<Device, 'password' | 'organizationId' | 'groups' | 'createTime'>),
      username: String(sent.username || before?.username || ''),
      password: password ? seal(password) : (before?.password ?? ''),
      isHaveRule: Number(sent.isHaveRule ?? 0),
      revertType: Number(sent.revertType ?? 0),
      isPassengerFlow: Number(sent.isPassengerFlow ?? 0),
      isThermalLmaging: Number(sent.isThermalLmaging ?? 0),
      isReplay: Number(sent.isReplay ?? 0),
      agreementType,
      deviceType,
      organizationId,
    }
    // Each would count the other's people.
    if (deviceType === camera && topicOf(device) && devices.find({ deviceType, number: device.number, removed: null }).some(other => other.id !== before?.id && topicOf(other))) refuse('该设备编号已被其他摄像头使用')
    return device
  }
  const placeOf = ({ agreementType, addressIP, pubTopic }: Pick<Device, 'agreementType' | 'addressIP' | 'pubTopic'>) => (agreementType === 2 ? addressIP : pubTopic)
  /** One that is reached elsewhere is no longer the demo's, and nothing is known of it yet. */
  const replace = (before: StoredDevice, now: ReturnType<typeof registered>) => {
    const isElsewhere = placeOf(before) !== placeOf(now)
    devices.change(before.id, { ...now, removed: undefined, isSimulated: isElsewhere ? undefined : before.isSimulated })
    if (isElsewhere || before.deviceType !== now.deviceType) live.forget(before.id)
  }
  const changed = () => office.after(listen)

  const limitKeys = (device: StoredDevice) =>
    measuredOf(device.deviceType, live.stateOf(device.id).isPipeTemp).flatMap(measured => (measured ? [`${measured.limit}UpperValue`, `${measured.limit}LowerValue`] : []))

  const alarmRow = ({ id, deviceId, deviceName, deviceType, deviceMountAddress, type, ruleType, content, isHandle, createTime, updateTime = createTime }: Alarm & { id: number }): DeviceAlarmRecord => ({
    id, deviceId, deviceName, deviceType, deviceMountAddress, type, ruleType, content, isHandle, createTime, updateTime,
  })
  const msOf = (time: string | undefined, otherwise: number) => (time ? readMoment(time).getTime() : otherwise)

  serve(deviceApi, equipmentBodies, {
    getdevicetypelist() {
      const records = Object.entries(kinds).map(([value, { name }]) => ({ value: Number(value), name }))
      return { records, total: records.length }
    },
    getdevicelist: ({ query, here }) => listOf(here(), Object.keys(kinds).map(Number).filter(type => query.deviceTypes.includes(type))),
    getdevicesdetail({ query, user, here }) {
      const organizationId = here()
      const may = runs(user.id, organizationId)
      return ofTypes(organizationId, query.deviceTypes)
        .filter(({ name }) => name.includes(query.deviceName))
        .map(device => ({
          deviceType: device.deviceType,
          basicDataJSON: { ...rowOf(device), id: device.id },
          deviceCommandList: may ? Object.entries(commands).flatMap(([type, { deviceType }]) => (deviceType === device.deviceType ? [{ type: Number(type), subTheme: '', deviceId: device.id, commandValue: '' }] : [])) : [],
        }))
    },
    getjklist({ query, here }) {
      const records = ofTypes(here(), [camera]).filter(({ name }) => name.includes(query.name)).map(recordOf)
      return { records, total: records.length }
    },

    adddevice(asked) {
      const organizationId = managed(asked, asked.body.organizationId)
      const device = registered(asked.body as Sent, organizationId)
      const { deviceType, number } = device
      const known = devices.find({ organizationId, deviceType, number })
      if (known.some(other => !other.removed && placeOf(other) === placeOf(device))) refuse('该设备已添加，请勿重复添加')
      // Back again, with all that it has measured.
      const before = known.findLast(({ removed }) => removed)
      if (before) replace(before, device)
      else devices.add({ ...device, groups: [], createTime: getDate() })
      changed()
      return done('添加成功')
    },
    getdevicedetail: asked => recordOf(seen(asked, asked.params.id)),
    putdevice(asked) {
      const device = seen(asked, asked.params.id, true)
      replace(device, registered(asked.body as Sent, device.organizationId, device))
      changed()
      return done('修改成功')
    },
    deldevice(asked) {
      const { id } = seen(asked, asked.params.id, true)
      devices.change(id, { removed: 1, groups: [] })
      watch.reset([id], asked.user.id)
      live.forget(id)
      changed()
      return done('删除设备成功！')
    },

    getdevicegrouplist({ here }) {
      const records = areas
        .find({ organizationId: here() })
        .sort((one, other) => one.orderNo - other.orderNo)
        .map(({ id, name, orderNo }) => ({ id, name, orderNo, deviceNum: devices.count({ groups: { has: id } }) }))
      return { records, total: records.length }
    },
    adddevicegroup(asked) {
      const { name, orderNo = 1, regionX, regionY, regionZ } = asked.body
      const organizationId = managed(asked, asked.body.organizationId)
      // Two of one name would stay for ever.
      if (areas.first({ organizationId, name })) refuse('该区域已存在')
      areas.add({ organizationId, name, orderNo, regionX, regionY, regionZ })
      return done('新增区域成功！')
    },
    getdeviceregion(asked) {
      const { id } = areaOf(asked, asked.params.id)
      return ordered(devices.find({ groups: { has: id } })).filter(({ name }) => name.includes(asked.query.deviceName)).map(recordOf)
    },
    getdevicegroupoptioned(asked) {
      const { id, organizationId } = areaOf(asked, asked.params.id)
      const others = devices.find({ organizationId, removed: null }).filter(({ groups }) => !groups.includes(id))
      return Object.entries(kinds).flatMap(([type, { name }]) => {
        const deviceList = ordered(others.filter(({ deviceType }) => deviceType === Number(type))).map(({ id, name }) => ({ id, name }))
        return deviceList.length ? [{ deviceType: Number(type), deviceTypeName: name, deviceList }] : []
      })
    },
    joindevicegroup(asked) {
      const area = areaOf(asked, asked.params.id, true)
      if (!asked.query.deviceIds.length) refuse('请至少选择一个需要添加的设备！')
      for (const id of asked.query.deviceIds) {
        const device = seen(asked, id, true)
        if (device.organizationId !== area.organizationId) refuse('设备不存在或已删除')
        if (!device.groups.includes(area.id)) devices.change(id, { groups: [...device.groups, area.id] })
      }
      return done('添加设备成功！')
    },
    detachdevicegroup(asked) {
      const area = areaOf(asked, asked.params.id, true)
      for (const device of devices.find({ groups: { has: area.id } })) if (asked.query.deviceIds.includes(device.id)) devices.change(device.id, { groups: device.groups.filter(id => id !== area.id) })
      return done('移除设备成功！')
    },

    getstatisticsregion(asked) {
      const { groupId, startTime, endTime, type = 1 } = asked.query
      const { id } = areaOf(asked, groupId)
      const [from, to] = [msOf(startTime, Date.now() - 86_400_000), msOf(endTime, Date.now())]
      return ordered(devices.find({ groups: { has: id } })).map(device => ({
        deviceId: device.id,
        deviceName: device.name,
        deviceType: device.deviceType,
        isPipeTemp: live.stateOf(device.id).isPipeTemp ?? 0,
        deviceStatisticsDataVOS: { deviceStatisticsDetailDataVOS: averages.between(device.id, from, to, type) },
      }))
    },
    getdeviceIdDetail(asked) {
      const { deviceId, startTime, endTime, type = 1 } = asked.query
      return { deviceStatisticsDetailDataVOS: averages.between(seen(asked, deviceId).id, msOf(startTime, Date.now() - 86_400_000), msOf(endTime, Date.now()), type) }
    },
    getDevicesHistory(asked) {
      const { deviceIds, startTime, endTime } = asked.query
      const [from, to] = [msOf(startTime, 0), msOf(endTime, Date.now()) + 999]
      return deviceIds.flatMap(id => {
        const row = rowOf(seen(asked, id))
        return live
          .readingsOf(id)
          .filter(({ at }) => at >= from && at <= to)
          .reverse()
          .map(({ at, state }) => ({ ...row, ...state, status: 1, createTime: timestampToDateTimeString(at) }))
      })
    },
    getdeviceIdPolice(asked) {
      const { deviceIds, groupId, isHandle, startTime, endTime } = asked.query
      const wanted = groupId ? devices.find({ groups: { has: areaOf(asked, groupId).id } }).map(({ id }) => id) : deviceIds.map(id => seen(asked, id).id)
      if (!wanted.length) return { records: [], total: 0 }
      const { records, total } = alarms.page(asked.query, { deviceId: wanted, isHandle, createTime: { from: startTime, to: endTime } }, '-id')
      return { records: records.map(alarmRow), total }
    },
    warningReset(asked) {
      watch.reset(asked.query.deviceIds.map(id => seen(asked, id, true).id), asked.user.id)
      return done('重置成功')
    },
    getpassengerflow({ query, here }) {
      const [from, to] = [msOf(query.startTime, 0), msOf(query.endTime, Date.now())]
      const ids = ofTypes(here(), [camera]).map(({ id }) => id)
      const { entered, gone } = store
        .query<{ entered: number | null; gone: number | null }>('SELECT sum(entered) entered, sum(gone) gone FROM passengers WHERE deviceId IN (SELECT value FROM json_each(?)) AND at BETWEEN ? AND ?')
        .get(JSON.stringify(ids), Math.floor(from / slot) * slot, to)!
      return { records: [{ enterPeopleTotal: entered ?? 0, leavePeopleTotal: gone ?? 0 }], total: 1 }
    },

    getdeviceIdrule(asked) {
      const device = seen(asked, asked.params.id)
      return { ruleName: device.ruleName ?? '', limits: Object.fromEntries(limitKeys(device).map(key => [key, device.limits?.[key] ?? null])) }
    },
    adddeviceIdrule(asked) {
      const { deviceId, name, content } = asked.body
      const device = seen(asked, deviceId, true)
      let sent: Record<string, unknown>
      try {
        sent = JSON.parse(content) as Record<string, unknown>
      } catch {
        return refuse('提交的内容有误')
      }
      const keys = limitKeys(device)
      // What it measures is known once it has spoken: limits that the form didn't show stay.
      const limits = Object.fromEntries(Object.entries(device.limits ?? {}).filter(([key]) => !keys.includes(key)))
      for (const key of keys) {
        const value = sent?.[key]
        if (value === undefined || value === null || String(value).trim() === '') continue
        if (!Number.isFinite(Number(value))) refuse('限值必须为数字')
        limits[key] = Number(value)
      }
      for (const key of Object.keys(limits)) if (key.endsWith('UpperValue') && limits[key] < limits[key.replace('UpperValue', 'LowerValue')]) refuse('下限值不能高于上限值')
      devices.change(device.id, { ruleName: name, limits, isHaveRule: 1 })
      changed()
      return done('保存成功')
    },

    /** The command is the office's own: nothing that a phone has written reaches a device. */
    deviceoperate(asked) {
      const { deviceId, type, figure, condMode } = asked.body
      const device = seen(asked, deviceId, true)
      const command = commands[type ?? 0]
      if (command?.deviceType !== device.deviceType) return refuse('该设备不支持此操作')
      if (!live.isOnline(device.id)) refuse('设备离线，请稍后再试')
      const state = live.stateOf(device.id)
      if (device.deviceType === 13 && type === 9 && (state.isOperable ?? 1) !== 1) refuse('请关闭其他设备再进行操作！')
      if (Object.entries(command.while ?? {}).some(([key, value]) => (state[key] ?? 0) !== value)) refuse('设备状态已变化，请重试')
      let wish = command.wish
      if (type === 8) {
        const range = setPoints[condMode ?? 0]
        if (!range || figure === undefined || figure < range.from || figure > range.to) return refuse('设置温度超出范围')
        wish = { [range.key]: figure }
      }
      if (!gateway.wish(device, wish)) refuse('设备网关未连接，请稍后再试')
      return done('操作成功')
    },
  })

  serveCameras({ app, office }, book, cameras)

  office.demo.scenes.push(() => {
    furnishEquipment(office, book, averages)
    listen()
  })
}
