import type { Page } from 'playwright-core'
import { generateVAPIDKeys } from 'web-push'
import { expect, test } from 'vitest'
import { chatWith as openChat } from '../chatting'
import { openTestOffice } from '../office'
import { logIn, phones, says, stored, top, watchNotices } from '../phone'
import { openPushService } from '../push'

const { as, phone: open } = phones({ whole: true })
// Nobody else's test logs these in: a second phone would end the first.
const [yuan, feng, han] = ['13900000012', '13900000013', '13900000021']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
/** With what a call begins from. */
const chatWith = async (page: Page, ...names: string[]) => {
  await openChat(page, ...names)
  await press(page, '更多')
}
const talks = (page: Page) => page.locator('.call time').waitFor()
const isOver = async (...pages: Page[]) => {
  for (const page of pages) await page.locator('.call').waitFor({ state: 'detached' })
  for (const page of pages)
    expect(
      await page.evaluate(() => (window as never as Watched).opened.some(track => track.readyState === 'live')),
    ).toBe(false)
}

interface Watched {
  opened: MediaStreamTrack[]
  connections: RTCPeerConnection[]
}
/** Remembers what the page opens, to see that it closes all of it. */
const watched = async (page: Page) => {
  const watch = () => {
    const [opened, connections]: [MediaStreamTrack[], RTCPeerConnection[]] = [[], []]
    Object.assign(window, { opened, connections })
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async wanted => {
      const stream = await ask(wanted)
      opened.push(...stream.getTracks())
      return stream
    }
    window.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(settings?: RTCConfiguration) {
        super(settings)
        connections.push(this)
      }
    }
  }
  await page.addInitScript(watch)
  await page.evaluate(watch)
  return page
}
const phone = async (...given: Parameters<typeof as>) => watched(await as(...given))

/** So many of the others' pictures move; those of a busy phone do so now and then. */
const sees = (page: Page, count: number) =>
  page.waitForFunction(
    count => {
      const moving = [...document.querySelectorAll<HTMLVideoElement>('.call-view:not(.own)')].filter(view => {
        const { totalVideoFrames } = view.getVideoPlaybackQuality()
        const { frames = totalVideoFrames, moved = -Infinity } = view.dataset
        view.dataset.frames = String(totalVideoFrames)
        if (totalVideoFrames > Number(frames)) view.dataset.moved = String(performance.now())
        else return performance.now() - Number(moved) < 2000
        return true
      })
      return moving.length === count
    },
    count,
    { polling: 100, timeout: 120_000 },
  )
/** The test device beeps: its energy grows. */
const hears = (page: Page) =>
  page.waitForFunction(async () => {
    const { connections } = window as never as Watched
    for (const connection of connections)
      for (const report of (await connection.getStats()).values())
        if (report.type === 'inbound-rtp' && report.kind === 'audio' && report.totalAudioEnergy > 0) return true
    return false
  })

test('a voice call: rung, answered, heard on both sides, put aside, ended', async () => {
  const [one, other] = await Promise.all([phone(yuan), phone(feng)])
  await chatWith(one, '冯海燕')
  await press(one, '语音通话')
  await one.getByText('等待对方接听').waitFor()
  await other.getByText('邀请你语音聊天').waitFor()
  await press(other, '接听')
  await Promise.all([talks(one), talks(other), hears(one), hears(other)])
  // Between two networks they would need it.
  const relays = (page: Page) =>
    page.evaluate(() =>
      (window as never as Watched).connections.flatMap(it =>
        it.getConfiguration().iceServers?.flatMap(({ urls }) => urls),
      ),
    )
  for (const page of [one, other]) expect(new Set(await relays(page))).toEqual(new Set(['turn:localhost:9']))
  await one.getByText('00:02').waitFor()

  await one.goBack()
  await talks(one)
  await press(one, '最小化')
  await top(one).getByText('通话中').waitFor()
  await one.reload()
  await one.getByRole('button', { name: '返回通话' }).click()
  await talks(one)

  await press(other, '挂断')
  await isOver(one, other)
  await top(one)
    .getByText(/通话时长 : \d+$/)
    .waitFor()
  await top(other).getByText('[语音通话]').waitFor()

  // Whatever opens closes the panel below it.
  await press(one, '更多')
  await press(one, '视频通话')
  await other.getByText('邀请你视频聊天').waitFor()
  await press(other, '挂断')
  await isOver(one, other)
  await top(one).getByText('对方未接听').waitFor()
  await top(other).getByText('未接听', { exact: true }).waitFor()

  await one.evaluate(
    () => (navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError'))),
  )
  await press(one, '更多')
  await press(one, '语音通话')
  await one.getByText('需要相关权限').waitFor()
  await expect.poll(() => one.locator('.call').count()).toBe(0)
})

test('what is tapped beside a call never covers it: one that rings comes first, one under way is put aside', async () => {
  const [one, other, third] = await Promise.all([phone(yuan), phone(feng), phone(han)])
  const opened = (name: string) => top(other).getByRole('heading', { name }).waitFor()
  const tapNotice = (opens: string) =>
    other.evaluate(
      opens => navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: { opens } })),
      opens,
    )
  const chat = `/pages/conversation/ConversationPage?type=0&line=0&target=${(await stored(third, 'imLoginResponse')).userId}`
  const back = other.getByRole('button', { name: '返回通话' })
  // Its code comes at the first use, on a busy machine later than the answer below.
  await tapNotice('/subpkg2/pages/notify/notifyList?typeCode=NOTICE&name=通知')
  await opened('通知')
  await other.goBack()
  await chatWith(one, '冯海燕')
  await press(one, '语音通话')
  await other.getByText('邀请你语音聊天').waitFor()
  await tapNotice('/subpkg2/pages/notify/notifyList?typeCode=NOTICE&name=通知')
  await tapNotice(chat)
  await other.waitForTimeout(500)
  await press(other, '接听')
  await Promise.all([talks(one), talks(other)])
  await press(other, '最小化')
  await opened('韩冬')
  await back.click()
  await talks(other)

  await tapNotice('/subpkg2/pages/notify/notifyList?typeCode=NOTICE&name=通知')
  await opened('通知')
  await back.waitFor()
  await other.goBack()
  await opened('韩冬')
  await back.click()
  await talks(other)
  await tapNotice(chat)
  await opened('韩冬')
  await back.waitFor()
  await press(one, '挂断')
  await isOver(one)
  await back.waitFor({ state: 'detached' })
  await opened('韩冬')
})

