import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { getFormattedDate } from '~/model/rules/dates'
import { chatWith, say } from '../chatting'
import { logIn, lying, openAbove, phones, says, top, worksOffline } from '../phone'

const { as, office, phone } = phones({ worker: true, kept: true })
const [planner, maker, reader] = ['13800000001', '13800000003', '13800000004']
const [makerName, readerName] = ['周子昂', '何雨桐']

const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const
/** Large enough to be made lighter on its way. */
const picture = sharp({ create: { width: 2100, height: 1400, channels: 3, background: '#fff', noise } })
const bytes = picture.jpeg().toBuffer()
const file = async (name: string, mimeType = 'image/jpeg') => ({ name, mimeType, buffer: await bytes })

/** What the office answers to whoever is logged in there. */
const asker = async (page: Page) => {
  const [token, organization] = await page.evaluate(() =>
    ['token', 'OrganizingId'].map(key => JSON.parse(localStorage.getItem(`office.${key}`)!) as string),
  )
  const place = { organizationId: String(organization), projectId: '1' }
  const headers = { authorization: `Bearer ${token}`, id: String(organization), 'content-type': 'application/json' }
  return async <T>(path: string, query: Record<string, string | number> = {}, body?: object) => {
    const asked = Object.entries({ ...place, page: 1, pageNumber: 1, pageSize: 50, ...query }).map(String)
    const address = `${office()}/api/v1/${path}?${asked.map(pair => pair.replace(',', '=')).join('&')}`
    const sent = body && { method: 'POST', body: JSON.stringify({ ...place, ...body }) }
    const reply = (await (await fetch(address, { headers, ...sent })).json()) as { code: number; data: T }
    expect({ path, ...reply }).toMatchObject({ code: 0 })
    return reply.data
  }
}
type Ask = Awaited<ReturnType<typeof asker>>
type Rows<T> = { records: T[] }

const open = async (page: Page, path: string, query: object) => {
  await openAbove(page, path, query)
  await isOpen(page, path)
}
const isOpen = (page: Page, path: string) => expect.poll(() => top(page).getAttribute('data-route')).toBe(path)
const back = async (page: Page, path: string) => {
  await page.goBack()
  await isOpen(page, path)
}
const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const choose = async (page: Page, button: string, ...files: Awaited<ReturnType<typeof file>>[]) => {
  const [album] = await Promise.all([page.waitForEvent('filechooser'), press(page, button)])
  await album.setFiles(files)
}

const chat = '/pages/conversation/ConversationPage'
const patrol = '/subpkg1/pages/inspection/ordinary/patrol'
const fault = '/subpkg1/pages/inspection/ordinary/malfunction'
const upload = '/subpkg1/pages/Partybuilding/fileStorage/uploadFile'
const leave = '/subpkg1/pages/applyFor/applyFor'
const voice = { name: /^语音 \d 秒$/ }

interface Made {
  /** Names it at the office. */
  end: string
  me: Page
  ask: Ask
  other: Page
  taskId: number
  points: { code: string; checkItems: object[] }[]
  space: { id: number }
}

/** All that somebody makes where there is no network; the two pages that send what is chosen in them are on top. */
const make = async ({ me, ask, end, taskId, points, space }: Made, next: () => Promise<unknown>) => {
  const leaveFor = { applicationType: 11, jobCategory: 1 }
  const [template] = await ask<object[]>('application/template/me', leaveFor)
  const forms = [
    [upload, { uploadType: 2, id: space.id, parentId: -1, bizCode: 10101 }],
    [leave, { item: { name: '请假', ...leaveFor, ...template } }],
  ] as const
  await chatWith(me, readerName)
  for (const [path, query] of forms) {
    await open(me, path, query)
    await back(me, chat)
  }
  const answer = async (at: number) => {
    for (const item of points[at].checkItems.keys())
      await top(me).getByRole('radiogroup').nth(item).getByRole('radio', { name: '正常' }).click()
  }
  await open(me, patrol, { data: points[0], taskId })
  await answer(0)
  await top(me).getByRole('radio', { name: '正常' }).first().click()
  await top(me).getByText('日期', { exact: true }).click()
  await me.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await open(me, fault, { data: points[1], taskId })
  await answer(1)
  await press(me, '选择故障负责人员')
  await top(me).getByRole('checkbox', { name: readerName }).setChecked(true)
  await press(me, '提交')
  await isOpen(me, fault)

  await me.context().setOffline(true)
  for (const [path, below] of [
    [fault, patrol],
    [patrol, chat],
  ]) {
    await choose(me, '添加图片', await file(`${path === fault ? '故障' : '打卡'}.jpg`))
    await press(me, '提交')
    await says(me, '已保存，联网后自动提交')
    await next()
    await isOpen(me, below)
  }
  await say(me, `${end}写的`)
  await next()
  await press(me, '更多')
  await choose(me, '相册', await file('聊天.jpg'))
  await top(me).getByRole('button', { name: '查看图片' }).last().waitFor()
  await next()
  await press(me, '语音')
  const { x, y } = (await top(me).getByRole('button', { name: '按住说话' }).boundingBox())!
  await me.mouse.move(x + 40, y + 10)
  await me.mouse.down()
  await me.getByText('正在录音').waitFor()
  await me.waitForTimeout(1200)
  await me.mouse.up()
  await top(me).getByRole('button', voice).last().waitFor()
  await next()
  await open(me, ...forms[0])
  await choose(me, '上传文件', await file(`${end}.pdf`, 'application/pdf'))
  await next()
  await open(me, ...forms[1])
  await choose(me, '添加图片', await file('一.jpg'), await file('二.jpg'))
  await next()
}

