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

const isCalled = (text: string, at: number, { displayName }: Picked) =>
  text.startsWith(displayName, at + 1) && !/\S/.test(text.charAt(at + 1 + displayName.length))

/** With the one whom the text names now, too: it replaces an earlier pick of that name which doesn't stand there any more. */
export const withMention = (text: string, picked: Picked[], user: Picked) => {
  const isNamesake = ({ displayName }: Picked) => displayName === user.displayName
  const others = [...text.matchAll(/@/g)].filter(({ index }) => isCalled(text, index, user)).length - 1
  return [...picked.filter(it => !isNamesake(it)), ...picked.filter(isNamesake).slice(0, others), user]
}

/** Whom a text mentions: 1 some of the picked people, 2 all. A name may hold blanks, and occurs twice. */
export const mentionsIn = (text: string, picked: Picked[]) => {
  const targets = new Set<string>()
  for (const { index } of text.matchAll(/@/g)) {
    const called = picked.filter(person => isCalled(text, index, person))
    if (called.some(({ uid }) => uid === '@all')) return { mentionedType: 2, mentionedTargets: [...targets] }
    called.forEach(({ uid }) => targets.add(uid))
  }
  return { mentionedType: targets.size ? 1 : 0, mentionedTargets: [...targets] }
}
