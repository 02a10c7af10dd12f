import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { alerts, logIn, phones, says, top } from '../phone'

// Each test has an account of its own: a second phone would end the first.
const { as, phone } = phones({ worker: true, moving: true })

const tab = (page: Page, name: string) => page.getByRole('button', { name }).and(page.locator('.tab-bar button'))
const settings = async (page: Page) => {
  await tab(page, '个人中心').click()
  await page.getByText('设置', { exact: true }).click()
}

test('the back key answers what is open, and the next page takes it away', async () => {
  const page = await as('13900000015')
  await page.getByRole('button', { name: '更多操作' }).click()
  const menu = page.getByText('发起集团群聊')
  await menu.waitFor()
  // On the first page no history tells of the key.
  await page.keyboard.press('Escape')
  await menu.waitFor({ state: 'hidden' })

  const apply = page.getByText('申请加入此部门')
  const question = page.getByRole('alertdialog')
  await tab(page, '通讯录').click()
  await page.getByText('市场营销部').click()
  await page.getByText('品牌组').click()
  await apply.last().click()
  await question.waitFor()
  await page.goBack()
  await question.waitFor({ state: 'detached' })
  await page.getByRole('heading', { name: '品牌组' }).waitFor()

  await page.goBack()
  await page.getByRole('heading', { name: '市场营销部' }).waitFor()
  await apply.last().click()
  await question.waitFor()
  await page.goForward()
  await question.waitFor({ state: 'detached' })
})

test('code for later stays away while somebody waits for an answer', async () => {
  const page = await as('13900000033', { ahead: true })
  let answer = () => {}
  const answered = new Promise<void>(done => (answer = done))
  await page.route(/notice\/unread\/count/, route => answered.then(() => route.continue()))
  const asked: string[] = []
  page.on('request', request => asked.push(request.url()))
  const isFetched = () => asked.some(url => url.includes('ChatPage'))
  await page.reload()
  await page.getByText('系统消息').waitFor()
  await page.waitForTimeout(4500)
  expect(isFetched()).toBe(false)
  answer()
  await expect.poll(isFetched).toBe(true)
})

test('the browser opens no page for each picture of a tab', async () => {
  const page = await as('13900000031')
  await tab(page, '工作台').click()
  const pictures = page.locator('.portal img')
  const shown = () => pictures.evaluateAll((all: HTMLImageElement[]) => all.filter(it => it.naturalWidth).length)
  await expect.poll(shown).toBeGreaterThan(15)
  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable')
  const { metrics } = await browser.send('Performance.getMetrics')
  expect(metrics.find(({ name }) => name === 'Frames')!.value).toBeLessThan(15)
})

test('without a network a tab says so, and comes with the next try', async () => {
  const page = await as('13900000016', { worker: false })
  await page.context().setOffline(true)
  await tab(page, '工作台').click()
  await top(page).getByText('加载失败，点击重试').waitFor()
  await page.context().setOffline(false)
  await tab(page, '消息').click()
  await tab(page, '工作台').click()
  await page.getByText('打卡', { exact: true }).waitFor()

  // Its page comes, but not whom it shows.
  await page.route('**/api/**', route => route.abort())
  await tab(page, '通讯录').click()
  const again = top(page).getByText('加载失败，点击重试')
  await again.waitFor()
  await page.unroute('**/api/**')
  await again.click()
  await top(page).getByText('人力资源部').waitFor()
})

