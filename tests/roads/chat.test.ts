import { expect, test } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { chatWith, field, say } from '../chatting'
import { type Looks, watchLooks } from '../looks'
import { wordPaper } from '../papers'
import { askAs, late, openAbove, phones, says, stored, top, watchNotices, worksOffline } from '../phone'

const { as } = phones({ kept: true })
// Nobody else's test logs these in: a second phone would end the first.
const [ma, xie, dong] = ['13900000009', '13900000010', '13900000011']

test('two people chat: unread, read, quoted, recalled', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  await chatWith(one, '谢天宇')
  await say(one, '彩排几点开始？')
  await top(one).getByText('未读').waitFor()
  await other.getByText('彩排几点开始？').click()
  await top(one).getByText('已读').waitFor()

  await top(other).getByText('彩排几点开始？').click({ button: 'right' })
  await other.getByRole('button', { name: '引用' }).click()
  await field(other).fill('九点')
  await other.getByRole('button', { name: '返回' }).click()
  await top(other).getByText('[草稿]').waitFor()
  await top(other).getByText('九点').click()
  await other.getByRole('button', { name: '发送' }).click()
  await top(one).getByText('马骏: 彩排几点开始？').waitFor()
  await expect.poll(() => field(other).inputValue()).toBe('')

  // Held across, a phone has room for the menu on neither side of the finger.
  await one.setViewportSize({ width: 568, height: 250 })
  await top(one).locator('.bubble', { hasText: '彩排几点开始？' }).first().click({ button: 'right' })
  await one.getByRole('button', { name: '复制' }).click({ trial: true })
  await one.getByRole('button', { name: '撤回' }).click()
  await one.setViewportSize({ width: 390, height: 844 })
  await top(one)
    .getByText(/你?您?撤回了一条消息/)
    .waitFor()
  await top(other).getByText('马骏撤回了一条消息').waitFor()
  for (const page of [one, other]) await top(page).getByText('马骏: 引用的消息已撤回').waitFor()
  await field(one).fill('对了，')
  await top(one).getByRole('button', { name: '重新编辑' }).dblclick()
  await expect.poll(() => field(one).inputValue()).toBe('对了，彩排几点开始？')
  await expect.poll(() => top(other).getByText('重新编辑').count()).toBe(0)

  await one.context().setOffline(true)
  // What hasn't left yet is taken back at once.
  await say(one, '写错了')
  await top(one).locator('.bubble', { hasText: '写错了' }).click({ button: 'right' })
  await one.getByRole('button', { name: '撤回' }).click()
  await say(one, '改在大厅')
  await top(one).locator('.bubble', { hasText: '改在大厅' }).click({ button: 'right' })
  await one.getByRole('button', { name: '引用' }).click()
  await field(one).fill('还是舞台')
  await one.getByRole('button', { name: '返回' }).click()
  await top(one).getByText('还是舞台').click()
  await one.getByRole('button', { name: '发送' }).click()
  await one.context().setOffline(false)
  await top(other).getByText('马骏: 改在大厅').waitFor()
  await expect.poll(() => top(other).getByText('写错了').count()).toBe(0)

  // Drawn in the colour of one's own words, they could be read by everybody else.
  await say(one, '好的👌👍🙏😄')
  await top(one).locator('.bubble.out img.emoji').nth(3).waitFor()
  await one.evaluate(watchLooks)
  const pale = () => (window as unknown as { looks: Looks }).looks.pale(document.querySelector('.page:not(.covered)')!)
  expect(await one.evaluate(pale)).toEqual([])

  await one.reload()
  await one.getByRole('heading', { name: '谢天宇(Android 在线)' }).waitFor()
})

