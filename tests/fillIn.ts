import type { OfficeToRead } from './askByFetch'

/** What somebody sees of a page. */
export interface Reading {
  /** Its id. */
  page: number
  path: string
  /** What was filled in: it waits for the next time the page is opened. */
  typed: string[]
  /** What was chosen for the next press alone. */
  chosen: string[]
}
export interface Made extends Reading {
  /** What its button would have the office write. */
  sent: string[]
  /** It did so, or said what is missing. */
  changes: boolean
}
export interface Maker {
  /** Opens a page above, and fills in whatever can be; undefined where there is nothing, or it has led on: then it is closed again. */
  make(path: string, query: object, text: string): Promise<Made | undefined>
  /** Only looks at it. */
  visit(path: string, query: object): Promise<Reading>
  read(): Promise<Reading>
  /** Writes into one text of the page alone; answers what stood there, or undefined where there is none. */
  write(text: string): Promise<string | undefined>
  /** The same as `visit` once colleagues have changed all names and words that the office tells, but for what says this. */
  visitChanged(path: string, query: object, but: string): Promise<Reading>
  /** Nobody looks at this window, and then somebody does again. */
  hide(): Promise<void>
  /** Presses the button of the page, and comes back to it. */
  send(): Promise<string[]>
  /** The same just after another window has gone to another company. */
  sendElsewhere(): Promise<string[]>
  back(): Promise<Reading>
}

