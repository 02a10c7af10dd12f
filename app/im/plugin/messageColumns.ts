import type { KeptMessage } from './localRecords'

/** A text and nothing else: what most messages are. */
const isPlain = ({ content, to, key, clock, localExtra }: KeptMessage) => {
  const { type: _, searchableContent, mentionedType, mentionedTargets, ...rest } = content
  return (
    searchableContent !== undefined &&
    !mentionedType &&
    !mentionedTargets?.length &&
    !Object.keys(rest).length &&
    !to &&
    !key &&
    !clock &&
    !localExtra
  )
}
const nobody: string[] = []
/** In the database the chat of a message has its old name. */
const toStored = ({ chatId, ...rest }: KeptMessage) => ({ ...rest, talk: chatId })
const fromStored = ({ talk, ...rest }: ReturnType<typeof toStored>): KeptMessage => ({ ...rest, chatId: talk })

const width = 6

/** The database keeps so many messages in one block, by their ids. */
export const together = 128

/** Messages as columns: a start reads them in half the time of whole records. */
export const packMessages = (messages: KeptMessage[]) => {
  const names = [...new Set(messages.flatMap(({ chatId, from }) => [chatId, from]))]
  const at = new Map(names.map((name, index) => [name, index]))
  return {
    names,
    numbers: Int32Array.from(
      messages.flatMap(({ id, status, direction, chatId, from, content }) => [
        id,
        status,
        direction,
        at.get(chatId)!,
        at.get(from)!,
        content.type,
      ]),
    ),
    times: Float64Array.from(messages.map(({ time }) => time)),
    uids: messages.map(({ uid }) => uid).join(' '),
    texts: messages.map(kept => (isPlain(kept) ? kept.content.searchableContent : undefined)),
    others: new Map(messages.flatMap((kept, index) => (isPlain(kept) ? [] : [[index, toStored(kept)]]))),
  }
}

export const unpackMessages = ({
  names,
  numbers,
  times,
  uids,
  texts,
  others,
}: ReturnType<typeof packMessages>): KeptMessage[] =>
  uids.split(' ').map((uid, index) => {
    const searchableContent = texts[index]
    if (searchableContent === undefined) return fromStored(others.get(index)!)
    const at = index * width
    return {
      id: numbers[at],
      uid,
      chatId: names[numbers[at + 3]],
      from: names[numbers[at + 4]],
      content: { type: numbers[at + 5], searchableContent, mentionedType: 0, mentionedTargets: nobody },
      time: times[index],
      status: numbers[at + 1],
      direction: numbers[at + 2],
    }
  })