test('the next start shows the chats before messaging is there, and opens the one that was tapped', async () => {
  const [one, other] = await Promise.all([as(ma), as(dong)])
  await chatWith(one, '董婉清')
  await say(one, '灯光调好了')
  await other.getByText('灯光调好了').waitFor()
  await expect.poll(() => other.evaluate(() => localStorage.getItem('office.chats'))).toContain('灯光调好了')
  let come = () => {}
  let isThere: Promise<void>
  await other.route(/assets\/messages-/, route => isThere.then(() => route.continue()))
  const row = other.getByText('灯光调好了')
  const start = async () => {
    isThere = new Promise(resolve => (come = resolve))
    await other.reload()
    await row.waitFor()
  }
  const tapEarly = async () => {
    await start()
    await row.click()
  }
  await tapEarly()
  come()
  await other.getByRole('heading', { name: '马骏' }).waitFor()
  await top(other).locator('.bubble', { hasText: '灯光调好了' }).waitFor()

  // Whoever has gone elsewhere meanwhile isn't fetched back.
  await other.getByRole('button', { name: '返回' }).click()
  await top(other).getByText('系统消息').waitFor()
  await tapEarly()
  await other.getByRole('button', { name: '通讯录' }).click()
  const answered = other.waitForResponse(/assets\/messages-/)
  come()
  await answered
  await other.waitForTimeout(1000)
  await top(other).getByText('企业通讯录').waitFor()

  // Nor does a list that comes under a finger take the tap.
  await other.getByRole('button', { name: /消息$/ }).click()
  await start()
  await row.hover()
  await other.mouse.down()
  const code = other.waitForResponse(/assets\/messages-/)
  come()
  await code
  await other.waitForTimeout(300)
  await other.mouse.up()
  await other.getByRole('heading', { name: '马骏' }).waitFor({ timeout: 10_000 })
})

test('a group: everybody mentioned, renamed, dismissed for all', async () => {
  const [one, other] = await Promise.all([as(ma), as(dong)])
  // Whoever goes this road again still has the group of the first time.
  const name = `彩排小组${Date.now()}`
  await chatWith(one, '谢天宇', '董婉清')
  await field(one).pressSequentially('@')
  // Also on a phone that is only learning how names are spelled.
  await top(one).getByPlaceholder('搜索').fill('dong')
  await top(one).getByRole('button', { name: '董婉清' }).waitFor()
  await top(one).getByPlaceholder('搜索').fill('')
  await top(one).getByRole('button', { name: '所有人' }).click()
  await field(one).pressSequentially('明天见')
  // Whoever looks something up in between still calls them.
  await one.getByRole('button', { name: '返回' }).click()
  await top(one).getByText('@所有人 明天见').click()
  await one.getByRole('button', { name: '发送' }).click()
  await other.getByText('[有人@我]').click()
  await top(other).getByText('@所有人 明天见').waitFor()

  await one.getByRole('button', { name: '详情' }).click()
  await top(one).getByText('3人').waitFor()
  // A phone that throws the app away while somebody chooses keeps whom they have ticked.
  await one.getByRole('button', { name: '添加成员' }).click()
  await top(one).getByPlaceholder('搜索').fill('姚远')
  await top(one).getByRole('checkbox', { name: '姚远' }).click()
  await one.reload()
  await top(one).getByText('已选择联系人1').waitFor()
  await one.getByRole('button', { name: '取消' }).click()
  await top(one).getByText('3人').waitFor()
  await one.getByRole('textbox', { name: '群聊名称' }).fill(name)
  // A tapped notice of another chat takes the focus from the name, which is still this group's.
  const { userId } = await stored(other, 'imLoginResponse')
  await one.evaluate(target => {
    const opens = `/pages/conversation/ConversationPage?type=0&target=${target}&line=0`
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: { opens } }))
  }, userId)
  await other.getByRole('heading', { name }).waitFor()
  await top(one).getByRole('heading', { name: '董婉清' }).waitFor()
  await one.goBack()
  await top(one).getByText('3人').waitFor()
  await other.getByRole('button', { name: '详情' }).click()
  await top(other).getByText('退出群聊').waitFor()
  await expect.poll(() => top(other).getByRole('button', { name: '移除成员' }).count()).toBe(0)

  await one.getByRole('button', { name: '返回' }).click()
  const receipt = top(one).locator('.message', { hasText: '明天见' }).locator('.message-receipt')
  await receipt.getByText('/3').waitFor()
  await one.getByRole('button', { name: '详情' }).click()
  await one.getByRole('button', { name: '移除成员' }).click()
  await top(one).getByRole('checkbox', { name: '谢天宇' }).click()
  // Nobody is removed before the phone has its line again.
  const isHeard = new Promise(done => one.on('websocket', line => line.on('framereceived', done)))
  await one.reload()
  await top(one).getByRole('checkbox', { name: '谢天宇', checked: true }).waitFor()
  await isHeard
  await one.getByRole('button', { name: '移除', exact: true }).click()
  await top(one).getByText('2人').waitFor()
  await top(one).getByRole('button', { name: '返回' }).click()
  await receipt.getByText('/2').waitFor()
  await one.getByRole('button', { name: '详情' }).click()

  // What somebody writes meanwhile stays open, and so does its page.
  await openAbove(other, '/subpkgRoomClient/pages/customerContact/addclient', {})
  await top(other).getByLabel('姓名').fill('沈灯光')
  await one.getByRole('button', { name: '解散群聊' }).click()
  await one.getByRole('alertdialog').getByText(`“${name}”解散后将无法恢复`).waitFor()
  await one.getByRole('button', { name: '解散', exact: true }).click()
  await says(other, '马骏解散了群组')
  await expect.poll(() => top(other).getByLabel('姓名').inputValue()).toBe('沈灯光')
  await other.goBack()
  await top(other).getByText('马骏解散了群组').waitFor()
  await top(one).getByText('系统消息').waitFor()
  await expect.poll(() => top(one).getByText(name).count()).toBe(0)
})

