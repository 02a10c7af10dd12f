import type { OrganizationId, UserId } from '~/model/records/ids'
import {
  type AlarmContent,
  alarmText,
  camera,
  fire,
  isFire,
  kinds,
  measuredOf,
  meter,
  pressure,
  singlePhase,
  waterLevel,
} from '~/model/rules/devices'
import { nowText } from '~/model/rules/dates'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { Said } from '../../core/notices/notices'
import type { Office } from '../../core/office'
import type { Stored } from '../../core/data/records'
import { type Alarm, type Devices, limitsOf, type StoredDevice } from './storedDevices'
import type { State } from './deviceReadings'

const manager = 'ROLE_OPERATION_MANAGER'
/** Kinds whose alarms name no measure: each has one that matters. */
const single = new Set([pressure, waterLevel, meter, singlePhase])
/** What was quiet for so long is news; who is still beyond the limit so long after a reset speaks up again. */
const patience = 15 * 60_000
/** Open alarms of one device. */
const most = 100
/** A second, fires apart; what follows is told together. */
const eachSecond = 50
const sides = [
  { ruleType: 1, bound: 'UpperValue', sign: 1 },
  { ruleType: 2, bound: 'LowerValue', sign: -1 },
]

const none = /^(0|false|off|no|none|ok|normal|正常|无)?$/i
/** Some say their alarm in a word, or no more than that there is one. */
const alarmIn = (said: unknown): AlarmContent | undefined => {
  if (said instanceof Object) return said
  const word = String(said ?? '').trim()
  if (none.test(word)) return undefined
  const command = /^(1|true|on|yes)$/i.test(word) ? '' : word
  return { command, tempLevel: command }
}