test('an app that is older than the office goes on at the page whose code is gone', async () => {
  const page = await as('13900000017', { worker: false })
  await tab(page, '个人中心').click()
  const gone = '**/assets/SettingsPage*.js'
  await page.route(gone, route => route.fulfill({ status: 404 }))
  const served = await (await page.request.get('/')).text()
  const newer = served.replace(/\/assets\/index-[^"]+\.js/, '/assets/index-newer.js')
  await page.route(/:\d+\/$/, route => route.fulfill({ contentType: 'text/html', body: newer }))
  const reloaded = page.waitForEvent('load')
  const missed = page.waitForResponse(/SettingsPage/)
  await page.getByText('设置', { exact: true }).click()
  await missed
  await page.unroute(gone)
  await reloaded
  await page.getByText('隐私政策').waitFor()
  await page.goBack()
  await page.getByText('版本号').waitFor()
})

test('a part of a page whose code is gone comes after a reload, pictures with the network', async () => {
  const page = await as('13900000012', { worker: false })
  const pictures = '**/static/**'
  await page.route(pictures, route => route.abort())
  await tab(page, '工作台').click()
  await page.getByText('打卡', { exact: true }).click()
  await top(page).getByRole('tab', { name: '统计' }).waitFor()
  const broken = () =>
    page.evaluate(() => [...document.images].filter(it => it.src && it.complete && !it.naturalWidth).length)
  await expect.poll(broken).toBeGreaterThan(2)
  await page.unroute(pictures)
  await page.context().setOffline(true)
  await page.waitForFunction(() => !navigator.onLine)
  await page.context().setOffline(false)
  await expect.poll(broken).toBe(0)

  let isReloaded = false
  page.on('request', request => (isReloaded ||= request.isNavigationRequest()))
  await page.route('**/assets/StatisticsTab-*.js', route =>
    isReloaded ? route.continue() : route.fulfill({ status: 404 }),
  )
  const open = () => top(page).getByRole('tab', { name: '统计' }).click()
  const loaded = page.waitForEvent('load')
  await open()
  // Where the office takes seconds to answer, the app begins anew by itself.
  await Promise.race([loaded, top(page).getByText('加载失败，点击重试').click()])
  await loaded
  await open()
  await top(page).getByText('我的月报').waitFor()
})

test('a kept address opens its page, or leads on where that needs more than the address says', async () => {
  const page = await as('13900000020', { worker: false })
  const told: string[] = []
  await page.route('**/common/fault', route => {
    told.push(route.request().postDataJSON().page)
    return route.fulfill({ json: { code: 0 } })
  })
  for (const [path, title] of [
    ['/subpkg1/pages/inspection/index', '巡检'],
    // These fail in their own way each: while they are set up, drawn, and shown.
    ['/subpkg1/pages/inspection/ordinary/patrol', '消息'],
    ['/subpkg1/pages/inspection/malfunctionrRepair/maintenanceDetail', '消息'],
    ['/subpkg1/pages/Partybuilding/establishTraining/statistics', '消息'],
    ['/subpkg1/pages/applyFor/applyFor', '审批'],
    // As the address bar had them.
    ['/subpkg1/pages/applyFor/applyFor?item=*', '审批'],
    ['/subpkgRoomClient/pages/customerContact/addclient?custom=*', '消息'],
  ]) {
    await page.goto(path)
    await top(page).getByRole('heading', { name: title, exact: true }).waitFor()
  }
  await expect.poll(() => told.length).toBe(3)
})

test('whoever is logged in, but gets no further on a weak line, is offered another try', async () => {
  const page = await phone({ worker: false })
  const inside = /assets\/afterLogin-/
  // The first request fails after the login that it began before.
  const begun = Date.now()
  await page.route(inside, async route => {
    await new Promise(resolve => setTimeout(resolve, begun + 2000 - Date.now()))
    await route.abort()
  })
  // Works for two companies: there is a page to come before the first tab.
  await logIn(page, '13800000005')
  const again = page.getByRole('button', { name: '加载失败，点击重试' })
  await again.waitFor()
  let loads = 0
  page.on('load', () => loads++)
  await again.click()
  await again.waitFor()
  await page.waitForTimeout(1500)
  expect(loads, 'it rests until somebody presses').toBe(1)
  await page.unroute(inside)
  await again.click()
  await top(page).getByText('选择组织机构').waitFor()
})

test('a forced update ends in the new app', async () => {
  const page = await as('13900000018')
  const published = { editionNumber: 99_000, editionName: '99', editionIssue: 1, editionForce: 1, description: '' }
  await page.route('**/common/version/publish', route => route.fulfill({ json: { code: 0, msg: '', data: published } }))
  await tab(page, '个人中心').click()
  await page.getByText('版本号').click()
  const update = page.getByRole('button', { name: '立即更新' })
  await update.waitFor()
  await page.goBack()
  await update.click()
  await update.waitFor({ state: 'detached' })
  // The next look finds the same version: the office has nothing newer yet.
  const looked = page.waitForResponse('**/common/version/publish')
  await tab(page, '消息').click()
  await looked
  await page.waitForTimeout(300)
  await expect.poll(() => update.count()).toBe(0)
})

test('no key leads back from the login of an ended session, nor after a logout', async () => {
  const page = await as('13900000019')
  await tab(page, '个人中心').click()
  // Another device of this user ends the session.
  await page.evaluate(() =>
    fetch('/api/v1/wx/quit/login', {
      method: 'PUT',
      headers: { Authorization: `Bearer ${JSON.parse(localStorage.getItem('office.token')!)}` },
    }),
  )
  // One answer to the ended session comes when they read the form already.
  let answerLate = () => {}
  const isAsked = new Promise<void>(resolve => (answerLate = resolve))
  await page.route(
    '**/api/v1/**',
    async route => {
      const response = await route.fetch()
      await isAsked
      await route.fulfill({ response })
    },
    { times: 1 },
  )
  const form = page.getByRole('tab', { name: '账号密码' })
  await tab(page, '通讯录').click()
  await form.waitFor()
  answerLate()
  const number = page.getByPlaceholder('请输入手机号')
  await number.fill('139')
  await page.goBack()
  await page.waitForTimeout(500)
  // It is the same form: whoever has found the phone saw nothing below it.
  await expect.poll(() => number.inputValue()).toBe('139')
  await logIn(page, '13900000019')
  await settings(page)
  await page.getByText('退出登录').click()
  await form.waitFor()
  await page.goForward()
  await page.waitForTimeout(500)
  await expect.poll(() => page.locator('.page').count()).toBe(1)
})

test('what was marked on a page is let go when the next one opens', async () => {
  const page = await as('13900000014')
  const marked = () => page.evaluate(() => getSelection()!.type)
  await tab(page, '通讯录').click()
  await page.getByText('企业通讯录', { exact: true }).evaluate(text => getSelection()!.collapse(text, 0))
  await expect.poll(() => marked()).toBe('Caret')
  // A click would take it away by itself.
  await page.getByText('市场营销部').dispatchEvent('click')
  await page.getByText('品牌组').waitFor()
  await expect.poll(() => marked()).toBe('None')
})

test('two quick taps open one page', async () => {
  const page = await as('13900000020')
  await tab(page, '个人中心').click()
  await page.getByText('设置', { exact: true }).dblclick()
  await page.getByText('隐私政策').waitFor()
  await expect.poll(() => page.locator('.page:not(.tab)').count()).toBe(1)
})

test('the last row of a list ends above the phone’s own bar; above a keyboard no room is left for it', async () => {
  const page = await as('13800000001')
  const room = 34
  const openWithBar = async (path: string) => {
    await page.goto(path)
    await page.addStyleTag({ content: `:root:not(.keyboard) { --home-bar: ${room}px }` })
  }
  /** What is left below it on the screen, once the page is at its end. */
  const below = (what: string) =>
    top(page).evaluate((page, what) => {
      page.querySelector('.page-scroll')?.scrollTo(0, 1e6)
      return innerHeight - [...page.querySelectorAll(what)].at(-1)!.getBoundingClientRect().bottom
    }, what)
  await openWithBar('/subpkg/pages/personnel/rosterdetail')
  // More than a page of them work there: its end moves down as they come.
  const isWhole = async () => (await below('.page-scroll'), top(page).getByText('没有更多了').isVisible())
  await expect.poll(isWhole).toBe(true)
  await expect.poll(() => below('.list-end')).toBeGreaterThan(room)

  await openWithBar('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByText('请假', { exact: true }).click()
  await top(page).getByLabel('请假事由').click()
  await expect.poll(() => below('.footer .button')).toBe(room + 8)
  await page.setViewportSize({ width: 390, height: 500 })
  await expect.poll(() => below('.footer .button')).toBe(8)
})

test('held across, a phone shows the field that one types into, on a page and in a sheet', async () => {
  const page = await as('13800000001')
  const [width, height, aboveKeyboard] = [640, 330, 110]
  /** Nobody turns a phone and opens its keyboard within one frame. */
  const show = async (width: number, height: number) => {
    await page.setViewportSize({ width, height })
    await page.evaluate(async size => {
      const frame = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)))
      do await frame()
      while (`${innerWidth} ${visualViewport!.height}` !== size)
      await frame()
    }, `${width} ${height}`)
  }
  const typeInto = async (field: Locator, { turns = false } = {}) => {
    await (turns ? show(360, 640) : show(width, height))
    await field.focus()
    if (turns) await show(360, 350)
    await show(width, aboveKeyboard)
    const isSeen = () =>
      field.evaluate(box => {
        const { left, top, height } = box.getBoundingClientRect()
        return document.elementFromPoint(left + 20, top + height / 2) === box
      })
    await expect.poll(isSeen).toBe(true)
  }
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByRole('button', { name: '请假', exact: true }).click()
  const reason = top(page).getByRole('textbox').first()
  await typeInto(reason)
  await typeInto(reason, { turns: true })
  // Not only when the keyboard is away again.
  await top(page).getByRole('button', { name: '提交' }).click()
  await says(page, /不能为空/)

  await page.goto('/subpkg1/pages/clockRule/setclockRule')
  await show(width, height)
  await top(page).getByRole('button', { name: '规则名称' }).click()
  await typeInto(page.getByRole('dialog').getByRole('textbox'))
})