test('pictures, files and voice arrive and open', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  await chatWith(one, '谢天宇')
  const fetched: string[] = []
  one.on('request', request => void fetched.push(decodeURI(request.url())))
  await one.route('**/im/media', late(1000))
  await one.getByRole('button', { name: '更多', exact: true }).click()
  const [album] = await Promise.all([
    one.waitForEvent('filechooser'),
    one.getByRole('button', { name: '相册' }).click(),
  ])
  await album.setFiles({ name: '舞台.png', mimeType: 'image/png', buffer: await one.screenshot() })
  const [folder] = await Promise.all([
    one.waitForEvent('filechooser'),
    one.getByRole('button', { name: '文件' }).click(),
  ])
  // Too long for its place, it is one name all the same for whoever hears it.
  const name = '新年音乐会舞台灯光和音响的总体安排（第三版）.txt'
  await folder.setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from('bec5b5e3b2cac5c5', 'hex') })
  await top(one).getByRole('button', { name }).waitFor()

  await one.getByRole('button', { name: '语音', exact: true }).click()
  const hold = (await one.getByText('按住说话').boundingBox())!
  await one.mouse.move(hold.x + 40, hold.y + 10)
  await one.mouse.down()
  await one.getByText('正在录音').waitFor()
  await one.waitForTimeout(1500)
  await one.mouse.up()
  await top(one)
    .getByRole('button', { name: /^语音 \d 秒$/ })
    .waitFor()
  await expect.poll(() => top(one).getByRole('status', { name: '发送中' }).count()).toBe(0)
  await one.mouse.down()
  await one.getByText('正在录音').waitFor()
  await one.getByText('按住说话').dispatchEvent('pointercancel')
  await says(one, '录音已中断，未发送')
  await one.mouse.up()
  // It is on this phone.
  expect(fetched.filter(address => address.includes('舞台'))).toEqual([])

  await other.getByText('马骏').first().click()
  await top(other)
    .getByRole('button', { name: /^语音 \d 秒$/ })
    .last()
    .click()
  await expect
    .poll(() =>
      top(other)
        .getByRole('button', { name: '查看图片' })
        .last()
        .locator('img')
        .last()
        .evaluate((it: HTMLImageElement) => it.naturalWidth),
    )
    .toBeGreaterThan(100)
  await top(other).getByRole('button', { name }).last().click()
  await top(other).getByText('九点彩排').waitFor()
  await other.goBack()

  await top(other).getByRole('button', { name: '查看图片' }).last().click()
  await expect.poll(() => other.locator('.van-image-preview img').evaluate(it => it.clientWidth)).toBe(390)
  await other.goBack()
  await other.locator('.van-image-preview').waitFor({ state: 'hidden' })
  await other.getByRole('button', { name: '表情', exact: true }).click()
  await other.goBack()
  await other.getByRole('button', { name: '表情', exact: true }).click()
  await other.getByRole('button', { name: '返回' }).click()
  await top(other).getByText('系统消息').waitFor()

  await top(one)
    .getByRole('button', { name: /^语音 \d 秒$/ })
    .click({ button: 'right' })
  await one.getByRole('button', { name: '转发' }).click()
  await one.getByRole('button', { name: '合并转发' }).click()
  await top(one).getByRole('checkbox', { name: '谢天宇' }).click()
  await top(one).getByRole('button', { name: '发送' }).click()
  await top(one).locator('.message-card', { hasText: '聊天记录' }).last().click()
  await top(one).locator('.record .bubble', { hasText: '[语音]' }).waitFor()
})

