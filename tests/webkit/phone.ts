import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, afterEach } from 'vitest'
import { password } from '../phone'

const freePort = () =>
  new Promise<number>(done => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as AddressInfo
      server.close(() => done(port))
    })
  })
const freeDisplay = () => {
  let number = 90 + Math.floor(Math.random() * 4000)
  while (existsSync(`/tmp/.X${number}-lock`)) number++
  return `:${number}`
}

const until = async <T>(what: string, look: () => Promise<T | undefined | false>, patience = 90_000): Promise<T> => {
  for (const end = Date.now() + patience; ; await pause(100)) {
    const found = await look().catch(() => undefined)
    if (found) return found
    if (Date.now() > end) throw new Error(`${what}: not there after ${patience / 1000} s`)
  }
}

interface Told {
  js?: string
  go?: string
  reload?: true
  back?: true
  press?: [x: number, y: number, hold: number, right: number]
  choose?: { files: string[]; after: number }
  quit?: true
}

const open = async (store: string, isFromHome: boolean) => {
  const [port, display] = [await freePort(), freeDisplay()]
  const screen = spawn('Xvfb', [display, '-screen', '0', '390x844x24'], { stdio: 'ignore' })
  await until('a screen', async () => existsSync(`/tmp/.X${display.slice(1)}-lock`))
  const browser = spawn(
    '/usr/bin/python3',
    [join(import.meta.dirname, 'phone.py'), String(port), store, isFromHome ? 'home' : ''],
    {
      env: { ...process.env, DISPLAY: display },
      stdio: ['ignore', 'ignore', process.env.VERBOSE ? 'inherit' : 'ignore'],
    },
  )
  const tell = async <T>(told: Told): Promise<T> => {
    const reply = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body: JSON.stringify(told) })
    const { value, error } = (await reply.json()) as { value: T; error?: string }
    if (error) throw new Error(error)
    return value
  }
  await until('WebKit', () => tell({}).then(() => true))
  return { tell, browser, screen }
}

const ended = (child: ChildProcess) =>
  child.exitCode !== null || child.signalCode ? undefined : new Promise(resolve => child.once('exit', resolve))

/** The middle of what bears these words and can be pressed, once pages and sheets have come to rest. */
const place = `
  if (document.querySelector('[data-moves], [class*="-enter-active"], [class*="-leave-active"]')) return
  const says = it => !words || [it.innerText?.trim(), it.getAttribute('aria-label'), it.getAttribute('placeholder'), it.labels?.[0]?.innerText.trim()].includes(words)
  for (const it of [...document.querySelectorAll(kind)].filter(says).reverse()) {
    const { x, y, width, height } = it.getBoundingClientRect()
    const at = [x + width / 2, y + height / 2]
    const top = width && height && document.elementFromPoint(...at)
    if (top && (it.contains(top) || top.contains(it))) return at
  }`

