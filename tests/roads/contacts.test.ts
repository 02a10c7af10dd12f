import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { askAs, logIn, lying, openAbove, phones, says, smsCode, top } from '../phone'

const { phone, as } = phones()
const [manager, invited] = ['13800000001', '13900000014']
const newMobile = '13700000001'

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
/** The notice of having been let in. */
const welcome = (page: Page) => top(page).locator('.notice', { hasText: '您已加入' }).first()

test('a new colleague proves their name, joins and starts to chat', async () => {
  const me = await phone()
  await me.goto('/')
  await me.getByPlaceholder('请输入手机号').fill(newMobile)
  await me.getByRole('button', { name: '获取验证码' }).click()
  await me.getByPlaceholder('验证码').fill(await smsCode(newMobile))
  await me.getByLabel('若勾选即为同意').check()
  await me.getByRole('button', { name: '登录', exact: true }).click()
  await me.getByText('暂未加入任何组织机构').waitFor()

  await me.getByText('实名认证').click()
  await top(me).getByPlaceholder('请输入姓名').fill('沈小满')
  await top(me).getByPlaceholder('请输入身份证').fill('110101199003078515')
  await top(me).getByText('要加入的组织机构').click()
  await me.getByRole('dialog').getByText('海澜演艺有限公司').click()
  await me.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  const picture = { name: 'card.png', mimeType: 'image/png', buffer: await me.screenshot() }
  const sides = ['身份证正面照', '身份证反面照']
  const isThere = (side: string) =>
    top(me)
      .getByRole('button', { name: `删除${side}` })
      .waitFor()
  const choose = async () => {
    for (const side of sides) {
      const [chooser] = await Promise.all([me.waitForEvent('filechooser'), press(me, side)])
      await chooser.setFiles(picture)
      await isThere(side)
    }
  }
  const send = async () => {
    await top(me).getByLabel('若勾选即为同意').check()
    await press(me, '确认并提交')
    await says(me, '提交成功')
  }
  await choose()
  await me.goBack()
  await me.getByRole('menuitem', { name: '继续填写' }).click()
  // The phone has ended the browser behind its camera.
  await me.reload()
  for (const side of sides) await isThere(side)
  await send()
  // Nothing of it is left on the phone.
  await expect.poll(() => lying(me)).not.toMatch(/110101199003078515|data:image/)

  const boss = await as(manager)
  await boss.goto('/subpkgRoomClient/pages/managerIdcard/IdcardList')
  await top(boss).getByText('沈小满').click()
  await press(boss, '驳回')
  const reason = boss.getByRole('dialog').filter({ hasText: '驳回原因' })
  await reason.getByRole('button', { name: '驳回' }).click()
  await says(boss, '请输入驳回原因！')
  await reason.getByRole('button', { name: '取消' }).click()
  await says(boss, '已取消驳回！')
  await press(boss, '驳回')
  await reason.getByRole('textbox').fill('照片模糊')
  await reason.getByRole('button', { name: '驳回' }).click()
  await says(boss, '认证已驳回！')

  // What was typed stands there: new photos are enough.
  await openAbove(me, '/subpkg/pages/uploadCard/uploadCard', {})
  await top(me).getByText('上次提交的认证未通过：照片模糊').waitFor()
  await choose()
  await send()
  await boss.goto('/subpkgRoomClient/pages/managerIdcard/IdcardList')
  await top(boss).getByText('沈小满').click()
  await press(boss, '同意')
  await says(boss, '认证已通过！')
  await boss.goto('/pages/my/my')

  await me.goto('/pages/my/my')
  await me.getByText('已实名').waitFor()
  await me.getByText('实名认证').click()
  await press(me, '申请加入海澜演艺有限公司')
  await top(me).getByRole('button', { name: '海澜演艺有限公司', pressed: true }).waitFor()
  await press(me, '提交申请')
  await says(me, '提交成功，请等待管理员审核')
  // Refused by mistake while they wait there.
  await top(me).getByText('已申请加入海澜演艺有限公司，等待审核').waitFor()
  await boss.goto('/subpkgRoomClient/pages/managerOrganize/OrganizeList')
  await top(boss).getByText('沈小满').waitFor()
  await press(boss, '更多')
  await boss.getByRole('menuitem', { name: '驳回' }).click()
  await says(boss, '驳回成功!')
  await press(me, '申请加入海澜演艺有限公司')
  await press(me, '提交申请')
  await says(me, '提交成功，请等待管理员审核')
  // The app is closed while somebody decides.
  await me.goto('/app.webmanifest')

  await boss.goto('/subpkgRoomClient/pages/managerOrganize/OrganizeList')
  await top(boss).getByText('沈小满').waitFor()
  await press(boss, '更多')
  await boss.getByRole('menuitem', { name: '同意' }).click()
  await boss
    .getByRole('alertdialog')
    .filter({ hasText: '同意沈小满加入' })
    .getByRole('button', { name: '同意' })
    .click()
  await says(boss, '同意成功!')

  await me.goto('/')
  await expect.poll(() => me.evaluate(() => localStorage.getItem('office.OrganizingId'))).toBeTruthy()
  await me.waitForTimeout(1500)
  expect(me.url(), 'not sent away as somebody without a company').toContain('/pages/index/index')
  await me.getByText('系统消息').click()
  await top(me).getByText('您已加入').click()
  await welcome(me).getByText('已读').waitFor()
  await expect.poll(() => welcome(me).getByRole('button').count(), { message: 'they are there already' }).toBe(0)
  await me.goto('/')
  await me.getByRole('button', { name: '个人中心' }).click()
  await top(me).getByText('海澜演艺有限公司').waitFor()
  await me.getByRole('button', { name: '通讯录' }).click()
  await top(me).getByPlaceholder('搜索').fill('彭思远')
  await me.keyboard.press('Enter')
  await top(me)
    .getByRole('button', { name: /^彭思远/ })
    .click()
  await press(me, '发消息')
  await top(me).getByRole('textbox', { name: '消息' }).fill('您好，我是新同事')
  await press(me, '发送')
  await top(me).getByText('未读').waitFor()

  // It was somebody else of that name.
  await boss.goto('/subpkgRoomClient/pages/managerOrganize/OrganizeList')
  await top(boss).getByRole('tab', { name: '已通过' }).click()
  await top(boss).locator('.audit-row', { hasText: '沈小满' }).getByRole('button', { name: '更多' }).click()
  await boss.getByRole('menuitem', { name: '驳回' }).click()
  await boss.getByRole('alertdialog').filter({ hasText: '驳回沈小满' }).getByRole('button', { name: '驳回' }).click()
  await says(boss, '驳回成功!')
  await me.getByText('您已离职请重新登录').waitFor()
})

