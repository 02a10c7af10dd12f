export interface DeviceType {
  value: number
  name: string
}

/** A device as it stands now; its measures lie beside these. */
export interface DeviceRow {
  deviceId: number
  deviceName: string
  deviceNum: string
  deviceType: number
  orderNo: number
  /** 1 online */
  status: number
  /** 1 normal, 0 an alarm that nobody has reset */
  warningStatus: number
  /** JSON text of the live state */
  content: string
  /** 1 to 4, of fire devices */
  deviceLoopNum?: number
  /** 1 or 2: the transformer that power comes from */
  belongValue?: number
  isPipeTemp?: number
  [measure: string]: unknown
}
export interface DeviceCommand {
  type: number
  subTheme: string
  deviceId: number
  commandValue: string
}
export interface DeviceDetail {
  deviceType: number
  basicDataJSON: DeviceRow & { id: number }
  /** What the user may tell it. */
  deviceCommandList: DeviceCommand[]
}

/** As it was registered; who watches it through which login stays at the office. */
export interface Device {
  id: number
  deviceId: number
  agreementType: number
  deviceType: number
  name: string
  number: string
  marking: string
  manufacturer: string
  addressIP: string
  directorName: string
  directorPhone: string
  mountAddress: string
  orderNo: number | null
  clientId?: string
  subTopic?: string
  pubTopic?: string
  isHaveRule?: number
  revertType?: number
  port?: string
  isPassengerFlow?: number
  isThermalLmaging?: number
  isReplay?: number
  channelNum?: string
  extranetIP?: string
  extranetPort?: string
  isPipeTemp?: number
  status: number
  warningStatus: number
}

export interface DeviceGroup {
  id: number
  name: string
  deviceNum: number
  orderNo: number
}
export interface DeviceOptions {
  deviceType: number
  deviceTypeName: string
  deviceList: { id: number; name: string }[]
}

export interface DeviceStatistics {
  deviceStatisticsDetailDataVOS: { currentDate: string; dataJSON: Record<string, number> }[]
}
export interface DeviceStatisticsEntry {
  deviceId: number
  deviceName: string
  deviceType: number
  isPipeTemp: number
  deviceStatisticsDataVOS: DeviceStatistics
}

export interface DeviceAlarmRecord {
  id: number
  deviceId: number
  deviceName: string
  deviceType: number
  deviceMountAddress: string
  /** 1: of the one measure of its kind, 2: `content` says of what */
  type: number
  /** 1 above the upper limit, 2 below the lower one */
  ruleType: number | null
  /** JSON text of `AlarmContent` */
  content: string
  isHandle: number
  createTime: string
  updateTime: string
  /** It burns no longer, or its figure is good again. */
  isOver?: 1
}

/** The limits lie in `limits`, an unset one as null, in the order in which they are shown. */
export interface DeviceRule {
  ruleName: string
  limits: Record<string, number | null>
}
export interface PassengerFlow {
  enterPeopleTotal: number
  leavePeopleTotal: number
}
