import { expect, test } from 'vitest'
import { loginTicket } from '~/model/rules/loginCodes'
import { chatWith, field, say } from '../chatting'
import { alerts, askAs, faultsTold, logIn, lying, onPurpose, phones, says, smsCode, top } from '../phone'

const { phone, as } = phones()

test('somebody logs in with a code from their phone, and stays logged in after a restart', async () => {
  let page = await phone({ consent: false })
  await page.goto('/')
  await page.getByRole('button', { name: '同意' }).click()
  await page.getByPlaceholder('请输入手机号').fill('13900000015')
  await page.getByRole('button', { name: '获取验证码' }).click()
  await page.getByText(/17\ds/).waitFor()
  // They had mistyped it.
  await page.getByPlaceholder('请输入手机号').fill('+86 139 0000 0005')
  await page.getByRole('button', { name: '重新获取' }).click()
  await page.getByText(/17\ds/).waitFor()
  // The phone has ended the app while the SMS was read: from the home screen its tab never comes back.
  const next = await page.context().newPage()
  await page.close()
  page = next
  await page.goto('/')
  await page.getByText(/1[67]\ds/).waitFor()
  await page.getByPlaceholder('验证码').fill(await smsCode('13900000005'))
  await page.getByLabel('若勾选即为同意').check()
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.getByText('系统消息').waitFor()
  await page.reload()
  await page.getByText('系统消息').waitFor()
})

test('a code with letters is typed on a keyboard that has them', async () => {
  const page = await phone()
  await page.route('**/sms/ticket*', async route => {
    const reply = await (await route.fetch()).json()
    await route.fulfill({ json: { ...reply, data: loginTicket(reply.data, true) } })
  })
  await page.goto('/')
  const keyboard = () => page.getByPlaceholder('验证码').getAttribute('inputmode')
  expect(await keyboard()).toBe('numeric')
  await page.getByPlaceholder('请输入手机号').fill('13900000010')
  await page.getByRole('button', { name: '获取验证码' }).click()
  await expect.poll(keyboard).toBe('email')
  await page.reload()
  await expect.poll(keyboard).toBe('email')
})

test('the form says what is missing, the office what is wrong', async () => {
  const page = await phone()
  await page.goto('/')
  const press = () => page.getByRole('button', { name: '登录', exact: true }).click()
  await press()
  await says(page, '手机号码不能为空')
  await page.getByPlaceholder('请输入手机号').fill('13800')
  await press()
  await says(page, '手机号码格式错误')
  await page.getByPlaceholder('请输入手机号').fill('13800000009')
  await press()
  await says(page, '请输入合法的验证码')
  await page.getByRole('button', { name: '获取验证码' }).click()
  await page.getByPlaceholder('验证码').fill('123456')
  await press()
  await says(page, '请勾选协议')
  await logIn(page, '13900000005', 'wrong-word')
  await expect.poll(() => alerts(page)).not.toEqual([])
  await expect.poll(() => page.getByRole('button', { name: '登录', exact: true }).isVisible()).toBe(true)
  await logIn(page, '13800000008')
  await says(page, '账号已被禁用')
})

test('a new colleague is led to the real-name check first, also by a link that somebody has sent them', async () => {
  const page = await phone()
  await page.goto('/subpkg/pages/notice/notice')
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  await logIn(page, '13800000006')
  await says(page, '当前账号还未实名')
  await page.getByText('暂未加入任何组织机构').waitFor()
  await page.getByText('未实名', { exact: true }).waitFor()
  await page.getByText('组织机构申请').click()
  await says(page, '请先进行实名')
})

test('the portal shows what somebody may use', async () => {
  const staff = await as('13900000006')
  await staff.getByRole('button', { name: '工作台' }).click()
  await staff.getByText('打卡', { exact: true }).waitFor()
  await expect.poll(() => staff.getByText('职能分配').count()).toBe(0)
})

