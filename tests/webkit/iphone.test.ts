import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { workday } from '../clocking'
import { chatWith, say } from '../chatting'
import { askAs, phones, top } from '../phone'
import { badLine } from '../proxy'
import { webkitPhones } from './phone'

const { as, office } = phones()
const phone = webkitPhones()
const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']

const line = badLine(office)

// Not all at once: a busy machine starts a phone in half a minute.
test.each([0, 100, 200])(
  'from the home screen the app opens each time, when the office answers after %i ms',
  async from => {
    const iphone = await phone()
    await iphone.go(line.address)
    await iphone.sees('账号密码')
    await iphone.until('the worker', `navigator.serviceWorker.controller && !!(await caches.match('/'))`)
    for (let held = from; held <= from + 100; held += 33) {
      line.slow(held)
      await iphone.restart(`${line.address}/pages/login/login`)
      await iphone.until(`a page after ${held} ms`, `document.body.innerText.length > 10`)
      expect(await iphone.text(), `held back by ${held} ms`).toContain('账号密码')
    }
  },
)

test('what comes is drawn, with its own styles, while those of other pages are still on their way', async () => {
  const iphone = await phone()
  await iphone.logIn(line.address, tech)
  await iphone.tap('工作台')
  await iphone.sees('审批')
  const isLate = `[...document.querySelectorAll('link[rel=stylesheet]')].some(link => !link.sheet)`
  await iphone.until('all styles of this page', `!${isLate}`)
  line.slow(30_000)
  // No phone fetches this page ahead.
  await iphone.tap('审批')
  await iphone.until('styles that are late', isLate)
  // Long lists leave out for good what has no height.
  const height = await iphone.js(`
    const it = document.getElementById('app').appendChild(document.createElement('p'))
    it.textContent = '新'
    document.body.appendChild(document.createElement('style')).textContent = '#app > p { height: 77px }'
    return new Promise(done => new ResizeObserver(([{ contentRect }]) => done(contentRect.height)).observe(it))`)
  expect(await iphone.js(`return ${isLate}`)).toBe(true)
  expect(height).toBe(77)
})

test('a call that comes in rings; the first tap after a start waits for no sound', async () => {
  const [iphone, caller] = await Promise.all([phone(), as(brand, { whole: true })])
  await iphone.logIn(line.address, tech)
  await iphone.reload()
  await iphone.sees('工作台')
  // Asked before the tap: WebKit forgets a tap when somebody looks into the page from outside.
  const shown = iphone.js(`const { resume } = AudioContext.prototype
    return new Promise(tell => {
      AudioContext.prototype.resume = function () {
        tell(document.querySelector('.tab-bar .chosen').innerText.trim())
        return resume.call(this).then(() => void (window.mayRing = true))
      }
    })`)
  await iphone.tap('工作台')
  expect(await shown).toBe('工作台')
  // On a busy machine it is so late that it doesn't count as a part of the tap: the next one does.
  do {
    // A number may stand on it.
    await iphone.tap('', { kind: '.tab-bar button:first-child' })
    await pause(2000)
  } while (!(await iphone.js('return window.mayRing')))
  await iphone.js(`const { start } = AudioBufferSourceNode.prototype
    AudioBufferSourceNode.prototype.start = function (...given) { window.sound = this; return start.apply(this, given) }`)
  await chatWith(caller, '周子昂')
  await caller.getByRole('button', { name: '更多', exact: true }).last().click()
  await top(caller).getByRole('button', { name: '语音通话', exact: true }).click()
  await iphone.sees('邀请你语音聊天')
  await iphone.until('a tone that runs', `window.sound?.context.state === 'running' && sound.context.currentTime > 0`)
  // It would go on ringing on the next phone of this account.
  await top(caller).getByRole('button', { name: '挂断', exact: true }).click()
  await iphone.sees('未接听')
})

test('a page that the browser kept since an earlier login leaves whoever uses the app now logged in', async () => {
  const iphone = await phone()
  await iphone.logIn(line.address, tech)
  await iphone.js(`window.isOld = true
    addEventListener('pageshow', ({ persisted }) => sessionStorage.setItem('brought back', persisted))`)
  await iphone.go(`${line.address}/licences.html`)
  await iphone.go(`${line.address}/subpkg/pages/adminset/adminset`)
  await iphone.tap('退出登录')
  await iphone.logInHere(brand)
  const isBack = `sessionStorage.getItem('brought back') === 'true'`
  for (let steps = 0; steps < 9 && !(await iphone.js(`return ${isBack}`)); steps++) {
    await iphone.back()
    await pause(700)
  }
  await iphone.until('the page of today', `${isBack} && !window.isOld && document.body.innerText.includes('工作台')`)
  expect(await iphone.js(`return !!localStorage.getItem('office.token')`)).toBe(true)
})