test('a department invites somebody, who finds themselves there after their yes', async () => {
  const [boss, guest] = [await as(manager), await as(invited)]
  await boss.getByRole('button', { name: '工作台' }).click()
  await boss.getByText('职能分配').waitFor()
  await boss.getByRole('button', { name: '通讯录' }).click()
  await press(boss, '人力资源部')
  await top(boss).getByText('邀请成员').click()
  await press(boss, '确认邀请')
  await says(boss, '邀请成员不能为空！')
  await press(boss, '选择邀请成员')
  await press(boss, '市场营销部')
  await top(boss).getByRole('checkbox', { name: '选择彭思远' }).click()
  await press(boss, '确认选择')
  await top(boss).getByText('彭思远').waitFor()
  await press(boss, '确认邀请')
  await says(boss, '邀请发送成功！')
  // The page leaves by itself: nothing else may open meanwhile.
  await top(boss).getByText('设置本部门负责人').waitFor()

  await guest.getByText('系统消息').click()
  await top(guest).locator('.category-row').first().click()
  await press(guest, '同意')
  await says(guest, '已同意！')

  // Who has invited them still has the department before them.
  await top(boss).getByText('设置本部门负责人').click()
  await top(boss).getByText('确认设为负责人').waitFor()
  await boss.goBack()
  await top(boss).getByText('彭思远').waitFor()
  await boss.goto('/pages/addressList/addressList')
  await press(boss, '市场营销部')
  await top(boss).getByText('品牌组').waitFor()
  await expect.poll(() => top(boss).getByText('彭思远').count()).toBe(0)
  await press(boss, '删除本部门')
  await boss.getByRole('alertdialog').getByText('下属2个部门一并删除，共4人。').waitFor()
  await boss.getByRole('button', { name: '取消' }).click()
  await says(boss, '取消删除！')
})