/** A thumb's, however busy the machine: each tap counts as made in time, and finds what is there by then. */
const tapQuickly = async (page: Page, what: Locator, pause: number, times = 2) => {
  await what.click({ trial: true })
  const { x, y, width, height } = (await what.boundingBox())!
  const thumb = await page.context().newCDPSession(page)
  const start = Date.now() / 1000
  for (let at = 0; at < times; at++) {
    await page.waitForTimeout(at && pause)
    const timestamp = start + (at * pause) / 1000
    await thumb.send('Input.dispatchTouchEvent', {
      type: 'touchStart',
      touchPoints: [{ x: x + width / 2, y: y + height / 2 }],
      timestamp,
    })
    await thumb.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [], timestamp: timestamp + 0.02 })
  }
}

test('the second of two quick taps does nothing to what the first has brought', async () => {
  const page = await as('13900000021')
  await page.goto('/subpkgApprove/pages/report/report')
  const daily = top(page).getByRole('button', { name: /^日报/ })
  for (const pause of [40, 300]) {
    await daily.click()
    await top(page).getByRole('button', { name: '汇报周期' }).click()
    // Below it lies the button that sends the report.
    await tapQuickly(page, page.getByRole('button', { name: '确定' }), pause)
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await page.waitForTimeout(300)
    expect(await alerts(page)).toEqual([])
    await tapQuickly(page, top(page).getByRole('button', { name: '返回' }), pause)
    await page.waitForTimeout(300)
    await daily.waitFor()
  }
})

