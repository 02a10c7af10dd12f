import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { late, phones, says, top, turnWheel, worksOffline } from '../phone'

const { as } = phones({ kept: true })
const [manager, guard, other, colleague] = ['13800000001', '13800000003', '13800000004', '13800000002']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const tap = (page: Page, text: string) => top(page).getByText(text, { exact: true }).first().click()
const row = (page: Page, name: string) => top(page).locator('.fact-card', { hasText: name })
const back = async (page: Page, title: string) => {
  await page.goBack()
  await top(page).getByRole('heading', { name: title }).waitFor()
}
const goTo = async (page: Page, ...texts: string[]) => {
  await page.goto('/')
  await page.getByRole('button', { name: '工作台' }).click()
  for (const text of texts) await tap(page, text)
}
/** From the point, where a form leaves one. */
const toPoints = async (page: Page) => {
  await top(page).getByRole('heading', { name: '巡更任务' }).waitFor()
  await back(page, '点位列表')
}
const confirm = (page: Page) => page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
const choose = async (page: Page, label: string, option: string) => {
  await tap(page, label)
  await page.getByRole('dialog').getByText(option, { exact: true }).click()
  await confirm(page)
}
const people = async (page: Page, label: string, ...names: string[]) => {
  await press(page, `选择${label}`)
  for (const name of names) await top(page).getByRole('checkbox', { name }).click()
  await press(page, '提交')
}

/** The scanner reads a picture of the album. */
const show = async (page: Page, picture: Buffer) => {
  const [album] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: '相册' }).click(),
  ])
  await album.setFiles({ name: '标签.png', mimeType: 'image/png', buffer: picture })
}
const scan = async (page: Page, picture: Buffer) => {
  await top(page).getByRole('button', { name: '扫一扫' }).click()
  await show(page, picture)
}
const checkIn = async (page: Page, items: number) => {
  await tap(page, '巡更打卡')
  await top(page).getByRole('radio', { name: '正常' }).first().click()
  for (let at = 0; at < items; at++)
    await top(page).getByRole('radiogroup').nth(at).getByRole('radio', { name: '正常' }).click()
  await tap(page, '日期')
  await confirm(page)
  await press(page, '提交')
}

/** Saved labels by the names of their points. */
const labels: Record<string, Buffer> = {}

test('a patrol is prepared: points with their labels, a route, a task', async () => {
  const me = await as(manager)
  await goTo(me, '巡检管理', '点位管理')
  for (const [name, items] of [
    ['天台', '护栏\n避雷针'],
    ['配电间', '电表'],
    ['后门', ''],
  ]) {
    await press(me, '添加点位')
    await press(me, '添加点位')
    await says(me, '请输入点位名称')
    await top(me).getByLabel('点位名称').fill(name)
    await top(me).getByLabel('检查事项').fill(items)
    await press(me, '添加点位')
    await row(me, name)
      .or(top(me).locator('.point-row', { hasText: name }))
      .waitFor()
  }
  const names = ['天台', '配电间', '后门']
  for (const name of names)
    await top(me)
      .getByRole('checkbox', { name: `选择${name}` })
      .click()
  me.on(
    'download',
    async file => (labels[file.suggestedFilename().replace('.png', '')] = readFileSync(await file.path())),
  )
  await press(me, '下载点位码(3)')
  await says(me, '保存相册成功')
  await expect.poll(() => Object.keys(labels).sort()).toEqual([...names].sort())

  await back(me, '巡检')
  await tap(me, '路线管理')
  await press(me, '添加路线')
  await top(me).getByLabel('路线名称').fill('夜间路线')
  await press(me, '添加路线')
  await says(me, '点位不能为空')
  await tap(me, '选择点位')
  for (const name of names) await me.getByRole('dialog').getByRole('checkbox', { name }).click()
  await me.getByRole('dialog').getByRole('button', { name: '关闭' }).click()
  await press(me, '添加路线')
  await row(me, '夜间路线').waitFor()

  await back(me, '巡检')
  await tap(me, '巡检任务')
  await press(me, '添加巡检')
  await top(me).getByLabel('任务名称').fill('夜巡')
  await top(me).getByLabel('巡更次数(次)').fill('3')
  await top(me).getByLabel('间隔时长').fill('0')
  for (const [label, option] of [
    ['打卡方式', '位置'],
    ['打卡类型', '自由'],
    ['线路选择', '夜间路线'],
  ])
    await choose(me, label, option)
  for (const label of ['开始日期', '结束日期']) {
    await tap(me, label)
    await confirm(me)
  }
  // Around the clock, whenever this runs.
  for (const label of ['开始时间', '结束时间']) {
    await tap(me, label)
    for (const at of [0, 1]) await turnWheel(me, at, '00')
    await confirm(me)
  }
  await people(me, '巡检人员', '周子昂')
  // A whole department is found by its name.
  await press(me, '选择巡检人员')
  await top(me).getByRole('searchbox').fill('品牌组')
  await top(me).getByRole('checkbox', { name: '何雨桐' }).waitFor()
  await expect.poll(() => top(me).getByRole('checkbox', { name: '周子昂' }).count()).toBe(0)
  await top(me).getByRole('checkbox', { name: '全选' }).click()
  await press(me, '提交')
  await press(me, '添加任务')
  await row(me, '夜巡').waitFor()
})