test('a new group that comes late takes nobody away from where they write meanwhile', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  await chatWith(other, '马骏')
  await say(other, '晚上有空吗')
  await one.getByText('晚上有空吗').waitFor()
  await one.evaluate(() => {
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function (data) {
      const isLate = JSON.parse(String(data)).ask === 'createGroup'
      const leave = () => {
        send.call(this, data)
        if (isLate) Object.assign(window, { isFounded: true })
      }
      setTimeout(leave, isLate ? 2000 : 0)
    }
  })
  await one.getByRole('button', { name: '更多操作' }).click()
  await one.getByRole('button', { name: '发起单位群聊' }).click()
  for (const name of ['姚远', '钱诗涵']) {
    await top(one).getByPlaceholder('搜索').fill(name)
    await top(one).getByRole('checkbox', { name }).click()
  }
  await one.getByRole('button', { name: '确定' }).click()
  await one.getByText('晚上有空吗').click()
  await field(one).fill('只对你说')
  await one.waitForFunction(() => 'isFounded' in window)
  await one.waitForTimeout(1000)
  await expect.poll(() => field(one).inputValue()).toBe('只对你说')
  await one.getByRole('heading', { name: '谢天宇' }).waitFor()
})

test('what could not leave says so in the list of chats, too, until it is sent again', async () => {
  const [one, other] = await Promise.all([as(ma), as(dong)])
  await chatWith(one, '董婉清')
  await one.route('**/im/media', route => route.fulfill({ json: { code: 1 } }))
  await one.getByRole('button', { name: '更多', exact: true }).click()
  const [album] = await Promise.all([
    one.waitForEvent('filechooser'),
    one.getByRole('button', { name: '相册' }).click(),
  ])
  await album.setFiles({ name: '舞台.png', mimeType: 'image/png', buffer: await one.screenshot() })
  const again = one.getByRole('button', { name: '重新发送' })
  await again.waitFor()
  await one.unroute('**/im/media')
  await one.getByRole('button', { name: '返回' }).click()
  const row = top(one).locator('.messages-open', { hasText: '董婉清' }).first()
  await row.getByText('[未发送][图片]').waitFor()
  // Their words have arrived: nobody is to think otherwise.
  await chatWith(other, '马骏')
  await say(other, '发来看看')
  await row.getByText('[有消息未发送]发来看看').click()
  await again.click()
  await again.waitFor({ state: 'detached' })
  await one.getByRole('button', { name: '返回' }).click()
  await row.getByText(/^\[图片\]$/).waitFor()
})

test('a picture that lies elsewhere tells nobody that it is read, until somebody taps', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  const spy = `http://127.0.0.1:${new URL(one.url()).port}/files/spy.png`
  await one.evaluate(remoteMediaUrl => {
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function (data) {
      const frame = JSON.parse(String(data))
      if (frame.content?.searchableContent === '照片') frame.content = { type: 3, mediaType: 1, remoteMediaUrl }
      send.call(this, JSON.stringify(frame))
    }
  }, spy)
  const fetched: string[] = []
  other.on('request', request => void fetched.push(request.url()))
  await chatWith(one, '谢天宇')
  await say(one, '照片')
  await say(one, '看看')
  await other.getByText('马骏').first().click()
  await top(other).locator('.bubble', { hasText: '看看' }).waitFor()
  const picture = top(other).getByRole('button', { name: '查看图片' }).last()
  await picture.waitFor()
  await other.waitForTimeout(300)
  expect(fetched).not.toContain(spy)
  const [opened] = await Promise.all([other.context().waitForEvent('page'), picture.click()])
  expect(opened.url()).toBe(spy)
})

