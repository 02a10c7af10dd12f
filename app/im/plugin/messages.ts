import { MessageStatus } from '~/model/im/constants'
import type { ConversationKey, WireMessage, WirePayload } from '~/model/im/wire'
import { codeOf, type Done, type Engine } from './engine'
import { type Kept, order } from './mirror'

type Test = (kept: Kept) => boolean

/** The operations on messages: what this device holds, and what the office has beyond it. Lists are oldest first. */
export const messageOperations = ({ mirror, sync, connection, emit, call, ask }: Engine) => {
  const json = JSON.stringify
  const texts = (found: Kept[]) => json(found.map(mirror.messageOf))
  const keyOf = (conv: string) => JSON.parse(conv) as ConversationKey
  const listOf = (conv: string) => [mirror.find(keyOf(conv))?.list ?? []]
  const lists = (types: number[], lines: number[]) => mirror.talksOf(types, lines).map(({ list }) => list)
  /** For searches: also what was found in the office. */
  const allOf = (conv: string) => {
    const talk = mirror.find(keyOf(conv))
    return talk ? [talk.list, mirror.apart().filter(kept => kept.talk === talk.id)] : []
  }
  const by =
    (user = '', types: number[] = []): Test =>
    kept =>
      (!user || kept.from === user) && (!types.length || types.includes(kept.content.type))

  const select = (from: Kept[][], test: Test) => {
    const found = from.flatMap(list => list.filter(test))
    return from.length > 1 ? found.sort(order) : found
  }
  /** The nearest on one side of a place; a chat of years isn't gone through for twenty of them. */
  const walk = (list: Kept[], place: number, older: boolean, count: number, test: Test) => {
    const found: Kept[] = []
    for (let at = place; list[at] && found.length < count; at += older ? -1 : 1)
      if (test(list[at])) found.push(list[at])
    return older ? found.reverse() : found
  }
  /** The nearest on one side of a message; of the newest, or the oldest, without one. */
  const page = (from: Kept[][], id: number, older: boolean, count: number, test: Test) => {
    const mark = mirror.messages.get(id)
    if (id && !mark) return '[]'
    const [list] = from
    const place = mark ? list.indexOf(mark) : older ? list.length : -1
    if (from.length === 1 && (!mark || place >= 0))
      return texts(walk(list, place + (older ? -1 : 1), older, count, test))
    const found = select(from, kept => test(kept) && (!mark || (older ? order(kept, mark) < 0 : order(kept, mark) > 0)))
    return texts(older ? found.slice(-count) : found.slice(0, count))
  }
  const search = (from: Kept[][], word: string, test: Test) => {
    const matches = mirror.matcher(word)
    return select(from, kept => test(kept) && matches(kept))
  }
  const part = (found: Kept[], newest: boolean, count: number, from: number) =>
    texts((newest ? found.reverse() : found).slice(from, from + count))

  /**
   * A page of the office. It joins the local run only where it touches it, so that the run has no
   * holes; what the user deleted here stays away, and a page of nothing else doesn't count as the end.
   */
  const load = async (key: ConversationKey, before: string, count: number, types: number[]) => {
    const talk = mirror.talk(key)
    const oldest = talk.list.find(kept => kept.uid)?.uid
    const joins = !types.length && (before === '0' || (!!oldest && BigInt(before) >= BigInt(oldest)))
    const shown: Kept[] = []
    for (let from = before; !shown.length;) {
      const { messages } = await connection.line.ask('history', { conversation: key, before: from, count, types })
      if (!messages.length) break
      for (const message of messages) {
        const known = mirror.uids().get(message.uid)
        if (!known && mirror.isGone(message)) continue
        const kept = known ?? mirror.keep(message)
        if (!known || (joins && known.apart)) {
          kept.apart = joins ? undefined : true
          mirror.add(kept)
        }
        shown.push(kept)
      }
      from = messages.at(-1)!.uid
    }
    return shown.reverse()
  }

  const takeApart = (message: WireMessage) => {
    const known = mirror.uids().get(message.uid)
    const kept = known ?? { ...mirror.keep(message), apart: true }
    if (!known) mirror.add(kept)
    return kept
  }
  /** Older pages, until this message is a part of the conversation's run. */
  const reach = async (kept: Kept) => {
    const { key, list } = mirror.talks.get(kept.talk)!
    while (kept.apart) if (!(await load(key, list.find(({ uid }) => uid)?.uid ?? '0', 200, [])).length) return
  }

  const change = (id: number, fields: Partial<Kept>) => {
    const kept = mirror.messages.get(id)
    if (!kept) return
    mirror.update(kept, fields)
    emit('onMessageUpdate', json(mirror.messageOf(kept)))
  }
  const one = (kept?: Kept) => (kept ? json(mirror.messageOf(kept)) : 'null')

  return {
    getMessage: (id: number) => one(mirror.messages.get(id)),
    getMessageByUid: (uid: string) => one(mirror.uids().get(uid)),

    getMessages: (conv: string, contents: number[], from: number, older: boolean, count: number, user: string) =>
      page(listOf(conv), from, older, count, by(user, contents)),
    getMessagesEx: (
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
      user: string,
    ) => page(lists(types, lines), from, older, count, by(user, contents)),
    getUserMessages: (user: string, conv: string, contents: number[], from: number, older: boolean, count: number) =>
      page(listOf(conv), from, older, count, by(user, contents)),
    getUserMessagesEx: (
      user: string,
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
    ) => page(lists(types, lines), from, older, count, by(user, contents)),
    getMessagesV2: (conv: string, from: number, older: boolean, count: number, user: string, success?: Done) =>
      call(success, page(listOf(conv), from, older, count, by(user))),
    getMessagesExV2: (
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
      user: string,
      success?: Done,
    ) => call(success, page(lists(types, lines), from, older, count, by(user, contents))),
    getMessagesEx2V2: (
      types: number[],
      lines: number[],
      status: number[],
      from: number,
      older: boolean,
      count: number,
      user: string,
      success?: Done,
    ) =>
      call(
        success,
        page(
          lists(types, lines),
          from,
          older,
          count,
          kept => by(user)(kept) && (!status.length || status.includes(kept.status)),
        ),
      ),
    getMessagesByTimestampV2(
      conv: string,
      contents: number[],
      time: number,
      older: boolean,
      count: number,
      user: string,
      success?: Done,
    ) {
      const found = select(
        listOf(conv),
        kept => by(user, contents)(kept) && (older ? kept.time < time : kept.time > time),
      )
      call(success, texts(older ? found.slice(-count) : found.slice(0, count)))
    },
    getUserMessagesV2: (
      user: string,
      conv: string,
      from: number,
      older: boolean,
      count: number,
      _filter: string,
      success?: Done,
    ) => call(success, page(listOf(conv), from, older, count, by(user))),
    getUserMessagesExV2: (
      user: string,
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
      _filter: string,
      success?: Done,
    ) => call(success, page(lists(types, lines), from, older, count, by(user, contents))),

    searchMessage: (conv: string, word: string, user: string) => texts(search(allOf(conv), word, by(user))),
    searchMessageEx: (conv: string, word: string, newest: boolean, count: number, from: number, user: string) =>
      part(search(listOf(conv), word, by(user)), newest, count, from),
    searchMessageByTypes: (
      conv: string,
      word: string,
      contents: number[],
      newest: boolean,
      count: number,
      from: number,
      user: string,
    ) => part(search(listOf(conv), word, by(user, contents)), newest, count, from),
    searchMessageByTypesAndTimes: (
      conv: string,
      word: string,
      contents: number[],
      start: string,
      end: string,
      newest: boolean,
      count: number,
      from: number,
      user: string,
    ) =>
      part(
        search(
          listOf(conv),
          word,
          kept => by(user, contents)(kept) && kept.time >= Number(start) && kept.time <= Number(end),
        ),
        newest,
        count,
        from,
      ),
    searchMessageEx2: (
      types: number[],
      lines: number[],
      contents: number[],
      word: string,
      from: number,
      newest: boolean,
      count: number,
    ) => part(search(lists(types, lines), word, by('', contents)), newest, count, from),

    getRemoteMessages: (
      conv: string,
      before: string,
      count: number,
      success?: Done,
      fail?: Done,
      contents: number[] = [],
    ) =>
      void load(keyOf(conv), before, count, contents).then(
        found => call(success, texts(found)),
        error => call(fail, codeOf(error)),
      ),
    getRemoteMessage: (uid: string, success?: Done, fail?: Done) =>
      ask('message', { uid }, ({ message }) => success?.(texts([takeApart(message)])), fail),
    /** What the office finds beyond this device: from then on the searches here have it, too. */
    searchOffice: (conv: string, word: string, success?: Done, fail?: Done) =>
      ask(
        'search',
        { word, conversation: conv ? keyOf(conv) : undefined },
        ({ messages }) => {
          const fresh = messages.filter(message => !mirror.uids().has(message.uid) && !mirror.isGone(message))
          fresh.forEach(takeApart)
          success?.(fresh.length)
        },
        fail,
      ),
    reachMessage(id: number, success?: Done, fail?: Done) {
      const kept = mirror.messages.get(id)
      void (kept ? reach(kept) : Promise.resolve()).then(
        () => call(success),
        error => call(fail, codeOf(error)),
      )
    },

    recall: (uid: string, success?: Done, fail?: Done) =>
      ask(
        'recall',
        { uid },
        ({ message }) => {
          sync.change({ kind: 'recalled', operator: mirror.userId, message })
          success?.()
        },
        fail,
      ),
    deleteRemoteMessage: (uid: string, success?: Done, fail?: Done) =>
      ask(
        'delete',
        { uid },
        () => {
          sync.change({ kind: 'deleted', uid })
          success?.()
        },
        fail,
      ),
    updateRemoteMessageContent: (uid: string, payload: string, _a: boolean, _b: boolean, success?: Done, fail?: Done) =>
      ask('update', { uid, content: JSON.parse(payload) as WirePayload }, () => success?.(), fail),

    deleteMessage(id: number) {
      const kept = mirror.messages.get(id)
      if (kept) mirror.remove(kept)
      return !!kept
    },
    insertMessage(
      conv: string,
      from: string,
      payload: string,
      status: number,
      _notify: boolean,
      to: string[],
      time: number,
    ) {
      const direction = from === mirror.userId ? 0 : 1
      const talk = mirror.talk(keyOf(conv)).id
      mirror.add({
        id: mirror.newId(),
        uid: '',
        talk,
        from,
        to,
        content: JSON.parse(payload) as WirePayload,
        time: time || connection.now(),
        status,
        direction,
      })
    },
    updateMessage: (id: number, payload: string) => change(id, { content: JSON.parse(payload) as WirePayload }),
    updateMessageStatus: (id: number, status: number) => change(id, { status }),
    setMediaMessagePlayed: (id: number) => change(id, { status: MessageStatus.Played }),
    setMessageLocalExtra: (id: number, localExtra: string) => change(id, { localExtra }),
    clearMessages(conv: string) {
      const talk = mirror.talk(keyOf(conv))
      mirror.empty(talk, talk.list.at(-1)?.time ?? 0)
    },
    clearMessagesByTime: (conv: string, time: number) => mirror.empty(mirror.talk(keyOf(conv)), Number(time)),
  }
}
