/** How names are spelled. The tables are large, so they come when the app has time. */
let spell: ((text: string, options: object) => string[]) | undefined
const known = new Map<string, { full: string; initials: string }>()

export const pinyinReady = new Promise(resolve => setTimeout(resolve, 600))
  .then(() => import('pinyin-pro'))
  .then(({ pinyin }) => {
    spell = pinyin as unknown as typeof spell
    known.clear()
  })

export const spelling = (name: string) => {
  let found = known.get(name)
  if (!found) {
    const parts = (pattern: string) =>
      spell ? spell(name, { toneType: 'none', type: 'array', pattern, nonZh: 'consecutive' }).join('').trim().toLowerCase() : name.toLowerCase()
    found = { full: parts('pinyin'), initials: parts('first') }
    known.set(name, found)
  }
  return found
}
