import type { UserInfo } from '~/model/im'
import { tabStorage } from '~/app/frame/storage'

type Picked = Pick<UserInfo, 'uid' | 'displayName'>

declare module '~/app/frame/storage' {
  interface TabKeys {
    [each: `draft.mentions ${string}`]: Picked[]
  }
}

/** An unsent text holds names alone: whom they mean is kept beside it, and goes with all drafts at a logout. */
const place = (chat: string) => `draft.mentions ${chat}` as const
export const keepMentions = (chat: string, picked: Picked[]) => {
  const people = picked.map(({ uid, displayName }) => ({ uid, displayName }))
  if (people.length) tabStorage.set(place(chat), people)
  else tabStorage.remove(place(chat))
}
export const keptMentions = (chat: string) => tabStorage.get(place(chat)) ?? []

/** Puts the picked name in the place of the "@" before the cursor. */
export const addMention = (text: string, cursor: number, { displayName }: Pick<Picked, 'displayName'>) =>
  `${text.slice(0, cursor - 1)}@${displayName} ${text.slice(cursor)}`

/** Whom a text mentions: 1 some of the picked people, 2 all. */
export const mentionsIn = (text: string, picked: Picked[]) => {
  const mentionedTargets: string[] = []
  let mentionedType = 0
  for (const [, name] of picked.length ? text.matchAll(/@(\S+)(?=\s|$)/g) : []) {
    if (name === '所有人') {
      if (!picked.some(({ uid }) => uid === '@all')) continue
      mentionedType = 2
      break
    }
    // Names occur twice.
    for (const { uid, displayName } of picked) {
      if (displayName !== name) continue
      mentionedType = 1
      if (!mentionedTargets.includes(uid)) mentionedTargets.push(uid)
    }
  }
  return { mentionedType, mentionedTargets }
}