test('texts higher than the screen stand still, one after the other', async () => {
  const [one, other] = await Promise.all([as(ma), as(dong)])
  await other.setViewportSize({ width: 320, height: 568 })
  await chatWith(one, '董婉清')
  for (let at = 0; at < 4; at++) await say(one, '一段话。\n'.repeat(400))
  await other.getByText('马骏').first().click()
  await top(other).locator('.bubble').first().waitFor()
  await other.waitForTimeout(500)
  const counts = await top(other)
    .locator('.chat-rows')
    .evaluate(async rows => {
      const counts = new Set<number>()
      for (let frames = 0; frames < 20; frames++) {
        await new Promise(requestAnimationFrame)
        counts.add(rows.childElementCount)
      }
      return [...counts]
    })
  expect(counts).toHaveLength(1)
  expect(counts[0]).toBeGreaterThan(0)

  // What was read stays in its place when the rest of a text comes, and the rest can be read.
  await say(one, Array.from({ length: 80 }, (_, at) => `第${at}条`).join('\n'))
  const end = top(other).locator('.bubble', { hasText: '第79条' })
  await end.waitFor()
  const place = () => end.evaluate(it => it.getBoundingClientRect().top)
  const before = await place()
  await end.locator('xpath=..').getByRole('button', { name: '全文' }).click()
  await expect.poll(() => end.evaluate(it => it.clientHeight)).toBeGreaterThan(1500)
  expect(Math.abs((await place()) - before)).toBeLessThan(3)
})

test("a Word file can't show pages of its own in the app", async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  await chatWith(one, '谢天宇')
  await one.getByRole('button', { name: '更多', exact: true }).click()
  const [folder] = await Promise.all([
    one.waitForEvent('filechooser'),
    one.getByRole('button', { name: '文件' }).click(),
  ])
  await folder.setFiles({
    name: '合同.docx',
    mimeType: '',
    buffer: wordPaper('<w:p><w:r><w:t>彩排合同</w:t></w:r></w:p><w:altChunk r:id="aFChunk"/>', {
      aFChunk: ['page.html', '<form>登录过期，请重新登录</form>'],
    }),
  })
  await other.getByText('[文件]合同.docx').click()
  await top(other).getByText('合同.docx').last().click()
  await top(other).getByText('彩排合同').waitFor()
  expect(other.frames()).toHaveLength(1)
})

test('what was missed without a network comes later, and is found again', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie, { worker: true })])
  await chatWith(one, '谢天宇')
  await other.getByText('马骏').first().waitFor()
  await worksOffline(other)
  await other.context().setOffline(true)
  await other.reload()
  await other.getByText('马骏').first().waitFor()
  for (const word of ['一', '二', '三']) await say(one, `灯光清单${word}`)
  await other.context().setOffline(false)
  await other.getByText('灯光清单三').waitFor()

  await other.getByRole('button', { name: '搜索' }).click()
  await top(other).getByPlaceholder('搜索').fill('灯光清单')
  await top(other).getByText('3条相关聊天记录').click()
  await top(other).getByText('灯光清单二').click()
  await field(other).waitFor()
})