/** Each open alarm is one row, which knows whether it was told: a fire at once, of other kinds what follows the first within a minute together. */
export const openAlarms = (
  { staff, notices, atomic }: Pick<Office, 'staff' | 'notices' | 'atomic'>,
  { alarms }: Devices,
) => {
  /** Readings in a row beyond a limit. */
  const streaks = new Map<string, number>()
  /** Companies and kinds of which this minute has told already. */
  const busy = new Set<string>()
  /** What devices say that have no room for another alarm, in words. */
  const crowded = new Map<number, { device: StoredDevice; said: Map<string, { heard: number; isTold?: boolean }> }>()

  /** After the last one has left, a fire must still reach somebody. */
  const tell = (
    organizationId: OrganizationId,
    name: string,
    { alarm = 'fault', ...params }: Pick<Said, 'alarm'> & { deviceType?: number; createTime?: string } = {},
  ) =>
    notices.send(staff.inCharge(organizationId, manager), {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.alarm,
      name,
      organizationId,
      asks: true,
      alarm,
      params,
    })
  const tellOf = (
    {
      organizationId,
      deviceType,
      deviceName,
      createTime,
    }: Pick<Alarm, 'organizationId' | 'deviceType' | 'deviceName' | 'createTime'>,
    text: string,
    isBurning: boolean,
  ) =>
    tell(organizationId, `${kinds[deviceType]?.tab ?? '设备'}：${deviceName} ${text}`, {
      deviceType,
      createTime,
      alarm: isBurning ? 'fire' : 'fault',
    })
  const groupOf = ({ organizationId, deviceType }: Pick<Alarm, 'organizationId' | 'deviceType'>) =>
    `${organizationId} ${deviceType}`

  /** The clock may have been ahead: what is to come is no less long ago. */
  const isLongAgo = (time: number, long = patience) => Math.abs(Date.now() - time) >= long
  /** Of many the oldest that nobody hears any more count as seen, and faults give way to a fire. */
  const hasRoom = (alarm: Pick<Alarm, 'deviceId' | 'deviceType' | 'content'>) => {
    const open = alarms.find({ deviceId: alarm.deviceId, isHandle: 0 })
    if (open.length < most) return true
    const past =
      open.find(({ heard }) => isLongAgo(heard)) ?? (isFire(alarm) ? open.find(other => !isFire(other)) : undefined)
    if (past) alarms.change(past.id, { isHandle: 1 })
    return !!past
  }

  /** Of this second, by device, fires apart: how many it has spoken of. */
  let second = 0
  const heard = new Map<string, number>()
  const babbles = (alarm: Pick<Alarm, 'deviceId' | 'deviceType' | 'content'>) => {
    const now = Math.floor(Date.now() / 1000)
    if (now !== second) heard.clear()
    second = now
    const key = `${alarm.deviceId} ${isFire(alarm)}`
    heard.set(key, (heard.get(key) ?? 0) + 1)
    return heard.get(key)! > eachSecond
  }

  const crowd = (device: StoredDevice, text: string) => {
    const own = crowded.get(device.id) ?? { device, said: new Map() }
    crowded.set(device.id, own)
    if (own.said.has(text) || own.said.size < 10 * most)
      own.said.set(text, { ...own.said.get(text), heard: Date.now() })
  }

  /** `last` is the alarm that this may go on with. */
  const raise = (
    device: StoredDevice,
    last: Stored<Alarm> | undefined,
    said: Pick<Alarm, 'point' | 'type' | 'ruleType'> & { content: AlarmContent },
  ) => {
    const heard = Date.now()
    if (last && !isLongAgo(last.heard)) {
      if (!last.isHandle && (last.isOver || isLongAgo(last.heard, patience / 3)))
        alarms.change(last.id, { heard, isOver: undefined })
      return
    }
    const { id: deviceId, organizationId, deviceType, name: deviceName, mountAddress: deviceMountAddress } = device
    const alarm = {
      organizationId,
      deviceId,
      deviceType,
      deviceName,
      deviceMountAddress,
      ...said,
      content: JSON.stringify(said.content),
      isHandle: 0,
      createTime: nowText(),
      heard,
    }
    const group = groupOf(alarm)
    atomic(() => {
      if (!hasRoom(alarm)) return crowd(device, alarmText(alarm))
      const isNow = isFire(alarm) || !busy.has(group)
      alarms.add({ ...alarm, told: isNow ? 1 : 0 })
      if (isNow) tellOf(alarm, alarmText(alarm), isFire(alarm))
    })
    if (!isFire(alarm)) busy.add(group)
  }

  const isOpen = (deviceId: number) => alarms.count({ deviceId, isHandle: 0 }) > 0
  const newest = (deviceId: number, point: string, isHandle?: number) =>
    alarms.first({ deviceId, point, isHandle }, '-id')

  /** Also a figure that is said but once, as it doesn't change, is beyond its limit: it counts by the minute. */
  const judge = (
    device: StoredDevice,
    { isPipeTemp = 0 }: State,
    figures: State,
    { weight = 1 }: { weight?: number } = {},
  ) => {
    const limits = limitsOf(device)
    for (const [at, measured] of measuredOf(device.deviceType, isPipeTemp).entries()) {
      const value = measured && figures[measured.reading]
      if (value === undefined) continue
      for (const { ruleType, bound, sign } of sides) {
        const limit = limits[`${measured!.limit}${bound}`]
        if (limit === undefined) continue
        const point = `${measured!.limit} ${ruleType}`
        const key = `${device.id} ${point}`
        const streak = streaks.get(key)
        const beyond = (value - limit) * sign
        if (beyond > 0) {
          streaks.set(key, (streak ?? 0) + weight)
          if (streaks.get(key)! < 2) continue
          const last = newest(device.id, point)
          raise(device, last?.isHandle && last.isOver ? undefined : last, {
            point,
            type: single.has(device.deviceType) ? 1 : 2,
            ruleType,
            content: { type: at + 1, isPipeTemp },
          })
        } else if (streak !== 0 && ((streak ?? 2) < 2 || -beyond >= Math.abs(limit) * 0.02)) {
          streaks.set(key, 0)
          const last = newest(device.id, point)
          if (last && !last.isOver) alarms.change(last.id, { isOver: 1 })
        }
      }
    }
  }

  return {
    isOpen,
    tell,

    /** Two readings in a row beyond a limit; the figure counts as good again 2 % inside. Says whether no alarm is open. */
    watch(device: StoredDevice, state: State, news: State) {
      judge(device, state, news)
      return !isOpen(device.id)
    },
    /** Once a minute, for each device that is there. */
    stand: (device: StoredDevice, state: State) => judge(device, state, state, { weight: 0.5 }),

    /** What a device has found out itself: a fire, a heat picture. */
    hear(device: StoredDevice, said: unknown) {
      const alarm = alarmIn(said)
      if (!alarm || (device.deviceType !== fire && device.deviceType !== camera)) return
      const text = (value: unknown) => (value instanceof Object ? '' : String(value ?? '')).slice(0, 200)
      const now = new Date()
      const time = [now.getFullYear(), now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes()]
        .map(part => String(part).padStart(2, '0'))
        .join()
      const content =
        device.deviceType === fire
          ? {
              address: text(alarm.address),
              command: text(alarm.command) || '报警',
              typeName: text(alarm.typeName),
              time,
            }
          : { tempAlarmName: text(alarm.tempAlarmName) || '温度', tempLevel: text(alarm.tempLevel) || '报警' }
      const point =
        device.deviceType === fire
          ? `${content.address} ${content.command}`
          : `${content.tempAlarmName} ${content.tempLevel}`
      const raised = {
        deviceId: device.id,
        deviceType: device.deviceType,
        type: 2,
        ruleType: null,
        content: JSON.stringify(content),
      }
      if (babbles(raised)) return crowd(device, alarmText(raised))
      const last = newest(device.id, point, 0)
      raise(device, last?.isOver ? undefined : last, { point, type: 2, ruleType: null, content })
      // What burns again after that is another fire.
      const [, before] = /^(.*)恢复/.exec(content.command ?? '') ?? []
      if (before !== undefined)
        for (const other of alarms.find({ deviceId: device.id, isHandle: 0 }))
          if (other.point !== point && other.point.startsWith(`${content.address} ${before}`))
            alarms.change(other.id, { isOver: 1 })
    },

    /** The end of a minute: what it hasn't told yet, one notice for each company and kind. */
    sumUp() {
      busy.clear()
      const groups = new Map<string, Stored<Alarm>[]>()
      for (const alarm of alarms.find({ told: 0 }))
        groups.set(groupOf(alarm), [...(groups.get(groupOf(alarm)) ?? []), alarm])
      for (const [group, all] of groups) {
        for (const { id } of all) alarms.change(id, { told: 1 })
        tellOf(all[0], `${alarmText(all[0])}${all.length > 1 ? ` 等${all.length}条告警` : ''}`, false)
        busy.add(group)
      }
      for (const [deviceId, { device, said }] of crowded) {
        for (const [text, { heard }] of said) if (isLongAgo(heard)) said.delete(text)
        if (!said.size) crowded.delete(deviceId)
        const news = [...said].filter(([, { isTold }]) => !isTold)
        for (const [, one] of news) one.isTold = true
        const first = news
          .slice(0, most)
          .map(([text]) => text)
          .join('、')
        if (first)
          tellOf(
            { ...device, deviceName: device.name, createTime: nowText() },
            `另有${news.length}条告警：${first}${news.length > most ? '…' : ''}`,
            // Nobody knows any more what each of them was.
            device.deviceType === fire,
          )
      }
    },

    reset(deviceIds: number[], userId: UserId) {
      for (const deviceId of deviceIds) {
        for (const { id } of alarms.find({ deviceId, isHandle: 0 }))
          alarms.change(id, { isHandle: 1, told: 1, heard: Date.now(), handledBy: userId, handleTime: nowText() })
        crowded.delete(deviceId)
      }
    },
  }
}
export type Alarms = ReturnType<typeof openAlarms>
