import type { Envelope } from '~/model/api/service'
import { MessageContentMediaType as Media, MessageContentType as Type, MessageStatus } from '~/model/im/constants'
import type { MessagePayload } from '~/model/im/content'
import { writtenAt } from '~/model/im/messageTimeLimits'
import { TextMessageContent } from '~/model/im/textsAndMedia'
import { type ConversationKey, refusal, type WirePayload } from '~/model/im/wire'
import { concurrencyLimit } from '~/model/rules/concurrencyLimit'
import { fetchEncoder } from '~/app/common/mp3'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { dropFile, FileGone, fileOf, isLocal } from '~/app/frame/files'
import { sendFile, TransferError } from '~/app/frame/http'
import { untilItWorks } from '~/app/frame/untilItWorks'
import { otherWindow } from './activeWindow'
import type { Done, PluginContext } from './context'
import { codeOf, LineError } from './socketLine'
import { isCall, type KeptMessage, order } from './localRecords'
import { prepareMedia } from './mediaPreview'
import { createPatience } from './patience'

/** A message without a connection waits so long; then it has failed. */
const patience = 45_000
/** A film or file that needs longer lets pass what was written after it. */
const grace = 10_000
const isLost = (error: unknown) =>
  error instanceof TransferError ||
  (error instanceof LineError && (error.code === refusal.notConnected || error.code === refusal.timeout))

interface Callbacks {
  progress?: Done
  success?: Done
  fail?: Done
}

/**
 * What leaves this device: shown at once, repeated under the same key until the office has it. Files are
 * made ready side by side, but the messages of a conversation leave in the order in which they were written.
 */
