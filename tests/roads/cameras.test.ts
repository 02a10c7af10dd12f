import { spawnSync } from 'node:child_process'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { phones, says, top } from '../phone'

const { as } = phones()
const hasTool = !spawnSync('ffmpeg', ['-version']).error

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const tip = (page: Page) => top(page).getByRole('status')
/** What is pressed brings another film: the picture moves, and nothing is said over it. Answers what of it was asked for. */
const plays = async (page: Page, act: () => Promise<unknown>) => {
  const asked = page.waitForRequest(/\/device\/camera\//)
  await act()
  const url = new URL((await asked).url())
  await tip(page).waitFor({ state: 'detached' })
  const frames = () =>
    top(page)
      .locator('video')
      .evaluate(video => (video as HTMLVideoElement).getVideoPlaybackQuality().totalVideoFrames)
  const before = await frames()
  await expect.poll(frames).toBeGreaterThan(before + 5)
  return url.searchParams.get('from')
}
/** For six seconds from now on. */
const showBars = async (page: Page) => {
  const tap = () =>
    top(page)
      .locator('.camera-view')
      .tap({ position: { x: 200, y: 100 } })
  while (await top(page).getByLabel('播放进度').isVisible()) await tap()
  await tap()
}
const pick = async (page: Page, name: string, year: number) => {
  await press(page, name)
  await page.getByRole('dialog').getByText(`${year}年`, { exact: true }).click()
  await page.getByRole('button', { name: '确定' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

test('a camera shows what is there now, then what was recorded', async () => {
  const me = await as('13800000001')
  await me.getByRole('button', { name: '工作台' }).click()
  await top(me).getByText('智慧监控', { exact: true }).click()
  const open = () => press(me, '查看正门摄像头')
  if (!hasTool) {
    await open()
    return tip(me).getByText('服务器未安装视频组件（ffmpeg），请联系管理员').waitFor()
  }
  expect(await plays(me, open)).toBe(null)

  await press(me, '搜索')
  await says(me, '请选择开始时间！')
  const year = new Date().getFullYear()
  await pick(me, '开始时间', year - 1)
  await press(me, '搜索')
  await says(me, '请选择结束时间！')
  await pick(me, '结束时间', year)
  const from = await plays(me, () => press(me, '搜索'))
  expect(from).toMatch(new RegExp(`^${year - 1}-\\d\\d-\\d\\d \\d\\d:\\d\\d:00$`))

  await showBars(me)
  const slider = (await top(me).getByLabel('播放进度').boundingBox())!
  const middle = await plays(me, () => me.touchscreen.tap(slider.x + slider.width / 2, slider.y + slider.height / 2))
  expect((Date.parse(middle!) - Date.parse(from!)) / (365 * 86_400_000)).toBeCloseTo(0.5, 1)
  await showBars(me)
  await press(me, '停止')
  const again = await plays(me, () => press(me, '播放'))
  expect(Date.parse(again!)).toBeGreaterThanOrEqual(Date.parse(middle!))

  await press(me, '静音')
  await expect
    .poll(() =>
      top(me)
        .locator('video')
        .evaluate(video => [(video as HTMLVideoElement).paused, (video as HTMLVideoElement).muted]),
    )
    .toEqual([true, true])
  await showBars(me)
  await press(me, '返回')
  await top(me).getByRole('button', { name: '查看正门摄像头' }).waitFor()
})
