import { afterAll, beforeAll, expect } from 'vitest'
import { deviceApi } from '~/model/api'
import { byTopics } from '~/model/rules/devices'
import { openBroker } from './broker'
import { openTestOffice } from './office'

export const [boss, tech, sister] = ['13800000001', '13800000003', '13900000022']
export const form = (name: string, deviceType: number, more: object = {}) => ({
  agreementType: byTopics,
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

/** An office whose devices speak through a broker. */
export const deviceOffice = () => {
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
  const rows = async (who: string, type: number) =>
    (await office.ask(who, () => deviceApi.getdevicelist({ deviceTypes: type }))).data[type]
  const row = async (name: string, type: number) =>
    (await rows(boss, type)).find(({ deviceName }) => deviceName === name)!

  return {
    office: () => office,
    broker: () => broker,
    rows,
    row,
    async add(name: string, type: number, more?: object) {
      expect((await office.ask(boss, () => deviceApi.adddevice(form(name, type, more)))).msg).toBe('添加成功')
      return (await row(name, type)).deviceId
    },
    /** The office listens a moment after a device is there. */
    async says(name: string, type: number, said: object) {
      await expect
        .poll(async () => {
          broker.say(`say/${name}`, said)
          await new Promise(resolve => setTimeout(resolve, 260))
          return (await row(name, type)).status
        })
        .toBe(1)
    },
  }
}
