import { expect, test } from 'vitest'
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