export const createOutbox = ({ local, connection, inbox, emit, call }: PluginContext) => {
  const json = (kept: KeptMessage) => JSON.stringify(local.messageOf(kept))
  /** A phone has no room for many opened photos, and the app's other requests need some beside the uploads. */
  const [reading, uploading] = [concurrencyLimit(2), concurrencyLimit(3)]
  /** By conversation: resolves when all that was written so far has left. */
  const queues = new Map<string, Promise<unknown>>()

  const queueUp = ({ chatId, content: { type } }: KeptMessage) => {
    // A call rings now.
    if (!local.isStored(type) || isCall(type)) return { before: undefined, leave() {} }
    const before = queues.get(chatId)
    let leave = () => {}
    const left = new Promise<void>(resolve => (leave = resolve))
    queues.set(chatId, Promise.all([before, left]))
    if (type === Type.Video || type === Type.File) setTimeout(leave, grace)
    return { before, leave }
  }

  const upload = async (file: File, onProgress: (done: number, all: number) => void) => {
    const { status, data } = await sendFile<Envelope<{ url: string }>>(`${connection.origin()}/im/media`, file, {
      headers: { authorization: `Bearer ${connection.token()}` },
      onProgress: percent => onProgress(Math.round((percent / 100) * file.size), file.size),
    })
    // A proxy answers for an office that is about to come back.
    if (status >= 502 && status <= 504) throw new TransferError('network')
    if (data?.code !== 0) throw new LineError(refusal.serverFault)
    return data.data.url
  }

  /** Unless another message waits with it, or the window that has the messages now may need it. */
  const letGoOf = async (path?: string) => {
    if (!isLocal(path)) return
    // A message that has just come to this window isn't among the others yet.
    await connection.opened()
    if (!otherWindow.isActive && ![...local.unsent.values()].some(({ content }) => content.localMediaPath === path))
      dropFile(path)
  }
  /** The file that its former content named goes. */
  const change = (kept: KeptMessage, content: WirePayload) => {
    const path = kept.content.localMediaPath
    local.updateMessage(kept, { content })
    void letGoOf(path)
  }

  /** Members of a group may be gone without a word of it, the user too: as after a backup that was put back. */
  const renewMembers = (groupId: string) =>
    connection.line
      .ask('members', { groupId })
      .catch(error => {
        if (codeOf(error) !== refusal.notMember) throw error
        toast('您已不在这个群聊中')
        return { members: [] }
      })
      .then(({ members }) => inbox.said({ say: 'members', groupId, members }, false))
      .catch(reportFault)

  /** Each resolves when its message has left, or has failed. */
  const departures = new WeakMap<KeptMessage, Promise<void>>()
  /** What hadn't left when somebody answered it. */
  const nameQuoted = async (kept: KeptMessage, letPass: () => void) => {
    if (kept.content.type !== Type.Text) return
    const answer = new TextMessageContent()
    answer.decode(kept.content as MessagePayload)
    const { messageUid = 0n } = answer.quoteInfo ?? {}
    const quoted = messageUid < 0 && local.byUid(String(messageUid))
    if (!quoted) return
    // A file that needs long is still on its way.
    if (quoted.status === MessageStatus.Sending) {
      letPass()
      await departures.get(quoted)
    }
    if (!quoted.uid) return
    answer.quoteInfo!.messageUid = BigInt(quoted.uid)
    change(kept, { ...kept.content, binaryContent: answer.encode().binaryContent })
  }

  const deliver = (kept: KeptMessage, callbacks?: Callbacks) => void departures.set(kept, send(kept, callbacks))
  const send = async (kept: KeptMessage, { progress, success, fail }: Callbacks = {}) => {
    const { userId } = local
    const { key, to } = kept
    const { key: conversation } = local.chats.get(kept.chatId)!
    const isStored = local.isStored(kept.content.type)
    const isHere = () => local.messages.get(kept.id) === kept
    const { before, leave } = queueUp(kept)
    const isCalling = !isStored || isCall(kept.content.type)
    /** In a pocket nobody would read that it has failed, and whoever logs in anew needs their time for that. */
    const mayWait = () => !isCalling && (!!globalThis.document?.hidden || !connection.hasSession())
    const waiting = createPatience(patience, writtenAt(kept) - connection.serverDelta(), mayWait)
    /** With a connection the time behind others doesn't count. */
    const begin = () => {
      if (connection.status() === 1) waiting.renew()
    }

    /** Not deleted meanwhile, and no other user has come: nothing may leave under their name. */
    const isWanted = () => (isStored ? isHere() : local.userId === userId)
    const insist = <T>(step: () => Promise<T>): Promise<T> =>
      untilItWorks(
        async () => {
          await connection.connected(waiting.isOver)
          if (!isWanted()) throw new LineError(refusal.notConnected)
          return step()
        },
        { mayPass: error => isLost(error) && isWanted() && !waiting.isOver(), longest: 8000 },
      )
    const bringFile = async () => {
      if (kept.content.mediaType === Media.Voice) await insist(fetchEncoder)
      // A reload may have come in between.
      const ready = kept.content.binaryContent ? kept.content : await reading(() => prepareMedia(kept.content))
      if (ready !== kept.content) {
        change(kept, ready)
        if (isHere()) emit('onMessageUpdate', json(kept))
      }
      const remoteMediaUrl = await uploading(() => {
        begin()
        return insist(async () =>
          upload(await fileOf(ready.localMediaPath!), (done, all) => {
            waiting.renew()
            call(progress, [done, all])
          }),
        )
      })
      change(kept, { ...ready, localMediaPath: undefined, remoteMediaUrl })
      if (isHere()) emit('onMediaUpload', json(kept), remoteMediaUrl)
    }

    try {
      if (isLocal(kept.content.localMediaPath) && !kept.content.remoteMediaUrl) await bringFile()
      await before
      await nameQuoted(kept, leave)
      begin()
      const sent = await insist(() =>
        connection.line.ask('send', { key: key!, conversation, content: kept.content, to }),
      )
      // What it quotes may read otherwise by now.
      if (sent.content) change(kept, sent.content)
      local.confirmSent(kept, sent)
      call(success, [sent.uid, sent.time, sent.clock])
      if (isHere()) emit('onSendSuccess', json(kept))
    } catch (error) {
      const code = codeOf(error)
      if (error instanceof FileGone) toast('文件已丢失，请重新选择')
      if (code === refusal.notMember) void renewMembers(conversation.target)
      if (code === refusal.notFound) toast('对方已离职，无法接收消息')
      // Behind what was written earlier, too.
      await before
      if (isHere()) {
        local.updateMessage(kept, { status: MessageStatus.SendFailure })
        emit('onSendFail', json(kept), code)
      }
      call(fail, code)
    } finally {
      waiting.end()
      leave()
    }
  }

  /** Behind everything that is there. */
  const nextPlace = ({ list }: { list: KeptMessage[] }) => {
    const [now, last] = [connection.now(), list.at(-1)?.time ?? 0]
    return { time: Math.max(now, last + 1), clock: last - now > 1000 ? now : undefined }
  }
  const show = (kept: KeptMessage) => {
    local.addMessage(kept)
    emit('onSendPrepare', json(kept), kept.time)
  }

  const outbox = {
    /** What a reload interrupted goes on, or has failed. */
    resume() {
      const waiting = [...local.unsent.values()].filter(({ status }) => status === MessageStatus.Sending)
      for (const kept of waiting.sort(order))
        // Nobody is there any more who calls.
        if (isCall(kept.content.type)) local.updateMessage(kept, { status: MessageStatus.SendFailure })
        else deliver(kept)
    },

    sendMessage(
      conv: string,
      payload: string,
      to: string[],
      _: number,
      prepared?: Done,
      progress?: Done,
      success?: Done,
      fail?: Done,
    ) {
      const content = JSON.parse(payload) as WirePayload
      const chat = local.chat(JSON.parse(conv) as ConversationKey)
      const isStored = local.isStored(content.type)
      const kept: KeptMessage = {
        id: isStored ? local.newId() : 0,
        uid: '',
        chatId: chat.id,
        from: local.userId,
        to: to.length ? to : undefined,
        content,
        ...nextPlace(chat),
        status: MessageStatus.Sending,
        direction: 0,
        key: inbox.nextKey(),
      }
      if (isStored) show(kept)
      call(prepared, [kept.id, kept.time, kept.clock])
      deliver(kept, { progress, success, fail })
      connection.bringHere()
    },

    /** Under its old key: the office may have it, and only its answer was lost. */
    resendMessage(id: number): void {
      if (otherWindow.isActive)
        return void connection.cameHere(patience).then(() => outbox.resendMessage(id), reportFault)
      const kept = local.messages.get(id)
      if (kept?.status !== MessageStatus.SendFailure || isCall(kept.content.type)) return
      local.takeOut(kept)
      show(
        Object.assign(kept, {
          status: MessageStatus.Sending,
          ...nextPlace(local.chats.get(kept.chatId)!),
          key: kept.key ?? inbox.nextKey(),
        }),
      )
      deliver(kept)
    },

    uploadMedia(name: string, base64: string, _kind: number, success?: Done, fail?: Done, progress?: Done) {
      const bytes = Uint8Array.from(atob(base64), letter => letter.charCodeAt(0))
      upload(new File([bytes], name), (done, all) => progress?.(done, all)).then(
        url => call(success, url),
        error => call(fail, codeOf(error)),
      )
    },
  }
  return outbox
}
