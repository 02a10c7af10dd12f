import { afterAll, test } from 'vitest'
import { live } from './life'
import { people } from './people'
import { tidyAll } from './world'

/** Each file that tells of a life exports it under its own name; it is lived beside the lives of the people, who join, move and leave whatever they have begun. */
const lives = Object.fromEntries(
  Object.entries(
    import.meta.glob<Record<string, object>>(['./*.ts', '!./*.test.ts', '!./tellYears.ts'], { eager: true }),
  ).flatMap(([file, all]) => {
    const name = file.slice(2, -3)
    return all[name] && 'acts' in all[name] ? [[name, all[name]]] : []
  }),
)

/** All of them in one office: what meets there meets in real ones. */
const together = 'everything'

export const alone = Object.entries(lives).map(([name, life]): [string, object[]] => [name, [life]])
export const everything: [string, object[]][] = [[together, Object.values(lives).filter(life => !('settings' in life))]]

const { YEARS_SEED, YEARS_MINUTES, YEARS_ONLY, YEARS_FROM } = process.env
const begins = YEARS_FROM ? ` --from ${YEARS_FROM}` : ''
const first = Number(YEARS_SEED || 1)
const until = performance.now() + Number(YEARS_MINUTES || 0) * 60_000
let lived = 0

const one = async (name: string, some: readonly object[], seed: number, part: number) => {
  try {
    const isOwn = some.some(life => 'settings' in life)
    if (await live(isOwn ? [...some] : [...new Set([people, ...some])], seed, { shrinkFor: 40_000, part })) lived++
  } catch (error) {
    ;(error as Error).message =
      `\nnpm run years -- --only ${name} --seed ${seed}${begins}\n\n${(error as Error).message}`
    throw error
  }
}

/** `npm test` lives through the first `part` of each alone. */
export const tellYears = (all: [string, object[]][], part = 1) => {
  const chosen = all.filter(([name]) => !YEARS_ONLY || YEARS_ONLY.split(',').includes(name))
  for (const [at, [name, some]] of chosen.entries())
    test(`half a year of ${name}`, { timeout: 3_600_000 }, async () => {
      // Time that a life leaves over is the next one's.
      const end = performance.now() + (until - performance.now()) / (chosen.length - at)
      let seed = first
      do await one(name, some, seed++, YEARS_SEED ? 1 : part)
      while (performance.now() < end)
    })
  if (!chosen.length) test.skip('others are told', () => {})

  afterAll(() => {
    if (YEARS_MINUTES) console.log(`${lived} half-years without a fault, seeds from ${first} on`)
    tidyAll()
  })
}
