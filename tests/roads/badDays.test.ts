import { expect, test } from 'vitest'
import { arrives, choosePhoto, liveThrough, look, press } from '../badLines'
import { chatWith, say } from '../chatting'
import { logIn, phones, says, top, worksOffline } from '../phone'

const all = phones({ worker: true })
const { phone } = all

test('without a script of ours a browser that is too old is told so, and one whose script never comes can try again', async () => {
  const page = await phone({ worker: false })
  const outdated = page.getByText('请更新浏览器')
  await page.goto('/')
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  await expect.poll(() => outdated.isVisible()).toBe(false)

  await page.route('**/assets/*.js', route => route.abort())
  await page.reload()
  const again = page.getByRole('link', { name: '点击重试' })
  await expect.poll(() => again.isVisible()).toBe(false)
  await page.evaluate(() => document.getAnimations().forEach(wait => wait.finish()))
  await page.unroute('**/assets/*.js')
  await again.click()
  await page.getByRole('tab', { name: '账号密码' }).waitFor()

  // As for a browser that has never heard of it.
  await page.route(/:\d+\/$/, async route => {
    const reply = await route.fetch()
    await route.fulfill({ response: reply, body: (await reply.text()).replace('color-mix', 'unheard-of') })
  })
  await page.goto('/')
  await outdated.waitFor()

  await page.unrouteAll()
  await page.addInitScript(() => Reflect.deleteProperty(AbortSignal, 'timeout'))
  await page.goto('/')
  await outdated.waitFor()

  await page.addInitScript(() =>
    Object.defineProperty(window, 'localStorage', {
      get() {
        throw new DOMException('Access is denied for this document.', 'SecurityError')
      },
    }),
  )
  await page.goto('/')
  await page.getByText('请允许浏览器使用Cookie').waitFor()
})

