import { afterAll, beforeAll, expect, test } from 'vitest'
import { deviceApi } from '~/model/api'
import { formatDate } from '~/model/rules/dates'
import { openBroker } from '~/tests/broker'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
let broker: Awaited<ReturnType<typeof openBroker>>
beforeAll(async () => {
  broker = await openBroker()
  office = await openTestOffice({ mqtt: { url: broker.url } })
})
afterAll(async () => {
  await office.close()
  await broker.close()
})

const [boss, tech, sister] = ['13800000001', '13800000003', '13900000022']
const form = (name: string, deviceType: number, more: object = {}) => ({
  agreementType: 1,
  deviceType,
  name,
  number: name,
  addressIP: '192.0.2.1',
  directorName: '周',
  directorPhone: '1380',
  mountAddress: '一层',
  clientId: name,
  subTopic: `hear/${name}`,
  pubTopic: `say/${name}`,
  isHaveRule: 0,
  revertType: 0,
  orderNo: null,
  marking: '',
  manufacturer: '',
  ...more,
})
const rows = async (who: string, type: number) =>
  (await office.ask(who, () => deviceApi.getdevicelist({ deviceTypes: type }))).data[type]
const row = async (name: string, type: number) =>
  (await rows(boss, type)).find(({ deviceName }) => deviceName === name)!
const add = async (name: string, type: number, more?: object) => {
  expect((await office.ask(boss, () => deviceApi.adddevice(form(name, type, more)))).msg).toBe('添加成功')
  return (await row(name, type)).deviceId
}
/** The office listens a moment after a device is there. */
const says = async (name: string, type: number, said: object) => {
  await expect
    .poll(async () => {
      broker.say(`say/${name}`, said)
      await new Promise(resolve => setTimeout(resolve, 260))
      return (await row(name, type)).status
    })
    .toBe(1)
}

test('a door does what those who may command it want, as long as it is so as they think', async () => {
  const id = await add('后门', 7)
  const operate = (who: string, type: number, more: object = {}) =>
    office.as(who)('POST', 'device/operate', {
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
  expect((await operate(boss, 7)).msg).toBe('设备状态已变化，请重试')
  expect((await operate(boss, 9)).msg).toBe('该设备不支持此操作')
  expect((await operate(boss, 6)).code).toBe(0)
  // Topic and content are the office's own.
  await expect.poll(() => broker.heard).toEqual([['hear/后门', { accessStatus: 1 }]])

  const details = async (who: string) =>
    (await office.ask(who, () => deviceApi.getdevicesdetail({ deviceTypes: 7, agreementType: 1 }))).data
  expect((await details(boss))[0]).toMatchObject({
    basicDataJSON: { accessStatus: 0, status: 1 },
    deviceCommandList: [{ type: 6 }, { type: 7 }],
  })
  expect((await details(tech))[0].deviceCommandList).toEqual([])
  expect((await details(boss))[0].basicDataJSON).not.toHaveProperty('temperature')
})

test('a door that hasn’t said how it stands is neither opened nor closed', async () => {
  const id = await add('新门', 7)
  await says('新门', 7, {})
  expect((await office.ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 6 }))).msg).toBe(
    '设备尚未上报当前状态，无法操作',
  )
  expect(await row('新门', 7)).not.toHaveProperty('accessStatus')
})

test('a cooler that its own remote has set beyond the range comes back by whole degrees', async () => {
  const id = await add('机房空调', 5)
  await says('机房空调', 5, { condMode: 1, coolCondTemp: 28 })
  const set = async (figure: number) =>
    (await office.ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 8, condMode: 1, figure }))).msg
  expect([await set(29), await set(27), await set(9), await set(21.5)]).toEqual([
    '设置温度超出范围',
    '操作成功',
    '设置温度超出范围',
    '操作成功',
  ])
  await expect
    .poll(() => broker.heard.filter(([topic]) => topic === 'hear/机房空调').map(([, wish]) => wish))
    .toEqual([{ coolCondTemp: 27 }, { coolCondTemp: 22 }])
})

