import { util } from '~/app/common/util'
import { storage } from '~/app/frame/storage'

type Source = typeof MediaSource
const sourceOf = () => (globalThis as { ManagedMediaSource?: Source }).ManagedMediaSource ?? (globalThis as { MediaSource?: Source }).MediaSource

/** How far behind the camera a picture may fall, and where it goes on then, in seconds. */
const latest = 1.5
const near = 0.3
const keeps = 30

interface How {
  isLive: boolean
  /** A text when it can't be shown; nothing when the stream is over. */
  ended(text?: string): void
}

/** A camera's film, from the office into a video element; the answer stops it. */
export const playStream = (video: HTMLVideoElement, path: string, { isLive, ended }: How) => {
  const abort = new AbortController()
  let address = ''
  const stop = () => {
    abort.abort()
    if (address) URL.revokeObjectURL(address)
    video.removeAttribute('src')
    video.load()
  }
  const fail = (text?: string) => {
    if (!abort.signal.aborted) ended(text)
  }

  const run = async () => {
    const MediaSource = sourceOf()
    if (!MediaSource) return fail('当前浏览器不支持播放监控画面')
    const reply = await fetch(util.BASE_URL + path, { headers: { authorization: `Bearer ${storage.get<string>('token')}` }, signal: abort.signal })
    const type = reply.headers.get('content-type') ?? ''
    if (!type.startsWith('video/')) return fail(((await reply.json().catch(() => ({}))) as { msg?: string }).msg || '加载错误')
    if (!MediaSource.isTypeSupported(type)) return fail('当前浏览器不支持该视频格式')

    const source = new MediaSource()
    address = URL.createObjectURL(source)
    video.disableRemotePlayback = true
    video.src = address
    await new Promise(resolve => source.addEventListener('sourceopen', resolve, { once: true }))
    const buffer = source.addSourceBuffer(type)
    const settled = () => new Promise(resolve => (buffer.updating ? buffer.addEventListener('updateend', resolve, { once: true }) : resolve(undefined)))

    const reader = reply.body!.getReader()
    for (;;) {
      const { value, done } = await reader.read()
      if (done || abort.signal.aborted) break
      await settled()
      buffer.appendBuffer(value)
      await settled()
      const { buffered } = buffer
      if (!buffered.length) continue
      const end = buffered.end(buffered.length - 1)
      if (isLive && end - video.currentTime > latest) video.currentTime = end - near
      else if (video.currentTime < buffered.start(0)) video.currentTime = buffered.start(0)
      if (video.currentTime - buffered.start(0) > keeps * 2) {
        buffer.remove(0, video.currentTime - keeps)
        await settled()
      }
      if (video.paused) await video.play().catch(() => {
        // Nobody has touched the page yet: browsers play without sound then.
        video.muted = true
        return video.play().catch(() => {})
      })
    }
    fail()
  }
  run().catch(() => fail('加载错误'))
  return stop
}
