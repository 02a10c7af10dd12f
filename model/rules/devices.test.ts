import { expect, test } from 'vitest'
import {
  alarmText,
  chosenSeries,
  columnsOf,
  limitLabel,
  measuredOf,
  mostUrgent,
  readContent,
  seriesOf,
} from './devices'

test('limits are called after what they measure', () => {
  const labels = {
    osTemperatureUpperValue: '一供温度上限值',
    tsHotWaterPressureLowerValue: '热水二供压力下限值',
    rvHotWaterFeedbackUpperValue: '热水阀门反馈上限值',
    accrueHeatLowerValue: '累积热量下限值',
    apapUpperValue: 'A相有功功率上限值',
    inWaterTempUpperValue: '进水温度上限值',
    humidityLowerValue: '湿度下限值',
    gridFrequencyUpperValue: '电网频率上限值',
  }
  expect(Object.keys(labels).map(limitLabel)).toEqual(Object.values(labels))
})

test.each([
  [{ type: 1, deviceType: 3, ruleType: 1 }, '大于压力值-报警'],
  [{ type: 2, deviceType: 8, ruleType: null, content: '{"type":7}' }, 'A相电压-报警'],
  [{ type: 2, deviceType: 8, content: '{"type":"28"}' }, '-'],
  [{ type: 2, deviceType: 2, content: '{"address":"三楼","command":"火警"}' }, '三楼-火警'],
  [{ type: 2, deviceType: 4, content: '{"type":2,"isPipeTemp":1}' }, '二路温度-报警'],
  [{ type: 2, deviceType: 4, content: '{"type":2,"isPipeTemp":0}' }, '温度-报警'],
  [{ type: 2, deviceType: 1, content: 'broken' }, '-'],
  [{ type: 3, deviceType: 1 }, '-'],
])('%j: %s', (alarm, text) => expect(alarmText(alarm)).toBe(text))

test.each([
  [['火警恢复', '火警'], '火警'],
  [['火警恢复', '火警 over'], '火警恢复'],
  [['故障', '火警', '火警 over'], '火警'],
  [['故障', '屏蔽'], '故障'],
  [[], undefined],
])('of %j, the newest first, people see %s', (commands, shown) => {
  const alarms = commands.map(text => {
    const [command, isOver] = text.split(' ')
    return { deviceType: 2, content: JSON.stringify({ command }), ...(isOver ? { isOver: 1 as const } : {}) }
  })
  expect(readContent(mostUrgent(alarms)?.content).command).toBe(shown)
})

test('alarm codes, limits and series name the same measures', () => {
  expect(measuredOf(8)[6]).toEqual({ limit: 'apv', reading: 'APhaseVoltage' })
  expect([measuredOf(8).length, measuredOf(8)[25], measuredOf(1).length]).toEqual([27, undefined, 18])
  expect([chosenSeries[1].length, chosenSeries[8].length, chosenSeries[8][3]]).toEqual([
    18,
    26,
    { name: 'A相电流', key: 'APhaseElectricCurrentAverageValue' },
  ])
  expect(seriesOf(4, { isPipeTemp: 1 }).map(({ name }) => name)).toEqual(['一路温度', '二路温度'])
  expect(
    [columnsOf(7, 'history'), columnsOf(13, 'history'), columnsOf(3, 'card')].map(columns =>
      columns.map(({ title }) => title),
    ),
  ).toEqual([['设备编号'], [], ['压力值']])
})
