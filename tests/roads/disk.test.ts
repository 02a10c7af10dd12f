import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { wordPaper, wordPart } from '../papers'
import { askAs, lying, phones, says, top } from '../phone'

const { as } = phones({ kept: true })
const [owner, colleague, other] = ['13800000002', '13800000003', '13800000004']
const colleagueName = '周子昂'

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const tap = (page: Page, text: string) => top(page).getByText(text, { exact: true }).first().click()
const pick = async (page: Page, title: string, action: string) => {
  await press(page, title)
  await page.getByRole('menuitem', { name: action, exact: true }).click()
}
const isGone = (page: Page, text: string) => top(page).getByText(text, { exact: true }).waitFor({ state: 'detached' })

const goTo = async (page: Page, ...texts: string[]) => {
  await page.goto('/')
  await page.getByRole('button', { name: '工作台' }).click()
  for (const text of ['微盘', ...texts]) await tap(page, text)
}

interface File {
  name: string
  mimeType: string
  buffer: Buffer
}
const note = (name: string): File => ({
  name,
  mimeType: 'application/pdf',
  buffer: Buffer.from(
    '%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj 3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 400]>>endobj\ntrailer<</Root 1 0 R>>',
  ),
})
const picture = (name: string): File => ({
  name,
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  ),
})
const choose = async (page: Page, button: string, ...files: File[]) => {
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: button, exact: true }).last().click()
  await (await chooser).setFiles(files)
}
/** Brings a file into the folder that the page shows. */
const bring = async (page: Page, file: File) => {
  await pick(page, '上传', '上传文件')
  await press(page, '提交')
  await says(page, '请先上传文件')
  await choose(page, '上传文件', file)
  await top(page).getByText(file.name).waitFor()
  await top(page).getByText('%').waitFor({ state: 'detached' })
  await press(page, '提交')
  await top(page).getByLabel(`设置${file.name}`).waitFor()
}

test('a file of one’s own opens again without a network, and is shared until the share is closed', async () => {
  const [me, reader] = [await as(owner, { worker: true }), await as(colleague)]
  await goTo(me, '微盘空间', '我的空间')
  await pick(me, '上传', '新建文件夹')
  await press(me, '提交')
  await says(me, '名称不能为空')
  await top(me).getByLabel('文件夹名称').fill('巡演 & 合同')
  await press(me, '提交')
  await tap(me, '巡演 & 合同')
  await bring(me, note('方案.pdf'))
  await tap(me, '方案.pdf')
  await top(me).locator('canvas').waitFor()

  await goTo(me)
  await me.context().setOffline(true)
  await tap(me, '方案.pdf')
  await top(me).locator('canvas').waitFor()
  await me.context().setOffline(false)

  await goTo(me, '微盘空间', '我的空间', '巡演 & 合同')
  await pick(me, '设置方案.pdf', '转发')
  await top(me).getByRole('checkbox', { name: colleagueName }).click()
  await press(me, '提交')
  await goTo(reader, '分享我的')
  await tap(reader, '方案.pdf')
  await top(reader).locator('canvas').waitFor()

  await goTo(me, '我分享的')
  await tap(me, '方案.pdf')
  await top(me)
    .locator('.figures', { hasText: /1\s*已读\s*0\s*未读/ })
    .waitFor()
  await press(me, '关闭分享')
  await isGone(me, '方案.pdf')
  await goTo(reader, '分享我的')
  await top(reader).getByText('演出流程单.pdf').waitFor()
  await isGone(reader, '方案.pdf')
})

/** One whose styles would cover the whole app. */
const letter = (name: string): File => {
  const covering =
    '000} body::after, :host, p { content: &quot;&quot;; position: fixed !important; inset: 0 !important; z-index: 9999; background: red; height: 100vh'
  const style = `<w:style w:type="paragraph" w:styleId="a"><w:name w:val="a"/><w:rPr><w:color w:val="${covering}"/></w:rPr></w:style>`
  return {
    name,
    mimeType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    buffer: wordPaper('<w:p><w:pPr><w:pStyle w:val="a"/></w:pPr><w:r><w:t>演出通知</w:t></w:r></w:p>', {
      styles: ['styles.xml', wordPart('styles', style)],
    }),
  }
}

