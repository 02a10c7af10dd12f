import { basename } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { askByFetch, onlyRead } from '../askByFetch'
import { equip, type Maker } from '../fillIn'
import { look } from '../badLines'
import { askAs, isSweep, openAbove, openingsFor, patienceForPages, phones, says, someOf, top } from '../phone'

const { as } = phones()
const home = '/pages/my/my'
const count = 4

/** Settings of an attendance rule change what lies in its editor, which stays open below. */
const isSetting = ({ path, query }: Opening) => path.startsWith('/subpkg2/pages/clock/') && 'id' in query

/** The phone ends the app behind another one, without a word: the page that opens in its place knows nothing of its tab. */
const endedAndNew = async (page: Page) => {
  const gone = page.waitForEvent('crash')
  const line = await page.context().newCDPSession(page)
  void line.send('Page.crash').catch(() => {})
  await gone
  await page.close()
  return page.context().newPage()
}

const windowOf = async (page: Page) => {
  const start = async () => {
    await page.goto(home)
    await page.getByText('个人中心').first().waitFor()
  }
  await start()
  const ask =
    <Name extends keyof Maker>(name: Name) =>
    (...given: Parameters<Maker[Name]>) =>
      page.evaluate(
        ([name, given]) =>
          (window as unknown as { maker: Record<string, (...given: unknown[]) => unknown> }).maker[name](...given),
        [name, given] as [string, unknown[]],
      ) as ReturnType<Maker[Name]>
  const [back, visit, make] = [ask('back'), ask('visit'), ask('make')]
  /** What it is opened with, now that the editor that it may want is open. */
  const above = async (opening: Opening) => {
    const { path, query } = opening
    if (!isSetting(opening)) return query
    const editor = { type: 'put', id: (query as { id: number }).id, path }
    return { ...query, workOf: (await visit('/subpkg1/pages/clockRule/setclockRule', editor)).page }
  }
  return {
    page,
    visit,
    back,
    read: ask('read'),
    send: ask('send'),
    write: ask('write'),
    change: ask('change'),
    hide: ask('hide'),
    leave: ask('leave'),
    sendElsewhere: ask('sendElsewhere'),
    open: async (opening: Opening) => visit(opening.path, await above(opening)),
    async make(opening: Opening, text: string) {
      const query = await above(opening)
      const made = await make(opening.path, query, text)
      if (!made && isSetting(opening)) await back()
      return made && { ...made, query }
    },
    /** Closes what was opened, with its editor. */
    async close(opening: Opening) {
      const below = await back()
      return isSetting(opening) ? back() : below
    },
  }
}
type Window = Awaited<ReturnType<typeof windowOf>>
interface Opening {
  path: string
  query: object
}

/** Several windows of one person, each with its share of all pages, for one record of each kind and for another one. */
const openAll = async () => {
  const first = await as('13800000001')
  const context = first.context()
  const all = async (isOther: boolean) => {
    const pages = someOf(await openingsFor(first, { isOther, isEachForm: true }), 12).map(async ([path, opening]) =>
      typeof opening === 'string' ? [] : [{ path, query: await opening() }],
    )
    return (await Promise.all(pages)).flat()
  }
  const [ones, others] = [await all(false), await all(true)]
  await context.addInitScript(askByFetch)
  await context.addInitScript(onlyRead)
  await context.addInitScript(equip)
  await context.addInitScript(() => void Object.assign(window, { isFiledByReader: true }))
  const windows = await Promise.all(Array.from({ length: count }, async () => windowOf(await context.newPage())))
  const share = <T>(list: T[], at: number) => list.filter((_, place) => place % count === at % count)
  /** What each window does with its share; all begin together. */
  return <T>(work: (window: Window, pages: Opening[], others: Opening[], at: number) => Promise<T>) =>
    Promise.all(windows.map((window, at) => work(window, share(ones, at), share(others, at + 1), at)))
}

const without = (all: string[], others: string[]) => {
  const left = [...others]
  return all.filter(it => !left.includes(it) || !left.splice(left.indexOf(it), 1))
}
/** What stood there and doesn't any more, and what stands in its place. */
const changed = (before: string[], now: string[]) => {
  const gone = without(before, now)
  return gone.length
    ? [`${without(now, before).slice(0, 4).join(' | ') || 'nothing'} instead of ${gone.slice(0, 4).join(' | ')}`]
    : []
}
/** Of a patrol: it goes out by itself, says how long it has waited, and belongs to its task wherever the phone is by then. */
const isOwed = (request: string) => request.includes('"waited":')
/** It invites to what has begun by now. */
const isOver = (request: string) => request.startsWith('POST meeting/invitation ')
/** What begins anew on purpose. */
const personal = 'what somebody tells of themselves lies on no phone'
const sample = 'shows what such a form looks like'
const forgotten: Record<string, string> = {
  '/subpkg1/pages/Partybuilding/curriculumSystem/detail': sample,
  '/subpkg2/pages/clock/workingPeriod': sample,
  '/subpkg/pages/userInfo/putuserinfo': personal,
  '/subpkg/pages/userInfo/middle': personal,
  '/subpkg/pages/personnel/addpayroll': 'nor does anybody’s pay, once its page is closed',
  '/subpkg1/pages/statisticsExl/index': 'an export changes nothing',
}

