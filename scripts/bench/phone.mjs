import { chromium } from 'playwright-core'
import { needBrowser } from '../testBrowsers.mjs'
import { openSlowLine } from './slowLine.mjs'

const password = 'halvo-demo'

/** Notes when it is first drawn, and says so itself: asking the page would make it compile the asker's own code meanwhile. */
const watchFor = (context, selector) =>
  context.addInitScript(selector => {
    localStorage.setItem('device.consent', 'true')
    const look = () =>
      document.querySelector(selector)
        ? requestAnimationFrame(() => setTimeout(() => console.log('shown', performance.now())))
        : requestAnimationFrame(look)
    look()
  }, selector)
const shown = async (page, go) => {
  const [said] = await Promise.all([page.waitForEvent('console', said => said.text().startsWith('shown ')), go()])
  return Number(said.text().slice(6))
}
/** Logs in, and answers with the page and how long the chats took to show. */
const openPhone = async (browser, address, { mobile }) => {
  const context = await browser.newContext({
    baseURL: address,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
    locale: 'zh-CN',
    timezoneId: 'Asia/Shanghai',
  })
  await watchFor(context, '.messages-list .conversation-row')
  const page = await context.newPage()
  await page.goto('/')
  await page.getByRole('tab', { name: '账号密码' }).click()
  await page.getByPlaceholder('请输入账号').fill(mobile)
  await page.getByPlaceholder('请输入密码').fill(password)
  await page.getByLabel('若勾选即为同意').check()
  // Whoever types gives the app time to come.
  await page.waitForLoadState('networkidle')
  const pressed = Date.now()
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.locator('.messages-list .conversation-row').first().waitFor({ timeout: 60_000 })
  return { page, ms: Date.now() - pressed }
}

/** The login form on a slow phone with a slow network, from nothing. */
const openForm = async (browser, address) => {
  const context = await browser.newContext({ baseURL: address, viewport: { width: 390, height: 844 }, isMobile: true })
  await watchFor(context, '.login input')
  const page = await context.newPage()
  const slow = await context.newCDPSession(page)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  await slow.send('Network.emulateNetworkConditions', {
    offline: false,
    latency: 150,
    downloadThroughput: 200_000,
    uploadThroughput: 90_000,
  })
  const ms = await shown(page, () => page.goto('/'))
  const figures = await page.evaluate(ms => {
    const loaded = performance.getEntriesByType('resource').filter(entry => entry.startTime < ms)
    return {
      ms,
      requests: loaded.length + 1,
      kilobytes:
        loaded.filter(({ name }) => /\.(js|css)$/.test(name)).reduce((all, entry) => all + entry.encodedBodySize, 0) /
        1000,
    }
  }, ms)
  await context.close()
  return figures
}

const median = values => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]

/** How long the page stands still while hundreds write into the chat that is open on a slow phone. */
const blockedByGreetings = async (page, greet) => {
  await page.locator('.messages-open', { hasText: '全体同事' }).click()
  await page.locator('.chat-list .message').first().waitFor()
  const slow = await page.context().newCDPSession(page)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  await page.evaluate(() => {
    window.blocked = 0
    new PerformanceObserver(found => {
      for (const { duration } of found.getEntries()) window.blocked += duration
    }).observe({ type: 'longtask' })
  })
  const last = await greet()
  await page.locator('.chat-list').getByText(last).waitFor({ timeout: 120_000 })
  return page.evaluate(() => window.blocked)
}

