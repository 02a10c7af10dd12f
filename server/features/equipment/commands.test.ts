/*
 * Sends commands to doors and coolers through the office's HTTP routes, then looks at what the
 * broker heard and what the office keeps of the device. Each test adds a device and lets it speak
 * first, since a command is judged by the state last reported. A command alone changes nothing in
 * that state; only the device's own message does.
 */
import { expect, test } from 'vitest'
import { deviceApi } from '~/model/api'
import { boss, deviceOffice, sister, tech } from '~/tests/deviceOffice'

const { office, broker, row, add, says } = deviceOffice()

test('a door does what those who may command it want, as long as it is so as they think', async () => {
  const id = await add('后门', 7)
  // Every request also names a foreign topic and content, which must not reach the broker.
  const operate = (who: string, type: number, more: object = {}) =>
    office().as(who)('POST', 'device/operate', {
      deviceId: id,
      type,
      subTheme: 'hear/other',
      msgContent: '{"accessStatus":9}',
      ...more,
    })
  expect((await operate(boss, 6)).msg).toBe('设备离线，请稍后再试')
  await says('后门', 7, { accessStatus: 0, temperature: 99, extra: 'x' })
  expect((await operate(tech, 6)).code).toBe(403)
  expect((await operate(sister, 6)).code).toBe(403)
  // The door reported 0, and 6 is the command that sends 1; 7 doesn't fit that state.
  expect((await operate(boss, 7)).msg).toBe('设备状态已变化，请重试')
  expect((await operate(boss, 9)).msg).toBe('该设备不支持此操作')
  expect((await operate(boss, 6)).code).toBe(0)
  // Topic and content are the office's own.
  await expect.poll(() => broker().heard).toEqual([['hear/后门', { accessStatus: 1 }]])

  const details = async (who: string) =>
    (await office().ask(who, () => deviceApi.getdevicesdetail({ deviceTypes: 7, agreementType: 1 }))).data
  expect((await details(boss))[0]).toMatchObject({
    basicDataJSON: { accessStatus: 0, status: 1 },
    deviceCommandList: [{ type: 6 }, { type: 7 }],
  })
  expect((await details(tech))[0].deviceCommandList).toEqual([])
  expect((await details(boss))[0].basicDataJSON).not.toHaveProperty('temperature')
})

test('a door that hasn’t said how it stands is neither opened nor closed', async () => {
  const id = await add('新门', 7)
  // An empty message is enough to count as online, so the refusal is about the unknown state.
  await says('新门', 7, {})
  expect((await office().ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 6 }))).msg).toBe(
    '设备尚未上报当前状态，无法操作',
  )
  expect(await row('新门', 7)).not.toHaveProperty('accessStatus')
})

test('a cooler that its own remote has set beyond the range comes back by whole degrees', async () => {
  const id = await add('机房空调', 5)
  await says('机房空调', 5, { condMode: 1, coolCondTemp: 28 })
  const set = async (figure: number) =>
    (await office().ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 8, condMode: 1, figure }))).msg
  // From 28 a step up to 29 is refused, while 27 is taken; 21.5 goes out as 22.
  expect([await set(29), await set(27), await set(9), await set(21.5)]).toEqual([
    '设置温度超出范围',
    '操作成功',
    '设置温度超出范围',
    '操作成功',
  ])
  await expect
    .poll(() =>
      broker()
        .heard.filter(([topic]) => topic === 'hear/机房空调')
        .map(([, wish]) => wish),
    )
    .toEqual([{ coolCondTemp: 27 }, { coolCondTemp: 22 }])
})

test('a wish is no answer, also where a door speaks and hears on one topic', async () => {
  const id = await add('单线门', 7, { subTopic: 'say/单线门' })
  await says('单线门', 7, { accessStatus: 0 })
  expect((await office().ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 6 }))).code).toBe(0)
  // A fixed wait, as a poll would pass at once on the old 0, before the echo could arrive.
  await new Promise(resolve => setTimeout(resolve, 300))
  expect((await row('单线门', 7)).accessStatus).toBe(0)
  // The same content now counts, because the echo has used up the remembered wish.
  await says('单线门', 7, { accessStatus: 1 })
  await expect.poll(async () => (await row('单线门', 7)).accessStatus).toBe(1)
})