test('two walk it by its labels; what is reported reaches whom it is copied to', async () => {
  const [one, two, reader] = [await as(guard), await as(other), await as(colleague)]
  for (const page of [one, two]) await goTo(page, '巡检', '夜巡')
  await row(one, '天台').getByText('未打卡').waitFor()
  await scan(one, readFileSync('app/public/static/icon-192.png'))
  await says(one, '未识别到二维码')
  await one.getByRole('button', { name: '关闭' }).click()
  await scan(one, labels.天台)
  await tap(one, '巡更打卡')
  await press(one, '提交')
  await says(one, '巡检结果不能为空')
  await back(one, '巡更任务')
  await checkIn(one, 2)
  await says(one, '打卡成功')
  await toPoints(one)
  await row(one, '天台').getByText('已打卡').waitFor()

  await row(two, '配电间').click()
  await tap(two, '巡更打卡')
  await show(two, labels.天台)
  await says(two, '二维码和当前点位不匹配')
  await tap(two, '巡更打卡')
  await show(two, labels.配电间)
  await top(two).getByRole('heading', { name: '巡更打卡' }).waitFor()
  await back(two, '巡更任务')
  await toPoints(two)
  await scan(two, labels.配电间)
  await checkIn(two, 1)
  await says(two, '打卡成功')
  await toPoints(two)
  await row(two, '天台').getByText('周子昂').waitFor()
  await expect.poll(() => top(two).getByRole('button', { name: '汇报' }).count()).toBe(0)
  await scan(two, labels.后门)
  await checkIn(two, 0)
  await toPoints(two)
  await people(two, '抄送人员', '林晓雯')
  await press(two, '汇报')
  await says(two, '汇报成功')
  await row(two, '夜巡').getByText('已执行1次').waitFor()

  await goTo(reader, '巡检')
  await top(reader).getByRole('tab', { name: '抄送我的' }).click()
  await row(reader, '夜巡').click()
  await row(reader, '配电间').click()
  await top(reader).getByText('巡检人员信息').waitFor()
  await top(reader).getByText('何雨桐', { exact: true }).waitFor()
})

