import { reportFault } from '~/app/frame/appFaults'
/** How names are spelled. The tables are large: they come a while after the first names, which a weak line brings before them. */
let spell: ((text: string, options: object) => string[]) | undefined
const known = new Map<string, { full: string; initials: string }>()

const load = async (wait: number): Promise<void> => {
  await new Promise(resolve => setTimeout(resolve, wait))
  const it = await import('pinyin-pro').catch(reportFault)
  if (!it) return load(15_000)
  spell = it.pinyin as unknown as typeof spell
  known.clear()
}
let need = () => {}
export const pinyinReady = new Promise<void>(resolve => (need = resolve)).then(() => load(1500))
export const canSpell = () => !!spell

export const spelling = (name: string) => {
  need()
  let found = known.get(name)
  if (!found) {
    const parts = (pattern: string) =>
      spell
        ? spell(name, { toneType: 'none', type: 'array', pattern, nonZh: 'consecutive' }).join('').trim().toLowerCase()
        : name.toLowerCase()
    found = { full: parts('pinyin'), initials: parts('first') }
    known.set(name, found)
  }
  return found
}
