import type { Mention } from '~/app/im/store/drafts'

/** Puts the picked name in the place of the "@" before the cursor. */
export const addMention = (text: string, cursor: number, { displayName }: Pick<Mention, 'displayName'>) =>
  `${text.slice(0, cursor - 1)}@${displayName} ${text.slice(cursor)}`

const isCalled = (text: string, at: number, { displayName }: Mention) =>
  text.startsWith(displayName, at + 1) && !/\S/.test(text.charAt(at + 1 + displayName.length))

/** With the one whom the text names now, too: it replaces an earlier pick of that name which doesn't stand there any more. */
export const withMention = (text: string, picked: Mention[], user: Mention) => {
  const isNamesake = ({ displayName }: Mention) => displayName === user.displayName
  const others = [...text.matchAll(/@/g)].filter(({ index }) => isCalled(text, index, user)).length - 1
  return [...picked.filter(it => !isNamesake(it)), ...picked.filter(isNamesake).slice(0, others), user]
}

/** Whom a text mentions: 1 some of the picked people, 2 all. A name may hold blanks, and occurs twice. */
export const mentionsIn = (text: string, picked: Mention[]) => {
  const targets = new Set<string>()
  for (const { index } of text.matchAll(/@/g)) {
    const called = picked.filter(person => isCalled(text, index, person))
    if (called.some(({ uid }) => uid === '@all')) return { mentionedType: 2, mentionedTargets: [...targets] }
    called.forEach(({ uid }) => targets.add(uid))
  }
  return { mentionedType: targets.size ? 1 : 0, mentionedTargets: [...targets] }
}
