/*
 * Turns messages into parallel arrays and back again. The numeric fields share one flat array,
 * seven a message, while the other arrays hold one entry each at the message's index. unpack
 * relies on the order in which pack writes, so both must change together.
 */
import type { Kept } from './mirror'

/** What every message has stands in columns: a start reads them in half the time of whole records. */
export const pack = (messages: Kept[]) => {
  // Each name is stored once and messages hold its index: talk and from of [g, a] and [g, g] give
  // names [g, a] and the pairs 0, 1 and 0, 0.
  const names = [...new Set(messages.flatMap(({ talk, from }) => [talk, from]))]
  const at = new Map(names.map((name, index) => [name, index]))
  return {
    names,
    numbers: Float64Array.from(
      messages.flatMap(({ id, time, status, direction, talk, from, content }) => [id, time, status, direction, at.get(talk)!, at.get(from)!, content.type]),
    ),
    uids: messages.map(({ uid }) => uid),
    texts: messages.map(({ content }) => content.searchableContent),
    contents: messages.map(({ content: { type: _, searchableContent: __, ...rest } }) => (Object.keys(rest).length ? rest : undefined)),
    others: messages.map(({ to, key, localExtra }) => (to || key || localExtra ? { to, key, localExtra } : undefined)),
  }
}

export const unpack = ({ names, numbers, uids, texts, contents, others }: ReturnType<typeof pack>): Kept[] =>
  uids.map((uid, index) => {
    // The third message (index 2) begins at 14, so its talk is at 18.
    const at = index * 7
    const content = { type: numbers[at + 6], searchableContent: texts[index] }
    const kept: Kept = {
      id: numbers[at],
      uid,
      talk: names[numbers[at + 4]],
      from: names[numbers[at + 5]],
      content: contents[index] ? { ...content, ...contents[index] } : content,
      time: numbers[at + 1],
      status: numbers[at + 2],
      direction: numbers[at + 3],
    }
    return others[index] ? { ...kept, ...others[index] } : kept
  })
