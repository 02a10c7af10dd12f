import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openAbove, phones, says, top, turnWheel } from '../phone'

const { as } = phones()
const [manager, learner] = ['13800000001', '13800000003']
const learnerName = '周子昂'

const press = (page: Page, name: string | RegExp) => top(page).getByRole('button', { name, exact: true }).click()
const tap = (page: Page, text: string) => top(page).getByText(text, { exact: true }).first().click()
const sheet = (page: Page) => page.getByRole('dialog').last()
const shows = (page: Page, text: string) => top(page).getByText(text, { exact: true }).first().waitFor()
/** Presses and reads the answer. */
const answer = async (page: Page, button: string, text: string) => {
  await press(page, button)
  await says(page, text)
}
const goTo = async (page: Page, ...texts: string[]) => {
  await page.goto('/')
  await page.getByRole('button', { name: '工作台' }).click()
  for (const text of ['党建', ...texts]) await tap(page, text)
}

interface File {
  name: string
  mimeType: string
  buffer: Buffer
}
const cover: File = {
  name: '封面.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  ),
}
const paper: File = {
  name: '读本.pdf',
  mimeType: 'application/pdf',
  buffer: Buffer.from(
    '%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj 3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 400]>>endobj\ntrailer<</Root 1 0 R>>',
  ),
}
/** Like a phone's own recording, it doesn't tell its length. */
const record = async (page: Page, seconds: number): Promise<File> => {
  const bytes = await page.evaluate(async ms => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 36 })
    const drawing = canvas.getContext('2d')!
    const turns = setInterval(() => {
      drawing.fillStyle = `hsl(${performance.now() / 10} 70% 50%)`
      drawing.fillRect(0, 0, 64, 36)
    }, 40)
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' })
    const parts: Blob[] = []
    recorder.ondataavailable = ({ data }) => parts.push(data)
    recorder.start()
    await new Promise(resolve => setTimeout(resolve, ms))
    await new Promise(resolve => {
      recorder.onstop = resolve
      recorder.stop()
    })
    clearInterval(turns)
    return [...new Uint8Array(await new Blob(parts).arrayBuffer())]
  }, seconds * 1000)
  return { name: '影片.webm', mimeType: 'video/webm', buffer: Buffer.from(bytes) }
}
const attach = async (page: Page, button: string, file: File) => {
  const chooser = page.waitForEvent('filechooser')
  await press(page, button)
  await (await chooser).setFiles(file)
  await top(page).getByText('%').waitFor({ state: 'detached' })
}
const choose = async (page: Page, row: string, option: string) => {
  await press(page, new RegExp(`^${row}`))
  await sheet(page).getByText(option, { exact: true }).click()
  await sheet(page).getByRole('button', { name: '确定' }).click()
}

