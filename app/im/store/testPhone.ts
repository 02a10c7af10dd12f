import { afterAll, beforeAll } from 'vitest'
import { openDevices } from '~/tests/devices'
import { Config } from '~/model/im'
import qln from '../client'
import { usePlugin } from '../client/operations'
import type { MessagingPlugin } from '../plugin'
import store from '.'

export let devices: Awaited<ReturnType<typeof openDevices>>
export let mine: MessagingPlugin
/** Whether this phone alone has no network. */
export const phone = { isAway: false }
export const mobile = '13800000001'

/** The phone whose screens the store fills, beside others of its office. */
export const openPhone = () => {
  beforeAll(async () => {
    Config.platform = 2
    devices = await openDevices()
    mine = devices.make(() => phone.isAway)
    usePlugin(mine)
    qln.init()
    store.init()
    devices.connect(mine, mobile)
    await devices.connected(mine)
  })
  afterAll(() => devices.close())
}