test('a wish is no answer, also where a door speaks and hears on one topic', async () => {
  const id = await add('单线门', 7, { subTopic: 'say/单线门' })
  await says('单线门', 7, { accessStatus: 0 })
  expect((await office.ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 6 }))).code).toBe(0)
  await new Promise(resolve => setTimeout(resolve, 300))
  expect((await row('单线门', 7)).accessStatus).toBe(0)
  await says('单线门', 7, { accessStatus: 1 })
  await expect.poll(async () => (await row('单线门', 7)).accessStatus).toBe(1)
})

test('a figure beyond its limit raises one alarm, until somebody has seen to it', async () => {
  const id = await add('水池', 9)
  await says('水池', 9, { waterLevelValue: 100 })
  const rule = (limits: object) =>
    office.ask(boss, () => deviceApi.adddeviceIdrule({ name: '水位', deviceId: id, content: JSON.stringify(limits) }))
  expect((await rule({ waterLevelUpperValue: 'hoch' })).msg).toBe('限值必须为数字')
  expect((await rule({ waterLevelUpperValue: 10, waterLevelLowerValue: 20 })).msg).toBe('下限值不能高于上限值')
  expect((await rule({ waterLevelUpperValue: '150' })).msg).toBe('保存成功')
  expect((await office.ask(boss, () => deviceApi.getdeviceIdrule(id))).data.limits).toEqual({
    waterLevelUpperValue: 150,
    waterLevelLowerValue: null,
  })

  const alarms = async () =>
    (await office.ask(boss, () => deviceApi.getdeviceIdPolice({ deviceIds: id, pageSize: -1 }))).data.records
  for (const value of [151, 149.9, 160, 161, 162, 170]) broker.say('say/水池', { waterLevelValue: value })
  await expect.poll(async () => (await alarms()).length).toBe(1)
  await expect.poll(async () => (await row('水池', 9)).warningStatus).toBe(0)
  expect((await alarms())[0]).toMatchObject({ type: 1, ruleType: 1, isHandle: 0 })
  expect(office.office.notices.page(office.account(boss).id, undefined, 'NOTICE', {}).records[0].approvalType).toBe(100)

  expect((await office.ask(boss, () => deviceApi.warningReset({ deviceIds: '' }))).code).toBe(0)
  expect((await alarms())[0].isHandle).toBe(0)
  expect((await office.ask(tech, () => deviceApi.warningReset({ deviceIds: id }))).code).toBe(403)
  await office.ask(boss, () => deviceApi.warningReset({ deviceIds: id }))
  expect((await alarms())[0].isHandle).toBe(1)
  await expect.poll(async () => (await row('水池', 9)).warningStatus).toBe(1)

  const now = new Date()
  const day = `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, '0')}-${String(now.getDate()).padStart(2, '0')}`
  const { deviceStatisticsDetailDataVOS: hours } = (
    await office.ask(boss, () =>
      deviceApi.getdeviceIdDetail({ deviceId: id, type: 1, startTime: `${day} 00:00:00`, endTime: `${day} 23:59:59` }),
    )
  ).data
  expect(hours[0].currentDate).toBe('00:00')
  expect(hours.at(-1)!.dataJSON.waterLevelAverageValue).toBeGreaterThan(0)
})

