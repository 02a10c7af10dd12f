/*
 * Unpacks the sources of given commits into folders of their own and builds each there with the
 * Vite installed here.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'

const office = `export { buildServer } from './server/app'
     export { blockedThread } from './server/core/jobs/blockedThread'
     export { openOffice } from './server/core/office'
     export { furnish } from './server/demo'`
/** Tests find the servers of earlier commits under their numbers, and what one of them makes of days of attendance under `rules`. */
export const buildEarlier = (commits, rules) => {
  // With one commit after a run with two, folder 1 would otherwise stay behind.
  rmSync(resolve('.cache/earlier'), { recursive: true, force: true })
  for (const [at, commit] of commits.entries()) build(commit, resolve('.cache/earlier', String(at)), office)
  if (rules) build(rules, resolve('.cache/earlier/rules'), `export * from './model/rules/attendance/workOut'`)
}
const build = (commit, place, parts) => {
  mkdirSync(place, { recursive: true })
  // The whole archive passes through memory as a tar; Node's default limit of 1 MiB would end git
  // with an error.
  const sources = execFileSync('git', ['archive', commit, 'model', 'server', 'package.json', 'vite.server.config.ts'], {
    maxBuffer: Infinity,
  })
  execFileSync('tar', ['-x'], { cwd: place, input: sources })
  writeFileSync(resolve(place, 'parts.ts'), parts)
  const vite = resolve('node_modules/vite/bin/vite.js')
  const how = ['build', '--config', 'vite.server.config.ts', '--ssr', 'parts.ts', '--logLevel', 'warn']
  // Working in the commit's folder makes Vite take that commit's config and parts.ts; packages are
  // found further up, in this project's node_modules.
  execFileSync(process.execPath, [vite, ...how], { cwd: place, stdio: 'inherit' })
}
