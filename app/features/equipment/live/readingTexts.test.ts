/*
 * Runs sample rows through the real column rules, so these expectations cover the columns of
 * `columnsOf` and the texts of `cellText` and `factOf` together. A change to the order or units of
 * the columns can fail here too.
 */
import { expect, test } from 'vitest'
import type { DeviceRow } from '~/model/records/equipment'
import { columnsOf } from '~/model/rules/devices'
import { cellText, factOf } from './readingTexts'

const row = (deviceType: number, state: object) => ({ deviceType, status: 1, ...state }) as DeviceRow
const cells = (device: DeviceRow) => columnsOf(device.deviceType, 'table').map(column => cellText(column, device))

// Stray readings are there on purpose: the duct's temperature of 1 must lose to outletTemp 24, and
// the pipe's humidity of 3 to twoWayTemp 41.
test.each([
  ['a room', row(4, { isPipeTemp: 0, temperature: 22.4, humidity: 46 }), ['22.4°C', '46%RH']],
  ['two pipes', row(4, { isPipeTemp: 1, temperature: 60, twoWayTemp: 41, humidity: 3 }), ['60°C', '41°C']],
  ['a duct', row(4, { isPipeTemp: 2, outletTemp: 24, inletTemp: 19, temperature: 1 }), ['24°C', '19°C']],
  ['a tank that is away', row(9, { status: 0, waterLevelValue: 180 }), ['-']],
  ['a pipe that is away keeps its pressure', row(3, { status: 0, pressureValue: 0.6 }), ['0.6MPA']],
  ['nothing measured', row(3, { pressureValue: 0 }), ['-']],
])('the live table shows %s', (_, device, expected) => expect(cells(device)).toEqual(expected))

test('a card names what a sensor measures', () => {
  // The first card column is left out, as only the two measured ones are compared.
  const facts = (state: object) =>
    columnsOf(4, 'card')
      .slice(1)
      .map(column => factOf(column, row(4, state)).join(' '))
  expect(facts({ isPipeTemp: 0, temperature: 22, humidity: 46 })).toEqual(['温度 22°C', '湿度 46%RH'])
  expect(facts({ isPipeTemp: 1, temperature: 60, twoWayTemp: 41 })).toEqual(['1路温度 60°C', '2路温度 41°C'])
  expect(facts({ isPipeTemp: 2, inletTemp: 19, outletTemp: 24 })).toEqual(['进风温度 19°C', '出风温度 24°C'])
  const setPoint = (condMode: number) =>
    factOf(columnsOf(5, 'card').at(-1)!, row(5, { condMode, coolCondTemp: 25, hotCondTemp: 30 })).join(' ')
  // Both set points are present in the row, so condMode alone decides between 25 and 30.
  expect([1, 2].map(setPoint)).toEqual(['设置温度 25°C', '设置温度 30°C'])
  expect(factOf({ key: 'accessStatus', unit: '', title: '开关' }, row(7, { accessStatus: 0 }))).toEqual(['开关', '关'])
})
