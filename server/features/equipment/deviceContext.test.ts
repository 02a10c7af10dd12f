import { expect, test } from 'vitest'
import { deviceApi } from '~/model/api'
import { boss, deviceOffice, tech } from '~/tests/deviceOffice'

const { office, rows, row, add, says } = deviceOffice()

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

test('plain staff read what a device is, but no way to it; a new one stands behind the others', async () => {
  const [, id] = [await add('一号管', 4, { orderNo: 7 }), await add('二号管', 4)]
  await says('二号管', 4, { isPipeTemp: 1, temperature: 60 })
  expect((await rows(tech, 4)).at(-1)!.deviceName).toBe('二号管')
  await office().ask(boss, () => deviceApi.adddevicegroup({ name: '管廊', regionX: '0', regionY: '0', regionZ: '0' }))
  const area = (await office().ask(boss, () => deviceApi.getdevicegrouplist({ pageSize: -1 }))).data.records.at(-1)!.id
  await office().ask(boss, () => deviceApi.joindevicegroup(area, { deviceIds: id }))
  const listed = await office().ask(tech, () => deviceApi.getdeviceregion(area))
  expect(listed.data).toEqual([expect.objectContaining({ name: '二号管', isPipeTemp: 1 })])
  expect(JSON.stringify(listed)).not.toMatch('say/')
  expect((await office().ask(tech, () => deviceApi.getdevicedetail(id))).code).toBe(403)
  expect((await office().ask(boss, () => deviceApi.getdevicedetail(id))).data).toMatchObject({ pubTopic: 'say/二号管' })
})
