import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { toFile as writeQrCode } from 'qrcode'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { InspectionPoint, PointLog } from '~/model/records/inspection'
import { labelOf } from '~/model/rules/patrolCodes'
import { getFormattedDate } from '~/model/rules/dates'
import { chatWith, say } from '../chatting'
import { askAs, phones, stored, top } from '../phone'
import { badLine } from '../proxy'
import { webkitPhones } from './phone'

const { as, office } = phones()
const phone = webkitPhones()
// The last two have nothing to say to each other in the demo.
const [boss, tech, colleague] = ['13800000001', '13800000003', '13900000011']

const line = badLine(office)
const files = mkdtempSync(join(tmpdir(), 'chosen-'))
const [photo, film, label] = ['舞台.png', '彩排.mp4', '标签.png'].map(name => join(files, name))
beforeAll(async () => {
  await sharp({ create: { width: 900, height: 600, channels: 3, background: '#c49d62' } }).toFile(photo)
  writeFileSync(film, 'a film that no browser plays')
})
afterAll(() => rmSync(files, { recursive: true, force: true }))

test('a photo and a film that take 8 s to choose arrive, in a chat and in a form, also when the phone is locked meanwhile', async () => {
  const [iphone, other] = await Promise.all([phone(), as(colleague)])
  await iphone.logIn(line.address, tech)
  await chatWith(other, '周子昂')
  await say(other, '发一下现场照片')
  await iphone.tap('发一下现场照片')
  await iphone.tap('更多')
  for (const [file, way, arrived] of [
    [photo, '相册', '查看图片'],
    [film, '拍摄', '播放视频'],
  ]) {
    await iphone.chooses([file], 8)
    await iphone.tap(way)
    await top(other).getByRole('button', { name: arrived }).waitFor()
  }

  // What the app has in memory of them goes with the databases, and would arrive empty.
  line.away()
  await iphone.chooses([photo])
  await iphone.tap('相册')
  await iphone.until('the photo', `document.querySelectorAll('[aria-label="查看图片"] img').length === 2`)
  iphone.endStorage()
  line.back()
  const second = top(other).getByRole('button', { name: '查看图片' }).nth(1).locator('img').last()
  await expect.poll(() => second.evaluate((it: HTMLImageElement) => it.naturalWidth)).toBe(720)

  await iphone.go(`${line.address}/subpkgApprove/pages/exaMine/exaMine`)
  await iphone.tap('请假')
  await iphone.sees('审批人')
  line.away()
  await iphone.chooses([photo], 8)
  await iphone.tap('添加图片')
  await iphone.sees('等待网络')
  iphone.endStorage()
  // It arrives behind another app, and then the phone ends this one.
  await iphone.js(`
    Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))`)
  line.back()
  const isThere = `document.querySelector('.tile img') && !document.querySelector('.tile-state')`
  await iphone.until('the photo', isThere)
  await iphone.restart(`${line.address}/subpkgApprove/pages/exaMine/exaMine`)
  await iphone.tap('请假')
  await iphone.until('the photo after a new start', isThere)
})

/** All that any store of this phone holds. */
const everything = `
  const read = request => new Promise(done => (request.onsuccess = () => done(request.result)))
  const found = [{ ...localStorage }, { ...sessionStorage }]
  for (const { name } of await indexedDB.databases()) {
    const database = await read(indexedDB.open(name))
    for (const shelf of database.objectStoreNames) found.push(await read(database.transaction(shelf).objectStore(shelf).getAll()))
    database.close()
  }
  return JSON.stringify(found)`

