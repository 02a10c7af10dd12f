import { expect, test } from 'vitest'
import { deviceApi } from '~/model/api'
import { boss, deviceOffice, form, tech } from '~/tests/deviceOffice'

const { office, broker } = deviceOffice()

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
  const flow = async () => (await office().ask(tech, () => deviceApi.getpassengerflow())).data.records[0]
  await office().ask(boss, () => deviceApi.adddevice(eye('61')))
  await expect
    .poll(async () => (broker().say('office/camera/61', { enter: '3', leave: 0 }), await flow()))
    .not.toEqual({ enterPeopleTotal: 0, leavePeopleTotal: 0 })
  const cameras = async () =>
    (await office().ask(boss, () => deviceApi.getjklist({ agreementType: 2, deviceTypeValues: 6, pageSize: -1 }))).data
      .records
  const first = (await cameras()).find(({ number }) => number === '61')!
  await office().ask(boss, () => deviceApi.deldevice(first.id))
  const before = await flow()
  expect((before as { enterPeopleTotal: number }).enterPeopleTotal % 3).toBe(0)
  await office().ask(boss, () => deviceApi.adddevice(eye('62')))
  expect(await flow()).toEqual(before)
})