const there = 'at the office'
/** Until the office has it, or its maker reads that something is missing. */
const fate = async (isThere: () => Promise<boolean>, missing: Locator) => {
  let found = ''
  // A red mark has no text, but a name.
  const read = () => missing.evaluateAll(all => all.map(it => it.getAttribute('aria-label') ?? it.textContent!.trim()))
  const look = async () => (found = (await isThere()) ? there : ((await read())[0] ?? ''))
  await expect.poll(look).not.toBe('')
  return found
}
/** What stands in the chat after the text of this time. */
const after = ({ other, end }: Made, name: string) =>
  top(other).locator(`//*[text()='${end}写的']/following::button[starts-with(@aria-label, '${name}')]`)
const unsent = (page: Page, text = '') =>
  top(page).locator('.message', { hasText: text }).getByRole('button', { name: '重新发送' })
const allTried = (page: Page) => expect.poll(() => top(page).getByRole('status', { name: '发送中' }).count()).toBe(0)
const refusal = (page: Page, name: string) =>
  top(page)
    .locator('.refusal', { hasText: `${name}未提交` })
    .locator('small')

/** What became of each kind, from the page on top to those below. */
const fates: Record<string, (made: Made) => Promise<string>> = {
  async 'photos of a form'({ me }) {
    const tiles = top(me).locator('.tile:not(.tile-add)')
    await expect.poll(() => tiles.count()).toBe(2)
    await expect.poll(() => tiles.getByText(/%|等待/).count()).toBe(0)
    const failed = tiles.getByText('上传失败')
    return fate(async () => !(await failed.count()), failed)
  },
  async 'a file for the disk'({ me, ask, end, space }) {
    await back(me, upload)
    await top(me).getByText(`${end}.pdf`).waitFor()
    const state = top(me).locator('.file-row small')
    await expect.poll(async () => (await state.allInnerTexts()).join()).toMatch(/^(上传失败)?$/)
    if (await state.count()) {
      const said = await state.innerText()
      await press(me, `删除${end}.pdf`)
      await me.goBack()
      return said
    }
    await press(me, '提交')
    const disk = { cloudDiskId: space.id, parentId: -1 }
    const found = () => ask<Rows<{ name: string }>>('cloud/disk/file/list/member/me', disk)
    return fate(async () => (await found()).records.some(({ name }) => name === `${end}.pdf`), state)
  },
  async 'a message'({ me, other, end }) {
    await isOpen(me, chat)
    await allTried(me)
    // On a busy machine they were without a network for so long that they wait to be pressed.
    for (let left = await unsent(me).count(); left; left--) await unsent(me).first().click()
    await allTried(me)
    return fate(async () => !!(await top(other).getByText(`${end}写的`).count()), unsent(me, `${end}写的`))
  },
  'its photo': made => fate(async () => !!(await after(made, '查看图片').count()), unsent(made.me)),
  'a recording': made => fate(async () => !!(await after(made, '语音 ').count()), unsent(made.me)),
  async 'a point of a patrol'({ me, ask, taskId, points }) {
    const asked = { taskId, pointCode: points[0].code }
    const found = () => ask<Rows<{ picture: object[] }>>('py/inspect-point-logs/user/history', asked)
    await open(me, '/subpkg1/pages/inspection/ordinary/index', { name: '巡检' })
    return fate(async () => !!(await found()).records[0]?.picture.length, refusal(me, '打卡'))
  },
  async 'a fault'({ me, ask, taskId }) {
    const found = async () =>
      (await ask<Rows<{ picture: object[]; taskId: number }>>('py/inspect-faults')).records.find(
        it => it.taskId === taskId,
      )
    return fate(async () => !!(await found())?.picture.length, refusal(me, '故障报修'))
  },
}