/** Phones with the engine of every iPhone, driven by what stands on the screen. */
export const webkitPhones = () => {
  const all: { end(): Promise<void>; text(): Promise<string>; store: string }[] = []
  afterEach(async ({ task }) => {
    // Elsewhere nobody can look: the phones of a road that failed tell what they showed.
    if (task.result?.state === 'fail') for (const phone of all) console.log(await phone.text().catch(String))
    await Promise.all(all.splice(0).map(phone => phone.end()))
  })
  const stores: string[] = []
  afterAll(() => stores.forEach(store => rmSync(store, { recursive: true, force: true })))

  /** The app on the home screen and a tab in the browser of one phone have a store each. */
  return async ({ isFromHome = false } = {}) => {
    const store = mkdtempSync(join(tmpdir(), 'webkit-'))
    stores.push(store)
    let { tell, browser, screen } = await open(store, isFromHome)
    const js = <T>(text: string) => tell<T>({ js: text })
    const text = () => js<string>(`return document.body?.innerText ?? ''`)

    /** What stands there until the next page comes would be taken for it. */
    const leave = async (told: Told) => {
      await js('window.isLeft = true')
      await tell(told)
      await until('the next page', async () => !(await js('return window.isLeft')))
    }

    const phone = {
      store,
      js,
      text,
      go: (address: string) => leave({ go: address }),
      reload: () => leave({ reload: true }),
      back: () => tell({ back: true }),
      sees: (words: string, patience?: number) =>
        until(`“${words}”`, async () => (await text()).includes(words), patience),
      until: (what: string, condition: string) => until(what, () => js<boolean>(`return !!(${condition})`)),
      /** Waits until it stands still, and presses it as a finger does. */
      async tap(words: string, { hold = 40, right = 0, kind = 'body *' } = {}) {
        let before = ''
        const [x, y] = await until<[number, number]>(`“${words}” to tap`, async () => {
          const at = await js<[number, number] | null>(`const [words, kind] = ${JSON.stringify([words, kind])}${place}`)
          const isStill = at && String(at) === before
          before = String(at)
          return isStill ? at : undefined
        })
        await tell({ press: [x, y, hold, right] })
        await pause(hold + 60)
      },
      /** Turns the wheels of a sheet to these figures. */
      async setMoment(field: string, moment: string) {
        await phone.tap(field)
        for (const [at, part] of moment.split(/\D/).entries())
          await phone.until(
            `${part} on wheel ${at}`,
            `[...document.querySelectorAll('[role=dialog] [role=spinbutton]')].at(${at})
              && [...[...document.querySelectorAll('[role=dialog] [role=spinbutton]')][${at}].querySelectorAll('button, li')]
                .find(it => /^${part}\\D/.test(it.innerText))?.click() === undefined`,
          )
        await phone.tap('确定')
        await phone.until(moment, `/${moment.replace(' ', ' 周. ')}/.test(document.body.innerText)`)
      },
      async type(field: string, words: string) {
        await phone.tap(field, { kind: 'input, textarea' })
        // On a busy machine the press comes later, and what is typed before it is lost.
        await phone.until(
          `“${field}” to write in`,
          `(it => [it.getAttribute('aria-label'), it.placeholder, it.labels?.[0]?.innerText.trim()].includes(${JSON.stringify(field)}))(document.activeElement)`,
        )
        await js(`document.execCommand('insertText', false, ${JSON.stringify(words)})`)
      },
      /** What the next chooser answers, after so many seconds. */
      chooses: (files: string[], after = 0) => tell({ choose: { files, after } }),
      /** What iOS does to a locked phone: the process that keeps the databases is gone, the page stays. */
      endStorage() {
        const isOurs = (id: string) => {
          const status = readFileSync(`/proc/${id}/status`, 'utf8')
          return /Name:\s+WebKitNetwork/.test(status) && new RegExp(`PPid:\\s+${browser.pid}\\b`).test(status)
        }
        for (const id of readdirSync('/proc').filter(name => /^\d+$/.test(name)))
          try {
            if (isOurs(id)) process.kill(Number(id), 'SIGKILL')
          } catch {
            // Gone meanwhile.
          }
      },
      async end() {
        await tell({ quit: true }).catch(() => {})
        const gone = ended(browser)
        await Promise.race([gone, pause(3000)])
        browser.kill('SIGKILL')
        await gone
        screen.kill()
      },
      /** The app is closed, and opened again at `address`. */
      async restart(address: string) {
        await phone.end()
        ;({ tell, browser, screen } = await open(store, isFromHome))
        await phone.go(address)
      },
      async logIn(office: string, account: string) {
        await phone.go(office)
        await phone.logInHere(account)
      },
      async logInHere(account: string) {
        await phone.sees('账号密码')
        if ((await text()).includes('暂不使用')) await phone.tap('同意')
        await phone.tap('账号密码')
        await phone.type('请输入账号', account)
        await phone.type('请输入密码', password)
        await js(`document.querySelector('[type=checkbox], [role=checkbox]').click()`)
        await phone.tap('登录')
        await phone.sees('工作台')
      },
    }
    all.push(phone)
    return phone
  }
}
