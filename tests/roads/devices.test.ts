import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { askAs, phones, says, top, wipesAlarms } from '../phone'

const { as } = phones({ kept: true })
const path = '/pages/EquipmentIntegration/'
const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const fill = (page: Page, label: string, value: string) => top(page).getByLabel(label, { exact: true }).fill(value)
const hints = async (page: Page) => (await top(page).locator('.refused small').allInnerTexts()).map(text => text.trim())
const pick = async (page: Page, row: string | RegExp, option: string) => {
  await top(page).getByRole('button', { name: row }).click()
  await page.getByRole('dialog').last().getByText(option, { exact: true }).click()
  await page.getByRole('dialog').last().getByRole('button', { name: '确定' }).click()
}

test('a device is registered, put into a new area, looked back on, and taken out again', async () => {
  const me = await as('13800000001')
  await me.goto(`${path}LayOut`)
  await press(me, '保存')
  await expect.poll(() => hints(me)).toHaveLength(9)
  await fill(me, '设备名称', '冷库温度')
  await expect.poll(() => hints(me)).toHaveLength(8)
  await pick(me, '协议类型', 'haikang')
  await top(me).getByText('摄像头', { exact: true }).waitFor()
  await expect.poll(() => hints(me)).toEqual([])
  await pick(me, '协议类型', 'mqtt')
  await pick(me, '设备类型', '温控')
  for (const [label, value] of Object.entries({
    设备编号: 'L-1',
    客户端Id: 'cold',
    订阅主题: 'cold/hear',
    发布主题: 'cold/say',
    设备地址IP: '192.0.2.77',
    负责人名称: '周子昂',
    负责人电话: '13800000003',
    安装地址: '后台冷库',
  }))
    await fill(me, label, value)
  await press(me, '保存')
  await says(me, '添加设备成功！')
  await expect.poll(() => top(me).getByLabel('设备名称', { exact: true }).inputValue()).toBe('')
  await top(me).getByRole('button', { name: '设备类型' }).getByText('温控').waitFor()

  await top(me).getByRole('tab', { name: '布防设备' }).click()
  await press(me, '新增区域')
  await fill(me, '区域名称', '后台')
  await fill(me, '区域坐标(X)', '0')
  await press(me, '保存')
  await expect.poll(() => hints(me)).toEqual(['区域坐标(Y)不能为空！', '区域坐标(Z)不能为空！'])
  await fill(me, '区域坐标(Y)', '0')
  await fill(me, '区域坐标(Z)', '0')
  await press(me, '保存')
  await me.getByText('区域新增后不能修改或删除').waitFor()
  await me.getByRole('button', { name: '确定' }).click()
  await says(me, '新增区域成功！')
  await press(me, '后台的设备列表')
  await press(me, '添加设备')
  await top(me).getByText('请选择').click()
  for (const name of ['冷库温度', '总配电柜']) await me.getByRole('dialog').getByRole('checkbox', { name }).click()
  await me.getByRole('button', { name: '确定' }).click()
  await press(me, '保存')
  await says(me, '添加设备成功！')
  await top(me).getByText('后台冷库').waitFor()

  await top(me).getByRole('tab', { name: '统计记录' }).click()
  await pick(me, '选择数据：A相电压', '电网频率')
  const chart = top(me).locator('.card', { hasText: '总配电柜' })
  await chart.getByRole('tab', { name: '近一年' }).click()
  // Its first hour may have nothing yet.
  await expect
    .poll(() => chart.getByRole('img').getAttribute('aria-label'))
    .toMatch(/^电网频率：(\d{4}-\d\d [\d.]+，){11,12}\d{4}-\d\d ([\d.]+|-)$/)

  await top(me).getByRole('tab', { name: '布防设备' }).click()
  await press(me, '移除设备')
  await says(me, '请至少选择一个需要移除的设备！')
  await top(me).getByRole('checkbox', { name: '选择冷库温度' }).click()
  await press(me, '移除设备（1）')
  await says(me, '移除设备成功！')
  await top(me).getByText('冷库温度').waitFor({ state: 'detached' })
  await top(me).getByText('总配电柜').waitFor()
})