test('who taps on and on gets on: a wheel turns with each tap, and the way back of many pages ends', async () => {
  const page = await as('13900000021')
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByText('请假', { exact: true }).click()
  await top(page).getByRole('button', { name: '开始时间' }).click()
  const minutes = page.getByRole('spinbutton', { name: '分' })
  await tapQuickly(page, minutes.getByText('01分', { exact: true }), 250, 3)
  await minutes.locator('[class*=selected]', { hasText: '03分' }).waitFor()

  await page.goto('/pages/addressList/addressList')
  await page.getByText('市场营销部').click()
  await page.getByText('品牌组').click()
  await page.getByRole('heading', { name: '品牌组' }).waitFor()
  // A busy browser shows the first page only after some of them.
  await tapQuickly(page, top(page).getByRole('button', { name: '返回' }), 250, 12)
  await expect.poll(() => page.locator('.page').count()).toBe(1)
})

test('a page that is opened while the browser is still going back is the one that a reload finds', async () => {
  const page = await as('13900000021')
  await page.addInitScript(() => {
    const go = history.go.bind(history)
    history.go = steps => void setTimeout(() => go(steps), 900)
  })
  await page.goto('/subpkgApprove/pages/report/report')
  const open = (name: RegExp) => top(page).getByRole('button', { name }).click()
  await open(/^日报/)
  await top(page).getByRole('button', { name: '返回' }).click()
  await open(/^周报/)
  await page.waitForTimeout(1000)
  await page.waitForFunction(() => history.state.query.includes('周报'))
  await page.reload()
  await top(page).getByRole('textbox', { name: '本周完成工作' }).waitFor()
})

test('a form that was sent never opens again by itself, however early the phone loads its page anew', async () => {
  const page = await as('13900000021')
  await page.goto('/subpkgApprove/pages/report/report')
  await top(page)
    .getByRole('button', { name: /^自主汇报/ })
    .click()
  await top(page).getByRole('button', { name: '选择汇报给' }).click()
  await top(page).getByText('陈立远').first().click()
  await top(page).getByRole('button', { name: '确认选择' }).click()
  const text = top(page).getByRole('textbox', { name: '汇报内容' })
  await text.fill('清点灯具')
  // The browser never gets to the page below.
  await page.evaluate(() => void (history.go = () => {}))
  await top(page).getByRole('button', { name: '提交' }).click()
  await says(page, '提交成功')
  await page.reload()
  await top(page).getByRole('button', { name: /^周报/ }).waitFor()
  await expect.poll(() => text.count()).toBe(0)
})

test('what was typed waits for the next time its form is opened, until it is emptied', async () => {
  const page = await as('13900000018')
  await page.goto('/subpkgApprove/pages/report/report')
  const done = top(page).getByRole('textbox', { name: '今日完成工作' })
  const open = async () => {
    await top(page).getByRole('button', { name: /^日报/ }).click()
    await done.waitFor()
  }
  const leave = async () => {
    await page.goBack()
    await top(page).getByRole('button', { name: /^周报/ }).waitFor()
  }
  await open()
  await done.fill('装台，调灯')
  await leave()
  await open()
  await expect.poll(() => done.inputValue()).toBe('装台，调灯')
  await done.fill('')
  await leave()
  await open()
  await expect.poll(() => done.inputValue()).toBe('')
})