test(
  'what somebody makes on a page stays with it, whatever opens above it or in a second window',
  async () => {
    const each = await openAll()
    const makers = new Set<string>()
    const made = await each(async (window, pages) => {
      const found = []
      for (const opening of pages) {
        const made = await window.make(opening, '灯光')
        if (made) found.push(made)
        if (made) makers.add(made.path)
      }
      return found
    })
    if (isSweep) expect(made.flat().length, 'else nothing was filled in').toBeGreaterThan(0)
    await each(async (window, _, others) => {
      for (const opening of others) {
        const made = makers.has(opening.path) && (await window.make(opening, '一号音响'))
        if (made) await window.close(made)
        else await window.visit(opening.path, opening.query).then(window.back)
      }
    })
    const wrong = await each(async (window, _pages, _others, at) => {
      const found: string[] = []
      let now = await window.read()
      for (const before of made[at].toReversed()) {
        if (now.page !== before.page) return [...found, `${now.path} shows in the place of ${before.path}`]
        const sent = await window.send()
        const differs = [
          ...changed(before.typed, now.typed),
          ...changed(before.chosen, now.chosen),
          ...changed(
            before.sent.filter(request => !isOwed(request) && !isOver(request)),
            sent,
          ),
        ]
        found.push(...differs.map(what => `${before.path}: ${what}`))
        now = await window.close(before)
      }
      return found
    })
    expect(wrong.flat()).toEqual([])
  },
  patienceForPages,
)

test(
  'what is typed is there after a reload, and when its page is opened again; none of it arrives in another company',
  async () => {
    const each = await openAll()
    const wrong = await each(async (window, pages) => {
      const found: string[] = []
      const made = []
      for (const opening of pages) {
        const it = await window.make(opening, '灯光')
        if (!it) continue
        if (!it.sent.length && !it.said.length) {
          await window.close(it)
          continue
        }
        made.push(it)
        const sent = (await window.sendElsewhere()).filter(request => !isOwed(request))
        if (sent.length) found.push(`${it.path} sends to another company: ${sent.join()}`)
      }
      await window.page.reload()
      await window.page.locator('.page').first().waitFor()
      let now = await window.read()
      for (const before of made.toReversed()) {
        if (now.page !== before.page) return [...found, `${now.path} shows in the place of ${before.path}`]
        const left = [...changed(before.typed, now.typed), ...changed(before.chosen, now.chosen)]
        found.push(...left.map(what => `${before.path} after a reload: ${what}`))
        await window.back()
        const again = await window.visit(before.path, before.query)
        if (!forgotten[before.path])
          found.push(...changed(before.typed, again.typed).map(what => `${before.path} opened again: ${what}`))
        now = await window.close(before)
      }
      return found
    })
    expect(wrong.flat()).toEqual([])
  },
  patienceForPages,
)