test('a course is built and published, learned through a cut network, and followed to its sheet', async () => {
  const [boss, pupil] = [await as(manager), await as(learner)]

  await goTo(boss, '课程管理', '学习资源')
  for (const [name, type, add, file] of [
    ['安全读本', '图文', '上传文件', paper],
    ['安全影片', '视频', '添加视频', await record(boss, 4)],
  ] as const) {
    await press(boss, '新增')
    await answer(boss, '保存', '资源名称不能为空')
    await top(boss).getByLabel('资源名称').fill(name)
    await choose(boss, '资源类型', type)
    await answer(boss, '保存', '资源封面不能为空')
    await attach(boss, '添加图片', cover)
    await answer(boss, '保存', '资源附件不能为空')
    await attach(boss, add, file)
    await press(boss, '保存')
    await top(boss)
      .getByRole('button', { name: new RegExp(name) })
      .waitFor()
  }

  await goTo(boss, '课程管理', '组建课程')
  await press(boss, '新增')
  await top(boss).getByLabel('课程名称').fill('安全第一课')
  await attach(boss, '添加图片', cover)
  await press(boss, '下一步')
  for (const [at, resource] of [
    ['1', '安全读本'],
    ['2', '安全影片'],
  ]) {
    await press(boss, '章节创建')
    await top(boss).getByLabel('课程章节序列').fill('1')
    await top(boss).getByLabel('课程小节序列').fill(at)
    await answer(boss, '保存', '课程资源不能为空')
    await top(boss)
      .getByRole('radio', { name: new RegExp(resource) })
      .click()
    await press(boss, '保存')
    await top(boss).getByText(`${resource} · `).waitFor()
  }
  await press(boss, '发布')
  await boss.getByText('之后不能修改，确认？').waitFor()
  await boss.getByRole('button', { name: '确定' }).click()
  const course = top(boss).getByRole('button', { name: /安全第一课/ })
  await expect.poll(() => course.innerText()).toMatch(/已发布\s*1\s*课程章节数\s*1\s*课程视频总数\s*1\s*课程图文总数/)
  await course.click()
  await answer(boss, '保存', '课程已发布不支持修改')

  await goTo(boss, '课程管理', '组织培训')
  await press(boss, '新增')
  await top(boss).getByLabel('培训名称').fill('安全月')
  await press(boss, /^课程选择/)
  await sheet(boss).getByRole('checkbox', { name: '安全第一课' }).click()
  await press(boss, /^开始时间/)
  await sheet(boss).getByRole('button', { name: '确定' }).click()
  await press(boss, /^结束时间/)
  await turnWheel(boss, 0, new Date().getFullYear() + 1)
  await sheet(boss).getByRole('button', { name: '确定' }).click()
  await press(boss, '选择培训人员')
  await top(boss).getByRole('checkbox', { name: learnerName }).click()
  await press(boss, '提交')
  await press(boss, '保存')
  await top(boss)
    .getByRole('button', { name: /^安全月 进行中/ })
    .waitFor()

  await goTo(pupil, '课程学习')
  await press(pupil, /^安全月/)
  await press(pupil, /^安全第一课/)
  await sheet(pupil)
    .getByRole('button', { name: /安全读本/ })
    .click()
  await top(pupil).locator('canvas').waitFor()
  await pupil.goBack()
  await pupil.route('**/*.webm', route => route.abort())
  await sheet(pupil)
    .getByRole('button', { name: /安全影片/ })
    .click()
  await shows(pupil, '当前正在播放 安全影片')
  await shows(pupil, '重新加载')
  await pupil.unroute('**/*.webm')
  // Out of the tunnel it begins by itself.
  await pupil.context().setOffline(true)
  await pupil.context().setOffline(false)
  const film = top(pupil).locator('video')
  // It has all come, and then the network goes.
  await expect.poll(() => film.evaluate(it => (it as HTMLVideoElement).currentTime)).toBeGreaterThan(1)
  await pupil.context().setOffline(true)
  await expect.poll(() => film.evaluate(it => (it as HTMLVideoElement).ended)).toBe(true)

  const progress = async (figures: string) => {
    await goTo(boss, '课程管理', '组织培训')
    await press(boss, '安全月的统计')
    await top(boss).getByText(learnerName).waitFor()
    return expect
      .poll(() => top(boss).locator('.learner-rows').innerText())
      .toBe(`${learnerName}\n舞台技术组\n${figures}`)
  }
  await progress('1\n1\n50%')
  await pupil.context().setOffline(false)
  const waiting = () => Object.keys(localStorage).filter(key => key.startsWith('device.outbox ')).length
  await expect.poll(() => pupil.evaluate(waiting)).toBe(0)
  await progress('2\n0\n100%')
  await press(boss, '导出')
  await top(boss).getByRole('cell', { name: learnerName }).waitFor()
  await top(boss).getByRole('cell', { name: '100%' }).waitFor()

  // Once it is over it still stands in its card, as the others do.
  await boss.route('**/trainings/admin?*', async route => {
    const response = await route.fetch()
    const reply = await response.json()
    await route.fulfill({
      response,
      json: {
        ...reply,
        data: { ...reply.data, records: reply.data.records.map((it: object) => ({ ...it, status: 2 })) },
      },
    })
  })
  await goTo(boss, '课程管理', '组织培训')
  const mark = top(boss).getByText('已结束').first()
  await mark.waitFor({ state: 'attached' })
  expect((await mark.boundingBox())!.height).toBeLessThan(40)
})

test('a large document that breaks off goes on with the missing piece', async () => {
  const me = await as(learner)
  const [start, end] = paper.buffer.toString().split('trailer')
  const bytes = `${start}%${'-'.repeat(5_000_000)}\ntrailer${end}`
  const file = await me.evaluate(async bytes => {
    const form = new FormData()
    form.append('bizCode', '10501')
    form.append('organizationId', localStorage.getItem('office.OrganizingId')!)
    form.append('file', new File([bytes], '读本.pdf'))
    const headers = { authorization: `Bearer ${JSON.parse(localStorage.getItem('office.token')!)}` }
    const { data, msg } = await (
      await fetch('/api/v1/attachment/upload', { method: 'POST', headers, body: form })
    ).json()
    if (!data) throw new Error(msg)
    return data
  }, bytes)
  const asked: (string | undefined)[] = []
  await me.route('**/files/**/*.pdf', route => {
    asked.push(route.request().headers().range)
    return asked.length === 2 ? route.abort() : route.continue()
  })
  await openAbove(me, '/subpkg1/pages/previewFile/downLoadFile', { data: file })
  await press(me, '下载')
  await top(me).locator('canvas').waitFor()
  const rest = 'bytes=4194304-8388607'
  expect(asked).toEqual(['bytes=0-4194303', rest, rest])
})
