/*
 * Turns raw values into what the chat screens show: keys of conversations, sizes of pictures,
 * kinds and icons of files, and times in words. One map from extension to icon, built at load,
 * serves both the lookup and the list of icon paths. Times are measured against officeTime, not
 * the device's own clock, and dayName settles the wording for both time formats.
 */
import type { Conversation, Long } from '~/model/im'
import { formatDate } from '~/model/rules/dates'
import { sizeText } from '~/model/rules/fileKinds'
import { officeTime } from '~/app/common/officeTime'

/** Tells conversations apart in lists. */
export const conversationKey = ({ target, type, line }: Conversation) => `${target}-${type}-${line}`

/** Fits a picture into a box; it is never enlarged. */
export const imageUtil = {
  scaleDown(width: number, height: number, { maxWidth, maxHeight }: { maxWidth: number; maxHeight: number }) {
    if (width < maxWidth && height < maxHeight) return { width, height }
    // The tighter side decides: 400×300 in a 200×200 box gives min(0.5, 0.67) = 0.5, so 200×150.
    // At least one side has reached its limit here, so the ratio is at most 1. Rounding up keeps a
    // very thin picture at least one pixel wide.
    const ratio = Math.min(maxWidth / width, maxHeight / height)
    return { width: Math.ceil(width * ratio), height: Math.ceil(height * ratio) }
  },
}

/**
 * 'doc docx' with 'word' becomes [['doc', 'word'], ['docx', 'word']], the pairs that
 * Object.fromEntries takes.
 */
const endings = (text: string, value: string) => text.split(' ').map(ending => [ending, value])

const icons: Record<string, string> = Object.fromEntries([
  ...endings('doc docx dot dotx wps rtf odt', 'word'),
  ...endings('xls xlsx csv et ods', 'excel'),
  ...endings('ppt pptx pps ppsx dps odp', 'ppt'),
  ...endings('pdf', 'pdf'),
  ...endings('zip rar 7z tar gz bz2 xz', 'archive'),
  ...endings('png jpg jpeg gif webp bmp heic heif svg tif tiff', 'image'),
  ...endings('mp3 wav m4a aac ogg flac amr wma', 'audio'),
  ...endings('mp4 mov avi mkv webm m4v 3gp wmv flv', 'video'),
  ...endings('apk', 'apk'),
  ...endings('ipa', 'ipa'),
  ...endings('exe msi bat', 'exe'),
  ...endings('ai eps', 'ai'),
  ...endings('psd psb', 'psd'),
])

const unknown = 'unknow'
export const fileIcons = [...new Set([...Object.values(icons), unknown])].map(
  kind => `/static/image/filetypes/${kind}.png`,
)

/**
 * These two lists decide how a file is sent, independently of its icon: svg and avi have a picture
 * and a film icon, yet both go out as 'doc'.
 */
const pictures = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'heic', 'heif']
const films = ['mp4', 'mov', 'm4v', 'webm', '3gp']

const clock = (date: Date) =>
  `${String(date.getHours()).padStart(2, '0')}:${String(date.getMinutes()).padStart(2, '0')}`
const weekdays = ['星期日', '星期一', '星期二', '星期三', '星期四', '星期五', '星期六']

/** The day as people say it; empty for today. */
const dayName = (date: Date) => {
  const today = new Date(officeTime.moment())
  // Days are subtracted, not moments: 23:50 and 00:10 the next morning are one day apart, not
  // twenty minutes. Rounding absorbs a day of 23 or 25 hours.
  const days = Math.round((new Date(formatDate(today)).getTime() - new Date(formatDate(date)).getTime()) / 86_400_000)
  if (days === 0) return ''
  if (days === 1) return '昨天'
  // From two to six days back a weekday is unambiguous; at seven it would be today's own name. A
  // date ahead of today gives a negative number and is written out below.
  if (days > 1 && days < 7) return weekdays[date.getDay()]
  return date.getFullYear() === today.getFullYear()
    ? `${date.getMonth() + 1}月${date.getDate()}日`
    : `${date.getFullYear()}/${date.getMonth() + 1}/${date.getDate()}`
}

export const formatUtil = {
  /** Whatever is no picture and no film travels as a file. */
  getMediaType(extension: string): 'pic' | 'video' | 'doc' {
    const ending = extension.toLowerCase()
    return pictures.includes(ending) ? 'pic' : films.includes(ending) ? 'video' : 'doc'
  },
  timeFormat(time: Long) {
    const date = new Date(Number(time))
    // Today has an empty day name, so trim removes the leading blank: "14:05", but "昨天 14:05".
    return `${dayName(date)} ${clock(date)}`.trim()
  },
  dateFormat(time: Long) {
    const date = new Date(Number(time))
    // Either the day or the time, never both: the empty name of today lets the clock stand in.
    return dayName(date) || clock(date)
  },
  humanSize: (bytes: number) => sizeText(bytes),
  getFiletypeIcon: (extension: string) => `${icons[extension.toLowerCase()] ?? unknown}.png`,
}