test('a call leaves what lies half done above a page as it was', async () => {
  const [one, other] = await Promise.all([phone(yuan), phone(feng)])
  await other.getByRole('button', { name: '工作台' }).click()
  await top(other).getByText('微盘', { exact: true }).first().click()
  await other.getByRole('tab', { name: '相册' }).click()
  await top(other).getByText('创建共享相册').click()
  await top(other).getByLabel('相册名称').fill('首演之夜')
  await press(other, '提交')
  await top(other).getByText('首演之夜').click()
  await press(other, '上传')
  const chooser = other.waitForEvent('filechooser')
  await other.getByRole('button', { name: '添加图片', exact: true }).click()
  const buffer = await other.screenshot()
  await (await chooser).setFiles(['1.png', '2.png'].map(name => ({ name, mimeType: 'image/png', buffer })))
  const pictures = other.getByRole('dialog').locator('.tile-remove')
  await pictures.nth(1).waitFor()

  await chatWith(one, '冯海燕')
  await press(one, '语音通话')
  await press(other, '接听')
  await Promise.all([talks(one), talks(other)])
  await pictures.first().waitFor({ state: 'hidden' })
  // It asks of nothing that can't be seen.
  await other.goBack()
  await talks(other)
  await press(other, '最小化')
  await pictures.nth(1).waitFor()
  await other.getByRole('button', { name: '返回通话' }).click()
  await talks(other)
  await press(one, '挂断')
  await isOver(one, other)
  await pictures.nth(1).waitFor()
  await other.goBack()
  await other.getByRole('menuitem', { name: '继续提交' }).click()
  await top(other)
    .getByText(/上传了2张图片/)
    .waitFor()

  // The call may want the camera.
  await other.goto('/pages/my/my')
  await top(other).getByText('人脸识别', { exact: true }).click()
  await press(other, '采集人脸')
  await other.waitForFunction(() => (window as never as Watched).opened.some(track => track.readyState === 'live'))
  await press(one, '更多')
  await press(one, '视频通话')
  await press(other, '挂断')
  await isOver(one, other)
})

