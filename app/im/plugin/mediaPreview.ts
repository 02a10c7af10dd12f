/*
 * Prepares a local file for sending: pictures and videos get a preview and measures, voices are
 * converted. A lighter picture or an MP3 is stored under the path the payload already has, so that
 * path never changes here. Only the preview, the measures and, for an unreadable picture, the file
 * fields are merged into a new payload.
 */
import { MessageContentMediaType as Media, MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import { toMp3 } from '~/app/common/mp3'
import { changeFile, fileOf } from '~/app/frame/files'
import { scaledDown, makeSmaller } from '~/app/frame/lighterPhotos'

const small = 180
const thumbnail = (source: CanvasImageSource, width: number, height: number) =>
  scaledDown(source, { width, height, most: small }).toDataURL('image/jpeg', 0.6).split(',')[1]

const picture = async (file: File, path: string): Promise<Partial<WirePayload>> => {
  const { light, canvas, width, height } = await makeSmaller(file)
  // The same object coming back means that nothing was made smaller, and the stored file is left
  // alone.
  if (light !== file) changeFile(path, light, light.name)
  return {
    binaryContent: thumbnail(canvas, canvas.width, canvas.height),
    content: JSON.stringify({ w: width, h: height }),
  }
}

const film = async (file: File): Promise<Partial<WirePayload>> => {
  const video = Object.assign(document.createElement('video'), {
    muted: true,
    playsInline: true,
    preload: 'auto',
    src: URL.createObjectURL(file),
  })
  try {
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve
      video.onerror = reject
      // Ends the wait for a video that neither loads nor fails. Once the promise is settled, this
      // late call has no effect.
      setTimeout(reject, 5000)
    })
    // The very first frame is often black.
    const isThere = new Promise(resolve => (video.onseeked = resolve))
    video.currentTime = Math.min(0.1, video.duration / 2)
    // Waits at most 1.5 seconds for the seek, then draws whatever frame is there.
    await Promise.race([isThere, new Promise(resolve => setTimeout(resolve, 1500))])
    const duration = Number.isFinite(video.duration) ? Math.round(video.duration) : 0
    return {
      binaryContent: thumbnail(video, video.videoWidth, video.videoHeight),
      content: JSON.stringify({ d: duration, duration }),
    }
  } finally {
    // Runs on failure too; otherwise the object URL would hold the file in memory until the page
    // goes.
    URL.revokeObjectURL(video.src)
  }
}

const voice = async (file: File, path: string) => {
  const mp3 = await toMp3(file)
  if (mp3 !== file) changeFile(path, mp3, mp3.name)
}

/** A picture that this browser can't read would be a broken one for everybody. */
const asFile = ({ name, size }: File): Partial<WirePayload> => ({
  type: Type.File,
  mediaType: Media.File,
  searchableContent: name,
  content: String(size),
})

/** Gives a picture or video its preview, size and length before it leaves, and a voice the form that every phone plays. */
export const prepareMedia = async (payload: WirePayload): Promise<WirePayload> => {
  const { type, mediaType, localMediaPath: path, remoteMediaUrl } = payload
  if (!path || remoteMediaUrl) return payload
  // Goes by the media type, while pictures and videos go by the message type. It is awaited, so
  // the path holds the converted file before the payload is returned. A failed conversion rejects
  // the whole call.
  if (mediaType === Media.Voice) await voice(await fileOf(path), path)
  if (type !== Type.Image && type !== Type.Video) return payload
  const file = await fileOf(path)
  // Each kind has its own way out: a picture that fails goes as a plain file, a video goes without
  // preview and length.
  const found = type === Type.Image ? picture(file, path).catch(() => asFile(file)) : film(file).catch(() => ({}))
  return { ...payload, ...(await found) }
}