/** Before anything has come of the first tap. */
const tapTwice = (thing: Locator) => thing.evaluate((it: HTMLElement) => (it.click(), it.click()))
/** Two fingers draw the page so much larger. */
const zoom = async (page: Page, scaleFactor: number) => {
  const session = await page.context().newCDPSession(page)
  await session.send('Input.synthesizePinchGesture', { x: 60, y: 80, scaleFactor })
  await session.detach()
}

test('papers open under any name, a Word file keeps to its page, and nobody loses by the back key what has arrived', async () => {
  const me = await as(owner)
  await goTo(me, '微盘空间', '我的空间')
  await bring(me, note('会议纪要.pdf'))
  const fetched: string[] = []
  me.on('request', asked => void (asked.url().includes('/files/') && fetched.push(asked.url())))
  await tapTwice(top(me).getByText('会议纪要.pdf'))
  const width = () =>
    top(me)
      .locator('canvas')
      .evaluate(({ width }: HTMLCanvasElement) => width)
  await expect.poll(width).toBeGreaterThan(300)
  expect(fetched).toHaveLength(1)
  const plain = await width()
  await zoom(me, 3)
  await expect.poll(width).toBeGreaterThan(plain * 2)
  await zoom(me, 1 / 3)
  await expect.poll(width).toBe(plain)
  await me.goBack()
  await pick(me, '设置会议纪要.pdf', '重命名')
  await top(me).getByLabel('文件名称').fill('会议纪要2026.12.24')
  await press(me, '提交')
  await tap(me, '会议纪要2026.12.24')
  await top(me).locator('canvas').waitFor()
  await top(me).getByText('会议纪要2026.12.24.pdf').waitFor()
  await me.goBack()

  await bring(me, letter('通知.docx'))
  await tap(me, '通知.docx')
  await top(me).getByText('演出通知').waitFor()
  const covered = await me.evaluate(() => [
    getComputedStyle(document.body, '::after').content,
    document.elementFromPoint(195, 20)!.closest('.document-pages'),
  ])
  expect(covered).toEqual(['none', null])
  await top(me).getByRole('button', { name: '用其他应用打开' }).click({ trial: true })
  await me.goBack()

  await pick(me, '上传', '上传文件')
  await choose(me, '上传文件', note('2.1#厅预算.pdf'))
  await top(me).getByText('%').waitFor({ state: 'detached' })
  await me.reload()
  await top(me).getByText('2.1#厅预算.pdf').waitFor()
  await me.goBack()
  await me.getByRole('menuitem', { name: '继续提交' }).click()
  await top(me).getByLabel('设置2.1#厅预算.pdf').waitFor()
})

test('what the app can’t show goes on to other apps', async () => {
  const me = await as(owner)
  for (const [name, mimeType, way, button] of [
    ['素材.zip', 'application/zip', '上传文件', '上传文件'],
    ['合影.heic', 'image/heic', '上传照片', '添加图片'],
    ['彩排.mp4', 'video/mp4', '上传视频', '添加视频'],
  ]) {
    await goTo(me, '微盘空间', '我的空间')
    await pick(me, '上传', way)
    await choose(me, button, { name, mimeType, buffer: Buffer.from('PK') })
    await top(me).getByRole('button', { name: /^删除/ }).waitFor()
    await expect.poll(() => top(me).getByText('%').count()).toBe(0)
    if (name === '合影.heic') {
      await top(me).getByText('HEIC').click()
      await top(me).getByText('请用其他应用打开此文件').waitFor()
      await me.goBack()
    }
    await press(me, '提交')
    await top(me).getByLabel(`设置${name}`).waitFor()
    await tap(me, name)
    if (name === '素材.zip') await says(me, '暂不支持此类文件预览')
    if (name === '彩排.mp4') await press(me, '用其他应用打开')
    await top(me).getByText('请用其他应用打开此文件').waitFor()
    const saved = me.waitForEvent('download')
    await press(me, '用其他应用打开')
    expect((await saved).suggestedFilename()).toBe(name)
  }
})

