/*
 * Registers, changes and removes devices through the API calls a client would make, as people with
 * different rights, and checks replies, lists and stored rows. One test follows a device through
 * removal and return. The others cover topics, numbers and recorder channels that another company
 * already uses, and camera logins that must not appear in any answer. Steps within a test build on
 * one another, so their order matters.
 */
import { expect, test } from 'vitest'
import { deviceApi } from '~/model/api'
import { formatDate } from '~/model/rules/dates'
import { boss, deviceOffice, form, sister, tech } from '~/tests/deviceOffice'

const { office, row, add, says } = deviceOffice()

test('a device is registered once; one that comes back has its past', async () => {
  const id = await add('冷库', 4)
  // Sends the same type, number and topic each time, so only the state of the stored row decides
  // between a refusal and a return.
  const again = (more: object = {}) => office().ask(boss, () => deviceApi.adddevice(form('冷库', 4, more)))
  expect((await again()).msg).toBe('该设备已添加，请勿重复添加')
  await says('冷库', 4, { temperature: -18 })
  await office().ask(boss, () => deviceApi.adddevicegroup({ name: '后厨', regionX: '0', regionY: '0', regionZ: '0' }))
  const area = (await office().ask(boss, () => deviceApi.getdevicegrouplist({ pageSize: -1 }))).data.records.at(-1)!.id
  // Membership has to exist before the removal; otherwise the later check that the area comes back
  // would prove nothing.
  await office().ask(boss, () => deviceApi.joindevicegroup(area, { deviceIds: id }))
  const inArea = async () => (await office().ask(boss, () => deviceApi.getdeviceregion(area))).data.map(({ id }) => id)
  await office().ask(boss, () => deviceApi.deldevice(id))
  expect([await row('冷库', 4), await inArea()]).toEqual([undefined, []])
  // The mount address plays no part in recognising a device, so changing it still brings back the
  // old row, with its id and its area.
  expect((await again({ mountAddress: '二层' })).code).toBe(0)
  expect([(await row('冷库', 4)).deviceId, await inArea()]).toEqual([id, [id]])
  await says('冷库', 4, { temperature: -18 })
  // A new topic means a new address, so the live state is dropped and the status falls to 0
  // although the device spoke just before.
  await office().ask(boss, () => deviceApi.putdevice(id, form('冷库', 4, { pubTopic: 'say/elsewhere' })))
  expect(await row('冷库', 4)).toMatchObject({ status: 0 })
  // The number alone doesn't make it the same.
  await add('会议室', 4, { number: '1', pubTopic: 'say/one' })
  const cold = (await row('会议室', 4)).deviceId
  await office().ask(boss, () => deviceApi.deldevice(cold))
  // Same company, type and number as the removed one, but not its topic say/one, so a new row with
  // its own id is made.
  expect(await add('会议室', 4, { number: '1' })).not.toBe(cold)
  const chart = async (from: string, type: number) =>
    (await office().ask(boss, () => deviceApi.getdeviceIdDetail({ deviceId: id, type, startTime: `${from} 00:00:00` })))
      .data.deviceStatisticsDetailDataVOS
  // Both readings of -18 are kept under the id and average to -18; neither the removal nor the
  // change of topic has erased them.
  expect((await chart(formatDate(new Date()), 1)).at(-1)!.dataJSON).toEqual({ temperatureAverageValue: -18 })
  // Nobody waits for somebody's fifty years.
  expect((await chart('1975-01-01', 4)).length).toBeLessThan(130)
})

test('nobody registers what is none of theirs, and logins of cameras never leave the office', async () => {
  await add('泵', 13)
  // A wildcard, a control character and one level too many: say followed by 20 slashes makes 21
  // levels, and 20 is the limit.
  for (const pubTopic of ['say/#', 'say/a\tb', `say${'/'.repeat(20)}`])
    expect((await office().ask(boss, () => deviceApi.adddevice(form('偷听', 7, { pubTopic })))).msg).toMatch(
      '不能含+、#',
    )
  expect((await office().ask(tech, () => deviceApi.adddevice(form('别人', 7)))).code).toBe(403)
  const { staff } = office().office
  const place = staff.membership(office().account(sister).id, staff.organizationsOf(office().account(sister).id)[0].id)!
  // With the manager's role in her own company she gets past the check of rights that stops tech
  // with 403, so the refusal below comes from the topic.
  staff.memberships.change(place.id, { roles: [...place.roles, 'ROLE_OPERATION_MANAGER'] })
  expect((await office().ask(sister, () => deviceApi.adddevice(form('泵', 13)))).msg).toBe('该主题已被其他设备使用')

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
  // This camera speaks under its number, so the number has to be usable as a topic, and # is not
  // allowed there.
  expect((await office().ask(boss, () => deviceApi.adddevice({ ...eye, number: '1#' }))).msg).toMatch('设备编号不能含')
  await office().ask(boss, () => deviceApi.adddevice(eye))
  expect((await office().ask(sister, () => deviceApi.adddevice(eye))).msg).toBe(
    '该编号已被集团内其他公司的摄像头使用，请换一个',
  )
  const listed = await office().ask(tech, () =>
    deviceApi.getjklist({ agreementType: 2, deviceTypeValues: 6, pageSize: -1 }),
  )
  // Shows that the camera really is in the list; without this the next check would also pass on an
  // empty answer.
  expect(JSON.stringify(listed)).toMatch('正门')
  expect(JSON.stringify(listed)).not.toMatch(/eye|cret|password/)
  // Looking for the tail alone also finds a copy in which the colon of the password was escaped.
  expect(JSON.stringify(office().office.store.query('SELECT data FROM "device records"').all())).not.toMatch('cret')
})