const formsBut = (without: RegExp) =>
  Object.entries(import.meta.glob<string>('~/app/**/*.vue', { query: '?raw', import: 'default', eager: true })).flatMap(
    ([file, code]) =>
      /\buse(Form|KeptText|EditedRule|Plan)\(|\bdraftOf\(/.test(code) && !without.test(code)
        ? basename(file, '.vue')
        : [],
  )
/** All that keep what is typed in them beyond their page. */
const forms = formsBut(/\bdraft: (false|'reload')/)
/** Those and the personal ones outlive an app that the phone has ended with their page open. */
const outliving = formsBut(/\bdraft: false/)
/** What doesn't come back then. */
const notBack: Record<string, string> = {
  '/subpkg1/pages/Partybuilding/curriculumSystem/detail': sample,
  '/subpkg2/pages/clock/workingPeriod': sample,
  '/subpkg1/pages/statisticsExl/index': 'whom it exports: an export changes nothing',
}
/** Forms that none of these pages can try. */
const untried: Record<string, string> = {
  ForwardPage: 'shows what the chat hands on',
  RealNameDetail: 'the demo has nobody to verify',
  RuleEditorPage: 'what is set on its pages lies in it',
  SpecialDatesPage: 'the office has it at once',
}

test(
  'what is typed waits for its next form, whatever stands open beside it, and whatever colleagues change meanwhile',
  async () => {
    const each = await openAll()
    const tried = new Set(Object.keys(untried))
    const wrong = await each(async (window, pages) => {
      const second = await windowOf(await window.page.context().newPage())
      const found: string[] = []
      for (const opening of pages) {
        const empty = await window.open(opening)
        const there = empty.parts.filter(part => forms.includes(part) && !(part in untried))
        if (!there.length) {
          await window.close(opening)
          continue
        }
        let before = await window.open(opening)
        // Nothing was typed into either yet: a busy phone takes longer to draw.
        for (let looks = 0; looks < 10 && before.typed.length < empty.typed.length; looks++)
          before = await setTimeout(500).then(window.read)
        const written = await window.write('灯光')
        const [own, replaced] = [without(written.typed, before.typed), without(before.typed, written.typed)]
        const has = ({ typed }: { typed: string[] }) => !without(own, without(typed, before.typed)).length
        /** A busy phone takes longer to draw. */
        const keeps = async () => {
          let isThere = has(await window.open(opening))
          for (let looks = 0; looks < 20 && !isThere; looks++) isThere = has(await setTimeout(1000).then(window.read))
          return isThere
        }
        const say = (what: string) =>
          found.push(`${opening.path} ${JSON.stringify(opening.query).slice(0, 80)} ${what}: ${own.join(' | ')}`)
        await window.hide()
        const isAlone = !has(await second.open(opening))
        await window.close(opening)
        if ((await window.close(opening)).page === empty.page) say('stays open')
        await second.hide()
        await second.close(opening)
        // What is settled can only be read.
        if (!own.length) continue
        for (const form of there) tried.add(form)
        if (!isAlone) say('shows in a second window what the first still holds')
        if (!(await keeps())) say('has lost it to an empty one')
        await window.close(opening)
        await window.change([...own, ...replaced])
        if (!(await keeps())) say('has lost it to other changes')
        await window.change()
        await window.close(opening)
      }
      return found
    })
    const left = isSweep && process.env.EVERY_PAGE ? forms.filter(form => !tried.has(form)) : []
    expect([...wrong.flat(), ...left.map(form => `nobody has written into ${form}`)]).toEqual([])
  },
  patienceForPages,
)

test(
  'what somebody has filled in, its photo too, is there when the phone has ended the app behind another one',
  async () => {
    const each = await openAll()
    const wrong = await each(async (first, pages) => {
      const found: string[] = []
      let window = first
      for (const opening of pages) {
        if (opening.path in notBack || isSetting(opening)) continue
        const before = await window.leave(opening.path, opening.query, '灯光')
        if (!before?.parts.some(part => outliving.includes(part) && !(part in untried))) continue
        window = await windowOf(await endedAndNew(window.page))
        const lost = ({ typed, files }: typeof before) => [
          ...changed(before.typed, typed),
          ...changed(before.files, files),
        ]
        let left = lost(await window.visit(opening.path, opening.query))
        // A busy phone takes longer to draw.
        for (let looks = 0; left.length && looks < 10; looks++) left = lost(await setTimeout(1000).then(window.read))
        found.push(...left.map(what => `${opening.path}: ${what}`))
      }
      return found
    })
    expect(wrong.flat()).toEqual([])
  },
  patienceForPages,
)

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const confirm = async (page: Page, ...options: string[]) => {
  const sheet = page.getByRole('dialog').last()
  for (const option of options) await sheet.getByText(option, { exact: true }).click()
  await sheet.getByRole('button', { name: '确定' }).click()
  await sheet.waitFor({ state: 'hidden' })
}
const choose = async (page: Page, label: string, ...options: string[]) => {
  await top(page).getByRole('button', { name: label }).first().click()
  await confirm(page, ...options)
}

test('performances that were written are there when the phone has ended the app above them', async () => {
  const page = await as('13800000003')
  const begin = async (page: Page) => {
    await page.goto('/subpkgProject2/pages/LogManagement/LogManagement')
    await press(page, '日志汇报')
    await top(page).getByRole('button', { name: '所属项目' }).waitFor()
  }
  await begin(page)
  await choose(page, '项目类型', '演出类项目')
  await choose(page, '所属项目', '周年音乐会')
  await top(page).getByRole('textbox', { name: '详细描述' }).fill('顺利')
  await press(page, '演出明细')
  await press(page, '明细创建')
  for (const [label, text] of [
    ['演出名称', '灯火'],
    ['演出主办单位', '海澜'],
    ['演出场次数', '1'],
    ['本场座位', '500'],
    ['本场观众人数', '1000'],
  ])
    await top(page).getByRole('textbox', { name: label }).last().fill(text)
  await choose(page, '演出时间')
  await choose(page, '业务运营类型', '场地租赁')
  await choose(page, '演出类型', '话剧')
  await press(page, '明细添加')
  await top(page).getByText('灯火').waitFor()
  await look(page, false)
  const next = await endedAndNew(page)
  await begin(next)
  // A wrong one mustn't go out with the log for that.
  await top(next).getByText('已填写1个明细').click()
  await press(next, '清空明细')
  await next.getByRole('alertdialog').getByRole('button', { name: '清空' }).click()
  await top(next).getByText('暂无演出明细').waitFor()
  await next.goBack()
  await top(next).getByRole('button', { name: '演出明细', exact: true }).waitFor()
})

test('photos that wait for their album are there when the phone has ended the app behind another one', async () => {
  const page = await as('13800000003')
  const open = async (page: Page) => {
    await page.goto('/')
    await page.getByRole('button', { name: '工作台' }).click()
    for (const text of ['微盘', '相册']) await top(page).getByText(text, { exact: true }).first().click()
  }
  await open(page)
  await top(page).getByText('创建共享相册').click()
  await top(page).getByLabel('相册名称').fill('首演之夜')
  await press(page, '提交')
  const add = async (page: Page) => {
    await top(page).getByText('首演之夜', { exact: true }).click()
    await press(page, '上传')
  }
  await add(page)
  const photo = { name: '1.png', mimeType: 'image/png', buffer: await page.screenshot() }
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: '添加图片' }).click(),
  ])
  await chooser.setFiles(photo)
  await look(page, false)
  await page.locator('.tile-remove').waitFor()
  await expect.poll(() => page.getByText('%').count()).toBe(0)
  const next = await endedAndNew(page)
  await open(next)
  await add(next)
  await next.locator('.tile-remove').waitFor()
  await next.getByRole('button', { name: '保存' }).click()
  await top(next).getByText('上传了1张图片').waitFor()
  await press(next, '上传')
  await next.getByRole('button', { name: '保存' }).click()
  await says(next, '请先上传文件')
})

