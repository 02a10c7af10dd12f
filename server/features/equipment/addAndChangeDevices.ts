/*
 * Adds, changes and removes devices in the book and serves a single device's details. Adding and
 * changing both go through registered, which makes its checks and builds the whole record before
 * anything is written; replace then lays that record over an existing row. Removing only marks the
 * row, so adding the same device later finds it through same and takes it up again under its old
 * id. Each of the three writes ends with a call to changed.
 */
import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { byAddress, byTopics, camera, isTopic, kinds } from '~/model/rules/devices'
import { nowText } from '~/model/rules/dates'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import { encryptionWith } from '../../core/data/encryption'
import { type Device, type StoredDevice, topicOf } from './storedDevices'
import type { DeviceContext } from './deviceContext'

/**
 * Request bodies are cast to this shape, and the cast itself checks nothing: a string declared
 * here may still be empty, which is why registered tests it.
 */
type Sent = Partial<Record<keyof Device, unknown>> & {
  agreementType?: number
  deviceType?: number
  password: string
  subTopic: string
  pubTopic: string
  organizationId?: OrganizationId
}

/** Where the office finds a device. */
const addressOf = ({ agreementType, addressIP, pubTopic }: Pick<Device, 'agreementType' | 'addressIP' | 'pubTopic'>) =>
  agreementType === byAddress ? addressIP : pubTopic