test('whoever opens a link before they are logged in finds its page after the login', async () => {
  const page = await phone()
  await page.goto('/subpkg1/pages/inspection/index')
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  // The phone has ended the browser while the SMS was read.
  await page.reload()
  await logIn(page, '13900000020')
  await top(page).getByRole('heading', { name: '巡检', exact: true }).waitFor()
  await page.getByRole('button', { name: '返回' }).click()
  await page.getByText('系统消息').waitFor()
})

test('an ended session leads to the login and back to where the user was', async () => {
  const page = await as('13900000007')
  await page.getByRole('button', { name: '个人中心' }).click()
  await page.getByText('设置', { exact: true }).click()
  await page.getByText('隐私政策').waitFor()
  // Another device of this user ends the session.
  const end = async () => {
    await page.evaluate(() =>
      fetch('/api/v1/wx/quit/login', {
        method: 'PUT',
        headers: { Authorization: `Bearer ${JSON.parse(localStorage.getItem('office.token')!)}` },
      }),
    )
    await page.getByRole('button', { name: '返回' }).click()
    await says(page, '登录过期，请重新登录')
    await page.getByRole('tab', { name: '账号密码' }).waitFor()
  }
  await end()
  await logIn(page, '13900000007')
  await page.getByRole('button', { name: '个人中心', exact: true }).and(page.locator('[aria-current=page]')).waitFor()

  await page.getByText('设置', { exact: true }).click()
  await end()
  // Meanwhile they have left the company.
  await page.route('**/oauth/sms', async route => {
    const reply = await (await route.fetch()).json()
    await route.fulfill({ json: { ...reply, data: { ...reply.data, ifBelongToEnterprise: false } } })
  })
  await page.route('**/organization/own/list', route => route.fulfill({ json: { code: 0, msg: '', data: [] } }))
  await logIn(page, '13900000007')
  await page.getByText('暂未加入任何组织机构').waitFor()
})

test('a session that ends in an open chat keeps what was begun there for its user, and shows nothing of it to the next one', async () => {
  const [mobile, next] = ['13900000009', '13900000012']
  const page = await as(mobile)
  await chatWith(page, '董婉清')
  await say(page, '这段聊天会被删除')
  await page.getByRole('button', { name: '返回' }).click()
  const row = (text: string) => top(page).locator('.swipe-row', { hasText: text })
  await row('这段聊天会被删除').getByText('删除', { exact: true }).dispatchEvent('click')
  await row('这段聊天会被删除').waitFor({ state: 'detached' })
  await chatWith(page, '谢天宇')
  await say(page, '明天的安排')
  await field(page).fill('写到一半的话')
  const end = async () => {
    await askAs(page, 'PUT', 'wx/quit/login', {})
    await page.getByRole('tab', { name: '账号密码' }).waitFor()
  }
  await end()
  await logIn(page, mobile)
  await page.getByRole('tab', { name: '账号密码' }).waitFor({ state: 'detached' })
  await say(page, `${await field(page).inputValue()}，写完了`)
  await top(page).getByText('写到一半的话，写完了').waitFor()
  await top(page).getByRole('status', { name: '发送中' }).waitFor({ state: 'detached' })
  await field(page).fill('又写到一半')
  await page.getByRole('button', { name: '返回' }).click()
  await row('又写到一半').waitFor()
  await expect.poll(() => row('这段聊天会被删除').count()).toBe(0)
  await row('又写到一半').click()
  await end()
  await logIn(page, next)
  await page.getByText('系统消息').waitFor()
  await expect.poll(() => lying(page)).not.toMatch(/写到一半|明天的安排|这段聊天/)
  await expect.poll(() => row('谢天宇').count()).toBe(0)
})

test('whoever logs out finds the form, in other windows and after a restart, too', async () => {
  const page = await as('13900000007')
  const other = await page.context().newPage()
  await other.goto('/pages/work/work')
  await other.getByText('内部管理').waitFor()
  await page.getByRole('button', { name: '个人中心' }).click()
  await page.getByText('设置', { exact: true }).click()
  await page.getByText('退出登录').click()
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  await other.getByRole('tab', { name: '账号密码' }).waitFor()
  await page.reload()
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  expect(await page.evaluate(() => localStorage.getItem('office.token'))).toBeNull()
})

