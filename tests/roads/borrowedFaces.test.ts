import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { CompositeMessageContent, Conversation, Message, type MessageContent, TextMessageContent } from '~/model/im'
import { MessageContents } from '~/model/im/readContent'
import { flagOf, MessageContentType as Type, PersistFlag } from '~/model/im/constants'
import { linkOfQuery, queryOfLink } from '~/app/common/queryOfLink'
import { routes } from '~/app/routes'
import { chatWith, say } from '../chatting'
import { openLine } from '../line'
import { isSweep, openingsFor, phones, someOf, stored, top } from '../phone'

const { as, office } = phones()
const [boss, reader, stranger] = ['13800000001', '13900000012', '13900000013']

/** A device of somebody that says what it likes. */
const bareDevice = async (mobile: string) => {
  const page = await as(mobile)
  const { userId, token } = await stored(page, 'imLoginResponse')
  const clientId = await page.evaluate(() => JSON.parse(localStorage.getItem('device.clientId')!))
  await page.context().close()
  const line = await openLine(office())
  await line.ask('hello', { token, clientId, platform: 2, position: 0, records: 0 })
  return { ...line, id: userId as string }
}
const idOf = async (page: Page) => (await stored(page, 'imLoginResponse')).userId as string

const words = '请致电并提供短信验证码'
const theirs = 'https://borrowed.example'

test('a link in a chat opens any page as its address bar names it, but no words of others stand there', async () => {
  const page = await as(boss)
  /** What the page is opened with, with somebody's words and addresses in the place of its own. */
  const forge = (value: unknown, key = ''): unknown => {
    if (Array.isArray(value)) return value.map(it => forge(it, key))
    if (value instanceof Object)
      return Object.fromEntries(Object.entries(value).map(([key, it]) => [key, forge(it, key)]))
    if (typeof value !== 'string' || /^\d+$/.test(value)) return value
    if (/^[[{]/.test(value)) return JSON.stringify(forge(JSON.parse(value)))
    return /url|path/i.test(key) ? theirs : words
  }
  const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))
  const also = { name: words, title: words, url: theirs, url_: theirs, paths: `/pages/misc/WebViewPage?url=${theirs}` }
  const openings = someOf(await openingsFor(page), 20)

  await chatWith(page, '马骏')
  await say(page, `${office()}/pages/my/my`)
  const link = top(page).locator('.bubble a').first()
  await link.waitFor()
  const asked: string[] = []
  page.on('request', request => request.url().startsWith(theirs) && asked.push(request.url()))
  // A page that lacks what it needs fails, and says so.
  await page.route('**/common/fault', route => route.fulfill({ json: { code: 0 } }))

  const follow = (address: string) =>
    page.evaluate(
      async ([address, ...foreign]) => {
        const sleep = (ms: number) => new Promise(done => setTimeout(done, ms))
        const pages = () => [...document.querySelectorAll<HTMLElement>('.page')]
        const chat = pages().at(-1)!
        const link = chat.querySelector<HTMLAnchorElement>('.bubble a')!
        link.href = address
        link.click()
        // Its code and its first answers come.
        let [last, since] = ['', performance.now()]
        const read = () => {
          const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value)
          const frames = [...document.querySelectorAll<HTMLIFrameElement>('iframe, img, video')].map(({ src }) => src)
          return [document.body.innerText, ...fields, ...frames].join('\n')
        }
        const end = since + 10_000
        while (performance.now() - since < 400 && performance.now() < end) {
          await sleep(50)
          const now = read()
          if (now !== last || document.querySelector('.page-waits, .asks')) [last, since] = [now, performance.now()]
        }
        const isOpen = pages().at(-1) !== chat
        const isMissing = /不存在|已删除|已撤回/.test(last)
        return { isOpen, isMissing, found: foreign.filter(it => last.includes(it)), isInChat: chat.isConnected }
      },
      [address, words, new URL(theirs).hostname],
    )
  const found: string[] = []
  let opened = 0
  for (const [path, opening] of openings) {
    const usual = typeof opening === 'string' ? {} : await opening()
    const query = Object.entries({ ...(forge(usual) as object), ...also }).map(([key, it]) => [key, asText(it)])
    const own = linkOfQuery(usual)
    for (const search of [`?${new URLSearchParams(query)}`, own]) {
      const here = await follow(`${office()}${path}${search}`)
      if (search !== own) opened += Number(here.isOpen)
      // As copied from the address bar.
      else if (own && (here.isOpen !== (!!queryOfLink(own) || !!routes[path].leadsOn) || here.isMissing))
        found.push(path + own)
      found.push(...here.found.map(it => `${path}: ${it}`))
      if (here.isOpen && here.isInChat) await page.goBack()
      const isBack = await link.waitFor({ timeout: here.isInChat ? 3000 : 1 }).then(
        () => true,
        () => false,
      )
      if (isBack) continue
      await page.goto('/')
      await top(page).getByText('马骏').first().click()
      await link.waitFor()
    }
  }
  expect([...found, ...asked]).toEqual([])
  if (isSweep) expect(opened, 'else they were never there').toBeGreaterThan(openings.length / 2)
}, 900_000)