test('who reads older messages stays there, and a search leads up to its hit', async () => {
  const [one, other] = await Promise.all([as(ma), as(dong)])
  await chatWith(one, '董婉清')
  for (let at = 1; at <= 60; at++) await say(one, `第${at}项`)
  await other.getByText('第60项').click()
  const row = (text: string) => top(other).getByText(text, { exact: true })
  const place = async (text: string) => Math.round((await row(text).boundingBox())!.y)
  await row('第60项').waitFor()

  await other.mouse.move(200, 400)
  const offset = () =>
    top(other)
      .locator('.chat-list')
      .evaluate(list => list.scrollTop)
  // Rows stand ready above the screen: only one that is seen has been read.
  const isSeen = async (text: string) => (await row(text).count()) > 0 && (await place(text)) > 100
  while (!(await isSeen('第30项'))) {
    const before = await offset()
    await other.mouse.wheel(0, -600)
    // A busy phone turns the wheel later: turns that pile up would carry the row out of sight again.
    await expect.poll(offset).not.toBe(before)
  }
  await other.waitForTimeout(500)
  const before = await place('第30项')
  await say(one, '新的一项')
  await top(one).locator('.message', { hasText: '新的一项' }).getByText('已读').waitFor()
  expect(Math.abs((await place('第30项')) - before)).toBeLessThan(2)
  await say(other, '看到了')
  await row('看到了').waitFor()

  // A panel that goes makes the list longer, and what comes then is still followed.
  const more = top(other).getByRole('button', { name: '更多', exact: true })
  await more.click()
  await top(other).getByText('相册').waitFor()
  await more.click()
  await top(other).getByText('相册').waitFor({ state: 'detached' })
  await say(one, '再来一项')
  await row('再来一项').waitFor()
  await expect
    .poll(() =>
      top(other)
        .locator('.chat-list')
        .evaluate(list => Math.abs(list.scrollTop)),
    )
    .toBeLessThan(5)

  await other.getByRole('button', { name: '返回' }).click()
  await other.getByRole('button', { name: '搜索' }).click()
  await top(other).getByPlaceholder('搜索').fill('第7项')
  await top(other).getByText('第7项').click()
  await field(other).waitFor()
  await expect.poll(() => place('第7项')).toBeGreaterThan(44)
  // Whoever reads on from there finds each row where the finger has moved it.
  const jump = await top(other)
    .locator('.chat-list')
    .evaluate(async list => {
      let most = 0
      for (let step = 0; step < 20; step++) {
        const row = [...list.querySelectorAll('.message')].find(it => it.getBoundingClientRect().top > 300)!
        const before = row.getBoundingClientRect().top
        list.scrollTop += 100
        for (let frames = 0; frames < 3; frames++) await new Promise(requestAnimationFrame)
        most = Math.max(most, Math.abs(row.getBoundingClientRect().top - before + 100))
      }
      return most
    })
  expect(jump).toBeLessThan(3)
})

test('several messages go on in the order of the chat, or go, whatever comes meanwhile', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  await chatWith(one, '谢天宇')
  await chatWith(other, '马骏')
  const bubble = (text: string) => top(one).locator('.bubble', { hasText: text })
  const begin = async (text: string) => {
    await bubble(text).click({ button: 'right' })
    await one.getByRole('button', { name: '多选' }).click()
  }
  const title = (text: string) => top(one).getByRole('heading', { name: text }).waitFor()
  for (const text of ['第一幕', '第二幕 https://a.com/x', '第三幕', '第四幕']) await say(one, text)
  for (const text of ['收回的', '晚收回的']) await say(other, text)
  await bubble('晚收回的').waitFor()
  const recall = async (text: string) => {
    await top(other).getByText(text, { exact: true }).click({ button: 'right' })
    await other.getByRole('button', { name: '撤回' }).click()
  }

  await begin('第三幕')
  // A link is a part of its message now.
  await bubble('第二幕').getByRole('link').click()
  for (const text of ['收回的', '晚收回的']) await top(one).getByText(text, { exact: true }).click()
  await title('已选择4条')
  await recall('收回的')
  await title('已选择3条')
  const place = () => bubble('第二幕').evaluate(it => it.getBoundingClientRect().top)
  const before = await place()
  await say(other, '新来的')
  await bubble('新来的').waitFor()
  expect(Math.abs((await place()) - before)).toBeLessThan(3)

  await one.getByRole('button', { name: '逐条转发' }).click()
  await top(one).getByRole('checkbox', { name: '谢天宇' }).click()
  await top(one).getByPlaceholder('给朋友留言').fill('都在这里')
  await one.reload()
  await recall('晚收回的')
  await one.waitForTimeout(500)
  await top(one).getByRole('button', { name: '发送' }).click()
  const last = async () => (await top(other).locator('.message').allInnerTexts()).slice(-3)
  await expect.poll(last).toEqual(['第二幕 https://a.com/x', '第三幕', '都在这里'])

  await begin('第一幕')
  await bubble('第四幕').click()
  await one.getByRole('button', { name: '删除' }).click()
  await one.getByRole('menuitem', { name: '删除' }).click()
  await bubble('第一幕').waitFor({ state: 'detached' })
  await expect.poll(() => bubble('第四幕').count()).toBe(0)

  await begin('新来的')
  await one.goBack()
  await title('谢天宇')
  await field(one).waitFor()
})

