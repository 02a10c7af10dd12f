import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { chatWith, field, say } from '../chatting'
import { phones, top } from '../phone'

const { as } = phones({ desk: true })

const focused = (page: Page) => page.evaluate(() => document.activeElement!.getAttribute('aria-label'))
const chosen = (page: Page, wheel: string) =>
  page.getByRole('spinbutton', { name: wheel }).locator('[class*=--selected]').innerText()
const tab = async (page: Page, times: number) => {
  for (let at = 0; at < times; at++) await page.keyboard.press('Tab')
}

test('a leave’s time is set by mouse wheel and keys; the page behind the sheet hears none of them', async () => {
  const page = await as('13900000021')
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByRole('button', { name: '请假', exact: true }).press('Enter')
  const start = top(page).getByRole('button', { name: /^开始时间/ })
  const hours = page.getByRole('spinbutton', { name: '时' })
  // The own shift is known once the office has told of it.
  await expect
    .poll(async () => {
      await start.press('Enter')
      const hour = await chosen(page, '时')
      if (hour !== '09时') await page.keyboard.press('Escape')
      return hour
    })
    .toBe('09时')
  await hours.hover()
  for (const notch of [100, 100, 100, -100]) await page.mouse.wheel(0, notch)
  await expect.poll(() => chosen(page, '时')).toBe('11时')
  // Each wheel is one stop, and Tab turns none of them.
  await tab(page, 6)
  await expect.poll(() => focused(page)).toBe('分')
  await page.keyboard.press('ArrowDown')
  expect([await chosen(page, '时'), await chosen(page, '分')]).toEqual(['11时', '01分'])
  await tab(page, 20)
  expect(await page.evaluate(() => !!document.activeElement!.closest('main'))).toBe(false)
  await hours.press('Enter')
  await start.getByText(/ 11:01$/).waitFor()
  await expect.poll(() => start.evaluate(row => row === document.activeElement)).toBe(true)
})

