import { afterAll, beforeAll } from 'vitest'
// Its database has to be there before the files look for one.
import { openDevices } from './devices'
import qln from '~/app/im/client'
import { usePlugin } from '~/app/im/client/operations'
import type { MessagingPlugin } from '~/app/im/plugin'
import store from '~/app/im/store'
import { Config } from '~/model/im'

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