test('two who set limits both keep theirs; of the same one the second is asked', async () => {
  const id = await add('高位水箱', 9)
  const [name, low, high] = ['水位', 'waterLevelLowerValue', 'waterLevelUpperValue']
  const set = async (limits: object, opened?: object) => {
    const { msg, data } = await office.ask(boss, () =>
      deviceApi.adddeviceIdrule({
        name,
        deviceId: id,
        content: JSON.stringify(limits),
        ...(opened && { opened: { name: '', content: JSON.stringify(opened) } }),
      }),
    )
    return data ?? msg
  }
  const limits = async () => (await office.ask(boss, () => deviceApi.getdeviceIdrule(id))).data.limits
  const empty = { [low]: '', [high]: '' }
  await set({ [high]: '200' }, empty)
  expect(await set({ [low]: '50' }, empty)).toBe('保存成功')
  expect(await limits()).toEqual({ [low]: 50, [high]: 200 })
  expect(await set({ [high]: '300' }, empty)).toEqual({
    clashes: [high],
    now: { ruleName: name, [low]: 50, [high]: 200 },
  })
  expect(await set({ [low]: '', [high]: '300' }, { [low]: '50', [high]: '200' })).toBe('保存成功')
  expect(await limits()).toEqual({ [low]: null, [high]: 300 })
})

test('a fire device stands behind one of the four loops, wherever its system begins and ends to count', async () => {
  await add('九路烟感', 2)
  for (const [loop, shown] of [
    [9, 4],
    [0, 1],
    ['3', 3],
  ]) {
    await says('九路烟感', 2, { loop })
    await expect.poll(async () => (await row('九路烟感', 2)).deviceLoopNum).toBe(shown)
  }
})

test('alarms reach the company’s managers when nobody looks after its devices any more', async () => {
  const { staff, notices } = office.office
  const place = staff.membership(office.account(boss).id, staff.organizationsOf(office.account(boss).id)[0].id)!
  await add('顶层烟感', 2)
  await says('顶层烟感', 2, { loop: 1 })
  staff.memberships.change(place.id, { roles: place.roles.filter(role => role !== 'ROLE_OPERATION_MANAGER') })
  broker.say('say/顶层烟感', { alarm: { address: '顶层', command: '火警' } })
  await expect
    .poll(() => notices.page(office.account(boss).id, undefined, 'NOTICE', {}).records[0].name)
    .toMatch('顶层烟感')
  staff.memberships.change(place.id, { roles: place.roles })
})

test('a device is registered once; one that comes back has its past', async () => {
  const id = await add('冷库', 4)
  const again = (more: object = {}) => office.ask(boss, () => deviceApi.adddevice(form('冷库', 4, more)))
  expect((await again()).msg).toBe('该设备已添加，请勿重复添加')
  await says('冷库', 4, { temperature: -18 })
  await office.ask(boss, () => deviceApi.adddevicegroup({ name: '后厨', regionX: '0', regionY: '0', regionZ: '0' }))
  const area = (await office.ask(boss, () => deviceApi.getdevicegrouplist({ pageSize: -1 }))).data.records.at(-1)!.id
  await office.ask(boss, () => deviceApi.joindevicegroup(area, { deviceIds: id }))
  const inArea = async () => (await office.ask(boss, () => deviceApi.getdeviceregion(area))).data.map(({ id }) => id)
  await office.ask(boss, () => deviceApi.deldevice(id))
  expect([await row('冷库', 4), await inArea()]).toEqual([undefined, []])
  expect((await again({ mountAddress: '二层' })).code).toBe(0)
  expect([(await row('冷库', 4)).deviceId, await inArea()]).toEqual([id, [id]])
  await says('冷库', 4, { temperature: -18 })
  await office.ask(boss, () => deviceApi.putdevice(id, form('冷库', 4, { pubTopic: 'say/elsewhere' })))
  expect(await row('冷库', 4)).toMatchObject({ status: 0 })
  // The number alone doesn't make it the same.
  await add('会议室', 4, { number: '1', pubTopic: 'say/one' })
  const cold = (await row('会议室', 4)).deviceId
  await office.ask(boss, () => deviceApi.deldevice(cold))
  expect(await add('会议室', 4, { number: '1' })).not.toBe(cold)
  const chart = async (from: string, type: number) =>
    (await office.ask(boss, () => deviceApi.getdeviceIdDetail({ deviceId: id, type, startTime: `${from} 00:00:00` })))
      .data.deviceStatisticsDetailDataVOS
  expect((await chart(formatDate(new Date()), 1)).at(-1)!.dataJSON).toEqual({ temperatureAverageValue: -18 })
  // Nobody waits for somebody's fifty years.
  expect((await chart('1975-01-01', 4)).length).toBeLessThan(130)
})

