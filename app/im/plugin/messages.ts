import { MessageStatus } from '~/model/im/constants'
import { type ConversationKey, mostFound, type WireMessage, type WirePayload } from '~/model/im/wire'
import type { Done, PluginContext } from './context'
import { codeOf } from './socketLine'
import { type KeptMessage, order } from './localRecords'

type Test = (kept: KeptMessage) => boolean

/** The operations on messages: what this device holds, and what the office has beyond it. Lists are oldest first. */
export const messageOperations = ({ local, inbox, connection, emit, call, ask }: PluginContext) => {
  const json = JSON.stringify
  const texts = (found: KeptMessage[]) => json(found.map(local.messageOf))
  const keyOf = (conv: string) => JSON.parse(conv) as ConversationKey
  const listOf = (conv: string) => [local.findChat(keyOf(conv))?.list ?? []]
  const lists = (types: number[], lines: number[]) => local.chatsOf(types, lines).map(({ list }) => list)
  /** For searches: also what was found in the office. */
  const allOf = (conv: string) => {
    const chat = local.findChat(keyOf(conv))
    return chat ? [chat.list, local.allFetchedAlone().filter(kept => kept.chatId === chat.id)] : []
  }
  const by =
    (user = '', types: number[] = []): Test =>
    kept =>
      (!user || kept.from === user) && (!types.length || types.includes(kept.content.type))

  const select = (from: KeptMessage[][], test: Test) => {
    const found = from.flatMap(list => list.filter(test))
    return from.length > 1 ? found.sort(order) : found
  }
  /** The nearest on one side of a place; a chat of years isn't gone through for twenty of them. */
  const walk = (
    list: KeptMessage[],
    place: number,
    test: Test,
    { older, count }: { older: boolean; count: number },
  ) => {
    const found: KeptMessage[] = []
    for (let at = place; list[at] && found.length < count; at += older ? -1 : 1)
      if (test(list[at])) found.push(list[at])
    return older ? found.reverse() : found
  }
  /** The nearest on one side of a message; of the newest, or the oldest, without one. */
  const page = (from: KeptMessage[][], id: number, test: Test, { older, count }: { older: boolean; count: number }) => {
    const mark = local.messages.get(id)
    if (id && !mark) return '[]'
    const [list] = from
    const place = mark ? list.indexOf(mark) : older ? list.length : -1
    if (from.length === 1 && (!mark || place >= 0))
      return texts(walk(list, place + (older ? -1 : 1), test, { older, count }))
    const found = select(from, kept => test(kept) && (!mark || (older ? order(kept, mark) < 0 : order(kept, mark) > 0)))
    return texts(older ? found.slice(-count) : found.slice(0, count))
  }
  const search = (from: KeptMessage[][], word: string, test: Test) => {
    const matches = local.matcher(word)
    return select(from, kept => test(kept) && matches(kept))
  }
  const part = (found: KeptMessage[], { newest, count, from }: { newest: boolean; count: number; from: number }) =>
    texts((newest ? found.reverse() : found).slice(from, from + count))

  /**
   * A page of the office. It joins the local run only where it touches it, so that the run has no
   * holes; what the user deleted here stays away, and a page of nothing else doesn't count as the end.
   */
  const load = async (key: ConversationKey, before: string, { count, types }: { count: number; types: number[] }) => {
    const chat = local.chat(key)
    const oldest = chat.list.find(kept => kept.uid)?.uid
    const joins = !types.length && (before === '0' || (!!oldest && BigInt(before) >= BigInt(oldest)))
    const shown: KeptMessage[] = []
    for (let from = before; !shown.length;) {
      const { messages } = await connection.line.ask('history', { conversation: key, before: from, count, types })
      if (!messages.length) break
      for (const message of messages) {
        const known = local.uids().get(message.uid)
        if (!known && local.isGone(message)) continue
        const kept = known ?? local.keptOf(message)
        if (!known || (joins && known.fetchedAlone)) {
          kept.fetchedAlone = joins ? undefined : true
          local.addMessage(kept)
        }
        shown.push(kept)
      }
      from = messages.at(-1)!.uid
    }
    return shown.reverse()
  }

  const takeApart = (message: WireMessage) => {
    const known = local.uids().get(message.uid)
    const kept = known ?? { ...local.keptOf(message), fetchedAlone: true }
    if (!known) local.addMessage(kept)
    return kept
  }
  /** Older pages, until this message is a part of the conversation's run. */
  const reach = async (kept: KeptMessage) => {
    const { key, list } = local.chats.get(kept.chatId)!
    while (kept.fetchedAlone)
      if (!(await load(key, list.find(({ uid }) => uid)?.uid ?? '0', { count: 200, types: [] })).length) return
  }

  /**
   * What the office finds beyond this device: from then on the searches here have it, too. Ends with how many are new,
   * and in one conversation with the last of them where older ones may follow.
   */
  const searchOffice = (conv: string, word: string, before: string, success?: Done, fail?: Done) => {
    const { uids, talks } = local.gone
    const without = {
      uids: [...uids].slice(-2000),
      conversations: [...talks].slice(-2000).map(([id, until]) => ({ conversation: local.chatOf(id).key, until })),
    }
    ask(
      'search',
      { word, conversation: conv ? keyOf(conv) : undefined, before, without },
      ({ messages, found }) => {
        const fresh = messages.filter(message => !local.uids().has(message.uid) && !local.isGone(message))
        fresh.forEach(takeApart)
        if (found)
          local.found = { word, chats: new Map(found.map(it => [local.chat(it.conversation).id, it] as const)) }
        success?.(fresh.length, conv && messages.length === mostFound ? messages.at(-1)!.uid : '')
      },
      fail,
    )
  }

  const change = (id: number, fields: Partial<KeptMessage>) => {
    const kept = local.messages.get(id)
    if (!kept) return
    local.updateMessage(kept, fields)
    emit('onMessageUpdate', json(local.messageOf(kept)))
  }
  const one = (kept?: KeptMessage) => (kept ? json(local.messageOf(kept)) : 'null')

  return {
    getMessage: (id: number) => one(local.messages.get(id)),
    getMessageByUid: (uid: string) => one(local.byUid(uid)),

    getMessages: (conv: string, contents: number[], from: number, older: boolean, count: number, user: string) =>
      page(listOf(conv), from, by(user, contents), { older, count }),
    getMessagesEx: (
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
      user: string,
    ) => page(lists(types, lines), from, by(user, contents), { older, count }),
    getUserMessages: (user: string, conv: string, contents: number[], from: number, older: boolean, count: number) =>
      page(listOf(conv), from, by(user, contents), { older, count }),
    getUserMessagesEx: (
      user: string,
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
    ) => page(lists(types, lines), from, by(user, contents), { older, count }),
    getMessagesV2: (conv: string, from: number, older: boolean, count: number, user: string, success?: Done) =>
      call(success, page(listOf(conv), from, by(user), { older, count })),
    getMessagesExV2: (
      types: number[],
      lines: number[],
      contents: number[],
      from: number,
      older: boolean,
      count: number,
      user: string,
      success?: Done,
    ) => call(success, page(lists(types, lines), from, by(user, contents), { older, count })),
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
        page(lists(types, lines), from, kept => by(user)(kept) && (!status.length || status.includes(kept.status)), {
          older,
          count,
        }),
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
    ) => call(success, page(listOf(conv), from, by(user), { older, count })),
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
    ) => call(success, page(lists(types, lines), from, by(user, contents), { older, count })),

    searchMessage: (conv: string, word: string, user: string) => texts(search(allOf(conv), word, by(user))),
    searchMessageEx: (conv: string, word: string, newest: boolean, count: number, from: number, user: string) =>
      part(search(listOf(conv), word, by(user)), { newest, count, from }),
    searchMessageByTypes: (
      conv: string,
      word: string,
      contents: number[],
      newest: boolean,
      count: number,
      from: number,
      user: string,
    ) => part(search(listOf(conv), word, by(user, contents)), { newest, count, from }),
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
        { newest, count, from },
      ),
    searchMessageEx2: (
      types: number[],
      lines: number[],
      contents: number[],
      word: string,
      from: number,
      newest: boolean,
      count: number,
    ) => part(search(lists(types, lines), word, by('', contents)), { newest, count, from }),

    getRemoteMessages: (
      conv: string,
      before: string,
      count: number,
      success?: Done,
      fail?: Done,
      contents: number[] = [],
    ) =>
      void load(keyOf(conv), before, { count, types: contents }).then(
        found => call(success, texts(found)),
        error => call(fail, codeOf(error)),
      ),
    getRemoteMessage: (uid: string, success?: Done, fail?: Done) =>
      ask('message', { uid }, ({ message }) => success?.(texts([takeApart(message)])), fail),
    searchOffice: (conv: string, word: string, success?: Done, fail?: Done) =>
      searchOffice(conv, word, '0', success, fail),
    searchOfficeBefore: searchOffice,
    reachMessage(id: number, success?: Done, fail?: Done) {
      const kept = local.messages.get(id)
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
          inbox.change({ kind: 'recalled', operator: local.userId, message })
          success?.()
        },
        fail,
      ),
    deleteRemoteMessage: (uid: string, success?: Done, fail?: Done) =>
      ask(
        'delete',
        { uid },
        () => {
          inbox.change({ kind: 'deleted', uid })
          success?.()
        },
        fail,
      ),
    updateRemoteMessageContent: (uid: string, payload: string, _a: boolean, _b: boolean, success?: Done, fail?: Done) =>
      ask('update', { uid, content: JSON.parse(payload) as WirePayload }, () => success?.(), fail),

    deleteMessage(id: number) {
      const kept = local.messages.get(id)
      if (kept) local.deleteHere(kept)
      connection.bringHere()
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
      const direction = from === local.userId ? 0 : 1
      local.addMessage({
        id: local.newId(),
        uid: '',
        chatId: local.chat(keyOf(conv)).id,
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
      const chat = local.chat(keyOf(conv))
      local.clearChat(chat, chat.list.at(-1)?.time ?? 0)
      connection.bringHere()
    },
    clearMessagesByTime: (conv: string, time: number) => local.clearChat(local.chat(keyOf(conv)), Number(time)),
  }
}