/** What a user of a slow phone waits for, with this chat among so many others; `greet` has hundreds write to all colleagues. */
export const benchPhone = async (address, { writer, reader, newcomer, conversations, messages }, greet) => {
  const browser = await chromium.launch({ executablePath: needBrowser() })
  try {
    const forms = []
    for (let run = 0; run < 3; run++) forms.push(await openForm(browser, address))
    const line = await openSlowLine(address, { delay: 400, width: 200_000 })
    const firsts = []
    for (let run = 0; run < 3; run++) {
      const { page, ms } = await openPhone(browser, line.address, newcomer)
      firsts.push(ms)
      await page.context().close()
    }
    line.close()

    const { page } = await openPhone(browser, address, reader)
    await page.waitForTimeout(5000)
    const slow = await page.context().newCDPSession(page)
    await slow.send('Emulation.setCPUThrottlingRate', { rate: 4 })

    const starts = []
    for (let run = 0; run < 3; run++) {
      starts.push(await shown(page, () => page.reload()))
      // What a start leaves for later would slow the next one.
      await page.waitForTimeout(7000)
    }

    const openings = []
    for (let run = 0; run < 3; run++) {
      openings.push(
        await page.evaluate(
          name =>
            new Promise(resolve => {
              const row = [...document.querySelectorAll('.messages-open')].find(it => it.textContent.includes(name))
              const begun = performance.now()
              row.click()
              const look = () => {
                if (document.querySelectorAll('.chat-list .message').length > 3 || performance.now() - begun > 10_000)
                  requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)))
                else requestAnimationFrame(look)
              }
              look()
            }),
          writer.name,
        ),
      )
      await page.waitForTimeout(800)
      if (run < 2) {
        await page.getByRole('button', { name: '返回' }).click()
        await page.waitForTimeout(600)
      }
    }

    const frames = await page.evaluate(
      () =>
        new Promise(resolve => {
          const list = document.querySelector('.chat-list')
          const long = []
          let before = performance.now()
          const end = before + 5000
          const step = now => {
            long.push(now - before)
            before = now
            list.scrollTop -= 90
            if (now < end) requestAnimationFrame(step)
            else resolve(long.slice(1))
          }
          requestAnimationFrame(step)
        }),
    )
    await slow.send('Emulation.setCPUThrottlingRate', { rate: 1 })

    const { page: other } = await openPhone(browser, address, writer)
    await other.getByText(reader.name).first().click()
    // New messages show where the newest ones are.
    await page.locator('.chat-list').evaluate(list => list.scrollTo(0, list.scrollHeight))
    const ways = []
    for (let run = 0; run < 7; run++) {
      const words = `到了吗 ${Date.now()}`
      const arrives = page.evaluate(
        words =>
          new Promise(resolve => {
            const look = () =>
              document.querySelector('.chat-list')?.textContent.includes(words)
                ? resolve(Date.now())
                : setTimeout(look, 1)
            look()
          }),
        words,
      )
      await other.getByRole('textbox', { name: '消息', exact: true }).fill(words)
      const sent = await other.evaluate(() => {
        document.querySelector('.input-send').click()
        return Date.now()
      })
      ways.push((await arrives) - sent)
    }
    await page.getByRole('button', { name: '返回' }).click()
    const blocked = await blockedByGreetings(page, greet)
    return {
      'login form, slow phone and network': { value: median(forms.map(({ ms }) => ms)), unit: 'ms', goal: 900 },
      'its JavaScript and CSS': { value: forms[0].kilobytes, unit: 'KB', goal: 60 },
      'its requests': { value: forms[0].requests, unit: '', goal: 10 },
      'chats after a first login with 200 of them, weak line': { value: median(firsts), unit: 'ms', goal: 3000 },
      [`messages tab with ${conversations} conversations`]: { value: median(starts), unit: 'ms', goal: 300 },
      [`chat of ${messages} messages opens`]: { value: median(openings), unit: 'ms', goal: 100 },
      'longest frame while scrolling it': { value: Math.max(...frames), unit: 'ms', goal: 34 },
      'from one phone to the other': { value: median(ways), unit: 'ms', goal: 60 },
      'blocked while 500 messages come within 30 s': { value: blocked, unit: 'ms', goal: 2000 },
    }
  } finally {
    await browser.close()
  }
}