test('calls that cross, come at a bad time, or are taken back end for everybody', async () => {
  const [one, other, third] = await Promise.all([phone(yuan), phone(feng), phone(han)])
  await chatWith(one, '冯海燕')
  await chatWith(other, '袁磊')
  await chatWith(third, '冯海燕')

  await press(one, '语音通话')
  await other.getByText('邀请你语音聊天').waitFor()
  await press(one, '挂断')
  await isOver(one, other)

  await Promise.all([press(one, '更多'), press(other, '更多')])
  // Both press before either hears of the other.
  const call = (page: Page) =>
    page.evaluate(() =>
      [...document.querySelectorAll('button')].find(button => button.textContent === '语音通话')!.click(),
    )
  await Promise.all([call(one), call(other)])
  await Promise.all([talks(one), talks(other), hears(one), hears(other)])
  await press(one, '挂断')
  await isOver(one, other)

  // One phone takes so long to open its microphone that it rings meanwhile.
  await Promise.all([press(one, '更多'), press(other, '更多')])
  await other.evaluate(() => {
    const open = navigator.mediaDevices.getUserMedia
    navigator.mediaDevices.getUserMedia = async wanted => {
      navigator.mediaDevices.getUserMedia = open
      await new Promise(resolve => setTimeout(resolve, 1500))
      return open(wanted)
    }
  })
  await call(other)
  await call(one)
  await Promise.all([talks(one), talks(other)])

  await press(third, '视频通话')
  await says(third, '对方正在通话中')
  await isOver(third)
  await hears(one)
  await press(one, '挂断')
  await isOver(one, other)

  // The network goes with the answer, and comes back.
  await press(one, '更多')
  await press(one, '语音通话')
  await other.getByText('邀请你语音聊天').waitFor()
  await other.context().setOffline(true)
  await press(other, '接听')
  await other.waitForTimeout(4000)
  await other.context().setOffline(false)
  await Promise.all([talks(one), talks(other)])
  await press(one, '挂断')
  await isOver(one, other)
})

test('a phone that takes its time to connect is given it', async () => {
  const [one, other] = await Promise.all([phone(yuan), phone(feng)])
  await other.evaluate(() => {
    const describe = RTCPeerConnection.prototype.setLocalDescription as () => Promise<void>
    const late = async function (this: RTCPeerConnection) {
      await new Promise(resolve => setTimeout(resolve, 6500))
      return describe.call(this)
    }
    Object.assign(RTCPeerConnection.prototype, { setLocalDescription: late })
  })
  await chatWith(one, '冯海燕')
  await press(one, '语音通话')
  await press(other, '接听')
  await Promise.all([talks(one), talks(other), hears(one), hears(other)])
  await press(one, '挂断')
  await isOver(one, other)

  // Nobody has to wait for it.
  await press(one, '更多')
  await press(one, '语音通话')
  await press(other, '接听')
  await other.getByText('接听中...').waitFor()
  await press(other, '挂断')
  await isOver(one, other)
})

test('a page that goes right after hanging up ends the call for both', async () => {
  const [one, other] = await Promise.all([phone(yuan), phone(feng)])
  await chatWith(one, '冯海燕')
  await press(one, '语音通话')
  await press(other, '接听')
  await Promise.all([talks(one), talks(other)])
  await press(one, '挂断')
  await one.reload()
  await isOver(other, one)
})

test('a group sees each other, with cameras off, somebody gone, and a page reloaded', async () => {
  const [one, other, third] = await Promise.all([phone(yuan), phone(feng), phone(han)])
  await chatWith(one, '冯海燕', '韩冬')
  await press(one, '视频通话')
  for (const name of ['冯海燕', '韩冬']) await top(one).getByRole('checkbox', { name }).click()
  await press(one, '确认')
  await press(other, '接听')
  await press(third, '接听')
  await Promise.all([one, other, third].map(page => sees(page, 2)))

  await press(other, '关闭摄像头')
  await Promise.all([sees(one, 1), sees(third, 1)])
  await top(one).locator('.call-tiles').getByText('冯海燕').waitFor()
  await press(other, '关闭摄像头')
  await Promise.all([sees(one, 2), sees(third, 2)])

  await third.reload()
  await Promise.all([one, other, third].map(page => sees(page, 2)))
  // Whoever was out in between comes back just so.
  await press(third, '挂断')
  await isOver(third)
  await press(one, '邀请')
  await top(one).getByRole('checkbox', { name: '韩冬' }).click()
  await press(one, '确定')
  await press(third, '接听')
  await Promise.all([one, other, third].map(page => sees(page, 2)))
  await third.reload()
  await Promise.all([one, other, third].map(page => sees(page, 2)))

  await press(one, '挂断')
  await isOver(one)
  await Promise.all([sees(other, 1), sees(third, 1)])
  await press(other, '挂断')
  await isOver(other, third)
})

test('a phone whose app lies behind tells of a call; nobody is filmed after hanging up', async () => {
  const [one, other] = await Promise.all([phone(yuan), phone(feng, { worker: true })])
  await chatWith(one, '冯海燕')
  const raised = await watchNotices(other)
  const hide = (hidden: boolean) =>
    other.evaluate(hidden => {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }, hidden)
  await hide(true)
  await press(one, '视频通话')
  await expect.poll(raised).toMatchObject([{ title: '袁磊', body: '[视频通话]' }])
  await hide(false)
  await press(other, '接听')
  await Promise.all([sees(one, 1), sees(other, 1)])
  await press(other, '挂断')
  expect(
    await other.evaluate(() =>
      (window as never as Watched).opened.some(({ kind, readyState }) => kind === 'video' && readyState === 'live'),
    ),
  ).toBe(false)
  await isOver(one, other)
  expect(
    await other.evaluate(async () => (await (await navigator.serviceWorker.ready).getNotifications()).length),
  ).toBe(0)
})