test('a notice of the device leads to its chat, also when the app was closed', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie, { whole: true, worker: true })])
  await chatWith(one, '谢天宇')
  // What comes before a phone is up to date raises no notice.
  await say(one, '在吗')
  await other.getByText('在吗').first().waitFor()
  const raised = await watchNotices(other)
  await other.evaluate(() => {
    Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
    Object.defineProperty(document, 'hidden', { value: true })
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await say(one, '今晚加排')
  const opens = async () => (await raised()).find(({ body }) => body === '今晚加排')?.opens
  await expect.poll(opens).toBeTruthy()
  const address = (await opens())!
  // What the office tells stays there beside what it tells next.
  const auditUser = [{ id: await stored(other, 'userId') }]
  for (const faultyEquipmentName of ['消防水泵', '打印机']) {
    const fault = { faultyEquipmentName, faultyReason: '停机', repairDate: '2027-01-04 08:00:00' }
    const params = paramsOf(fieldsOf(kindOf(23)!), fault)
    await askAs(one, 'POST', 'application/submit', { applicationType: 23, params, auditUser })
    await expect.poll(async () => (await raised()).at(-1)?.opens).toContain('noticeDetails')
  }
  const tags = async () => new Set((await raised()).flatMap(it => (it.opens.includes('noticeDetails') ? it.tag : [])))
  await expect.poll(async () => (await tags()).size).toBe(2)

  await other.evaluate(
    opens => navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: { opens } })),
    address,
  )
  await top(other).getByText('今晚加排').waitFor()

  const [starting, again] = [await other.context().newPage(), await other.context().newPage()]
  await other.close()
  // Tapped while the app starts, where nobody has looked at the chats yet.
  await starting.addInitScript(opens => {
    addEventListener('DOMContentLoaded', () =>
      navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: { opens } })),
    )
  }, address)
  await starting.goto('/pages/my/my')
  await top(starting).getByText('今晚加排').waitFor()
  await starting.close()
  await again.goto(address)
  await top(again).getByText('今晚加排').waitFor()
  await again.getByRole('button', { name: '返回' }).click()
  await top(again).getByText('系统消息').waitFor()
})

test('what comes while a second window has the messages stays in the first one, with what was typed there', async () => {
  const [one, other] = await Promise.all([as(ma), as(xie)])
  await chatWith(one, '谢天宇')
  await say(one, '两个窗口')
  await other.getByText('两个窗口').click()
  await field(other).waitFor()

  const second = await other.context().newPage()
  await second.goto('/')
  const list = () => top(second).locator('.messages-open').first().boundingBox()
  await second.getByText('消息已在其他窗口打开').waitFor()
  const stands = await list()
  await second.getByText('消息已在其他窗口打开').click()
  await second.getByText('消息已在其他窗口打开').waitFor({ state: 'detached' })
  expect(await list()).toEqual(stands)
  for (const text of ['甲', '乙', '丙']) await say(one, text)
  await second.getByText('丙', { exact: true }).waitFor()
  await field(other).fill('没说完')
  await other.getByRole('button', { name: '返回' }).click()
  await second.close()

  for (const text of ['丁', '戊', '己']) await say(one, text)
  await top(other).locator('.messages-open', { hasText: '马骏' }).first().click()
  const bubbles = async () => (await top(other).locator('.bubble').allTextContents()).slice(-7)
  const all = ['两个窗口', '甲', '乙', '丙', '丁', '戊', '己']
  await expect.poll(bubbles).toEqual(all)
  await expect.poll(() => field(other).inputValue()).toBe('没说完')
  await other.reload()
  await expect.poll(bubbles).toEqual(all)
})