/** What devices are, and how the office reaches them. */
export const serveRegistration = ({
  office,
  serve,
  book: { devices },
  live,
  alarms,
  changed,
  runs,
  managed,
  seen,
  recordOf,
}: DeviceContext) => {
  const { encrypt } = encryptionWith(office.settings.secret)
  // Undefined when no replay is configured; channel numbers are then compared in full, apart from
  // blanks and leading zeros.
  const hasTracks = office.settings.cameras?.replay?.path.includes('/tracks/{channel}')
  /** Of those that are replayed. Of a track the last two digits name the stream: 101 and 102 show the same. */
  const channelOf = ({ deviceType, isReplay, channelNum = '' }: Partial<Device>) =>
    deviceType === camera && isReplay ? channelNum.trim().replace(hasTracks ? /^0*(\d+)\d\d$/ : /^0*(\d+)$/, '$1') : ''

  // Removed rows are among the results, and so is the device itself when it is being changed;
  // callers have to sort these out.
  const same = (
    device: Pick<Device, 'organizationId' | 'deviceType' | 'number' | 'agreementType' | 'addressIP' | 'pubTopic'>,
  ) =>
    devices
      .find({ organizationId: device.organizationId, deviceType: device.deviceType, number: device.number })
      .filter(other => addressOf(other) === addressOf(device))
  // The company named in the body is thrown away in favour of the one the caller settled on. A
  // change passes before, so that the device doesn't clash with itself.
  const registered = (
    { organizationId: _, password, ...sent }: Sent,
    organizationId: OrganizationId,
    by: UserId,
    before?: StoredDevice,
  ) => {
    const agreementType = sent.agreementType ?? byTopics
    // Whatever is reached by address is taken as a camera, even if the body names another type.
    const deviceType = agreementType === byAddress ? camera : (sent.deviceType ?? refuse('请选择设备类型！'))
    if (!(deviceType in kinds) || (agreementType === byTopics && deviceType === camera)) refuse('请选择设备类型！')
    const need = (fields: [key: keyof typeof sent, label: string][]) => {
      for (const [key, label] of fields) if (!sent[key]) refuse(`${label}不能为空！`)
    }
    if (agreementType === byTopics) {
      need([
        ['clientId', '客户端Id'],
        ['subTopic', '订阅主题'],
        ['pubTopic', '发布主题'],
      ])
      for (const topic of [sent.subTopic, sent.pubTopic]) {
        if (!isTopic(topic)) refuse('主题最多20级，不能含+、#等特殊字符，不能以$开头')
        // Each topic is looked up in both roles, so one that another company's device listens on
        // is as taken as one it speaks on. Devices of the same company may share topics.
        const others = [
          ...devices.find({ pubTopic: topic, removed: null }),
          ...devices.find({ subTopic: topic, removed: null }),
        ]
        if (others.some(other => other.organizationId !== organizationId)) refuse('该主题已被其他设备使用')
      }
    } else {
      // When changing, an empty login means keep the old one, so it is demanded of new cameras
      // only.
      if (!before) need([['username', '登录用户名']])
      if (!before && !password) refuse('登录密码不能为空！')
      need([['port', '端口号']])
    }
    // A new password is encrypted here; the old one is copied as stored, since encrypting it again
    // would spoil it. Missing flags become 0.
    const device = {
      ...(sent as Omit<Device, 'password' | 'organizationId' | 'groups' | 'createTime'>),
      username: String(sent.username || before?.username || ''),
      password: password ? encrypt(password) : (before?.password ?? ''),
      isHaveRule: Number(sent.isHaveRule ?? 0),
      revertType: Number(sent.revertType ?? 0),
      isPassengerFlow: Number(sent.isPassengerFlow ?? 0),
      isThermalLmaging: Number(sent.isThermalLmaging ?? 0),
      isReplay: Number(sent.isReplay ?? 0),
      agreementType,
      deviceType,
      organizationId,
    }
    // This search covers all companies, whereas same looks only within one.
    if (deviceType === camera && topicOf(device)) {
      // It speaks under its number.
      if (!isTopic(topicOf(device))) refuse('该类摄像头的设备编号不能含+、#等特殊字符')
      // Each would count the other's people.
      const other = devices
        .find({ deviceType, number: device.number, removed: null })
        .find(({ id, ...other }) => id !== before?.id && topicOf(other))
      if (other)
        refuse(
          other.organizationId === organizationId
            ? '该设备编号已被其他摄像头使用'
            : '该编号已被集团内其他公司的摄像头使用，请换一个',
        )
    }
    // The recorder keeps the films of all companies.
    const channel = channelOf(device)
    // Comparing only a changed channel keeps a shared one editable: whoever manages just one of
    // the companies can still save other fields.
    if (channel && channel !== channelOf(before ?? {})) {
      const others = devices.find({ deviceType, removed: null }).filter(other => channelOf(other) === channel)
      if (others.some(other => other.organizationId !== organizationId && !runs(by, other.organizationId)))
        refuse('该通道已被集团内其他公司的摄像头使用，请核对通道号')
    }
    // A removed twin is no obstacle: adddevice takes it up again.
    if (same(device).some(({ id, removed }) => !removed && id !== before?.id)) refuse('该设备已添加，请勿重复添加')
    return device
  }
  /** One that is reached elsewhere is no longer the demo's, and nothing is known of it yet. */
  const replace = (before: StoredDevice, now: ReturnType<typeof registered>) => {
    const isElsewhere = addressOf(before) !== addressOf(now)
    // Only a removed device has formerGroups, so a return restores its areas and an ordinary
    // change leaves them as they are. The undefined values lift the mark of removal.
    devices.change(before.id, {
      ...now,
      groups: before.formerGroups ?? before.groups,
      formerGroups: undefined,
      removed: undefined,
      isSimulated: isElsewhere ? undefined : before.isSimulated,
    })
    if (isElsewhere || before.deviceType !== now.deviceType) live.forget(before.id)
  }

  serve(deviceApi, equipmentBodies, {
    adddevice(asked) {
      const organizationId = managed(asked, asked.body.organizationId)
      const device = registered(asked.body as Sent, organizationId, asked.user.id)
      // Back again, with all that it has measured, and in its areas.
      const before = same(device).at(-1)
      // Registered has already refused if a match was still in use, so any match here is a removed
      // one, and the last of them is taken.
      if (before) replace(before, device)
      else devices.add({ ...device, groups: [], createTime: nowText() })
      changed()
      return done('添加成功')
    },
    getdevicedetail: asked => recordOf(seen(asked, asked.params.id, true), true),
    putdevice(asked) {
      const device = seen(asked, asked.params.id, true)
      // No form shows the login: what it says of it is new.
      const stands = { ...device, username: '', password: '' }
      // Because the login in stands is blank, a blank one in the form is no change, and registered
      // falls back on the stored login.
      const sent = { ...stands, ...asked.changes(stands) } as Sent
      // The company comes from the stored row, so a change can't move a device to another one.
      replace(device, registered(sent, device.organizationId, asked.user.id, device))
      changed()
      return done('修改成功')
    },
    deldevice(asked) {
      const { id, groups } = seen(asked, asked.params.id, true)
      // The areas are set aside before the list is emptied; without formerGroups a returning
      // device would belong to none.
      devices.change(id, { removed: 1, groups: [], formerGroups: groups })
      alarms.reset([id], asked.user.id)
      live.forget(id)
      changed()
      return done('删除设备成功！')
    },
  })
}