test('what was typed in a chat stands there after a reload', async () => {
  const [iphone, other] = await Promise.all([phone(), as(brand)])
  await iphone.logIn(line.address, tech)
  await chatWith(other, '周子昂')
  await say(other, '几点彩排？')
  await iphone.tap('几点彩排？')
  for (const words of ['下午', '三点']) {
    await iphone.type('消息', words)
    await iphone.reload()
    await iphone.until(words, `document.querySelector('textarea')?.value.endsWith('${words}')`)
  }
})

test('whoever keeps their place from the app, or hands it on roughly, reads what to do; no clock place is set by that', async () => {
  const iphone = await phone()
  await iphone.logIn(line.address, boss)
  // Safari's permissions say so after a refusal, too.
  const refuse = `navigator.permissions.query = () => Promise.resolve({ state: 'prompt' })
    navigator.geolocation.getCurrentPosition = (_, failed) => failed({ code: 1 })`
  const blur = `navigator.geolocation.getCurrentPosition = found =>
    found({ coords: { latitude: 31.2304, longitude: 121.4737, accuracy: 2500 } })`
  const rough = '定位不精确（约2.5公里），请在手机设置中打开“精确位置”'
  await iphone.js(refuse)
  for (const text of ['工作台', '打卡', '外出打卡']) await iphone.tap(text)
  await iphone.sees('请在手机和浏览器设置中允许使用位置信息')
  await iphone.js(blur)
  await iphone.tap('重新定位')
  await iphone.sees(rough)

  await iphone.go(`${line.address}/subpkg2/pages/clock/location?ruleType=1`)
  await iphone.tap('添加打卡位置')
  await iphone.js(blur)
  await iphone.tap('经纬度拾取（当前所在位置）')
  await iphone.sees(rough)
  expect(await iphone.js(`return document.querySelector('[placeholder=请输入经度]').value`)).toBe('')
})

test('a day on an iPhone: a punch outside, a leave, a signature, and the way back after a reload', async () => {
  const [iphone, other] = await Promise.all([phone(), as(boss)])
  await iphone.logIn(line.address, tech)
  // No engine but the phone's own knows where it is.
  await iphone.js(`navigator.geolocation.getCurrentPosition = found =>
    found({ coords: { latitude: 31.2304, longitude: 121.4737, accuracy: 10 } })`)
  for (const text of ['工作台', '打卡', '外出打卡']) await iphone.tap(text)
  await iphone.sees('上海市')
  await iphone.tap('', { kind: '.clock-disc' })
  await iphone.sees('外出打卡成功')

  const day = workday()
  await iphone.go(`${line.address}/subpkgApprove/pages/exaMine/exaMine`)
  for (const text of ['请假', '请假类型', '年假', '确定']) await iphone.tap(text)
  await iphone.setMoment('开始时间', `${day} 09:00`)
  await iphone.setMoment('结束时间', `${day} 18:00`)
  await iphone.type('请假事由', '回家')
  for (const text of ['选择审批人', '陈立远', '提交']) await iphone.tap(text)
  await iphone.sees('提交成功')

  const params = paramsOf(fieldsOf(kindOf(24)!), {
    fileName: '剧院合作函',
    urgencyLevel: '2',
    fileFromCompany: '苏州大剧院',
  })
  const auditUser = [{ id: await iphone.js(`return JSON.parse(localStorage['office.userId'])`) }]
  await askAs(other, 'POST', 'application/submit', { applicationType: 24, params, auditUser })
  await iphone.go(`${line.address}/subpkgApprove/pages/exaMine/exaMine`)
  for (const text of ['我审批的', '剧院合作函', '确认签名']) await iphone.tap(text)
  await iphone.tap('签名区域', { hold: 400, right: 90 })
  await iphone.tap('确认')
  await iphone.sees('查看签名')
  await iphone.reload()
  await iphone.sees('查看签名')
  await iphone.back()
  await iphone.sees('我审批的')
})

test('the app on the home screen stays logged in, and rings, after a login in the browser of the same phone', async () => {
  const [app, tab, caller] = await Promise.all([phone({ isFromHome: true }), phone(), as(brand)])
  const hint = '添加到主屏幕'
  await app.go(line.address)
  await app.sees('账号密码')
  expect(await app.text()).not.toContain(hint)
  await app.logInHere(tech)
  await tab.go(line.address)
  await tab.sees(hint)
  await tab.logInHere(tech)
  await chatWith(caller, '周子昂')
  await caller.getByRole('button', { name: '更多', exact: true }).last().click()
  await top(caller).getByRole('button', { name: '语音通话', exact: true }).click()
  for (const it of [app, tab]) await it.sees('邀请你语音聊天')
  await top(caller).getByRole('button', { name: '挂断', exact: true }).click()
})