test('who is given a function finds its entry at once', async () => {
  const [boss, keeper] = [await as(manager), await as('13900000013')]
  await keeper.getByRole('button', { name: '工作台' }).click()
  await top(keeper).getByText('物品核销').waitFor()
  await expect.poll(() => top(keeper).getByText('物品管理').count()).toBe(0)
  await boss.getByRole('button', { name: '工作台' }).click()
  await top(boss).getByText('职能分配').click()
  await press(boss, '选择分配对象')
  await says(boss, '请先选择需要分配的职能!')
  await top(boss).getByText('选择职能').click()
  await boss.getByRole('radio', { name: '物品管理员' }).click()
  await boss.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(boss).getByText('陈立远').waitFor()
  // Whoever stood here before would lose the function, were they forgotten.
  await boss.reload()
  await top(boss).getByText('陈立远').waitFor()
  await press(boss, '选择分配对象')
  await boss.reload()
  await top(boss)
    .getByRole('checkbox', { name: /冯海燕/ })
    .click()
  await press(boss, '确认选择')
  await press(boss, '确认分配')
  await says(boss, '分配成功!')
  await keeper.getByRole('button', { name: '消息' }).click()
  await keeper.getByRole('button', { name: '工作台' }).click()
  await top(keeper).getByText('物品管理').waitFor()
})

test('after a change of company the address book is the new one, without the last search', async () => {
  const me = await phone()
  await logIn(me, '13800000005')
  await press(me, '海澜演艺有限公司')
  await press(me, '确认选择')
  await me.getByRole('button', { name: '通讯录' }).click()
  await top(me).getByPlaceholder('搜索').fill('周子昂')
  await me.keyboard.press('Enter')
  await top(me).getByText('周子昂').waitFor()

  await me.getByRole('button', { name: '个人中心' }).click()
  await top(me).getByText('组织机构切换').click()
  await press(me, '海澜文旅有限公司')
  await press(me, '确认选择')
  await says(me, '切换成功')
  await me.getByRole('button', { name: '通讯录' }).click()
  await top(me).getByText('景区运营部').waitFor()
  await expect.poll(() => top(me).getByPlaceholder('搜索').inputValue()).toBe('')
})

test('who is let into a second company goes there from the notice, and still has the list before them', async () => {
  const [me, boss] = [await as('13800000003'), await as('13900000022')]
  const { data: found } = await askAs(me, 'GET', 'organization/list?name=海澜文旅有限公司&unlisted=1')
  await askAs(me, 'POST', `organization/join?organizationId=${found.records[0].id}`, {})
  const { data: asked } = await askAs(boss, 'GET', 'organization/join/list?status=0')
  await askAs(boss, 'PUT', `organization/join/${asked.records[0].organizationUserId}/audit:pass`, {})
  await openAbove(me, '/subpkg2/pages/notify/notifyList', { typeCode: 'NOTICE' })
  await welcome(me).getByRole('button', { name: '已读' }).click()
  await me.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  await says(me, '切换成功')
  await welcome(me).getByText('已读').waitFor()
  await expect.poll(() => welcome(me).getByRole('button').count()).toBe(0)
  await me.goBack()
  await top(me).getByText('系统消息').waitFor()
})

test('who stands in the company where nobody asks them to clock is led to the other, and reads of which one a page tells', async () => {
  const me = await phone()
  await logIn(me, '13800000005')
  await press(me, '海澜演艺有限公司')
  await press(me, '确认选择')
  const barOf = () => top(me).locator('.page-bar').innerText()
  for (const tab of ['工作台', '通讯录']) {
    await me.getByRole('button', { name: tab }).click()
    await expect.poll(barOf).toContain('海澜演艺有限公司')
  }
  await openAbove(me, '/subpkgRoomClient/pages/customerContact/myclient', {})
  await top(me).getByText('当前组织机构：海澜演艺有限公司').waitFor()

  await openAbove(me, '/subpkg1/pages/clockIn/clockIn', {})
  await top(me).getByText('您的打卡规则在海澜文旅有限公司').waitFor()
  await press(me, '切换组织机构')
  await says(me, '切换成功')
  // On a public holiday there is nothing to clock.
  const isFree = top(me).getByText('今天好好休息无需打卡哟~')
  await top(me).locator('.clock-range').getByText('海澜文旅有限公司').or(isFree).waitFor()
})

