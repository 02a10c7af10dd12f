/*
 * Turns a device row and a column into display text: `cellText` gives a bare table cell, `factOf`
 * a title with its value for a card. Both treat climate sensors apart, since isPipeTemp decides
 * which fields hold the readings, and both leave formatting to `valueText`.
 */
import type { DeviceRow } from '~/model/records/equipment'
import { climate, type Column, setPoints, valueText } from '~/model/rules/devices'

/** What an absent device said last is no reading. */
const fleeting = new Set(['inWaterTemp', 'outWaterTemp', 'waterLevelValue'])

/** Pipes and ducts are measured in two places: of each kind of sensor its keys, and what its card calls them. */
const pipes: Record<number, Record<string, [key: string, unit: string, title: string]>> = {
  1: { temperature: ['temperature', '°C', '1路温度'], humidity: ['twoWayTemp', '°C', '2路温度'] },
  2: { temperature: ['inletTemp', '°C', '进风温度'], humidity: ['outletTemp', '°C', '出风温度'] },
}

export const cellText = ({ key, unit }: Column, row: DeviceRow) => {
  if (row.deviceType === climate) {
    const { isPipeTemp = 0, outletTemp, inletTemp, temperature, humidity, twoWayTemp } = row
    const kind = Number(isPipeTemp)
    if (key === 'temperature') return valueText(outletTemp || temperature, unit)
    // An isPipeTemp other than 0, 1 or 2 leaves this cell empty.
    if (key === 'humidity')
      return kind === 1
        ? valueText(twoWayTemp, '°C')
        : kind === 0 || kind === 2
          ? valueText(inletTemp || humidity, kind ? '°C' : unit)
          : ''
  }
  return fleeting.has(key) && Number(row.status) !== 1 ? '-' : valueText(row[key], unit)
}

export const factOf = ({ key, unit, title }: Column, device: DeviceRow): [title: string, value: string] => {
  // With isPipeTemp 1 the humidity column reads twoWayTemp in °C as 2路温度; without an entry in
  // `pipes` the column's own key, unit and title stand.
  const [own, ownUnit, ownTitle] = (device.deviceType === climate && pipes[Number(device.isPipeTemp)]?.[key]) || [
    key,
    unit,
    title,
  ]
  if (key === 'setPoint') return [title, valueText(device[setPoints[Number(device.condMode)]?.key], unit)]
  if (key === 'accessStatus') return [title, { 0: '关', 1: '开' }[Number(device[key])] ?? '-']
  return [ownTitle, valueText(device[own], ownUnit)]
}
