import { dropFile } from '~/app/frame/files'
import { lasting } from '~/app/frame/storage'
import type { KeptMessage, LocalRecords } from './localRecords'

declare module '~/app/frame/storage' {
  interface LastingKeys {
    [each: `unsent ${string}`]: KeptMessage
  }
}

const prefix = 'unsent '
/** Whoever hasn't come back by then won't. */
const longest = 30 * 86_400_000

/**
 * What hasn't left yet lies in a second place, too: browsers empty their databases by themselves when a phone is full,
 * and a logout leaves nothing else of the chats.
 */
export const createUnsentNotes = (local: LocalRecords) => {
  const placeOf = (key: string) => `${prefix}${local.userId} ${key}` as const
  const own = new Set<string>()
  const drop = (key: string) => {
    const path = lasting.get(placeOf(key))?.content.localMediaPath
    own.delete(key)
    lasting.remove(placeOf(key))
    if (path && ![...local.unsent.values()].some(({ content }) => content.localMediaPath === path)) dropFile(path)
  }
  return {
    /** What another window has to send is for that one to note. */
    write(isOurs: (kept: KeptMessage) => boolean) {
      for (const [key, kept] of local.unsent) {
        if (!isOurs(kept)) continue
        own.add(key)
        const { binaryContent, ...content } = kept.content
        // A file's small picture is made again.
        lasting.set(placeOf(key), content.localMediaPath ? { ...kept, content } : kept)
      }
      for (const key of own) if (!local.unsent.has(key)) drop(key)
    },
    /** Another user's messages come, or none. */
    leave: () => own.clear(),
    /** What the database has lost. */
    missing() {
      for (const place of lasting.keys(prefix))
        if (lasting.get(place)!.time < Date.now() - longest) lasting.remove(place)
      return lasting
        .keys(placeOf(''))
        .map(place => lasting.get(place)!)
        .filter(({ key }) => !local.unsent.has(key!))
    },
  }
}