test('an application whose answer was lost is filed once, also when it is opened anew in a second tab', async () => {
  const page = await as('13800000002')
  const item = { name: '物品维修', applicationType: 23, jobCategory: 2 }
  const open = async (page: Page) => {
    await openAbove(page, '/subpkg1/pages/applyFor/applyFor', { item })
    await top(page).getByRole('button', { name: '提交', exact: true }).waitFor()
  }
  const fields = (page: Page) => top(page).locator('input:not([type=file]), textarea')
  await open(page)
  await fields(page).first().waitFor()
  for (const field of await fields(page).all()) await field.fill('三号音箱')
  const day = top(page).locator('button.row:has(.none)').first()
  if (await day.count()) {
    await day.click()
    await confirm(page)
  }
  await press(page, '选择审批人')
  await top(page).getByText('周子昂', { exact: true }).click()
  await top(page).getByRole('button', { name: '移除周子昂' }).waitFor()
  await page.route('**/application/submit', async route => (await route.fetch(), await route.abort()))
  await press(page, '提交')
  await says(page, '网络错误，请稍后重试！')
  const second = await page.context().newPage()
  await second.goto('/')
  await second.getByRole('button', { name: '工作台' }).waitFor()
  await open(second)
  await expect.poll(() => fields(second).first().inputValue()).toBe('三号音箱')
  await press(second, '提交')
  await says(second, '提交成功')
  const { data } = await askAs(second, 'GET', 'application/list/me?pageNumber=1&pageSize=50&projectId=1&type=1')
  const ours = (data.records as object[]).filter(it => JSON.stringify(it).includes('三号音箱'))
  expect(ours.length).toBe(1)
})

test('the first form of a second window leaves alone what another one still holds', async () => {
  const page = await as('13800000001')
  const form = '/pages/EquipmentIntegration/LayOut'
  const name = (page: Page) => top(page).getByLabel('设备名称', { exact: true })
  await page.goto(form)
  await name(page).fill('冷库温度')
  await look(page, false)
  const second = await page.context().newPage()
  await second.goto(home)
  await second.getByText('个人中心').first().waitFor()
  await openAbove(second, form, {})
  await name(second).waitFor()
  await expect.poll(() => name(second).inputValue()).toBe('')
})
