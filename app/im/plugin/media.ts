import { MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import { keepFile, readFile } from '~/app/frame/files'

const longest = 2000
const small = 180

const canvasOf = (source: CanvasImageSource, width: number, height: number, most: number) => {
  const scale = Math.min(1, most / Math.max(width, height))
  const canvas = Object.assign(document.createElement('canvas'), { width: Math.round(width * scale) || 1, height: Math.round(height * scale) || 1 })
  canvas.getContext('2d')!.drawImage(source, 0, 0, canvas.width, canvas.height)
  return canvas
}
const thumbnail = (source: CanvasImageSource, width: number, height: number) =>
  canvasOf(source, width, height, small).toDataURL('image/jpeg', 0.6).split(',')[1]

const blobOf = (canvas: HTMLCanvasElement) => new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.85))

/** Big photos are scaled and stand upright; what the browser can't read goes as it is. */
const picture = async (file: File): Promise<[file: File, payload: Partial<WirePayload>]> => {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' })
  const { width, height } = bitmap
  const payload = (w: number, h: number) => ({ binaryContent: thumbnail(bitmap, width, height), content: JSON.stringify({ w, h }) })
  const keeps = file.type === 'image/gif' || (Math.max(width, height) <= longest && file.size < 1_500_000)
  if (keeps) return [file, payload(width, height)]
  const canvas = canvasOf(bitmap, width, height, longest)
  const blob = await blobOf(canvas)
  return [blob ? new File([blob], file.name.replace(/\.\w+$/, '.jpg'), { type: 'image/jpeg' }) : file, payload(canvas.width, canvas.height)]
}

const film = async (file: File): Promise<Partial<WirePayload>> => {
  const video = Object.assign(document.createElement('video'), { muted: true, playsInline: true, preload: 'auto', src: URL.createObjectURL(file) })
  try {
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve
      video.onerror = reject
      setTimeout(reject, 8000)
    })
    const shown = new Promise(resolve => (video.onseeked = resolve))
    video.currentTime = Math.min(0.1, video.duration / 2)
    await Promise.race([shown, new Promise(resolve => setTimeout(resolve, 1500))])
    const duration = Math.round(video.duration) || 0
    return { binaryContent: thumbnail(video, video.videoWidth, video.videoHeight), content: JSON.stringify({ d: duration, duration }) }
  } finally {
    URL.revokeObjectURL(video.src)
  }
}

/** Gives a picture or video its preview, size and length before anybody sees the message. */
export const prepareMedia = async (payload: WirePayload): Promise<WirePayload> => {
  const file = payload.localMediaPath ? readFile(payload.localMediaPath) : undefined
  if (!file || payload.remoteMediaUrl) return payload
  try {
    if (payload.type === Type.Image) {
      const [made, fields] = await picture(file)
      return { ...payload, ...fields, localMediaPath: made === file ? payload.localMediaPath : keepFile(made, made.name) }
    }
    if (payload.type === Type.Video) return { ...payload, ...(await film(file)) }
  } catch {
    // Sent without a preview.
  }
  return payload
}