liveThrough(all, {
  async 'the office is away, or nothing is answered at all: the app opens'({ proxy, behind }) {
    const page = await behind('13900000010')
    await worksOffline(page)
    for (const begin of [proxy.away, () => proxy.silence({ all: true })]) {
      begin()
      await page.reload()
      await page.getByRole('button', { name: '工作台' }).waitFor()
      proxy.back()
    }
  },
  async 'the phone is full: pages open all the same, also when a release has taken the kept code away'({
    proxy,
    behind,
  }) {
    const page = await behind('13900000011')
    await worksOffline(page)
    const device = await page.context().newCDPSession(page)
    await device.send('Storage.overrideQuotaForOrigin', { origin: proxy.address, quotaSize: 1 })
    const opens = async (name: string) => {
      await page.getByRole('button', { name: '工作台' }).click()
      await top(page).getByText(name, { exact: true }).click()
      await top(page).getByRole('heading', { name }).waitFor()
      await page.goBack()
    }
    await opens('汇报')
    await page.evaluate(() => caches.delete('app'))
    await device.send('Network.clearBrowserCache')
    await page.reload()
    await opens('公告')
  },
  async 'a release brings its own pictures, on a slow line too'({ proxy, behind }) {
    const page = await behind('13900000021')
    await worksOffline(page)
    const picture = '/static/icon.svg'
    const known = () => page.evaluate(async picture => (await caches.match(picture))?.text(), picture)
    // Of the release before.
    await page.evaluate(async picture => {
      const cache = await caches.open('app')
      await cache.put(picture, new Response('old'))
      await cache.put('/', new Response('<div id="app"></div>'))
    }, picture)
    expect(await known()).toBe('old')
    // What is kept shows first.
    proxy.slow(5000)
    await page.reload()
    await expect.poll(known).not.toBe('old')
  },
  async 'the office is away while a form takes a picture: it arrives afterwards by itself'({ proxy, behind }) {
    const page = await behind('13900000018')
    await page.goto('/subpkgApprove/pages/exaMine/exaMine')
    await top(page).getByText('新申请', { exact: true }).click()
    await top(page).getByRole('button', { name: '请假', exact: true }).click()
    const [album] = await Promise.all([
      page.waitForEvent('filechooser'),
      top(page).getByRole('button', { name: '添加图片' }).click(),
    ])
    proxy.away()
    await album.setFiles({ name: '病假条.png', mimeType: 'image/png', buffer: await page.screenshot() })
    await top(page).getByText('等待网络').waitFor()
    const arrived = page.waitForResponse(
      async reply => reply.url().includes('attachment/upload') && reply.ok() && (await reply.json()).code === 0,
    )
    proxy.back()
    await arrived
    await top(page).getByText('等待网络').waitFor({ state: 'detached' })
  },
  async 'what could not be read while the office was away is there once it is back'({ proxy, behind }) {
    const page = await behind('13900000013', { worker: false })
    await press(page, '工作台')
    const open = async (name: string) => {
      await top(page).getByRole('heading', { name: '工作台' }).waitFor()
      await top(page).getByText(name, { exact: true }).click()
    }
    for (const [name, failure] of [
      ['打卡', '网络失联了请稍后尝试刷新'],
      ['公告', '加载失败，点击重试'],
    ]) {
      await open(name)
      await top(page).getByRole('heading', { name }).waitFor()
      await top(page).locator('.page-waits').waitFor({ state: 'detached' })
      await page.goBack()
      proxy.away()
      await open(name)
      await top(page).getByText(failure).waitFor()
      proxy.back()
      await top(page).getByText(failure).waitFor({ state: 'detached' })
      await page.goBack()
    }
  },
  async 'on a plain http address voice and calls say what helps'({ behind }) {
    const page = await behind('13900000020', { worker: false })
    await page.addInitScript(() => {
      Object.defineProperty(globalThis, 'isSecureContext', { value: false })
      Object.defineProperty(Navigator.prototype, 'mediaDevices', { value: undefined })
    })
    await page.reload()
    await chatWith(page, '谢天宇')
    const button = (name: string) => top(page).getByRole('button', { name, exact: true })
    await button('语音').click()
    await button('按住说话').click()
    await says(page, '使用麦克风需从https开头的网址打开，请联系管理员')
    await button('更多').click()
    await button('视频通话').click()
    await says(page, '使用麦克风和摄像头需从https开头的网址打开，请联系管理员')
  },
  async 'a notice opens its own chat in a window that the phone had emptied, whatever was open there'({ behind }) {
    const page = await behind('13900000019')
    await chatWith(page, '谢天宇')
    const [type, target, line] = await page.evaluate(() =>
      JSON.parse(sessionStorage.getItem('conversation')!).split('\n'),
    )
    await page.goto('/')
    await chatWith(page, '董婉清')
    await page.reload()
    await page.getByRole('heading', { name: '董婉清' }).waitFor()
    await page.goto(`/pages/conversation/ConversationPage?${new URLSearchParams({ type, target, line })}`)
    await page.getByRole('heading', { name: '谢天宇' }).waitFor()
  },
  async 'whoever picks somebody before the messages are there sees them come'({ proxy, behind }) {
    proxy.slow(1000)
    await chatWith(await behind('13900000010', { worker: false }), '马骏')
  },
  async 'two windows: the one that is looked at has the messages, and nothing typed in either is lost'({ behind }) {
    const [one, other] = await Promise.all([behind('13900000009'), behind('13900000011')])
    await chatWith(one, '董婉清')
    await say(one, '早')
    await arrives(other, '早')

    const second = await other.context().newPage()
    await look(other, false)
    await second.goto('/')
    await say(one, '你在哪个窗口')
    await arrives(second, '你在哪个窗口')
    // Chosen in one window, it leaves from the next.
    await top(second).locator('.messages-open').first().click()
    await second.getByRole('button', { name: '更多', exact: true }).waitFor()
    await other.context().setOffline(true)
    await choosePhoto(second)
    await second.getByRole('button', { name: '查看图片' }).waitFor()
    await look(second, false)
    await look(other, true)
    await other.context().setOffline(false)
    await one.getByRole('button', { name: '查看图片' }).waitFor()
    await say(one, '现在呢')
    await arrives(other, '现在呢')

    // Both are seen, as beside each other on a large screen: whoever writes has them.
    await look(second, true)
    await say(second, '两个都开着')
    await arrives(one, '两个都开着')
    await top(other).locator('.messages-open').first().click()
    await say(other, '这里也是')
    await other.reload()
    await arrives(one, '这里也是')
    await arrives(other, '这里也是')
    await choosePhoto(second)
    await expect.poll(() => one.getByRole('button', { name: '查看图片' }).count()).toBe(2)
    await press(other, '返回')
    await chatWith(other, '谢天宇', '姚远')
  },

  async 'two windows and a call: it is begun in either, goes on while the other is seen, and rings where somebody looks'({
    behind,
  }) {
    const [one, other] = await Promise.all([
      behind('13900000018', { whole: true }),
      behind('13900000019', { whole: true }),
    ])
    await chatWith(one, '姚远')
    await say(one, '在吗')
    await arrives(other, '在吗')
    const second = await other.context().newPage()
    await second.goto('/')
    await top(second).getByText('在吗').click()
    await press(second, '更多')
    await press(second, '语音通话')
    await press(one, '接听')
    await second.locator('.call time').waitFor()
    await look(second, false)
    await look(other, false)
    await look(other, true)
    await one.waitForTimeout(1500)
    await press(one, '挂断')
    await second.locator('.call').waitFor({ state: 'detached' })

    await look(other, false)
    await press(one, '更多')
    await press(one, '语音通话')
    await other.getByRole('button', { name: '接听', exact: true }).waitFor()
    await look(second, true)
    await press(second, '接听')
    await one.locator('.call time').waitFor()
  },

  async 'what is said where there is no network arrives later, also from a phone that is fast and opens the app anew'({
    proxy,
    behind,
  }) {
    const [one, other] = await Promise.all([behind('13900000014'), behind('13900000015')])
    await one.addInitScript(() => {
      const { now } = Date
      Date.now = () => now() + 300_000
    })
    await one.reload()
    await chatWith(one, '钱诗涵')
    await worksOffline(one)
    await say(one, '😀')
    const emoji = () => one.locator('.bubble .emoji').evaluate((it: HTMLImageElement) => it.naturalWidth)
    await expect.poll(emoji).toBeGreaterThan(0)
    await one.context().setOffline(true)
    await press(one, '语音')
    const { x, y } = (await one.getByRole('button', { name: '按住说话' }).boundingBox())!
    await one.mouse.move(x + 40, y + 10)
    await one.mouse.down()
    await one.getByText('正在录音').waitFor()
    await one.waitForTimeout(2000)
    await one.mouse.up()
    const said = { name: /^语音 \d 秒$/ }
    await one.getByRole('button', said).waitFor()
    await one.waitForTimeout(500)
    await one.reload()
    await one.getByRole('button', said).waitFor()
    await expect.poll(emoji).toBeGreaterThan(0)
    await one.context().setOffline(false)
    await top(other).getByText('[语音]').click()
    const fetched = other.waitForEvent('requestfinished', it => it.url().endsWith('.mp3'))
    await other.getByRole('button', said).waitFor()
    // Tapped on a line that has died, it plays all the same.
    await look(other, false)
    proxy.silence()
    await look(other, true)
    await other.getByRole('button', said).click()
    await fetched
  },

  async 'a logout that does not get through leaves the phone as it was'({ behind }) {
    const [one, other] = await Promise.all([behind('13900000014'), behind('13900000015')])
    await chatWith(one, '钱诗涵')
    await say(one, '在线')
    await arrives(other, '在线')
    await one.getByRole('button', { name: '返回' }).click()
    await one.getByRole('button', { name: '个人中心' }).click()
    await one.getByText('设置').click()
    await one.getByText('退出登录').waitFor()
    await one.getByRole('button', { name: '返回' }).click()
    await one.getByRole('button', { name: '消息' }).click()
    await top(one).locator('.messages-open').first().click()

    await one.context().setOffline(true)
    await say(one, '写于电梯')
    await one.getByRole('button', { name: '返回' }).click()
    await one.getByRole('button', { name: '个人中心' }).click()
    await one.getByText('设置').click()
    // The office answers late, or not at all.
    await one.route('**/quit/login', async route => {
      await new Promise(resolve => setTimeout(resolve, 3000))
      await route.abort()
    })
    await one.route('**/quit/login', route => route.fulfill({ status: 502 }), { times: 1 })
    for (const answer of ['网关错误！', '网络错误，请稍后重试！']) {
      await one.getByText('退出登录').click()
      // A message still waits.
      await one.getByRole('alertdialog').getByRole('button', { name: '退出登录' }).click()
      await says(one, answer)
    }
    await one.context().setOffline(false)
    await arrives(other, '写于电梯')
    await top(other).locator('.messages-open').first().click()
    await say(other, '急事')
    await one.getByRole('button', { name: '返回' }).click()
    await one.getByRole('button', { name: /^\d+ 消息$/ }).click()
    await arrives(one, '急事')
  },

  async 'the next user of a phone sees nothing of the one before, however long the line takes'({ behind }) {
    const [one, other] = await Promise.all([behind('13900000020'), behind('13900000021')])
    await chatWith(other, '潘晓东')
    await say(other, '只为你')
    await arrives(one, '只为你')
    await press(one, '个人中心')
    await one.getByText('设置').click()
    await one.getByText('退出登录').click()
    await one.getByRole('tab', { name: '账号密码' }).waitFor()
    await one.routeWebSocket('**/im', () => {})
    await logIn(one, '13800000003')
    await top(one).getByText('系统消息').waitFor()
    await one.waitForTimeout(1000)
    await expect.poll(() => one.locator('body').innerText()).not.toContain('只为你')
  },

  async 'a computer beside the phone leaves it logged in'({ behind }) {
    const [one, other] = await Promise.all([behind('13900000016'), behind('13900000017')])
    const computer = await phone()
    await computer.addInitScript(() => Object.defineProperty(Navigator.prototype, 'maxTouchPoints', { get: () => 0 }))
    await logIn(computer, '13900000016')
    await computer.getByRole('button', { name: '工作台' }).waitFor()
    await chatWith(other, '吕志远')
    await say(other, '两边都在')
    await Promise.all([one, computer].map(page => arrives(page, '两边都在')))
  },
})
