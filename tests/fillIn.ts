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
  /** What each of its files shows beside itself, such as how far it is. */
  files: string[]
  /** The names of its components. */
  parts: string[]
}
export interface Made extends Reading {
  /** What each field was given to say, by its name. */
  words: [name: string, word: string][]
  /** What its button would have the office write. */
  sent: string[]
  /** What was said instead, such as what is missing. */
  said: string[]
}
export interface Maker {
  /** Opens a page above, and fills in whatever can be; undefined where there is nothing, or it has led on: then it is closed again. */
  make(path: string, query: object, text: string): Promise<Made | undefined>
  /** Opens a page above, fills it in with a file, if it takes any, and is in another app at once, until that has arrived; undefined where there is nothing. */
  leave(path: string, query: object, text: string): Promise<Reading | undefined>
  /** Only looks at it. */
  visit(path: string, query: object): Promise<Reading>
  read(): Promise<Reading>
  /** Changes one thing on the page: a text, or else whatever there is. */
  write(text: string): Promise<Reading>
  /** Colleagues have changed all names, words and days that the office tells, but for what says this; without it, nothing. */
  change(but?: string[]): Promise<void>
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
      method === 'GET' ||
      /clock\/check|im\/login|attachment\/upload/.test(path) ||
      (!isReady && path.includes('token/refresh'))
    if (isRead) return
    sent.push(`${method} ${path.replace(/^.*\/api\/v1\//, '')} ${String(how?.body ?? '')}`)
    return Response.json({ code: 1, msg: '不写入', data: null })
  }
  // Files, calls and other sites lead out of the app; Escape takes the place of a browser's own watcher.
  Object.assign(window, { CloseWatcher: undefined, open: () => null })
  HTMLAnchorElement.prototype.click = () => {}
  /** Whoever is asked for a file has taken this one. */
  HTMLInputElement.prototype.click = function () {
    if (this.type !== 'file') return HTMLElement.prototype.click.call(this)
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 40 })
    canvas.getContext('2d')!.fillRect(0, 0, 40, 40)
    const photo = Uint8Array.from(atob(canvas.toDataURL().split(',')[1]), letter => letter.charCodeAt(0))
    const [name, ...parts] = this.accept.startsWith('image')
      ? ['舞台.png', photo]
      : this.accept.startsWith('video')
        ? ['彩排.mp4', 'a film']
        : ['节目单.pdf', '%PDF-1.4']
    const chosen = new DataTransfer()
    chosen.items.add(new File(parts, name as string, { type: this.accept.startsWith('image') ? 'image/png' : '' }))
    this.files = chosen.files
    this.dispatchEvent(new Event('change'))
  }

  const top = () =>
    [...document.querySelectorAll<HTMLElement>('.page')].findLast(page => page.dataset.route === history.state.path) ??
    document.body
  const veil = () => [...document.querySelectorAll<HTMLElement>('.veil')].at(-1)
  const isComing = () =>
    office.waiting > 0 ||
    !!document.querySelector('[class*="-leave-"], [data-moves]') ||
    !!top().querySelector('.page-waits, .awaits:empty')
  const rest = async () => {
    const end = performance.now() + 30_000
    let looks = 2
    for (let [still, last] = [0, -1]; still < looks && performance.now() < end;) {
      const begun = performance.now()
      await sleep(25)
      // Whoever has had no turn themselves can't say that nothing more is drawn, and code comes late, too.
      const isBusy = performance.now() - begun > 50
      if (isBusy) looks = 12
      const now = document.querySelectorAll('*').length
      still = isBusy || isComing() || now !== last ? 0 : still + 1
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
      await until(() => isGone() || !!veil(), 200)
      // A page that asks what becomes of its work stands there again a moment later.
      await rest()
      const discard = [...(veil()?.querySelectorAll('button') ?? [])].find(({ innerText }) =>
        innerText.startsWith('放弃'),
      )
      if (!discard) continue
      discard.click()
      await until(isGone, 200)
      await rest()
    }
    if (!isGone()) throw new Error(`nobody gets away from ${path}`)
  }
  const press = async (button: HTMLElement | undefined | null) => {
    button?.click()
    await rest()
  }
  const marks = '[role=switch], [role=checkbox], [role=radio], [aria-pressed]'
  const rows = 'button.row:has(.none), .person-add, .picked-people'
  /** Days to plan, and the shifts for them. */
  const [days, shifts] = ['.schedule-rows [aria-label]:not(.still)', '.schedule-tiles button:not(.erase)']
  const ofTop = (what: string) =>
    [...top().querySelectorAll<HTMLElement>(what)].filter(it => !it.closest('[role=search]'))

  /** As Vue holds it, also in a built app. */
  interface Drawn {
    type?: { __name?: string }
    el?: Node | null
    component?: { subTree?: Drawn } | null
    suspense?: { activeBranch?: Drawn } | null
    children?: unknown
  }
  const partsOf = (drawn: Drawn | null | undefined, page: HTMLElement): string[] => {
    if (!drawn || typeof drawn !== 'object') return []
    const name = drawn.type?.__name
    const children = Array.isArray(drawn.children) ? (drawn.children as Drawn[]) : []
    return [
      ...(name && page.contains(drawn.component?.subTree?.el ?? null) ? [name] : []),
      ...[drawn.component?.subTree, drawn.suspense?.activeBranch, ...children].flatMap(it => partsOf(it, page)),
    ]
  }

  const read = async (): Promise<Reading> => {
    await rest()
    const page = top()
    const fields = [...page.querySelectorAll<HTMLInputElement>('input, textarea')].map(field => field.value)
    const others = [...page.querySelectorAll<HTMLElement>(`${marks}, .row-value, .person-tile, .picked-people`)]
    const say = (it: HTMLElement) =>
      [(it.ariaLabel || it.innerText).trim(), it.ariaChecked ?? it.ariaPressed].filter(Boolean).join(': ')
    const isTyped = (it: HTMLElement) => it.role === 'switch' || !!it.closest('.record-form')
    return {
      page: history.state.page,
      path: history.state.path,
      typed: [...fields, ...ofTop('.fresh').map(day => day.innerText), ...others.filter(isTyped).map(say)],
      chosen: others.filter(it => !isTyped(it)).map(say),
      files: ofTop('.tile:not(.tile-add), .file-row').map(
        it => it.querySelector<HTMLElement>('.tile-state, small')?.innerText.trim() ?? '',
      ),
      parts: partsOf((document.querySelector('#app') as unknown as { _vnode: Drawn })._vnode, page),
    }
  }
  const mobile = '1358800'
  /** No two fields of a page say the same, but for figures. */
  const type = (field: HTMLElement, text: string, at = 0) => {
    const figure = String(text.length)
    const said =
      { decimal: figure, numeric: figure, tel: `${mobile}${100 + at}${figure}` }[field.inputMode] ??
      text + String.fromCodePoint(0x4e00 + at)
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
    const isEnd = /结束|截止|毕业/.test(row.innerText)
    const isBack = () => history.state.at <= at
    said().splice(0)
    row.click()
    // Its code may still be on the way.
    await until(() => !!veil() || !isBack() || said().length > 0, 200)
    await rest()
    if (veil()) {
      await press(veil()!.querySelector<HTMLElement>('[role=radio], [role=checkbox], [role=option]'))
      const place = veil()?.querySelector<HTMLElement>('.text-sheet input')
      if (place) type(place, '灯')
      // Whatever begins now ends later.
      const wheels = isEnd ? [...(veil()?.querySelectorAll('[role=spinbutton]') ?? [])].slice(0, -1) : []
      const later = wheels.map(wheel => wheel.querySelector('[class*=--selected]')?.nextElementSibling)
      await press(later.findLast(Boolean) as HTMLElement | undefined)
      await press(confirm())
      await escape()
    }
    if (isBack()) return
    // Whoever is chosen already would be taken away.
    await press(ofTop('[role=checkbox]:not([aria-checked=true]), [role=radio]')[0] ?? ofTop('.address-name')[0])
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
  const nameOf = (field: HTMLInputElement) =>
    (field.ariaLabel || field.labels?.[0]?.innerText || field.placeholder).trim().split('\n')[0]
  const fill = async (text: string) => {
    const { page } = history.state
    const isHere = () => history.state.page === page
    // What is to be changed first, or isn't there yet.
    for (const opener of ofTop('[aria-label^="编辑"], .rows-add').slice(0, 2)) if (isHere()) await press(opener)
    const seen = new Set<HTMLElement>()
    const isEmpty = (row: HTMLElement) => row.matches(rows) && (!seen.has(row) || !!row.querySelector('.none'))
    // One choice may ask for more, or take another one back.
    for (let rounds = 0; rounds < 2 && isHere(); rounds++) {
      for (const field of fieldsHere()) if (!seen.has(field)) type(field, text, seen.add(field).size)
      for (const mark of rounds ? [] : ofTop(marks).slice(0, 3))
        if (isHere()) {
          seen.add(mark)
          await press(mark)
        }
      for (const question of ofTop('[role=radiogroup]:not(:has([aria-checked=true]))'))
        if (isHere()) await press(question.querySelector<HTMLElement>('[role=radio]'))
      for (const row of ofTop(rows).toReversed())
        if (isHere() && row.isConnected && isEmpty(row)) {
          seen.add(row)
          await choose(row)
        }
    }
    return seen.size > 0
  }
  const uploads = () => ofTop('.tile-add, .upload > .link')
  const haveArrived = () => until(() => !ofTop('.tile-state, .file-row small').length)
  const send = async () => {
    const { at } = history.state
    sent.splice(0)
    const button = ofTop('.footer .button, .section-save .button').at(-1)
    // What is on the phone is ticked no more.
    if (!button?.innerText.startsWith('下载')) await press(button)
    // What is asked back has an answer above the way back.
    if (veil()) await press(veil()!.querySelector<HTMLElement>('[role=menuitem]') ?? confirm())
    await escape()
    while (history.state.at > at) await goBack()
    return sent.splice(0)
  }
  const visit = async (path: string, query: object) => {
    isReady = true
    const { at, launch } = history.state
    const page = Math.floor(Math.random() * 1e9)
    const { changed = text => text } = office
    const handed = JSON.stringify(query, (_, value) => (typeof value === 'string' ? changed(value) : value))
    history.pushState({ at: at + 1, launch, page, path, query: handed }, '', path)
    const open = () => document.querySelectorAll(`.page[data-route="${path}"]`).length
    const before = open()
    history.back()
    await until(() => history.state.at === at)
    await sleep(0)
    history.forward()
    await until(() => history.state.page === page)
    // On a busy machine one like it below would be taken for it.
    await until(() => open() > before)
    return read()
  }
  const look = (visibilityState: string) => {
    Object.defineProperty(document, 'visibilityState', { value: visibilityState, configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }
  const maker: Maker = {
    visit,
    read,
    send,
    async write(text) {
      const fields = fieldsHere()
      const field = fields.find(({ inputMode }) => !inputMode || inputMode === 'text') ?? fields[0]
      const [mark] = ofTop(marks)
      const [row] = ofTop(rows)
      const day = ofTop(days).at(-1)
      if (field) type(field, text)
      else if (mark) await press(mark)
      else if (row) await choose(row)
      else if (day) {
        const planned = day.innerText.slice(0, 2)
        await press(day)
        await press(ofTop(shifts).find(({ innerText }) => !planned || !innerText.startsWith(planned)))
      }
      // Until it lies in the tab.
      await sleep(400)
      return read()
    },
    change(but) {
      const today = new Date().toLocaleDateString('sv')
      const otherDay = (date: string, month: string, day: string) =>
        date === today ? date : month + String((Number(day) % 28) + 1).padStart(2, '0')
      const changed = (text: string) =>
        /^[\u4e00-\u9fff]+$/.test(text) ? `${text}改` : text.replace(/^(\d{4}-\d\d-)(\d\d)/, otherDay)
      office.changed = but && (text => (but.includes(text) ? text : changed(text)))
      return Promise.resolve()
    },
    async hide() {
      for (const visibilityState of ['hidden', 'visible']) {
        look(visibilityState)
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
    async leave(path, query, text) {
      const { at } = history.state
      await visit(path, query)
      const { page } = history.state
      const isFilled = await fill(text)
      if (isFilled && history.state.page === page) {
        uploads()[0]?.click()
        await sleep(0)
        look('hidden')
        await haveArrived()
        await sleep(100)
        return read()
      }
      while (history.state.at > at) await goBack()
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
      if (isFilled && history.state.page === page) {
        for (const upload of uploads()) await press(upload)
        await haveArrived()
      }
      const words = fieldsHere()
        .filter(({ value }) => value.startsWith(text) || value.startsWith(mobile))
        .map((field): [string, string] => [nameOf(field), field.value])
      said().splice(0)
      const written = isFilled ? await send() : []
      if (isFilled && history.state.page === page) return { ...(await read()), words, sent: written, said: [...said()] }
      while (history.state.at > at) await goBack()
    },
  }
  Object.assign(window, { maker })
}