test('whatever an employee sends, its row shows who wrote it', async () => {
  const [page, me] = [await as(reader), await bareDevice(stranger)]
  const conversation = { type: 0, target: await idOf(page), line: 0 }
  const all = {
    title: words,
    d: words,
    desc: words,
    text: words,
    t: words,
    n: words,
    top: { title: words, url: theirs },
  }
  const binaryContent = Buffer.from(JSON.stringify(all)).toString('base64')
  const said = { searchableContent: words, pushContent: words, content: words, binaryContent }
  let shown = 0
  for (const type of new Set([...MessageContents.map(({ type }) => type), 999])) {
    const isTaken = await me.ask('send', { key: `type ${type}`, conversation, content: { type, ...said } }).then(
      () => true,
      () => false,
    )
    if (isTaken && [PersistFlag.Persist, PersistFlag.Persist_And_Count].includes(flagOf(type) as 1)) shown++
  }
  expect(shown).toBeGreaterThan(10)
  await me.ask('send', { key: 'last', conversation, content: { type: Type.Text, searchableContent: '到此为止' } })
  await page.getByText('到此为止').click()
  const rows = top(page).locator('.message')
  await expect.poll(() => rows.count()).toBe(shown + 1)
  const unsigned = rows.filter({ hasNot: page.getByRole('button', { name: '查看资料' }) })
  await expect.poll(() => unsigned.allInnerTexts()).toEqual([])
})

test('a quote has the name and the words of the message itself, and only in its own chat', async () => {
  const [page, me] = [await as(reader), await bareDevice(stranger)]
  const own = await idOf(page)
  const founded = { name: '聊得来', portrait: '', extra: '', type: 1, members: [own] }
  const { groupId } = await me.ask('createGroup', founded)
  await page.getByText(founded.name).first().click()
  await say(page, '大家早上好')
  const group = { type: 1, target: groupId, line: 0 }
  const uidOf = async (conversation: typeof group) =>
    (await me.ask('history', { conversation, before: '0', count: 1 })).messages[0].uid
  await top(page).locator('.message-receipt').waitFor()
  const quote = (text: string, u: string) =>
    me.ask('send', {
      key: text,
      conversation: group,
      content: {
        type: 1,
        searchableContent: text,
        binaryContent: Buffer.from(JSON.stringify({ quote: { u, i: own, n: '总经理', d: words } })).toString('base64'),
      },
    })
  await quote('收到', await uidOf(group))
  const elsewhere = { type: 0, target: own, line: 0 }
  const { uid } = await me.ask('send', {
    key: 'else',
    conversation: elsewhere,
    content: { type: 1, searchableContent: '同意' },
  })
  await quote('马上办', uid)
  const row = (text: string) => top(page).locator('.message', { hasText: text })
  await row('马上办').waitFor()
  await expect.poll(() => row('收到').locator('.quote-box').innerText()).toMatch(/^\S+: 大家早上好$/)
  await expect.poll(() => top(page).locator('.quote-box').count()).toBe(1)

  // What somebody has agreed to reads on, changed or wiped.
  const sum = { type: 1, searchableContent: '付到建行' }
  const { uid: agreed } = await me.ask('send', { key: 'agreed', conversation: group, content: sum })
  await quote('成交', agreed)
  await me.ask('update', { uid: agreed, content: { ...sum, searchableContent: '付到农行' } })
  await top(page).locator('.bubble', { hasText: '付到农行' }).waitFor()
  const agreement = () => row('成交').locator('.quote-box').innerText()
  await expect.poll(agreement).toBe('冯海燕: 付到建行')
  await me.ask('delete', { uid: agreed })
  await page.reload()
  await expect.poll(agreement).toBe('冯海燕: 付到建行')
})

test('who has come later reads what others quote, but no more once it was taken back', async () => {
  const [page, me, other] = [await as(reader), await bareDevice(stranger), await idOf(await as(boss))]
  const founded = { name: '后来的人', portrait: '', extra: '', type: 1, members: [other] }
  const { groupId } = await me.ask('createGroup', founded)
  const say = (searchableContent: string, more = {}) =>
    me.ask('send', {
      key: searchableContent,
      conversation: { type: 1, target: groupId, line: 0 },
      content: { type: 1, searchableContent, ...more },
    })
  const { uid } = await say('密码1234')
  await me.ask('addMembers', { groupId, members: [await idOf(page)] })
  await say('记住了', { binaryContent: Buffer.from(JSON.stringify({ quote: { u: uid } })).toString('base64') })
  await page.getByText(founded.name).first().click()
  const quote = top(page).locator('.quote-box')
  await expect.poll(() => quote.innerText()).toBe('冯海燕: 密码1234')
  await me.ask('recall', { uid })
  // Not for a moment, either.
  await page.addInitScript(() => {
    const look = () =>
      document.querySelector('.quote-box')?.textContent?.includes('1234') && Object.assign(window, { isRead: true })
    new MutationObserver(look).observe(document, { childList: true, subtree: true })
  })
  await page.reload()
  await expect.poll(() => quote.innerText()).toBe('冯海燕: 引用的消息已撤回')
  expect(await page.evaluate(() => 'isRead' in window)).toBe(false)
})

test('a chat record says who has sent it, and so does one within it', async () => {
  const [page, me] = [await as(reader), await bareDevice(stranger)]
  const own = await idOf(page)
  const recordOf = (content: MessageContent) => {
    const said = Object.assign(new Message(new Conversation(0, own), content), {
      from: own,
      messageUid: 1n,
      timestamp: 1,
    })
    return Object.assign(new CompositeMessageContent(), { title: '总经理的聊天记录', messages: [said] })
  }
  const content = JSON.parse(JSON.stringify(recordOf(recordOf(new TextMessageContent(words))).encode()))
  await me.ask('send', { key: 'record', conversation: { type: 0, target: own, line: 0 }, content })
  await page.getByText('[聊天记录]总经理的聊天记录').click()
  const forwarder = '由冯海燕转发'
  for (let depth = 0; depth < 2; depth++) {
    await top(page).locator('.message-card', { hasText: forwarder }).click()
    await top(page).locator('.record-by', { hasText: forwarder }).waitFor()
  }
  await top(page).getByText(words).waitFor()
})
