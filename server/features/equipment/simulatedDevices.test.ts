import { expect, test } from 'vitest'
import { electricity, meter } from '~/model/rules/devices'
import { figureAt } from './simulatedDevices'

test.each([3, 600, 617])('what device %i of the demo measures can be true', id => {
  const at = Date.parse('2027-01-08T10:40:00+08:00')
  const of = (key: string, time = at) => figureAt(key, { id }, time)
  for (const measure of ['Voltage', 'ElectricCurrent', 'MeritoriousElectricity']) {
    const phases = ['A', 'B', 'C'].map(phase => of(`${phase}Phase${measure}`))
    expect(new Set(phases).size, measure).toBe(3)
  }
  for (const [back, out] of [
    ['noce', 'os'],
    ['bis', 'ts'],
    ['bisHotWater', 'tsHotWater'],
  ])
    expect(of(`${back}Pressure`), back).toBeLessThan(of(`${out}Pressure`))
  // It heats in winter.
  expect(of('outWaterTemp')).toBeGreaterThan(of('inWaterTemp'))
  const summer = Date.parse('2027-07-08T10:40:00+08:00')
  expect(of('outWaterTemp', summer)).toBeLessThan(of('inWaterTemp', summer))
})

test('no two devices or pipes are twins, and the main cabinet carries what both transformers do', () => {
  const at = Date.parse('2027-01-08T10:40:00+08:00')
  const heat = [600, 634].flatMap(id =>
    ['accrueTraffic', 'osTemperature', 'tsTemperature'].map(key => figureAt(key, { id }, at)),
  )
  expect(new Set(heat).size).toBe(heat.length)
  const current = (device: Parameters<typeof figureAt>[1]) => figureAt('APhaseElectricCurrent', device, at)
  const [one, other] = [1, 2].map(revertType => current({ id: 600, revertType }))
  expect(current({ id: 601, deviceType: electricity })).toBeCloseTo(one + other)
  const meters = [1, 2].map(revertType => figureAt('meterPower', { id: 600, deviceType: meter, revertType }, at))
  expect(figureAt('meritoriousPower', { id: 601, deviceType: electricity }, at)).toBeCloseTo(meters[0] + meters[1])
})

test('devices that stand side by side in a list seldom measure the same', () => {
  const minutes = Array.from({ length: 1440 }, (_, at) => Date.parse('2027-01-08T00:00:00+08:00') + at * 60_000)
  const same = minutes.filter(
    at => figureAt('pressureValue', { id: 600 }, at) === figureAt('pressureValue', { id: 601 }, at),
  )
  expect(same.length / minutes.length).toBeLessThan(0.2)
})