test('a limit raises an alarm, which the device remembers', async () => {
  const me = await as('13800000001')
  await wipesAlarms(me)
  const device = await me.evaluate(async () => {
    const reply = await fetch('/api/v1/device/screen/list?deviceTypes=9', {
      headers: { Authorization: `Bearer ${JSON.parse(localStorage.getItem('office.token')!)}` },
    })
    return ((await reply.json()) as { data: { 9: { deviceId: number; deviceName: string }[] } }).data[9][0]
  })
  const open = (page: string, data: object) =>
    me.goto(`${path}${page}?data=${encodeURIComponent(JSON.stringify(data))}`)
  await open('AddRule', device)
  await fill(me, '规则名称', '')
  await press(me, '保存')
  await says(me, '规则名称不能为空！')
  await fill(me, '规则名称', '低水位')
  await fill(me, '水位上限值', '2')
  await fill(me, '水位下限值', '3')
  await press(me, '保存')
  await says(me, '下限值不能高于上限值')
  // 0 is a limit like others, and goes like others.
  for (const [before, limit] of [
    ['3', '0'],
    ['0', ''],
  ]) {
    await expect.poll(() => top(me).getByLabel('水位下限值', { exact: true }).inputValue()).toBe(before)
    await fill(me, '水位下限值', limit)
    await press(me, '保存')
    await says(me, '保存成功')
    // The form closes by itself.
    await expect.poll(() => top(me).getAttribute('data-route')).toBe('/pages/index/index')
    await open('AddRule', device)
  }
  await expect.poll(() => top(me).getByLabel('水位上限值', { exact: true }).inputValue()).toBe('2')
  await expect.poll(() => top(me).getByLabel('水位下限值', { exact: true }).inputValue()).toBe('')

  await open('plantdetail', { deviceType: 9, basicDataJSON: device })
  await top(me)
    .getByText(/^\d+(\.\d+)?CM$/)
    .first()
    .waitFor()
  await expect
    .poll(async () => {
      await top(me).getByRole('tab', { name: '历史记录' }).click()
      await top(me).getByRole('tab', { name: '报警记录' }).click()
      await top(me)
        .getByText(/大于水位值-报警|暂无报警记录/)
        .first()
        .waitFor()
      return top(me).getByText('大于水位值-报警').count()
    })
    .toBe(1)
  await top(me).getByText('未处理').waitFor()
})

test('what is changed shows at once in the list below', async () => {
  const me = await as('13800000001')
  await me.goto(`${path}sameTypeList?sameTypeList=${encodeURIComponent(JSON.stringify({ name: '监控', value: 6 }))}`)
  await press(me, '管理后台摄像头')
  await me.getByRole('button', { name: '修改' }).click()
  await fill(me, '设备名称', '')
  await press(me, '保存')
  await expect.poll(() => hints(me)).toEqual(['设备名称不能为空！'])
  await fill(me, '设备名称', '侧门摄像头')
  await press(me, '保存')
  await says(me, '修改成功')
  await top(me).getByText('侧门摄像头', { exact: true }).click()
  await top(me).locator('video').waitFor({ state: 'attached' })
})

test('of a hundred sensors also those far below are found, in line with the others', async () => {
  const me = await as('13800000001')
  for (let at = 1; at <= 100; at++) {
    const number = `S-${at}`
    const added = await askAs(me, 'POST', 'device', {
      ...{ agreementType: 1, deviceType: 4, name: `机房传感器${at}`, number, clientId: number },
      ...{ subTopic: `hear/${number}`, pubTopic: `say/${number}`, addressIP: '192.0.2.1', mountAddress: '机房' },
      ...{ directorName: '周子昂', directorPhone: '13800000003', isHaveRule: 0, revertType: 0, orderNo: 100 + at },
    })
    expect(added).toMatchObject({ code: 0 })
  }
  await me.goto(`${path}index?data=${encodeURIComponent(JSON.stringify({ name: '智慧温控' }))}`)
  const last = top(me).getByRole('row', { name: '机房传感器100' })
  await last.waitFor()
  await expect.poll(() => top(me).getByRole('row').count()).toBeGreaterThan(100)
  await last.scrollIntoViewIfNeeded()
  const edges = (row: typeof last) =>
    row.locator('th, td').evaluateAll(cells => cells.map(cell => Math.round(cell.getBoundingClientRect().left)))
  await expect.poll(() => edges(last)).toEqual(await edges(top(me).getByRole('row').first()))
})
