import type { DeviceType } from '~/model/records/equipment'
import { kinds, power } from '~/model/rules/devices'

/** One tab of the equipment page; of those of devices `value` names the kinds. */
export interface DeviceTypeTab {
  name: string
  /** By which entries and notices choose it. */
  allname: string
  value: number | number[] | 'All' | 'Area' | 'AbortionInformation'
  icon: string
}
const fixed: DeviceTypeTab[] = [
  { name: '总览', allname: '', value: 'All', icon: 'All' },
  { name: '区域', allname: '', value: 'Area', icon: 'Area' },
  { name: '人流', allname: '人流信息统计', value: 'AbortionInformation', icon: 'AbortionInformation' },
]

export const tabsOf = (types: DeviceType[]): DeviceTypeTab[] => {
  const known = types.filter(({ value }) => kinds[value])
  const own = known
    .filter(({ value }) => !power.includes(value))
    .map(({ name, value }) => ({ name, allname: kinds[value].tab, value, icon: kinds[value].icon }))
  const meters = known.filter(({ value }) => power.includes(value)).map(({ value }) => value)
  return [...fixed, ...own, { name: '电力', allname: '智慧电力', value: meters, icon: 'SmartPower' }]
}

/** The kinds of devices behind a tab. */
export const typesOf = ({ value }: Pick<DeviceTypeTab, 'value'>) => (typeof value === 'string' ? [] : [value].flat())
