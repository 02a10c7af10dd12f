import { describe, expect, vi } from 'vitest'
import { arrives, choosePhoto, liveThrough, look, press } from '../badLines'
import { chatWith, say } from '../chatting'
import { logIn, phones, says, top } from '../phone'

// Mostly they wait, so they do it side by side: no two have an account in common.
const all = phones({ worker: true, kept: true })
const { as, phone } = all

describe.concurrent('a line dies without a word', () =>
  liveThrough(all, {
    async 'what is written leaves within seconds, and who looks again sees what has come'({ proxy, behind }) {
      const [one, other] = await Promise.all([behind('13900000012'), as('13900000013')])
      await chatWith(one, '冯海燕')
      await say(one, '一')
      await arrives(other, '一')
      proxy.silence()
      await say(one, '二')
      await arrives(other, '二')
      await choosePhoto(one, async () => {
        // Pictures that hang would hold all connections that the browser opens to one office.
        proxy.silence({ all: true })
        await one.evaluate(() => {
          for (let at = 0; at < 8; at++)
            document.body.append(Object.assign(new Image(), { src: `/static/entranceIcon/daka.png?${at}` }))
        })
        await one.waitForTimeout(500)
        proxy.silence()
      })
      await arrives(other, '[图片]')

      await one.getByRole('button', { name: '返回' }).click()
      await one.getByRole('button', { name: '工作台' }).click()
      await top(other).getByText('[图片]').click()
      await look(one, false)
      // Papers that wait count, too.
      const unread = async () => Number(/^\d*/.exec(await one.getByRole('button', { name: /消息$/ }).innerText())![0])
      const before = await unread()
      proxy.silence()
      await say(other, '三')
      await look(one, true)
      await vi.waitFor(async () => expect(await unread()).toBe(before + 1), { timeout: 45_000, interval: 500 })
    },

    async 'older messages come by themselves to whoever waits for them at the top'({ proxy, behind }) {
      const one = await as('13900000014')
      await chatWith(one, '钱诗涵')
      // A chat that fills the screen has no reason yet to ask for more.
      for (let at = 1; at <= 22; at++) await say(one, `第${at}项${'\n'.repeat(6)}。`)
      const other = await behind('13900000015')
      await top(other).getByText('第22项').click()
      await arrives(other, '第16项')
      proxy.silence()
      const list = top(other).locator('.chat-list')
      // Whoever is at the top already scrolls no more by this.
      const upTo = (text: string) =>
        vi.waitFor(
          async () => {
            await list.evaluate(it => (it.scrollTop = -it.scrollHeight))
            if (!(await list.getByText(text).count())) throw new Error(`${text} hasn't come`)
          },
          { timeout: 45_000 },
        )
      await upTo('第3项')
      await upTo('第1项')
    },

    async 'what is tapped then comes within seconds, and counts once'({ proxy, behind }) {
      const page = await behind('13900000022', { worker: false })
      const wake = async () => {
        await look(page, false)
        await look(page, true)
      }
      const open = async (name: string, shows: string | RegExp) => {
        await press(page, '工作台')
        await top(page).getByText(name, { exact: true }).first().click()
        await top(page).getByText(shows).first().waitFor()
        await page.goBack()
      }
      const [clock, news] = [() => open('打卡', /无需打卡|上班/), () => open('公告', '临水步道检修提示')]
      await clock()
      proxy.silence()
      await wake()
      await clock()
      // Its code, too.
      proxy.silence()
      await news()
      // The network comes back deaf.
      proxy.silence({ all: true })
      await wake()
      setTimeout(proxy.silence, 4000)
      await clock()

      await press(page, '通讯录')
      await top(page).getByText('添加客户').click()
      await top(page).getByLabel('姓名').fill('沈灯光')
      await top(page).getByLabel('联系方式').fill('13588001122')
      proxy.silence({ answers: true })
      await press(page, '确认添加')
      // A second one would be told apart from the first.
      await says(page, '添加成功！')

      await page.goto('/subpkgApprove/pages/exaMine/exaMine')
      await top(page).getByText('新申请', { exact: true }).click()
      await press(page, '请假')
      const [album] = await Promise.all([page.waitForEvent('filechooser'), press(page, '添加图片')])
      proxy.silence()
      await album.setFiles({ name: '病假条.png', mimeType: 'image/png', buffer: await page.screenshot() })
      await top(page).getByText('0%').waitFor()
      await top(page).getByText('0%').waitFor({ state: 'detached' })
    },

    async 'before the login it goes on by itself, or says that nobody answers'({ proxy }) {
      const page = await phone({ address: proxy.address })
      await page.goto('/')
      await page.getByRole('tab', { name: '账号密码' }).waitFor()
      proxy.silence({ all: true })
      await logIn(page, '13900000023')
      const begun = Date.now()
      await says(page, '网络错误，请稍后重试！')
      // Later the request gives up by itself.
      expect(Date.now() - begun).toBeLessThan(19_000)
      proxy.back()
      await page.reload()
      await page.getByRole('tab', { name: '账号密码' }).waitFor()
      proxy.silence()
      await logIn(page, '13900000023')
      await page.getByRole('button', { name: '工作台' }).waitFor()
    },
  }),
)
