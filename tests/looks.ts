/** What a look at the page would find; it stands in the window of a page that was started with `watchLooks`. */
export interface Looks {
  /** Drawings and buttons that can hardly be told from what they lie on. */
  pale(on: Element): Promise<string[]>
  /** Labels that stand higher or lower than their values. */
  uneven(on: Element): string[]
  /** Words that come too near to the edge of their row. */
  tight(on: Element): string[]
  /** Fields into which iPhones zoom, so that the rest of the page is out of sight. */
  small(on: Element): string[]
  /** Numbers whose last digits nobody sees. */
  cut(on: Element): string[]
}

export const watchLooks = () => {
  type Colour = [red: number, green: number, blue: number, alpha: number]
  const canvas = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!
  const known = new Map<string, Colour>()
  /** However the style writes it. */
  const read = (style: string): Colour => {
    if (!known.has(style)) {
      canvas.clearRect(0, 0, 1, 1)
      canvas.fillStyle = style
      canvas.fillRect(0, 0, 1, 1)
      known.set(style, [...canvas.getImageData(0, 0, 1, 1).data] as Colour)
    }
    return known.get(style)!
  }
  const light = ([...colour]: Colour) => {
    const [red, green, blue] = colour.map(part => {
      const value = part / 255
      return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
    })
    return red * 0.2126 + green * 0.7152 + blue * 0.0722
  }
  const contrast = (one: Colour, other: Colour) => {
    const [dark, bright] = [light(one), light(other)].sort((a, b) => a - b)
    return (bright + 0.05) / (dark + 0.05)
  }
  const groundOf = (of: Element | null): Colour | undefined => {
    for (let at = of; at; at = at.parentElement) {
      const { backgroundColor, backgroundImage } = getComputedStyle(at)
      if (backgroundImage !== 'none') return
      const colour = read(backgroundColor)
      if (colour[3] === 255) return colour
      if (colour[3]) return
    }
  }
  /** iPhones have none that is thinner than a pixel. */
  const outlineOf = (of: Element) => {
    const { filter, boxShadow } = getComputedStyle(of)
    const [, colour] =
      /(?:drop-shadow\(|^)(rgba?\([^)]*\)).* 1px(?:\)| inset)$/.exec(filter === 'none' ? boxShadow : filter) ?? []
    return colour ? read(colour) : undefined
  }
  /** The colour that most of its dots have; undefined for a photo, which has an edge of its own. */
  const mainColour = async (image: HTMLImageElement): Promise<Colour | undefined> => {
    await image.decode().catch(() => {})
    const size = 24
    canvas.clearRect(0, 0, size, size)
    canvas.filter = getComputedStyle(image).filter
    canvas.drawImage(image, 0, 0, size, size)
    canvas.filter = 'none'
    const { data } = canvas.getImageData(0, 0, size, size)
    const found = new Map<string, [count: number, colour: Colour]>()
    let clear = 0
    for (let at = 0; at < data.length; at += 4) {
      const colour = [...data.slice(at, at + 4)] as Colour
      if (colour[3] < 200) {
        clear++
        continue
      }
      const key = colour.map(part => part >> 5).join()
      found.set(key, [(found.get(key)?.[0] ?? 0) + 1, colour])
    }
    if (clear < size) return
    return [...found.values()].sort(([one], [other]) => other - one)[0]?.[1]
  }
  const isSeen = (it: Element) => it.checkVisibility({ visibilityProperty: true, opacityProperty: false })
  const wordsOf = (of: Element) => {
    const texts = document.createTreeWalker(of, NodeFilter.SHOW_TEXT)
    for (let text; (text = texts.nextNode() as Text | null);)
      if (text.data.trim() && isSeen(text.parentElement!)) return text
  }
  /** Where letters stand, of one line. */
  const baseOf = (of: Element) => {
    const field = of.querySelector('input')
    const text = wordsOf(of)
    const range = document.createRange()
    if (text) range.selectNodeContents(text)
    const lines = field ? [field.getBoundingClientRect()] : text ? [...range.getClientRects()] : []
    if (lines.length !== 1) return
    const { font } = getComputedStyle(field ?? text!.parentElement!)
    canvas.font = font
    const { fontBoundingBoxAscent: above, fontBoundingBoxDescent: below } = canvas.measureText('国')
    return (lines[0].top + lines[0].bottom + above - below) / 2
  }

  const looks: Looks = {
    async pale(on) {
      const found: string[] = []
      for (const button of on.querySelectorAll('.button')) {
        const [own, ground] = [outlineOf(button) ?? groundOf(button), groundOf(button.parentElement)]
        if (isSeen(button) && own && ground && contrast(own, ground) < 1.1)
          found.push(`a button like its ground: ${(button as HTMLElement).innerText}`)
      }
      for (const image of on.querySelectorAll('img')) {
        const ground = isSeen(image) && groundOf(image.parentElement)
        // On white and grey a pale drawing is meant so.
        if (!ground || Math.max(...ground.slice(0, 3)) - Math.min(...ground.slice(0, 3)) < 24) continue
        const colour = outlineOf(image) ?? (await mainColour(image))
        if (colour && contrast(colour, ground) < 1.5) found.push(`a drawing like its ground: ${image.alt || image.src}`)
      }
      return found
    },
    uneven: on =>
      [...on.querySelectorAll('.row')].flatMap(row => {
        const [label, value] = ['.row-label', '.row-value'].map(part => row.querySelector(`:scope > ${part}`))
        const [one, other] = [label && isSeen(row) && baseOf(label), value && baseOf(value)]
        const apart = one && other ? Math.abs(one - other) : 0
        // Further apart they stand on lines of their own.
        return apart > 1 && apart < 12 ? `${label!.textContent} stands ${apart.toFixed(1)} px from its value` : []
      }),
    tight(on) {
      const found = new Set<string>()
      const range = document.createRange()
      for (const row of on.querySelectorAll('.row, .choice-row, .conversation-row, .card, .user-row')) {
        const { top, bottom } = row.getBoundingClientRect()
        const texts = document.createTreeWalker(row, NodeFilter.SHOW_TEXT)
        for (let text; (text = texts.nextNode() as Text | null);) {
          if (!text.data.trim() || !isSeen(text.parentElement!)) continue
          const half = parseFloat(getComputedStyle(text.parentElement!).fontSize) / 2
          range.selectNodeContents(text)
          let [first, last] = [top, bottom]
          for (let at = text.parentElement!; at !== row; at = at.parentElement!)
            if (getComputedStyle(at).overflow !== 'visible') {
              const edge = at.getBoundingClientRect()
              ;[first, last] = [Math.max(first, edge.top), Math.min(last, edge.bottom)]
            }
          const lines = [...range.getClientRects()]
            .map(line => (line.top + line.bottom) / 2)
            // Of more lines than a name may take, the rest is hidden.
            .filter(middle => middle > first && middle < last)
          if (!lines.length) continue
          const room = Math.min(Math.min(...lines) - half - top, bottom - Math.max(...lines) - half)
          if (room < 4) found.add(`${text.data.trim().slice(0, 40)} has ${room.toFixed(1)} px to the edge of its row`)
        }
      }
      return [...found]
    },
    small: on =>
      [...on.querySelectorAll<HTMLInputElement>('input, textarea, [contenteditable=true]')].flatMap(field => {
        const { fontSize } = getComputedStyle(field)
        const isTyped = !/file|checkbox|radio/.test(field.type ?? '')
        return isTyped && parseFloat(fontSize) < 16 ? `${fontSize} in ${field.ariaLabel || field.placeholder}` : []
      }),
    cut(on) {
      const pen = document.createElement('canvas').getContext('2d')!
      return [...on.querySelectorAll<HTMLInputElement>('input[aria-valuemax]')].flatMap(field => {
        pen.font = getComputedStyle(field).font
        const most = field.ariaValueMax!
        return pen.measureText(most).width > field.clientWidth ? `no room for ${most} in ${field.ariaLabel}` : []
      })
    },
  }
  Object.assign(window, { looks })
}
