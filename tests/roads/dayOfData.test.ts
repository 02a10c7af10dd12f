import { join } from 'node:path'
import Database from 'better-sqlite3'
import sharp from 'sharp'
import { expect } from 'vitest'
import { cooler } from '~/model/rules/devices'
import { type Day, liveThrough, press } from '../badLines'
import { chatWith } from '../chatting'
import { openAbove, phones, top, worksOffline } from '../phone'

/** A building has more of them than the demo. */
const addCoolers = (data: string) => {
  const sql = new Database(join(data, 'office.db'))
  const copy = sql.prepare(
    `INSERT INTO "device records" SELECT id + @more, json_set(data, '$.name', data ->> 'name' || @more) FROM "device records" WHERE data ->> 'deviceType' = @cooler AND id < 1000000`,
  )
  for (let at = 1; at < 12; at++) copy.run({ more: at * 1_000_000, cooler })
  sql.close()
}

/** 0.8 MB with its grain, as the app sends what a phone's camera has made. */
const photo = async (at: number) => {
  const noise = { type: 'gaussian', mean: 100 + at * 3, sigma: 25 } as const
  const grain = sharp({ create: { width: 1000, height: 750, channels: 3, background: 'black', noise } })
  const buffer = await sharp(await grain.png().toBuffer())
    .resize(2000, 1500)
    .jpeg({ quality: 80 })
    .toBuffer()
  return { name: `照片${at}.jpg`, mimeType: 'image/jpeg', buffer }
}

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
/** KB that travel until nothing more comes. */
const rest = async ({ proxy }: Day) => {
  let carried = 0
  for (let more = 1; more; carried += more) {
    await pause(1500)
    more = proxy.carried()
  }
  return carried / 1000
}
const costOf = async (day: Day, work: () => Promise<unknown>) => {
  await rest(day)
  await work()
  return rest(day)
}

liveThrough(phones({ worker: true, furnish: addCoolers }), {
  async 'an opening, and a group in which somebody shows 20 photos'(day) {
    const [reader, writer] = [await day.behind('13900000010'), await day.behind('13900000011')]
    await worksOffline(reader)
    await chatWith(writer, '谢天宇', '马骏')
    const [album] = await Promise.all([
      writer.waitForEvent('filechooser'),
      press(writer, '更多').then(() => press(writer, '相册')),
    ])
    await album.setFiles(await Promise.all(Array.from({ length: 20 }, (_, at) => photo(at))))
    await top(reader).locator('.messages-open .badge', { hasText: '20' }).waitFor()
    /** The list holds few rows at a time: going up, each photo comes by. */
    const look = async () => {
      await top(reader).locator('.messages-open').first().click()
      const photos = top(reader).getByRole('button', { name: '查看图片' })
      await photos.first().waitFor()
      await reader.mouse.move(200, 400)
      const seen = new Set<string>()
      for (let steps = 0; steps < 300 && seen.size < 20; steps++) {
        await pause(200)
        const [loaded, isComing] = await photos.locator('img').evaluateAll(all => {
          const images = all as HTMLImageElement[]
          return [images.flatMap(it => (it.naturalWidth > 200 ? it.src : [])), images.some(it => !it.complete)] as const
        })
        for (const address of loaded) seen.add(address)
        // On a busy machine each takes longer, and nobody scrolls past what hasn't come.
        if (!isComing) await reader.mouse.wheel(0, -200)
      }
      expect(seen.size).toBe(20)
    }
    const photos = await costOf(day, look)
    const opening = await costOf(day, () => reader.reload())
    /** Those of groups, as the browser asks for them once they are a day old. */
    const portraits = () =>
      reader.evaluate(async () => {
        const all = [...document.images].filter(({ src }) => src.includes('/avatar/group'))
        await Promise.all(all.map(async ({ src }) => (await fetch(src, { cache: 'no-cache' })).text()))
        return all.length
      })
    await press(reader, '返回')
    const nextDay = await costOf(day, async () => expect(await portraits()).toBeGreaterThan(0))
    expect({ photos, opening, nextDay }).toEqual({
      photos: expect.toSatisfy((kb: number) => kb < 2500),
      opening: expect.toSatisfy((kb: number) => kb < 30),
      nextDay: expect.toSatisfy((kb: number) => kb < 3),
    })
  },

  async 'an hour of the pages that ask by themselves, while nobody touches them'(day) {
    const page = await day.behind('13800000001')
    // The app itself travels once, not every hour.
    await worksOffline(page)
    await rest(day)
    await openAbove(page, '/pages/EquipmentIntegration/index', { data: '{"name":"智慧空调"}' })
    const hour: Record<string, number> = {}
    const limits = { 空调: 4000, 启停: 7000, 监控: 100, 总览: 10_000 }
    for (const tab of Object.keys(limits)) {
      await top(page).getByRole('tab', { name: tab, exact: true }).click()
      await pause(1000)
      day.proxy.carried()
      await pause(6000)
      hour[tab] = (day.proxy.carried() / 1000) * 600
    }
    for (const [tab, limit] of Object.entries(limits)) expect(hour[tab], tab).toBeLessThan(limit)
  },
})