test('whoever has left the company is told so, and nothing of theirs stays', async () => {
  const page = await as('13900000008')
  // They hear of it where the back key has somewhere to go.
  await page.route('**/api/v1/user/person*', async route => {
    await page.getByText('隐私政策').waitFor()
    await route.fulfill({ json: { code: 10014, msg: '您已离职', data: null } })
  })
  await page.getByRole('button', { name: '个人中心' }).click()
  await page.getByText('设置', { exact: true }).click()
  await page.getByText('您已离职请重新登录').waitFor()
  // The back key closes it, too.
  await page.goBack()
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  await page.reload()
  await page.getByRole('tab', { name: '账号密码' }).waitFor()
  expect(await page.evaluate(() => Object.keys(localStorage).filter(key => key.startsWith('office.user')))).toEqual([])
})

test('who leaves one of two companies goes on in the other one', async () => {
  const page = await phone()
  await logIn(page, '13800000005')
  await page.getByText('海澜演艺').click()
  await page.getByRole('button', { name: '确认选择' }).click()
  await page.getByText('系统消息').waitFor()
  const ids = await page.evaluate(async () => {
    const [token, here] = ['token', 'OrganizingId'].map(key => JSON.parse(localStorage.getItem(`office.${key}`)!))
    const headers = { authorization: `Bearer ${token}` }
    const { data } = await (await fetch('/api/v1/organization/own/list', { headers })).json()
    return { here, other: (data as { id: number }[]).find(({ id }) => id !== here)!.id }
  })
  await page.route(
    '**/api/v1/user/person*',
    route => route.fulfill({ json: { code: 10014, msg: '您已离职', data: { organizationId: ids.other } } }),
    { times: 1 },
  )
  await page.getByRole('button', { name: '个人中心' }).click()
  await page.getByText('您已离开海澜演艺有限公司').waitFor()
  await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  await expect.poll(() => page.evaluate(() => localStorage.getItem('office.OrganizingId'))).toBe(String(ids.other))
  await page.getByText('系统消息').waitFor()
})

test('whose next request is lost after the login chooses their company, as after a restart', async () => {
  const page = await phone()
  await page.route('**/organization/own/list', route => route.abort(), { times: 1 })
  await logIn(page, '13900000009')
  await page.getByText('海澜演艺').click()
  await page.getByRole('button', { name: '确认选择' }).click()
  await page.getByText('系统消息').waitFor()
})

test('a slip of the app reaches the operator, also from a phone on which nobody is logged in', async () => {
  const page = await phone()
  await page.goto('/')
  await page.getByRole('tab', { name: '账号密码' }).click()
  const slip = (text: string) => page.evaluate(text => void setTimeout(() => Promise.reject(new Error(text))), text)
  await slip(`${onPurpose}: 张三 13800000001`)
  await expect.poll(faultsTold).toHaveLength(1)
  for (let n = 0; n < 9; n++) await slip(`${onPurpose}${'!'.repeat(n)}`)
  await expect.poll(faultsTold).toHaveLength(5)
  const [first] = faultsTold()
  expect(first).toMatch(/Error: on purpose, on \/pages\/login\/login\n.*\n {2}[\d.]+ .*\.js; Mozilla.*Chrome/)
  expect(faultsTold().join()).not.toMatch(/138000|张/)
})

test('a page that a link has opened stays, whatever scripts of others do; the operator reads of it', async () => {
  const address = '/subpkg2/pages/notify/notifyList'
  const page = await (await as('13900000009')).context().newPage()
  await page.goto(`${address}?typeCode=NOTICE`)
  await page.locator(`[data-route="${address}"] .page-bar`).waitFor()
  await page.evaluate(text => void setTimeout(() => Promise.reject(new TypeError(text))), onPurpose)
  await expect.poll(() => faultsTold().join()).toContain(`TypeError: ${onPurpose}, on ${address}`)
  await expect.poll(() => top(page).getAttribute('data-route')).toBe(address)
})