test('a shared space and an album belong to their members, who remove only what is theirs', async () => {
  const [me, member] = [await as(owner), await as(other)]
  await goTo(me, '微盘空间', '创建共享空间')
  await top(me).getByLabel('空间名称').fill('舞美资料')
  await press(me, '提交')
  await press(me, '舞美资料的基本信息')
  await press(me, '添加成员')
  await top(me).getByRole('checkbox', { name: '何雨桐' }).click()
  await press(me, '提交')
  await top(me).getByText('2人').waitFor()
  await me.goBack()
  await tap(me, '舞美资料')
  await bring(me, note('灯位图.pdf'))

  await goTo(member, '微盘空间', '舞美资料')
  await bring(member, note('音响表.pdf'))
  await press(member, '设置灯位图.pdf')
  await member.getByRole('menuitem', { name: '转发' }).waitFor()
  await expect.poll(() => member.getByRole('menuitem', { name: '移除' }).count()).toBe(0)
  await member.getByRole('button', { name: '取消' }).click()
  await pick(member, '设置音响表.pdf', '移除')
  await member.getByRole('alertdialog').getByText('是否删除该文件？').waitFor()
  await member.getByRole('button', { name: '确定' }).click()
  await isGone(member, '音响表.pdf')
  await member.goBack()
  await press(member, '舞美资料的基本信息')
  await press(member, '退出空间')
  await isGone(member, '舞美资料')
  await me.goBack()
  await press(me, '舞美资料的基本信息')
  await press(me, '解散空间')
  await me.getByRole('alertdialog').getByText('空间内1个文件将无法恢复').waitFor()
  await me.getByRole('button', { name: '解散', exact: true }).click()
  await isGone(me, '舞美资料')

  await me.getByRole('tab', { name: '相册' }).click()
  await tap(me, '创建共享相册')
  await top(me).getByLabel('相册名称').fill('首演之夜')
  await press(me, '提交')
  await tap(me, '首演之夜')
  await press(me, '上传')
  await me.getByRole('button', { name: '保存' }).click()
  await says(me, '请先上传文件')
  await choose(me, '添加图片', picture('0.png'), picture('1.png'), picture('2.png'), picture('3.png'))
  await me.getByRole('dialog').locator('.tile-remove').nth(3).waitFor()
  await expect.poll(() => me.getByText('%').count()).toBe(0)
  await me.getByRole('dialog').locator('.tile-remove').first().click()
  await says(me, '删除成功')
  await expect.poll(() => me.getByText('%').count()).toBe(0)
  await me.reload()
  await me.getByRole('dialog').locator('.tile-remove').nth(2).waitFor()
  await me.goBack()
  await me.getByRole('menuitem', { name: '继续提交' }).click()
  await top(me)
    .getByText(/上传了3张图片/)
    .waitFor()
  await expect.poll(() => lying(me)).not.toMatch(/local:\/\/\d+\/\d.png/)
  await press(me, '选择图片')
  await press(me, '删除')
  await says(me, '请先选择需要删除的图片')
  await top(me).getByRole('checkbox').first().click()
  await press(me, '删除')
  await says(me, '删除成功')
  await top(me)
    .getByText(/上传了2张图片/)
    .waitFor()
  await tapTwice(top(me).getByRole('button', { name: /^查看/ }).first())
  await me.locator('.van-image-preview').waitFor()
  await me.goBack()
  await top(me).getByRole('checkbox').first().click()
  await me.goBack()
  await top(me).getByRole('button', { name: '选择图片' }).waitFor()
  await me.goBack()
  await tap(me, '首演之夜')

  // Gone while its details stood open.
  await press(me, '详情')
  await tap(me, '查看全部成员')
  const { data } = await askAs(me, 'GET', 'cloud/disk/list/member/me?diskType=2&pageSize=1&pageNumber=1')
  await askAs(me, 'DELETE', `cloud/disk/${data.records[0].id}`, {})
  await me.goBack()
  await says(me, '空间不存在或已解散')
  await top(me).getByText('创建共享相册').waitFor()
})
