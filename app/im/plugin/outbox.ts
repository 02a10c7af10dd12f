import type { Envelope } from '~/model/api/service'
import { MessageStatus } from '~/model/im/constants'
import { type ConversationKey, refusal, type WirePayload } from '~/model/im/wire'
import { isLocal, readFile } from '~/app/frame/files'
import { sendFile, TransferError } from '~/app/frame/http'
import { codeOf, type Done, type Engine } from './engine'
import { LineError } from './line'
import { prepareMedia } from './media'
import type { Kept } from './mirror'

/** A message without a connection waits so long; then it has failed. */
const patience = 45_000
const isLost = (error: unknown) =>
  error instanceof TransferError || (error instanceof LineError && (error.code === refusal.notConnected || error.code === refusal.timeout))

interface Callbacks {
  progress?: Done
  success?: Done
  fail?: Done
}

/** What leaves this device: shown at once, repeated under the same key until the office has it. */
export const createOutbox = ({ mirror, connection, sync, emit, call }: Engine) => {
  const json = (kept: Kept) => JSON.stringify(mirror.messageOf(kept))

  const upload = async (file: File, onProgress: (done: number, all: number) => void) => {
    const { data } = await sendFile<Envelope<{ url: string }>>(`${connection.origin()}/im/media`, file, {
      headers: { authorization: `Bearer ${connection.token()}` },
      onProgress: percent => onProgress(Math.round((percent / 100) * file.size), file.size),
    })
    if (data?.code !== 0) throw new LineError(refusal.serverFault)
    return data.data.url
  }

  const deliver = async (kept: Kept, { progress, success, fail }: Callbacks = {}) => {
    const { userId } = mirror
    const { content, key, to } = kept
    const conversation = mirror.talks.get(kept.talk)!.key
    const isStored = mirror.isStored(content.type)
    const isHere = () => mirror.messages.get(kept.id) === kept
    let until = kept.time - connection.serverDelta() + patience
    const insist = async <T>(step: () => Promise<T>): Promise<T> => {
      for (;;) {
        await connection.connected(until)
        // Deleted meanwhile, or another user has come: nothing may leave under their name.
        if (isStored ? !isHere() : mirror.userId !== userId) throw new LineError(refusal.notConnected)
        try {
          return await step()
        } catch (error) {
          if (!isLost(error) || Date.now() > until) throw error
        }
      }
    }
    const goOn = () => (until = Date.now() + patience)
    try {
      if (isLocal(content.localMediaPath) && !content.remoteMediaUrl) {
        const file = readFile(content.localMediaPath)
        if (!file) throw new LineError(refusal.notFound)
        const remoteMediaUrl = await insist(() =>
          upload(file, (done, all) => {
            goOn()
            call(progress, [done, all])
          }),
        )
        goOn()
        content.remoteMediaUrl = remoteMediaUrl
        if (isHere()) {
          mirror.update(kept, {})
          emit('onMediaUpload', json(kept), remoteMediaUrl)
        }
      }
      const { uid, time } = await insist(() => connection.line.ask('send', { key: key!, conversation, content, to }))
      mirror.settle(kept, uid, time)
      call(success, [uid, time])
      if (isHere()) emit('onSendSuccess', json(kept))
    } catch (error) {
      const code = codeOf(error)
      if (isHere()) {
        mirror.update(kept, { status: MessageStatus.SendFailure })
        emit('onSendFail', json(kept), code)
      }
      call(fail, code)
    }
  }

  return {
    /** What a reload interrupted goes on, or has failed. */
    resume() {
      for (const kept of mirror.unsent.values()) if (kept.status === MessageStatus.Sending) void deliver(kept)
    },

    async sendMessage(conv: string, payload: string, to: string[], _: number, prepared?: Done, progress?: Done, success?: Done, fail?: Done) {
      const { userId } = mirror
      const content = await prepareMedia(JSON.parse(payload) as WirePayload)
      if (mirror.userId !== userId) return call(fail, refusal.notConnected)
      const { id, list } = mirror.talk(JSON.parse(conv) as ConversationKey)
      const isStored = mirror.isStored(content.type)
      const kept: Kept = {
        id: isStored ? mirror.place.nextId++ : 0,
        uid: '',
        talk: id,
        from: mirror.userId,
        to: to.length ? to : undefined,
        content,
        time: Math.max(connection.now(), (list.at(-1)?.time ?? 0) + 1),
        status: MessageStatus.Sending,
        direction: 0,
        key: sync.nextKey(),
      }
      if (isStored) {
        mirror.add(kept)
        emit('onSendPrepare', json(kept), kept.time)
      }
      call(prepared, [kept.id, kept.time])
      await deliver(kept, { progress, success, fail })
    },

    uploadMedia(name: string, base64: string, _kind: number, success?: Done, fail?: Done, progress?: Done) {
      const bytes = Uint8Array.from(atob(base64), letter => letter.charCodeAt(0))
      upload(new File([bytes], name), (done, all) => progress?.(done, all)).then(
        url => call(success, url),
        error => call(fail, codeOf(error)),
      )
    },
  }
}
