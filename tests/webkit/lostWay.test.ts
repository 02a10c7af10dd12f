import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { test } from 'vitest'
import { phones } from '../phone'
import { badLine } from '../proxy'
import { webkitPhones } from './phone'

const { office } = phones()
const phone = webkitPhones()
const line = badLine(office)

test('a page opens without a network, though WebKit has lost the way to what the phone keeps', async () => {
  const iphone = await phone()
  await iphone.logIn(line.address, '13800000003')
  const toSettings = async () => {
    await iphone.tap('个人中心')
    // On a busy machine the app may still begin anew under the finger.
    await iphone.sees('设置', 20_000).catch(async () => {
      if ((await iphone.text()).startsWith('消息')) await iphone.tap('个人中心')
    })
    await iphone.tap('设置')
    await iphone.sees('退出登录')
  }
  await toSettings()
  await iphone.until(
    'the kept app',
    `await caches.open('app').then(it => it.keys()).then(kept => {
      const code = performance.getEntriesByType('resource').map(({ name }) => name).filter(name => /assets.*js$/.test(name))
      return code.every(url => kept.some(it => it.url === url))
    })`,
  )
  await iphone.end()
  // The browser's own copies are gone after a while.
  rmSync(join(iphone.store, 'cache/WebKitCache'), { recursive: true })
  await iphone.restart(line.address)
  await iphone.sees('工作台')
  line.away()
  const comes = `return fetch(document.scripts[0].src, { cache: 'no-store' }).then(({ ok }) => ok, () => false)`
  // Some of these deaths it survives.
  for (let deaths = 0; deaths < 50 && (await iphone.js(comes)); deaths++) {
    iphone.endStorage()
    await iphone.js(comes)
    await pause(700)
  }
  await toSettings()
})
