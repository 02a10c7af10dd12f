/*
 * Sets limits on devices, lets them speak through the broker and watches which alarms follow.
 * Readings are handled some time after they are sent, so the tests poll for the expected state
 * instead of reading it once. Besides raising and resetting alarms, they cover two people changing
 * the same limits and a single reading that strays.
 */
import { expect, test } from 'vitest'
import { deviceApi } from '~/model/api'
import { boss, deviceOffice, tech } from '~/tests/deviceOffice'

const { office, broker, row, add, says } = deviceOffice()

test('a figure beyond its limit raises one alarm, until somebody has seen to it', async () => {
  const id = await add('水池', 9)
  await says('水池', 9, { waterLevelValue: 100 })
  const rule = (limits: object) =>
    office().ask(boss, () => deviceApi.adddeviceIdrule({ name: '水位', deviceId: id, content: JSON.stringify(limits) }))
  expect((await rule({ waterLevelUpperValue: 'hoch' })).msg).toBe('限值必须为数字')
  expect((await rule({ waterLevelUpperValue: 10, waterLevelLowerValue: 20 })).msg).toBe('下限值不能高于上限值')
  // The limit is sent as text and comes back as the number 150; the lower one, never sent, comes
  // back as null.
  expect((await rule({ waterLevelUpperValue: '150' })).msg).toBe('保存成功')
  expect((await office().ask(boss, () => deviceApi.getdeviceIdrule(id))).data.limits).toEqual({
    waterLevelUpperValue: 150,
    waterLevelLowerValue: null,
  })

  const alarms = async () =>
    (await office().ask(boss, () => deviceApi.getdeviceIdPolice({ deviceIds: id, pageSize: -1 }))).data.records
  // 151 is a lone excess, taken back by 149.9; the four readings after it all stay above 150.
  // Together they may raise one alarm, not one each.
  for (const value of [151, 149.9, 160, 161, 162, 170]) broker().say('say/水池', { waterLevelValue: value })
  await expect.poll(async () => (await alarms()).length).toBe(1)
  // Here 0 means that an alarm stands and 1 that there is none, as the check after the reset
  // shows.
  await expect.poll(async () => (await row('水池', 9)).warningStatus).toBe(0)
  expect((await alarms())[0]).toMatchObject({ type: 1, ruleType: 1, isHandle: 0 })
  expect(office().office.notices.page(office().account(boss).id, undefined, 'NOTICE', {}).records[0].approvalType).toBe(
    100,
  )

  // An empty list is accepted but resets nothing; it must not be read as all devices.
  expect((await office().ask(boss, () => deviceApi.warningReset({ deviceIds: '' }))).code).toBe(0)
  expect((await alarms())[0].isHandle).toBe(0)
  expect((await office().ask(tech, () => deviceApi.warningReset({ deviceIds: id }))).code).toBe(403)
  await office().ask(boss, () => deviceApi.warningReset({ deviceIds: id }))
  expect((await alarms())[0].isHandle).toBe(1)
  await expect.poll(async () => (await row('水池', 9)).warningStatus).toBe(1)

  const now = new Date()
  // Built from the local date, since toISOString would give the day in UTC, which can be a
  // different one around midnight.
  const day = `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, '0')}-${String(now.getDate()).padStart(2, '0')}`
  const { deviceStatisticsDetailDataVOS: hours } = (
    await office().ask(boss, () =>
      deviceApi.getdeviceIdDetail({ deviceId: id, type: 1, startTime: `${day} 00:00:00`, endTime: `${day} 23:59:59` }),
    )
  ).data
  expect(hours[0].currentDate).toBe('00:00')
  expect(hours.at(-1)!.dataJSON.waterLevelAverageValue).toBeGreaterThan(0)
})

test('two who set limits both keep theirs; of the same one the second is asked', async () => {
  const id = await add('高位水箱', 9)
  const [name, low, high] = ['水位', 'waterLevelLowerValue', 'waterLevelUpperValue']
  // Gives back the clash if the reply carries data, otherwise the message. What goes in as opened
  // is what the form showed before editing.
  const set = async (limits: object, opened?: object) => {
    const { msg, data } = await office().ask(boss, () =>
      deviceApi.adddeviceIdrule({
        name,
        deviceId: id,
        content: JSON.stringify(limits),
        ...(opened && { opened: { name: '', content: JSON.stringify(opened) } }),
      }),
    )
    return data ?? msg
  }
  const limits = async () => (await office().ask(boss, () => deviceApi.getdeviceIdrule(id))).data.limits
  const empty = { [low]: '', [high]: '' }
  await set({ [high]: '200' }, empty)
  // Only the lower limit is sent, so the 200 saved by the first person stays, although this form
  // was opened when both were empty.
  expect(await set({ [low]: '50' }, empty)).toBe('保存成功')
  expect(await limits()).toEqual({ [low]: 50, [high]: 200 })
  // This form opened with no upper limit, but 200 is stored by now, so 300 is not saved; the reply
  // names the field and the current values.
  expect(await set({ [high]: '300' }, empty)).toEqual({
    clashes: [high],
    now: { ruleName: name, [low]: 50, [high]: 200 },
  })
  // What was opened now agrees with what is stored, so both changes pass, and the emptied lower
  // limit becomes null.
  expect(await set({ [low]: '', [high]: '300' }, { [low]: '50', [high]: '200' })).toBe('保存成功')
  expect(await limits()).toEqual({ [low]: null, [high]: 300 })
})

test('one odd reading is no alarm, whatever else its device says', async () => {
  const id = await add('酒窖', 4)
  await says('酒窖', 4, { temperature: 4, humidity: 40 })
  await office().ask(boss, () =>
    deviceApi.adddeviceIdrule({ name: '冷藏', deviceId: id, content: '{"temperatureUpperValue":8}' }),
  )
  // 30 is above the limit of 8, but the two messages after it carry no temperature and must not
  // count as further readings of it.
  for (const said of [{ temperature: 30 }, { humidity: 41 }, { humidity: 42 }]) broker().say('say/酒窖', said)
  // Waiting for the last humidity makes sure all three messages have been handled; otherwise the
  // next check could pass merely by being early.
  await expect.poll(async () => (await row('酒窖', 4)).humidity).toBe(42)
  expect((await row('酒窖', 4)).warningStatus).toBe(1)
  // The second temperature in a row above 8, and with it the alarm stands.
  broker().say('say/酒窖', { temperature: 31 })
  await expect.poll(async () => (await row('酒窖', 4)).warningStatus).toBe(0)
})
