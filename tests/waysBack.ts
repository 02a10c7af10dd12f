import { readFileSync } from 'node:fs'

export interface WayBack {
  /** The request that undoes it, `again` (with what stood there before), `asks “its question”`, or why there is nothing to lose; several where it depends (on what). */
  way: string
  /** Who does that: whoever slipped may have left, or lost the function. */
  by: string
}

/** What `undo.txt` says of each request: under the record that it changes, and who looks after that, `METHOD path: way`, with `— who` where it is somebody else. */
export const waysBack = new Map<string, WayBack>()

let owners = ''
for (const line of readFileSync(new URL('../server/core/requests/undo.txt', import.meta.url), 'utf8').split('\n')) {
  if (!line) continue
  const [, heading] = /^# .+?: (.+)$/.exec(line) ?? []
  if (heading) owners = heading
  else {
    const [, door, way, by = owners] = /^(\S+ \S+): (.+?)(?: — (.+))?$/.exec(line)!
    waysBack.set(door, { way, by })
  }
}