/** For the start of a page: somebody who knows nothing of the app, and fills in whatever they find. The office is only read. */
export const equip = () => {
  const sleep = (ms: number) => new Promise(done => setTimeout(done, ms))
  const office = window as unknown as OfficeToRead
  const said = () => (window as unknown as { said: string[] }).said
  const sent: string[] = []
  let isReady = false
  office.answers = async (path, method, how) => {
    const isRead =
      method === 'GET' || /clock\/check|im\/login/.test(path) || (!isReady && path.includes('token/refresh'))
    if (isRead) return
    sent.push(`${method} ${path.replace(/^.*\/api\/v1\//, '')} ${String(how?.body ?? '')}`)
    return Response.json({ code: 1, msg: '不写入', data: null })
  }
  // Files, calls and other sites lead out of the app; Escape takes the place of a browser's own watcher.
  Object.assign(window, { CloseWatcher: undefined, open: () => null })
  HTMLAnchorElement.prototype.click = () => {}

  const top = () =>
    [...document.querySelectorAll<HTMLElement>('.page')].findLast(page => page.dataset.route === history.state.path) ??
    document.body
  const veil = () => [...document.querySelectorAll<HTMLElement>('.veil')].at(-1)
  const isComing = () =>
    office.waiting > 0 ||
    !!document.querySelector('[class*="-leave-"]') ||
    !!top().querySelector('.page-waits, .awaits:empty')
  const rest = async () => {
    const end = performance.now() + 10_000
    for (let [still, last] = [0, -1]; still < 2 && performance.now() < end;) {
      await sleep(25)
      const now = document.querySelectorAll('*').length
      still = isComing() || now !== last ? 0 : still + 1
      last = now
    }
  }
  const until = async (is: () => boolean, most = 1000) => {
    for (let looks = 0; looks < most && !is(); looks++) await sleep(10)
  }
  const escape = async () => {
    for (let tries = 0; veil() && tries < 50; tries++) {
      dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
      await sleep(10)
    }
  }
  const goBack = async () => {
    const { at, path } = history.state
    const isGone = () => history.state.at < at
    for (let tries = 0; tries < 5 && !isGone(); tries++) {
      await escape()
      history.back()
      await until(isGone, 200)
    }
    if (!isGone()) throw new Error(`nobody gets away from ${path}`)
    await rest()
  }
  const press = async (button: HTMLElement | undefined | null) => {
    button?.click()
    await rest()
  }
  const mark = '[role=switch], [role=checkbox], [role=radio], [aria-pressed]'
  const ofTop = (what: string) =>
    [...top().querySelectorAll<HTMLElement>(what)].filter(it => !it.closest('[role=search]'))

  const read = async (): Promise<Reading> => {
    await rest()
    const page = top()
    const fields = [...page.querySelectorAll<HTMLInputElement>('input, textarea')].map(field => field.value)
    const marks = [...page.querySelectorAll<HTMLElement>(`${mark}, .row-value, .person-tile, .picked-people`)]
    const say = (it: HTMLElement) =>
      [(it.ariaLabel || it.innerText).trim(), it.ariaChecked ?? it.ariaPressed].filter(Boolean).join(': ')
    const isTyped = (it: HTMLElement) => it.role === 'switch' || !!it.closest('.record-form')
    return {
      page: history.state.page,
      path: history.state.path,
      typed: [...fields, ...marks.filter(isTyped).map(say)],
      chosen: marks.filter(it => !isTyped(it)).map(say),
    }
  }
  const type = (field: HTMLElement, text: string) => {
    const figure = String(text.length)
    const said = { decimal: figure, numeric: figure, tel: `1358800112${figure}` }[field.inputMode] ?? text
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, said)
    for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }))
  }
  const confirm = () => {
    const buttons = [...(veil()?.querySelectorAll<HTMLElement>('button') ?? [])]
    return buttons.find(({ innerText }) => /^(确定|确认|完成|保存)$/.test(innerText.trim())) ?? buttons.at(-1)
  }
  /** On a sheet, or on a page that answers this one. */
  const choose = async (row: HTMLElement) => {
    const { at } = history.state
    const isBack = () => history.state.at <= at
    said().splice(0)
    await press(row)
    if (veil()) {
      await press(veil()!.querySelector<HTMLElement>('[role=radio], [role=checkbox], [role=option]'))
      await press(confirm())
      await escape()
    }
    if (isBack()) return
    await press(ofTop('[role=checkbox], [role=radio]')[0] ?? ofTop('.address-name')[0])
    if (!isBack()) await press(ofTop('.footer .button').at(-1))
    await until(isBack, 30)
    await escape()
    // Whoever takes a department for a person is asked again a moment later.
    if (said().some(text => text.startsWith('重新选择'))) await until(() => !isBack())
    while (!isBack()) await goBack()
    await rest()
  }
  const fieldsHere = () =>
    ofTop(
      'input:not([type=file]):not([readonly]):not(:disabled), textarea:not([readonly]):not(:disabled)',
    ) as HTMLInputElement[]
  const fill = async (text: string) => {
    const { page } = history.state
    const isHere = () => history.state.page === page
    const fields = fieldsHere()
    for (const field of fields) type(field, text)
    const marks = ofTop(mark).slice(0, 3)
    for (const mark of marks) if (isHere()) await press(mark)
    const rows = ofTop('button.row:has(.none), .person-add, .picked-people')
    for (const row of rows) if (isHere() && row.isConnected) await choose(row)
    return fields.length + marks.length + rows.length > 0
  }
  const send = async () => {
    const { at } = history.state
    sent.splice(0)
    const button = ofTop('.footer .button').at(-1)
    // What is on the phone is ticked no more.
    if (!button?.innerText.startsWith('下载')) await press(button)
    if (veil()) await press(confirm())
    await escape()
    while (history.state.at > at) await goBack()
    return sent.splice(0)
  }
  const visit = async (path: string, query: object) => {
    isReady = true
    const { at, launch } = history.state
    const page = Math.floor(Math.random() * 1e9)
    history.pushState({ at: at + 1, launch, page, path, query: JSON.stringify(query) }, '', path)
    history.back()
    await until(() => history.state.at === at)
    await sleep(0)
    history.forward()
    await until(() => history.state.page === page)
    return read()
  }
  const maker: Maker = {
    visit,
    read,
    send,
    async write(text) {
      const field = fieldsHere().find(({ inputMode }) => !inputMode || inputMode === 'text')
      if (!field) return
      const before = field.value
      type(field, text)
      // Until it lies in the tab.
      await sleep(400)
      return before
    },
    async visitChanged(path, query, but) {
      const change = (said: string) => (said === but || !/^[\u4e00-\u9fff]+$/.test(said) ? said : `${said}改`)
      const changed = JSON.stringify(query, (_, value) => (typeof value === 'string' ? change(value) : value))
      office.changed = change
      const reading = await visit(path, JSON.parse(changed))
      office.changed = undefined
      return reading
    },
    async hide() {
      for (const visibilityState of ['hidden', 'visible']) {
        Object.defineProperty(document, 'visibilityState', { value: visibilityState, configurable: true })
        document.dispatchEvent(new Event('visibilitychange'))
        await sleep(20)
      }
    },
    async sendElsewhere() {
      const { getItem } = Storage.prototype
      const read = (how: typeof getItem) => {
        Storage.prototype.getItem = how
        dispatchEvent(new StorageEvent('storage'))
      }
      read(function (this: Storage, key) {
        return key === 'office.OrganizingId' ? '1' : getItem.call(this, key)
      })
      try {
        return await send()
      } finally {
        read(getItem)
      }
    },
    async back() {
      await goBack()
      return read()
    },
    async make(path, query, text) {
      const { at } = history.state
      await visit(path, query)
      const { page } = history.state
      const isFilled = await fill(text)
      said().splice(0)
      const written = isFilled ? await send() : []
      if (isFilled && history.state.page === page)
        return { ...(await read()), sent: written, changes: written.length + said().length > 0 }
      while (history.state.at > at) await goBack()
    },
  }
  Object.assign(window, { maker })
}