interface End {
  /** Between one thing and the next. */
  between?(me: Page): Promise<unknown>
  /** Once all is made. */
  last?(me: Page): Promise<unknown>
  /** What its maker reads, where it isn't at the office in the end. */
  reads?: Record<string, string>
}
const ends: Record<string, End> = {
  'a reload at once, after each': { between: me => me.reload() },
  'a reload later': {
    async last(me) {
      await me.waitForTimeout(1000)
      await me.reload()
    },
  },
  'the phone has let go of the app, and opens it again where there is a network': {
    async last(me) {
      await me.goto('about:blank')
      await me.context().setOffline(false)
      await me.goBack()
    },
  },
  'a second window': {
    async last(me) {
      const second = await me.context().newPage()
      onTestFinished(() => second.close())
      await second.goto('/')
      await top(second).getByText(readerName).waitFor()
    },
  },
  'the browser has emptied its databases': {
    async last(me) {
      const { origin } = new URL(me.url())
      await me.goto('about:blank')
      const device = await me.context().newCDPSession(me)
      await device.send('Storage.clearDataForOrigin', { origin, storageTypes: 'indexeddb' })
      await me.goBack()
    },
    reads: {
      'photos of a form': '上传失败',
      'a file for the disk': '上传失败',
      'its photo': '重新发送',
      'a recording': '重新发送',
      'a point of a patrol': '部分照片已丢失，重新提交将不含这些照片',
      'a fault': '部分照片已丢失，重新提交将不含这些照片',
    },
  },
}

/** A task of its own, so that each finds the same points unvisited. */
const prepare = async (ask: Ask, name: string) => {
  interface Task {
    id: number
    name: string
    routeId: number
    patrolman: { userId: number }[]
  }
  const planning = await asker(await as(planner))
  const mine = async () => (await ask<Rows<Task>>('py/inspect-tasks/user/my-tasks')).records
  const [{ routeId, patrolman }] = await mine()
  const often = { frequency: 9, timeInterval: 0, timeUnit: 1, method: 0, checkType: 1 }
  const date = getFormattedDate()
  const today = { startDate: date, endDate: date, startTime: '00:00', endTime: '00:00' }
  const people = { patrolman: patrolman.map(({ userId }) => userId) }
  await planning('py/inspect-tasks/admin', {}, { name, routeId, ...often, ...today, ...people })
  const taskId = (await mine()).find(task => task.name === name)!.id
  const { records: points } = await ask<Rows<Made['points'][number]>>(`py/inspect-tasks/user/tasks/${taskId}/points`)
  const disks = await ask<Rows<{ id: number }>>('cloud/disk/list/member/me', { diskType: 1, spaceType: 1 })
  return { taskId, points, space: disks.records[0] }
}

test.each(Object.entries(ends))(
  '%s: all that was made is at the office, or its maker reads what is missing',
  async (name, { between = () => Promise.resolve(), last, reads }) => {
    const end = `第${Object.keys(ends).indexOf(name) + 1}次`
    const [me, other] = [await as(maker), await as(reader)]
    onTestFinished(async () => {
      await me.context().setOffline(false)
      // The next one begins with an empty form.
      await me.evaluate(() => {
        for (const key of Object.keys(localStorage)) if (key.startsWith('draft.')) localStorage.removeItem(key)
      })
    })
    await worksOffline(me)
    const ask = await asker(me)
    const made: Made = { end, me, ask, other, ...(await prepare(ask, end)) }

    await make(made, () => between(me))
    await last?.(me)
    await me.context().setOffline(false)
    await chatWith(other, makerName)
    const found: Record<string, string> = {}
    for (const [kind, look] of Object.entries(fates)) found[kind] = await look(made)
    expect(found).toEqual({ ...Object.fromEntries(Object.keys(fates).map(kind => [kind, there])), ...reads })
  },
)

test.each([
  { way: 'logs out by hand', says: '退出登录后将从本机删除' },
  { way: 'leaves the phone to somebody else', says: '继续登录后将从本机删除' },
])('whoever $way reads how much wasn’t sent; then nothing of theirs lies there', async ({ way, says }) => {
  const me = await phone()
  await logIn(me, maker)
  await me.getByRole('button', { name: '工作台' }).waitFor()
  await worksOffline(me)
  const ask = await asker(me)
  const [end, isByHand] = [`${way}的东西`, way.endsWith('hand')]
  await make({ end, me, ask, other: me, ...(await prepare(ask, end)) }, () => Promise.resolve())
  const messages = `messages ${await me.evaluate(() => JSON.parse(localStorage.getItem('device.imUser')!))}`
  const theirs = new RegExp(`${isByHand ? '[\\u4e00-\\u9fff]' : `${end}写的`}|local://|${messages} (?!state gone)`)
  const loginForm = me.getByRole('tab', { name: '账号密码' })

  if (isByHand) {
    // The network is there, but not all gets through.
    await me.route(/inspect|media/, route => route.abort())
    await me.context().setOffline(false)
    await me.goto('/subpkg/pages/adminset/adminset')
    await press(me, '退出登录')
  } else {
    await logIn(await phone(), maker)
    await me.context().setOffline(false)
    await loginForm.waitFor()
    expect(await lying(me), 'for their own return').toContain(end)
    // Not to whom they have written: that may have come through.
    await logIn(me, '13800000002')
  }
  const question = me.getByRole('alertdialog')
  await expect.poll(() => question.innerText()).toMatch(new RegExp(`还有\\d条内容未发送\\s+.*${says}`))
  await question.getByRole('button').last().click()
  await (isByHand ? loginForm : me.getByRole('button', { name: '工作台' })).waitFor()
  await expect.poll(async () => theirs.exec(await lying(me))?.[0]).toBeUndefined()
})