test('a camera’s login is changed by who doesn’t see it; left empty, it stays', async () => {
  // The form as it opens, with the login blank. It serves both as what is sent and as what was
  // opened.
  const eye = { ...form('侧厅', 6, { agreementType: 2, port: '554' }), username: '', password: '' }
  await office().ask(boss, () => deviceApi.adddevice({ ...eye, username: 'eye', password: 'secret' }))
  // Read straight from the store, because the answers of the API leave the login out.
  const stored = () =>
    office()
      .office.store.query<{ id: number; username: string; port: string }>(
        `SELECT id, data ->> 'username' username, data ->> 'port' port FROM "device records" WHERE data ->> 'name' = '侧厅'`,
      )
      .get()!
  const { id } = stored()
  const change = async (more: object) => {
    expect((await office().ask(boss, () => deviceApi.putdevice(id, { ...eye, ...more, opened: eye }))).msg).toBe(
      '修改成功',
    )
    return stored()
  }
  expect(await change({ username: 'guard', password: 'other' })).toMatchObject({ username: 'guard' })
  // The blank username equals the opened one, so it counts as untouched and guard stays, while the
  // port moves from 554 to 8554.
  expect(await change({ port: '8554' })).toMatchObject({ username: 'guard', port: '8554' })
})

test('what the recorder keeps of one company’s camera no other company gets to see', async () => {
  const { staff } = office().office
  const [own, other] = [boss, sister].map(who => staff.organizationsOf(office().account(who).id)[0].id)
  const place = staff.membership(office().account(sister).id, other)!
  // Lets sister register cameras at all, so that what is refused below is refused for the channel.
  staff.memberships.change(place.id, { roles: [...place.roles, 'ROLE_OPERATION_MANAGER'] })
  const eye = (name: string, channelNum: string, organizationId = other) => ({
    ...form(name, 6, { agreementType: 2, username: 'eye', password: 'secret', port: '554', isReplay: 1, channelNum }),
    organizationId,
  })
  const add = async (who: string, ...camera: Parameters<typeof eye>) =>
    (await office().ask(who, () => deviceApi.adddevice(eye(...camera)))).msg
  const taken = '该通道已被集团内其他公司的摄像头使用，请核对通道号'
  expect(await add(boss, '金库', '7701', own)).toBe('添加成功')
  // The blank and the leading zero are dropped before comparing, so this is the same channel as
  // 7701.
  expect(await add(sister, '后门', ' 07701')).toBe(taken)
  expect(await add(sister, '后门', '8801')).toBe('添加成功')
  // Without replay nobody sees that field, and the recorder isn't asked.
  const silent = { ...eye('侧门', '7701'), isReplay: 0 }
  expect((await office().ask(sister, () => deviceApi.adddevice(silent))).msg).toBe('添加成功')

  const called = async (name: string) =>
    (await office().ask(sister, () => deviceApi.getdevicelist({ deviceTypes: 6 }))).data[6].find(
      ({ deviceName }) => deviceName === name,
    )!.deviceId
  // Reads id when it is called, so id must be set to the wanted camera first. The detail is
  // fetched anew each time and sent back as opened, as a form would.
  const change = async (who: string, channelNum: string, more = {}) => {
    const opened = (await office().ask(who, () => deviceApi.getdevicedetail(id))).data
    return (await office().ask(who, () => deviceApi.putdevice(id, { ...opened, channelNum, ...more, opened }))).msg
  }
  let id = await called('侧门')
  // Until now the camera had no channel that counted; switching replay on makes 7701 count, and it
  // is compared for the first time.
  expect(await change(sister, '7701', { isReplay: 1 })).toBe(taken)
  id = await called('后门')
  expect(await change(sister, '7701')).toBe(taken)
  // Whoever looks after both decides for both, and it stays so.
  staff.memberships.add({ ...place, userId: office().account(boss).id, roles: ['ROLE_OPERATION_MANAGER'] })
  // Boss now manages the camera's company as well as the one that holds 7701, which is what the
  // check asks for.
  expect(await change(boss, '7701')).toBe('修改成功')
  // Sister doesn't manage the other company, but the channel is the one already stored, so it
  // isn't checked again and she can still edit the rest.
  expect(await change(sister, '7701', { mountAddress: '三层' })).toBe('修改成功')
})