test('one odd reading is no alarm, whatever else its device says', async () => {
  const id = await add('酒窖', 4)
  await says('酒窖', 4, { temperature: 4, humidity: 40 })
  await office.ask(boss, () =>
    deviceApi.adddeviceIdrule({ name: '冷藏', deviceId: id, content: '{"temperatureUpperValue":8}' }),
  )
  for (const said of [{ temperature: 30 }, { humidity: 41 }, { humidity: 42 }]) broker.say('say/酒窖', said)
  await expect.poll(async () => (await row('酒窖', 4)).humidity).toBe(42)
  expect((await row('酒窖', 4)).warningStatus).toBe(1)
  broker.say('say/酒窖', { temperature: 31 })
  await expect.poll(async () => (await row('酒窖', 4)).warningStatus).toBe(0)
})

test('commands never wait for a broker, old messages are no news, and odd ones harm nobody', async () => {
  const id = await add('侧门', 7)
  await says('侧门', 7, { accessStatus: 0 })
  const open = () => office.ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 6 }))
  broker.leave()
  await expect.poll(async () => (await open()).msg).toBe('设备网关未连接，请稍后再试')
  const before = broker.heard.length
  await broker.comeBack()
  await expect.poll(async () => (await open()).code, { interval: 200 }).toBe(0)
  await expect.poll(() => broker.heard.slice(before)).toEqual([['hear/侧门', { accessStatus: 1 }]])

  broker.say('say/旧门', { accessStatus: 1 }, { retain: true })
  await add('旧门', 7)
  const odd = { toString: 1 }
  await add('烟感', 2)
  for (const said of [{ number: odd }, { alarm: { address: odd } }, { alarm: null }, [], 'x'])
    broker.say('say/烟感', said as object)
  await says('烟感', 2, { loop: 2 })
  expect((await row('旧门', 7)).status).toBe(0)
})

test('nobody registers what is none of theirs, and logins of cameras never leave the office', async () => {
  await add('泵', 13)
  for (const pubTopic of ['say/#', 'say/a\tb', `say${'/'.repeat(20)}`])
    expect((await office.ask(boss, () => deviceApi.adddevice(form('偷听', 7, { pubTopic })))).msg).toMatch('不能含+、#')
  expect((await office.ask(tech, () => deviceApi.adddevice(form('别人', 7)))).code).toBe(403)
  const { staff } = office.office
  const place = staff.membership(office.account(sister).id, staff.organizationsOf(office.account(sister).id)[0].id)!
  staff.memberships.change(place.id, { roles: [...place.roles, 'ROLE_OPERATION_MANAGER'] })
  expect((await office.ask(sister, () => deviceApi.adddevice(form('泵', 13)))).msg).toBe('该主题已被其他设备使用')

  const eye = form('正门', 6, {
    agreementType: 2,
    username: 'eye',
    password: 'se:cret',
    port: '554',
    isReplay: 1,
    channelNum: '101',
    isPassengerFlow: 1,
    isThermalLmaging: 0,
  })
  expect((await office.ask(boss, () => deviceApi.adddevice({ ...eye, number: '1#' }))).msg).toMatch('设备编号不能含')
  await office.ask(boss, () => deviceApi.adddevice(eye))
  expect((await office.ask(sister, () => deviceApi.adddevice(eye))).msg).toBe(
    '该编号已被集团内其他公司的摄像头使用，请换一个',
  )
  const listed = await office.ask(tech, () =>
    deviceApi.getjklist({ agreementType: 2, deviceTypeValues: 6, pageSize: -1 }),
  )
  expect(JSON.stringify(listed)).toMatch('正门')
  expect(JSON.stringify(listed)).not.toMatch(/eye|cret|password/)
  expect(JSON.stringify(office.office.store.query('SELECT data FROM "device records"').all())).not.toMatch('cret')
})