test('a fault keeps its point closed until its repairer has mended it', async () => {
  const [one, two] = [await as(guard), await as(other)]
  for (const page of [one, two]) await goTo(page, '巡检', '夜巡')
  await scan(one, labels.配电间)
  await tap(one, '故障报修')
  await top(one).getByRole('radio', { name: '异常' }).click()
  await press(one, '提交')
  await says(one, '维修负责人不能为空')
  await people(one, '故障负责人员', '何雨桐')
  await press(one, '提交')
  await says(one, '提交成功')
  await toPoints(one)
  await row(one, '配电间').getByText('异常').waitFor()
  await row(one, '配电间').click()
  await says(one, '等候何雨桐处理该点位异常')

  await goTo(two, '巡检', '夜巡')
  await row(two, '配电间').getByText('异常').waitFor()
  await row(two, '配电间').click()
  await says(two, '请前往维修管理处理异常')
  // Nobody waits until he looks at the list by himself.
  await two.goto('/')
  await tap(two, '系统消息')
  await tap(two, '配电间的故障等待您的处理')
  await tap(two, '查看详情')
  await top(two).getByRole('heading', { name: '故障报修' }).waitFor()
  await row(two, '配电间').click()
  await press(two, '维修登记')
  await press(two, '提交')
  await says(two, '作业工时不能为空')
  await top(two).getByLabel('作业工时').fill('2.5')
  await top(two).getByLabel('故障维修内容').fill('换了电表')
  const [photo] = await Promise.all([two.waitForEvent('filechooser'), press(two, '添加图片')])
  const whole = await sharp({
    create: {
      width: 4000,
      height: 3000,
      channels: 3,
      background: '#fff',
      noise: { type: 'gaussian', mean: 128, sigma: 30 },
    },
  })
    .jpeg()
    .toBuffer()
  const sending = two.waitForResponse(/attachment\/upload/)
  await photo.setFiles({ name: '电表.jpg', mimeType: 'image/jpeg', buffer: whole })
  const { data: sent } = await (await sending).json()
  expect(sent.size, 'photos don’t travel whole').toBeLessThan(whole.length / 2)
  await top(two).getByLabel('姓名').fill('何雨桐')
  await top(two).getByLabel('手机').fill('13800000004')
  await top(two).locator('.tile-state').waitFor({ state: 'detached' })
  await press(two, '提交')
  await top(two).getByRole('tab', { name: '历史维修列表' }).click()
  await row(two, '配电间').getByText('已维修').waitFor()

  // The row stands there as it was last seen until the office answers.
  await one.route(/inspect-tasks.*points/, late(1000))
  await goTo(one, '巡检', '夜巡')
  await row(one, '配电间').click()
  await top(one).getByText('请按照要求，仔细填写表单').waitFor()
})

test('on a first visit a patrol is prepared before the app has registered its worker by itself', async () => {
  const page = await as(guard, { worker: true })
  await page.addInitScript(() => {
    const wait = window.setTimeout
    // That comes after three seconds.
    window.setTimeout = ((work: () => void, ms?: number) =>
      ms === 3000 ? 0 : wait(work, ms)) as typeof window.setTimeout
  })
  await page.evaluate(async () => {
    for (const worker of await navigator.serviceWorker.getRegistrations()) await worker.unregister()
    for (const name of await caches.keys()) await caches.delete(name)
  })
  await page.reload()
  await page.getByRole('button', { name: '工作台' }).waitFor()
  expect(await page.evaluate(async () => (await navigator.serviceWorker.getRegistrations()).length)).toBe(0)
  await goTo(page, '巡检', '夜巡')
  await worksOffline(page)
})

test('in a cellar check-ins wait on the phone, and go out by themselves', async () => {
  const me = await as(guard, { worker: true, ahead: true })
  await goTo(me, '巡检', '夜巡')
  await row(me, '天台').waitFor()
  // All that the walk needs is there by then.
  await expect
    .poll(() =>
      me.evaluate(
        async () =>
          !!localStorage.getItem('office.colleagues') &&
          (await (await caches.open('app')).keys()).some(({ url }) => url.endsWith('.wasm')),
      ),
    )
    .toBe(true)
  await me.context().setOffline(true)
  await scan(me, labels.天台)
  await tap(me, '巡更打卡')
  const [photo] = await Promise.all([me.waitForEvent('filechooser'), press(me, '添加图片')])
  await photo.setFiles('app/public/static/icon-192.png')
  await press(me, '查看图片')
  await me.locator('.van-image-preview img').waitFor()
  await back(me, '巡更打卡')
  // A slip of the finger takes nothing along.
  await back(me, '巡更任务')
  await tap(me, '巡更打卡')
  await top(me).getByRole('button', { name: '查看图片' }).waitFor()
  await back(me, '巡更任务')
  await toPoints(me)
  for (const [name, items] of [
    ['天台', 2],
    ['配电间', 1],
    ['后门', 0],
  ] as const) {
    await scan(me, labels[name])
    await checkIn(me, items)
    await says(me, '已保存，联网后自动提交')
    await toPoints(me)
    await row(me, name).getByText('待上传').waitFor()
  }
  await expect.poll(() => top(me).getByRole('button', { name: '3条打卡待上传' }).isDisabled()).toBe(true)

  const context = me.context()
  await me.close()
  const again = await context.newPage()
  await goTo(again, '巡检', '夜巡')
  await row(again, '后门').getByText('待上传').waitFor()
  await context.setOffline(false)
  await press(again, '汇报')
  await says(again, '汇报成功')
})
