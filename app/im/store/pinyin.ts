import { shallowRef } from 'vue'
import { reportFault } from '~/app/frame/appFaults'

/** How names are spelled. The tables are large: they come with the first question, or once the phone has nothing else to do. */
const spell = shallowRef<(text: string, options: object) => string[]>()
const known = new Map<string, { full: string; initials: string }>()

const tables = () => import('pinyin-pro')
const load = async () => {
  const it = await tables().catch(reportFault)
  if (!it) return void setTimeout(load, 15_000)
  known.clear()
  spell.value = it.pinyin as unknown as typeof spell.value
}
let isWanted = false
export const fetchSpelling = () => {
  if (!isWanted) void load()
  isWanted = true
}
export const canSpell = () => !!spell.value

/** Some letters are read otherwise in a surname, and nobody can type ü. */
const asPerson = { surname: 'head', v: true }

export const spelling = (name: string, isPerson = true) => {
  fetchSpelling()
  const key = `${isPerson} ${name}`
  let found = known.get(key)
  if (!found) {
    const parts = (pattern: string) =>
      spell.value
        ? spell
            .value(name, { toneType: 'none', type: 'array', pattern, nonZh: 'consecutive', ...(isPerson && asPerson) })
            .join('')
            .trim()
            .toLowerCase()
        : name.toLowerCase()
    found = { full: parts('pinyin'), initials: parts('first') }
    known.set(key, found)
  }
  return found
}