test('Enter answers a question, once; Escape gives it up in every browser', async () => {
  const page = await as('13900000015')
  await page.addInitScript(() => delete (window as { CloseWatcher?: unknown }).CloseWatcher)
  await page.goto('/pages/addressList/addressList')
  for (const name of ['市场营销部', '品牌组']) await top(page).getByText(name, { exact: true }).first().click()
  await page.getByRole('heading', { name: '品牌组' }).waitFor()
  const apply = top(page).getByRole('button', { name: '申请加入此部门' })
  const question = page.getByRole('alertdialog')
  await apply.press('Enter')
  await question.waitFor()
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  // Held too long, the key that asks doesn't answer.
  await apply.focus()
  await page.keyboard.down('Enter')
  await question.waitFor()
  for (let repeats = 0; repeats < 5; repeats++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await question.getByText('请注意').waitFor()
  const sent = page.waitForRequest(request => request.method() === 'POST')
  await page.keyboard.press('Enter')
  await sent
  await question.waitFor({ state: 'detached' })
})

test('the other mouse button marks a chat unread, and leaves selected text to the browser', async () => {
  const [me, other] = [await as('13900000009'), await as('13900000010')]
  await chatWith(other, '马骏')
  await say(other, '彩排九点开始，请带上合同')
  const chat = top(me).locator('.swipe-row', { hasText: '谢天宇' })
  await chat.click()
  const message = top(me).locator('.bubble')
  await message.dblclick({ position: { x: 50, y: 20 } })
  const selected = () => me.evaluate(() => getSelection()!.toString())
  await expect.poll(selected).toMatch(/^.{1,4}$/)
  await message.click({ button: 'right', position: { x: 50, y: 20 } })
  const copy = me.getByRole('button', { name: '复制' })
  expect([await copy.count(), await selected()]).toEqual([0, expect.stringMatching(/./)])
  await field(me).click()
  await message.click({ button: 'right' })
  await copy.waitFor()
  // What marks several stands beside the message, not at the window's edge.
  const mark = (await me.getByRole('button', { name: '多选' }).boundingBox())!
  expect(mark.x + mark.width).toBeGreaterThan(900)
  expect(mark.x + mark.width).toBeLessThan(1024)
  await me.keyboard.press('Escape')
  await copy.waitFor({ state: 'detached' })

  await me.goto('/')
  const unread = chat.locator('.badge')
  await expect.poll(() => unread.count()).toBe(0)
  await chat.click({ button: 'right' })
  await chat.getByRole('button', { name: '标记未读' }).click()
  await unread.waitFor()
  // Opened by Tab, a row closes behind the focus.
  await chat.getByRole('button', { name: '标记已读' }).focus()
  const moved = () => chat.evaluate(row => new DOMMatrix(getComputedStyle(row.firstElementChild!).transform).e)
  await expect.poll(moved).toBeLessThan(-100)
  await me.getByRole('button', { name: '更多操作' }).focus()
  await expect.poll(moved).toBe(0)
})

test('a menu that its page takes along leaves the app to mouse and keys', async () => {
  const me = await as('13900000009')
  await chatWith(me, '谢天宇')
  await say(me, '车已安排')
  await top(me).locator('.bubble', { hasText: '车已安排' }).click({ button: 'right' })
  await me.getByRole('button', { name: '复制' }).waitFor()
  // Logged in on another one, this PC ends at the login form.
  await as('13900000009')
  await top(me).getByRole('tab', { name: '账号密码' }).click()
})

test('keys alone write a message, quote another, and choose a span of days', async () => {
  const page = await as('13900000009')
  await chatWith(page, '谢天宇', '董婉清')
  await page.keyboard.type('19:30')
  await page.keyboard.press('Enter')
  const message = top(page).locator('.message-content', { hasText: '19:30' })
  await message.press('Enter')
  const quote = page.getByRole('button', { name: '引用' })
  await tab(page, 8)
  expect(await page.evaluate(() => !!document.activeElement!.closest('main'))).toBe(false)
  await quote.press('Enter')
  await top(page).locator('.input-field .quote-box').getByText('19:30').waitFor()
  await expect.poll(() => focused(page)).toBe('消息')

  // Whoever has looked at another page goes on typing, and a name follows the "@".
  await top(page).getByRole('button', { name: '详情' }).click()
  await top(page).getByText('查看全部群成员').waitFor()
  // Long enough for the chat to be hidden.
  await page.waitForTimeout(500)
  await page.goBack()
  await expect.poll(() => focused(page)).toBe('消息')
  await page.keyboard.press('@')
  await top(page).getByText('所有人').waitFor()
  await page.keyboard.type('谢')
  await top(page).getByText('所有人').waitFor({ state: 'detached' })
  await top(page).getByText('谢天宇').click()
  await expect.poll(() => field(page).inputValue()).toBe('@谢天宇 ')

  await page.goto('/subpkg1/pages/statisticsExl/index')
  const range = top(page).getByRole('button', { name: /时间范围/ })
  await range.press('Enter')
  const days = page.locator('.days-calendar')
  await days.press('ArrowDown')
  const day = (away: number) => new Date(Date.now() - away * 86_400_000).toLocaleDateString('sv')
  for (const key of ['ArrowUp', 'ArrowUp', 'Enter', 'ArrowDown', 'ArrowRight', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('button', { name: '确定' }).press('Enter')
  await range.getByText(`${day(14)} 至 ${day(6)}`).waitFor()
})

test('a mouse wheel beside the app moves its page, and over the months their strip; pictures turn by arrow keys', async () => {
  const page = await as('13800000001')
  await page.setViewportSize({ width: 1280, height: 420 })
  expect(await page.evaluate(() => document.documentElement.classList.contains('keyboard'))).toBe(false)
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByRole('button', { name: '请假', exact: true }).click()
  await top(page).getByRole('button', { name: '提交' }).waitFor()
  await page.mouse.move(100, 200)
  await page.mouse.wheel(0, 120)
  await expect
    .poll(() =>
      top(page)
        .locator('.page-scroll')
        .evaluate(box => box.scrollTop),
    )
    .toBe(120)

  await page.setViewportSize({ width: 1280, height: 800 })
  const pictures = await page.evaluate(() =>
    ['red', 'blue'].map(color => {
      const canvas = document.createElement('canvas')
      const pen = canvas.getContext('2d')!
      pen.fillStyle = color
      pen.fillRect(0, 0, 300, 150)
      return canvas.toDataURL().split(',')[1]
    }),
  )
  const chooser = page.waitForEvent('filechooser')
  await top(page).getByRole('button', { name: '添加图片' }).click()
  await (
    await chooser
  ).setFiles(
    pictures.map((data, at) => ({ name: `${at}.png`, mimeType: 'image/png', buffer: Buffer.from(data, 'base64') })),
  )
  await top(page).getByRole('button', { name: '查看图片' }).first().click()
  await page.getByText('1 / 2').waitFor()
  // While it still opens it stays where it begins.
  await expect
    .poll(async () => {
      if (await page.getByText('1 / 2').isVisible()) await page.keyboard.press('ArrowRight')
      return page.getByText('2 / 2').isVisible()
    })
    .toBe(true)
  await page.getByRole('button', { name: '下一张' }).click()
  await page.getByText('1 / 2').waitFor()
  await page.keyboard.press('Escape')
  await page.getByText('1 / 2').waitFor({ state: 'hidden' })

  await page.goto('/subpkg1/pages/monthlyReport/monthlyReport?type=1')
  const months = top(page).locator('.month-halves > :not([inert])')
  const first = (await months.innerText()).includes('12月') ? '1月' : '7月'
  await months.hover()
  await page.mouse.wheel(0, -100)
  await months.getByRole('button', { name: first, exact: true }).waitFor()
})

test('a paper can be kept on a PC, which would only share it', async () => {
  const page = await as('13900000021')
  await page.addInitScript(() => Object.assign(navigator, { canShare: () => true, share: () => Promise.resolve() }))
  await page.route('**/files/paper/*', route => route.fulfill({ body: '九点彩排' }))
  await page.goto('/subpkg/pages/notice/opendocument?url_=%2Ffiles%2Fpaper%2Fplan.txt')
  const kept = page.waitForEvent('download')
  await top(page).getByRole('button', { name: '用其他应用打开' }).click()
  expect((await kept).suggestedFilename()).toBe('plan.txt')
})

test('a colleague’s number stands on their card, to be copied', async () => {
  const page = await as('13900000021')
  await page.goto('/pages/addressList/addressList')
  await top(page).getByText('人力资源部', { exact: true }).click()
  await top(page).getByText('林晓雯').first().click()
  const number = top(page).getByText('13800000002')
  await number.click({ clickCount: 3 })
  expect(await page.evaluate(() => getSelection()!.toString())).toContain('13800000002')
})

test('a chat that stands open on a PC is read by whoever sits before it, not while they are elsewhere', async () => {
  const [one, other] = await Promise.all([as('13900000009'), as('13900000010')])
  await chatWith(one, '谢天宇')
  await say(one, '在吗')
  await other.getByText('在吗').click()
  const receipt = (text: string) => top(one).locator('.message', { hasText: text }).locator('.message-receipt')
  await receipt('在吗').getByText('已读').waitFor()
  const isBefore = (focused: boolean) =>
    other.evaluate(focused => {
      document.hasFocus = () => focused
      dispatchEvent(new Event(focused ? 'focus' : 'blur'))
    }, focused)
  await isBefore(false)
  await say(one, '开会了')
  await top(other).locator('.bubble', { hasText: '开会了' }).waitFor()
  await one.waitForTimeout(500)
  await receipt('开会了').getByText('未读').waitFor()
  await isBefore(true)
  await receipt('开会了').getByText('已读').waitFor()
})