test('a camera’s login is changed by who doesn’t see it; left empty, it stays', async () => {
  const eye = { ...form('侧厅', 6, { agreementType: 2, port: '554' }), username: '', password: '' }
  await office.ask(boss, () => deviceApi.adddevice({ ...eye, username: 'eye', password: 'secret' }))
  const stored = () =>
    office.office.store
      .query<{ id: number; username: string; port: string }>(
        `SELECT id, data ->> 'username' username, data ->> 'port' port FROM "device records" WHERE data ->> 'name' = '侧厅'`,
      )
      .get()!
  const { id } = stored()
  const change = async (more: object) => {
    expect((await office.ask(boss, () => deviceApi.putdevice(id, { ...eye, ...more, opened: eye }))).msg).toBe(
      '修改成功',
    )
    return stored()
  }
  expect(await change({ username: 'guard', password: 'other' })).toMatchObject({ username: 'guard' })
  expect(await change({ port: '8554' })).toMatchObject({ username: 'guard', port: '8554' })
})

test('who has passed a camera stays counted without it', async () => {
  const eye = (number: string) =>
    form(`${number}号口`, 6, {
      agreementType: 2,
      number,
      addressIP: `192.0.2.${number}`,
      username: 'eye',
      password: 'secret',
      port: '554',
      isReplay: 0,
      isPassengerFlow: 1,
      isThermalLmaging: 0,
    })
  const flow = async () => (await office.ask(tech, () => deviceApi.getpassengerflow())).data.records[0]
  await office.ask(boss, () => deviceApi.adddevice(eye('61')))
  await expect
    .poll(async () => (broker.say('office/camera/61', { enter: '3', leave: 0 }), await flow()))
    .not.toEqual({ enterPeopleTotal: 0, leavePeopleTotal: 0 })
  const cameras = async () =>
    (await office.ask(boss, () => deviceApi.getjklist({ agreementType: 2, deviceTypeValues: 6, pageSize: -1 }))).data
      .records
  const first = (await cameras()).find(({ number }) => number === '61')!
  await office.ask(boss, () => deviceApi.deldevice(first.id))
  const before = await flow()
  expect((before as { enterPeopleTotal: number }).enterPeopleTotal % 3).toBe(0)
  await office.ask(boss, () => deviceApi.adddevice(eye('62')))
  expect(await flow()).toEqual(before)
})

test('plain staff read what a device is, but no way to it; a new one stands behind the others', async () => {
  const [, id] = [await add('一号管', 4, { orderNo: 7 }), await add('二号管', 4)]
  await says('二号管', 4, { isPipeTemp: 1, temperature: 60 })
  expect((await rows(tech, 4)).at(-1)!.deviceName).toBe('二号管')
  await office.ask(boss, () => deviceApi.adddevicegroup({ name: '管廊', regionX: '0', regionY: '0', regionZ: '0' }))
  const area = (await office.ask(boss, () => deviceApi.getdevicegrouplist({ pageSize: -1 }))).data.records.at(-1)!.id
  await office.ask(boss, () => deviceApi.joindevicegroup(area, { deviceIds: id }))
  const listed = await office.ask(tech, () => deviceApi.getdeviceregion(area))
  expect(listed.data).toEqual([expect.objectContaining({ name: '二号管', isPipeTemp: 1 })])
  expect(JSON.stringify(listed)).not.toMatch('say/')
  expect((await office.ask(tech, () => deviceApi.getdevicedetail(id))).code).toBe(403)
  expect((await office.ask(boss, () => deviceApi.getdevicedetail(id))).data).toMatchObject({ pubTopic: 'say/二号管' })
})