test('below the figures of one company stands no other name', async () => {
  const me = await phone()
  await logIn(me, '13900000001')
  await press(me, '海澜文化集团')
  await press(me, '确认选择')
  await says(me, '选择成功')
  await me.getByRole('button', { name: '工作台' }).click()
  await top(me).getByText('数据中心', { exact: true }).click()
  await top(me).getByText('组织机构', { exact: true }).click()
  await me.getByRole('radio', { name: '海澜文旅有限公司' }).click()
  await me.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(me).getByRole('button').filter({ hasText: '海澜文旅有限公司' }).waitFor()
  await top(me).getByText('本周暂无演出汇报').waitFor()
  await expect.poll(() => top(me).innerText()).not.toContain('海澜文化集团')
})

test('a picker keeps its own ticks: a second one, above it or in another window, changes nobody else’s', async () => {
  const boss = await as(manager)
  const ticked = (page: Page) => top(page).getByRole('checkbox', { checked: true })
  const asked = { title: '市场营销部', id: 1 }
  await openAbove(boss, '/subpkgRoomClient/pages/RoleAllocation/RoleAllocation', {})
  await top(boss).getByText('选择职能').click()
  await boss.getByRole('radio', { name: '物品管理员' }).click()
  await boss.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await press(boss, '选择分配对象')
  await ticked(boss).first().waitFor()
  const holders = await ticked(boss).count()
  await top(boss)
    .getByRole('checkbox', { name: /彭思远/ })
    .click()

  const second = await boss.context().newPage()
  await second.goto('/')
  await second.getByRole('button', { name: '工作台' }).waitFor()
  for (const page of [second, boss]) {
    await page.bringToFront()
    await openAbove(page, '/subpkg/pages/addressBook/setRespon', asked)
    await press(page, '选择成员')
    const person = top(page).getByRole('checkbox', { name: /何雨桐/ })
    // On a busy machine the list may move under the press.
    const tickAgain = async () => {
      const count = await ticked(page).count()
      if (!count) await person.click()
      return count
    }
    await expect.poll(tickAgain, { interval: 1000 }).toBe(1)
  }
  await press(boss, '确认选择')
  await top(boss).getByText('何雨桐').waitFor()
  await boss.goBack()
  await expect.poll(() => ticked(boss).count()).toBe(holders + 1)
  await boss.reload()
  await expect.poll(() => ticked(boss).count()).toBe(holders + 1)
  await press(boss, '确认选择')
  await top(boss).getByText('彭思远').waitFor()
  await expect.poll(() => top(boss).getByText('何雨桐').count()).toBe(0)
  await press(second, '确认选择')
  await top(second).getByText('何雨桐').waitFor()
})

test('what is typed for one company never arrives in the other, though a second window has just gone there', async () => {
  const me = await phone()
  await logIn(me, '13800000005')
  await press(me, '海澜演艺有限公司')
  await press(me, '确认选择')
  await me.getByRole('button', { name: '工作台' }).waitFor()
  await openAbove(me, '/subpkgRoomClient/pages/customerContact/addclient', {})
  await top(me).getByLabel('姓名').fill('沈灯光')
  await top(me).getByLabel('联系方式').fill('13588001122')
  const sent: string[] = []
  me.on('request', request => request.url().includes('custom/own/add') && sent.push(request.url()))
  await me.evaluate(() =>
    addEventListener('storage', ({ key, newValue }) => {
      const buttons = [...document.querySelectorAll<HTMLElement>('button')]
      if (key !== 'office.OrganizingId' || !newValue) return
      buttons.find(({ innerText }) => innerText === '确认添加')!.click()
      document.title = 'pressed'
    }),
  )

  const second = await me.context().newPage()
  await second.goto('/')
  await second.getByRole('button', { name: '个人中心' }).click()
  await top(second).getByText('组织机构切换').click()
  await press(second, '海澜文旅有限公司')
  await press(second, '确认选择')
  await says(second, '切换成功')
  await expect.poll(() => second.url()).toContain('/pages/index/index')
  await expect.poll(() => me.title()).toBe('pressed')
  await expect.poll(() => me.title(), { message: 'it begins anew' }).not.toBe('pressed')
  await top(me).getByText('系统消息').waitFor()
  expect(sent).toEqual([])
})
