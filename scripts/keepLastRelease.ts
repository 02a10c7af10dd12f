import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

/** Phones keep the app open over an update: the code of the release before stays for them. */
export const lastRelease = (root: string) => ({
  name: 'last-release',
  apply: 'build' as const,
  writeBundle(_: unknown, bundle: object) {
    const assets = join(root, 'dist/app/assets')
    const list = join(root, 'dist/.release')
    const now = Object.keys(bundle).map(name => basename(name))
    const before = existsSync(list) ? readFileSync(list, 'utf8').split('\n') : now
    // A change of the server alone is no other release.
    const isOther = now.some(name => !before.includes(name))
    const kept = existsSync(assets)
      ? readdirSync(assets).filter(file => !isOther || before.some(name => file.startsWith(name)))
      : []
    for (const file of kept) cpSync(join(assets, file), join(root, 'dist.next/app/assets', file), { force: false })
    writeFileSync(join(root, 'dist.next/.release'), (isOther ? now : before).join('\n'))
  },
})