test('push-to-talk, where it is switched on: heard while the finger is down, and kept as a voice message', async () => {
  const talkie = async (mobile: string) => {
    const page = await open()
    await page.route('**/assets/index-*.js', async route => {
      const reply = await route.fetch()
      await route.fulfill({ response: reply, body: (await reply.text()).replace('ENABLE_PTT=!1', 'ENABLE_PTT=!0') })
    })
    await page.addInitScript(() => {
      const start = AudioBufferSourceNode.prototype.start
      AudioBufferSourceNode.prototype.start = function (...given) {
        const loudest = Math.max(...this.buffer!.getChannelData(0))
        Object.assign(window, { loudest: Math.max(loudest, (window as never as { loudest?: number }).loudest ?? 0) })
        return start.apply(this, given)
      }
    })
    await logIn(page, mobile)
    return page
  }
  const [one, other] = await Promise.all([talkie(yuan), talkie(feng)])
  await chatWith(one, '冯海燕')
  await chatWith(other, '袁磊')
  await press(one, '对讲')
  await press(other, '对讲')
  const hold = async (page: Page) => {
    const { x, y } = (await top(page).getByRole('button', { name: '按住对讲' }).boundingBox())!
    await page.mouse.move(x + 40, y + 20)
    await page.mouse.down()
  }
  await hold(one)
  await top(one).getByRole('button', { name: '正在对讲' }).waitFor()
  await other.waitForFunction(() => (window as never as { loudest: number }).loudest > 0.05)
  // One at a time.
  await hold(other)
  await one.waitForTimeout(1500)
  await expect.poll(() => top(other).getByRole('button', { name: '正在对讲' }).count()).toBe(0)
  await other.mouse.up()
  await one.mouse.up()
  await top(one).getByRole('button', { name: '按住对讲' }).waitFor()
  await top(other)
    .getByRole('button', { name: /^语音 \d+ 秒$/ })
    .waitFor()
})

test('a call rings on a phone where the app is closed', async () => {
  const service = await openPushService()
  const office = await openTestOffice({ push: service.settings(generateVAPIDKeys()) })
  try {
    const { address } = office
    const [one, before] = await Promise.all([as(yuan, { address }), as(feng, { address })])
    await chatWith(one, '冯海燕')
    const state = await before.context().storageState()
    await before.context().close()

    // Test browsers have no push service of their own: asked for it, they deny notices for good.
    const subscription = service.subscribe('phone')
    const other = await open({ address, worker: true, state })
    await other.addInitScript(subscription => {
      PushManager.prototype.subscribe = () => Promise.resolve(JSON.parse(subscription))
    }, subscription)
    // On the first day people allow notices once the app is there.
    await other.context().clearPermissions()
    await other.goto('/')
    await other.getByRole('button', { name: '工作台' }).waitFor()
    await other.waitForTimeout(1500)
    await expect.poll(() => other.evaluate(() => Notification.permission)).toBe('default')
    await other.context().grantPermissions(['notifications', 'microphone', 'camera'])
    const { id } = office.account(feng)
    await expect.poll(() => office.office.push.reaches(id)).toBe(true)
    const closed = await other.context().newPage()
    await closed.goto('/static/icon.svg')
    await other.close()

    await press(one, '语音通话')
    await expect.poll(() => service.pushed.length).toBe(1)
    const [{ notice }] = service.pushed
    expect(notice).toMatchObject({ title: '袁磊', text: '[语音通话]' })

    const worker = await closed.context().newCDPSession(closed)
    const registered = new Promise<string>(known =>
      worker.on(
        'ServiceWorker.workerRegistrationUpdated',
        ({ registrations }) => registrations[0] && known(registrations[0].registrationId),
      ),
    )
    await worker.send('ServiceWorker.enable')
    const registrationId = await registered
    const deliver = () =>
      worker.send('ServiceWorker.deliverPushMessage', { origin: address, registrationId, data: JSON.stringify(notice) })
    const shown = () =>
      closed.evaluate(async () =>
        (await (await navigator.serviceWorker.getRegistration())!.getNotifications()).map(({ title, data }) => ({
          title,
          opens: data as string,
        })),
      )
    // A test browser loses one now and then; the same notice shows once.
    await expect.poll(() => deliver().then(shown), { interval: 1000 }).toEqual([{ title: '袁磊', opens: notice.opens }])

    await closed.goto(notice.opens)
    await press(closed, '接听')
    await Promise.all([talks(one), talks(closed)])
    await press(one, '挂断')
    await closed.locator('.call').waitFor({ state: 'detached' })
  } finally {
    service.close()
    await office.close()
  }
})