test('what was made after the phone had let go of its databases is there at the next start, and gone after a logout', async () => {
  const [iphone, other] = await Promise.all([phone(), as(boss)])
  await iphone.logIn(line.address, tech)
  const records = async <T>(path: string) => (await askAs(other, 'GET', path)).data.records as T[]
  await askAs(other, 'POST', 'py/points/admin', {
    name: '后门',
    checkItems: '',
    picture: null,
    location: '',
    distance: '',
    pointType: '',
  })
  const [point] = await records<InspectionPoint>('py/points/admin?pageSize=50')
  await writeQrCode(label, labelOf(point), { width: 400 })
  await askAs(other, 'POST', 'py/routes/admin', {
    name: '夜巡',
    duration: '',
    description: '',
    points: [{ ...point, pointId: point.id }],
  })
  const [route] = await records<{ id: number }>('py/routes/admin?page=1')
  // Tapped by its name, also should all this have to be tried again.
  const round = `地下夜巡${Math.floor(Math.random() * 1000)}`
  const today = getFormattedDate()
  await askAs(other, 'POST', 'py/inspect-tasks/admin', {
    name: round,
    routeId: route.id,
    patrolman: [
      { memberId: await iphone.js(`return JSON.parse(localStorage['office.userId'])`) },
      { memberId: await stored(other, 'userId') },
    ],
    frequency: '3',
    timeInterval: '0',
    timeUnit: 2,
    method: 0,
    checkType: 1,
    startDate: today,
    endDate: today,
    startTime: '00:00',
    endTime: '00:00',
  })
  const toTask = async () => {
    for (const text of ['工作台', '巡检', round]) await iphone.tap(text)
    await iphone.sees('后门')
  }
  await toTask()
  await iphone.until(
    'all that the walk needs',
    // What came before the worker is kept last.
    `localStorage['office.colleagues'] && await caches.open('app').then(it => it.keys()).then(all => {
      const kept = all.map(({ url }) => url)
      const code = performance.getEntriesByType('resource').map(({ name }) => name).filter(name => /assets.*js$/.test(name))
      return kept.some(url => url.endsWith('.wasm')) && code.every(url => kept.includes(url))
    })`,
  )
  await chatWith(other, '周子昂')
  await say(other, '地下室怎么样？')
  // WebKit may lead back past the first page of the app to what the window showed before.
  await iphone.restart(line.address)
  await iphone.tap('地下室怎么样？')
  await iphone.until('the chat', `document.querySelector('[aria-label="消息"]')`)

  line.away()
  iphone.endStorage()
  await iphone.type('消息', '水泵正常')
  await iphone.tap('发送')
  await iphone.tap('更多')
  await iphone.chooses([photo])
  await iphone.tap('相册')
  await iphone.until('the photo', `document.querySelector('.picture img')`)
  await iphone.tap('更多')
  // On a busy machine the way back would come before the press, and only close the panel.
  await iphone.until('a closed panel', `!document.querySelector('.input-ext')`)
  await iphone.back()
  await toTask()
  await iphone.chooses([label])
  await iphone.tap('扫一扫')
  await iphone.tap('相册')
  await iphone.tap('巡更打卡')
  await iphone.chooses([photo])
  await iphone.tap('添加图片')
  await iphone.tap('正常')
  await iphone.tap('日期')
  await iphone.tap('确定')
  await iphone.tap('提交')
  await iphone.sees('已保存，联网后自动提交')

  await iphone.end()
  line.back()
  await iphone.restart(`${line.address}/pages/login/login`)
  await top(other).getByText('水泵正常').waitFor()
  await top(other).getByRole('button', { name: '查看图片' }).waitFor()
  const [task] = await records<{ id: number }>('py/inspect-tasks/admin?page=1')
  const log = `py/inspect-point-logs/user/history?taskId=${task.id}&pointCode=${point.code}`
  await expect.poll(async () => (await records<PointLog>(log))[0]?.picture.length).toBe(1)

  await iphone.tap('个人中心')
  await iphone.tap('设置')
  await iphone.tap('退出登录')
  await iphone.sees('账号密码')
  expect(await iphone.js(everything)).not.toMatch(/水泵|周子昂|地下|13800000003/)
})

test('a part of a page that failed to come on a bad line comes when it is asked for again, without a new start of the app', async () => {
  const iphone = await phone()
  await iphone.logIn(line.address, tech)
  for (const text of ['工作台', '打卡']) await iphone.tap(text)
  await iphone.sees('统计')
  line.away()
  await iphone.tap('统计')
  await iphone.sees('加载失败，点击重试')
  line.back()
  await iphone.tap('加载失败，点击重试')
  await iphone.sees('我的月报')
})

test('photos of an ID card outlive a reload and an app that the phone ends behind the camera, and go with their page; one that it has lost is asked for again', async () => {
  const iphone = await phone()
  await iphone.logIn(line.address, '13800000006')
  await iphone.tap('个人中心')
  await iphone.tap('实名认证')
  const choose = async (file: string, side: string) => {
    await iphone.chooses([file])
    await iphone.tap(side, { kind: 'button' })
  }
  await choose(join(files, '丢失.png'), '身份证正面照')
  await iphone.sees('文件已丢失，请重新选择')
  const sides = ['身份证正面照', '身份证反面照']
  const isThere = (side: string) =>
    iphone.until(
      side,
      `document.querySelector('[aria-label=删除${side}]') && document.querySelector('[aria-label=${side}] img')?.naturalWidth`,
    )
  for (const side of sides) {
    await choose(photo, side)
    await isThere(side)
  }
  await iphone.reload()
  for (const side of sides) await isThere(side)
  await iphone.js(`
    Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))`)
  await iphone.restart(line.address)
  await iphone.tap('个人中心')
  await iphone.tap('实名认证')
  for (const side of sides) await isThere(side)
  await iphone.back()
  await iphone.tap('放弃修改')
  await iphone.sees('未实名')
  expect(await iphone.js(`return JSON.stringify([{ ...localStorage }, { ...sessionStorage }])`)).not.toContain(
    'data:image',
  )
})
