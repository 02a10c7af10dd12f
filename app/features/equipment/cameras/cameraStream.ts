import { serverUrl } from '~/app/common/buildSettings'
import { failureText, reportFault } from '~/app/frame/appFaults'
import { storage } from '~/app/frame/storage'

type Source = typeof MediaSource
const sourceOf = () =>
  (globalThis as { ManagedMediaSource?: Source }).ManagedMediaSource ??
  (globalThis as { MediaSource?: Source }).MediaSource

/** How far behind the camera a picture may fall, and where it goes on then, in seconds. */
const latest = 1.5
const near = 0.3
const keeps = 30
/** What a slow line holds back grows ever older: behind by so many seconds, it is asked for anew. */
const oldest = 5
/** A picture that stands still must not pass for what is there now. */
const patience = 8000

interface How {
  isLive: boolean
  /** A text when it can't be shown; nothing when the stream is over. */
  ended(text?: string): void
}

/** A camera's film, from the office into a video element; the answer stops it, and its last picture stays. */
export const playStream = (video: HTMLVideoElement, path: string, { isLive, ended }: How) => {
  const abort = new AbortController()
  let address = ''
  const stop = () => {
    abort.abort()
    if (address) URL.revokeObjectURL(address)
    video.pause()
  }
  const fail = (text?: string) => {
    if (!abort.signal.aborted) ended(text)
  }

  const run = async () => {
    const MediaSource = sourceOf()
    // Only iPhones lack it.
    if (!MediaSource) return fail('查看监控画面需要iOS 17.1或以上版本')
    const reply = await fetch(serverUrl + path, {
      headers: { authorization: `Bearer ${storage.get('token')}` },
      signal: abort.signal,
    })
    const type = reply.headers.get('content-type') ?? ''
    if (!type.startsWith('video/')) {
      const says = await reply.json().then(
        ({ msg }: { msg?: string }) => msg,
        () => '',
      )
      return fail(says || '加载错误')
    }
    if (!MediaSource.isTypeSupported(type)) return fail('当前浏览器不支持该视频格式')

    const source = new MediaSource()
    address = URL.createObjectURL(source)
    video.disableRemotePlayback = true
    video.src = address
    await new Promise(resolve => source.addEventListener('sourceopen', resolve, { once: true }))
    const buffer = source.addSourceBuffer(type)
    const settled = () =>
      new Promise(resolve =>
        buffer.updating ? buffer.addEventListener('updateend', resolve, { once: true }) : resolve(undefined),
      )

    const start = () =>
      video.play().catch(({ name }: DOMException) => {
        if (name !== 'NotAllowedError') return
        // Nobody has touched the page yet: browsers play without sound then.
        video.muted = true
        video.play().catch(reportFault)
      })
    /** When the film would have begun, had all of it come at once. */
    let since: number | undefined
    const reader = reply.body!.getReader()
    for (;;) {
      const silence = setTimeout(() => fail('画面已中断，请重试'), patience)
      const { value, done } = await reader.read().finally(() => clearTimeout(silence))
      if (done) break
      await settled()
      buffer.appendBuffer(value)
      await settled()
      // Stopped meanwhile: it must not play on.
      if (abort.signal.aborted) return
      const { buffered } = buffer
      if (!buffered.length) continue
      const last = buffered.length - 1
      const end = buffered.end(last)
      const now = performance.now() / 1000
      since ??= now - end
      if (isLive && now - since - end > oldest) break
      let next = 0
      while (next < last && buffered.end(next) < video.currentTime + 0.1) next++
      if (isLive && end - video.currentTime > latest) video.currentTime = Math.max(buffered.start(last), end - near)
      // Over what is missing, as a slow line leaves it.
      else if (video.currentTime < buffered.start(next)) video.currentTime = buffered.start(next)
      if (video.currentTime - buffered.start(0) > keeps * 2) buffer.remove(0, video.currentTime - keeps)
      if (video.paused) void start()
    }
    if (!isLive && source.readyState === 'open') {
      const over = new Promise(resolve => video.addEventListener('ended', resolve, { once: true }))
      source.endOfStream()
      await over
    }
    fail()
  }
  run().catch(error => abort.signal.aborted || fail(failureText(error, '加载错误')))
  return stop
}
