/*
 * Fills in what a picture or video message needs before it is sent. The last function picks the
 * path by message type and runs it only when there is a local file and no remote address yet. Both
 * paths draw onto a canvas for a small base64 JPEG preview and put the measures into `content` as
 * JSON. A picture may also be replaced by a scaled JPEG, whose new path then takes the place of
 * the old one in the payload.
 */
import { MessageContentMediaType as Media, MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import { keepFile, readFile } from '~/app/frame/files'

const longest = 2000
const small = 180
const lightEnough = 1_500_000
const readEverywhere = ['image/jpeg', 'image/png', 'image/gif', 'image/webp']

const drawn = (source: CanvasImageSource, width: number, height: number, most: number) => {
  // Never enlarges: with `most` 2000, 4000 × 3000 gets scale 0.5 and becomes 2000 × 1500, while
  // 800 × 600 stays. A side that rounds to 0 becomes 1, since an empty canvas gives no image.
  const scale = Math.min(1, most / Math.max(width, height))
  const canvas = Object.assign(document.createElement('canvas'), { width: Math.round(width * scale) || 1, height: Math.round(height * scale) || 1 })
  const context = canvas.getContext('2d')!
  // JPEG knows no transparency: it would turn black.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(source, 0, 0, canvas.width, canvas.height)
  return canvas
}
/**
 * Cuts the `data:` prefix off at the comma, so that bare base64 remains.
 */
const thumbnail = (source: CanvasImageSource, width: number, height: number) => drawn(source, width, height, small).toDataURL('image/jpeg', 0.6).split(',')[1]

/** Big photos are scaled and stand upright, whoever shows them. */
const picture = async (file: File): Promise<Partial<WirePayload>> => {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' })
  const { width, height } = bitmap
  const binaryContent = thumbnail(bitmap, width, height)
  const canvas = drawn(bitmap, width, height, longest)
  // Both drawings must be done by now: closing releases the pixels and sets the bitmap's own width
  // and height to 0.
  bitmap.close()
  // A GIF is never redrawn, as a canvas would keep a single frame of it. Others must be of a
  // common type, unscaled and below 1,500,000 bytes.
  const goesAsItIs = file.type === 'image/gif' || (readEverywhere.includes(file.type) && canvas.width === width && file.size < lightEnough)
  const blob = goesAsItIs ? null : await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.85))
  if (!blob) return { binaryContent, content: JSON.stringify({ w: width, h: height }) }
  const localMediaPath = keepFile(blob, file.name.replace(/\.\w+$/, '') + '.jpg')
  return { binaryContent, content: JSON.stringify({ w: canvas.width, h: canvas.height }), localMediaPath }
}

const film = async (file: File): Promise<Partial<WirePayload>> => {
  const video = Object.assign(document.createElement('video'), { muted: true, playsInline: true, preload: 'auto', src: URL.createObjectURL(file) })
  try {
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve
      video.onerror = reject
      setTimeout(reject, 5000)
    })
    // The very first frame is often black.
    const isThere = new Promise(resolve => (video.onseeked = resolve))
    // A clip shorter than 0.2 seconds is sought to its middle instead. The listener is set before
    // this, so the event can't be missed.
    video.currentTime = Math.min(0.1, video.duration / 2)
    await Promise.race([isThere, new Promise(resolve => setTimeout(resolve, 1500))])
    // A stream without a known length reports Infinity or NaN, which JSON would turn into null.
    const duration = Number.isFinite(video.duration) ? Math.round(video.duration) : 0
    return { binaryContent: thumbnail(video, video.videoWidth, video.videoHeight), content: JSON.stringify({ d: duration, duration }) }
  } finally {
    URL.revokeObjectURL(video.src)
  }
}

/** A picture that this browser can't read would be a broken one for everybody. */
const asFile = ({ name, size }: File): Partial<WirePayload> => ({ type: Type.File, mediaType: Media.File, searchableContent: name, content: String(size) })

/** Gives a picture or video its preview, size and length before it leaves. */
export const prepareMedia = async (payload: WirePayload): Promise<WirePayload> => {
  const prepare = payload.type === Type.Image ? picture : payload.type === Type.Video ? film : undefined
  const file = payload.localMediaPath && !payload.remoteMediaUrl ? readFile(payload.localMediaPath) : undefined
  // The prepared fields come last and so win over the payload's. A video that fails keeps its
  // payload without a preview; a picture that fails changes its type to a file.
  return prepare && file ? { ...payload, ...(await prepare(file).catch(() => (prepare === picture ? asFile(file) : {}))) } : payload
}
