import { Config } from './config'
import { MessageContentMediaType as Media, MessageContentType as Type } from './constants'
import { MessageContent, type MessagePayload } from './content'
import { type Field, number, record, text } from './fields'
import { longValue, type Long, pack, stringValue, unpack } from './long'
import type { Message } from './message'
import type { Names } from './people'

/** A file that the user picked on this device. */
export interface PickedFile {
  path: string
  name: string
  size: number
}

type Given = PickedFile | string | undefined

const quoteFields = record({
  u: text,
  i: text,
  n: text,
  d: text,
  messageUid: text,
  userId: text,
  userDisplayName: text,
  messageDigest: text,
})
const quoteRecord = record({ quote: quoteFields })

export class QuoteInfo {
  messageUid: Long = 0n
  userId = ''
  userDisplayName = ''
  messageDigest = ''

  encode() {
    return { u: stringValue(this.messageUid), i: this.userId, n: this.userDisplayName, d: this.messageDigest }
  }

  /** Drafts keep a quote under long keys. */
  decode(given: ReturnType<typeof quoteFields>) {
    const long = !!given.messageUid
    this.messageUid = longValue(given[long ? 'messageUid' : 'u']!)
    this.userId = given[long ? 'userId' : 'i'] ?? ''
    this.userDisplayName = given[long ? 'userDisplayName' : 'n'] ?? ''
    this.messageDigest = given[long ? 'messageDigest' : 'd'] ?? ''
    return this
  }

  static initWithMessage(message: Message | undefined, names: Names): QuoteInfo {
    if (!message) return new QuoteInfo()
    const digest = message.messageContent!.digest(message, names)
    // A cut must not leave half a character behind.
    const cut = digest.slice(0, 48).replace(/[\uD800-\uDBFF]$/, '')
    return Object.assign(new QuoteInfo(), {
      messageUid: message.messageUid,
      userId: message.from,
      userDisplayName: names.getUserInfo(message.from, false).displayName,
      messageDigest: cut,
    })
  }
}

export class TextMessageContent extends MessageContent {
  quoteInfo?: QuoteInfo
  constructor(
    public content = '',
    mentionedType = 0,
    mentionedTargets: string[] = [],
  ) {
    super(Type.Text, mentionedType, mentionedTargets)
  }
  setQuoteInfo(quoteInfo?: QuoteInfo) {
    this.quoteInfo = quoteInfo
  }
  override digest() {
    return this.content
  }
  override encode() {
    return Object.assign(super.encode(), {
      searchableContent: this.content,
      binaryContent: this.quoteInfo && pack({ quote: this.quoteInfo.encode() }, 'u'),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.content = payload.searchableContent ?? ''
    if (payload.binaryContent)
      this.quoteInfo = new QuoteInfo().decode(unpack(payload.binaryContent, quoteRecord, 'u', 'messageUid').quote!)
  }
}

export class PTextMessageContent extends TextMessageContent {
  override type = Type.P_Text as number
}

export class MediaMessageContent extends MessageContent {
  file?: PickedFile
  localPath = ''
  remotePath = ''

  constructor(
    type = 0,
    public mediaType: number = Media.General,
    given?: Given,
    remotePath = '',
  ) {
    super(type)
    if (typeof given === 'object') {
      this.file = given
      if (given.path) this.localPath = given.path.includes(given.name) ? given.path : given.path + given.name
    } else {
      this.localPath = given ?? ''
      this.remotePath = remotePath
    }
  }
  override encode() {
    return Object.assign(super.encode(), {
      localMediaPath: this.localPath,
      remoteMediaUrl: this.remotePath || '',
      mediaType: this.mediaType,
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.localPath = payload.localMediaPath ?? ''
    this.remotePath = Config.urlRedirect(payload.remoteMediaUrl ?? '')
    this.mediaType = payload.mediaType ?? 0
  }
}

const json = <Value>(text: string | undefined, read: Field<Value>) => read(JSON.parse(text ?? ''))
const size = record({ w: number, h: number })
const length = record({ d: number, duration: number })
const stickerSize = record({ x: number, y: number })
const place = record({ lat: number, long: number })
const link = record({ d: text, u: text, t: text })

export class ImageMessageContent extends MediaMessageContent {
  imageWidth?: number
  imageHeight?: number
  constructor(
    given?: Given,
    remotePath?: string,
    public thumbnail?: string,
  ) {
    super(Type.Image, Media.Image, given, remotePath)
  }
  override digest() {
    return '[图片]'
  }
  override encode() {
    const { imageWidth: w, imageHeight: h, thumbnail } = this
    return Object.assign(super.encode(), {
      binaryContent: thumbnail,
      content: w ? JSON.stringify({ w, h }) : undefined,
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.thumbnail = payload.binaryContent
    if (payload.content) ({ w: this.imageWidth, h: this.imageHeight } = json(payload.content, size))
  }
}

export class SoundMessageContent extends MediaMessageContent {
  constructor(
    given?: Given,
    remotePath?: string,
    public duration?: number,
  ) {
    super(Type.Voice, Media.Voice, given, remotePath)
  }
  override digest() {
    return '[语音]'
  }
  override encode() {
    return Object.assign(super.encode(), { content: JSON.stringify({ duration: this.duration }) })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.duration = json(payload.content, length).duration
  }
}

export class PttSoundMessageContent extends SoundMessageContent {
  override type = 23
  constructor(given?: Given, duration?: number) {
    super(given, undefined, duration)
  }
  override digest() {
    return '[对讲语音]'
  }
  override encode() {
    return Object.assign(super.encode(), { searchableContent: '[对讲语音]' })
  }
}

export class VideoMessageContent extends MediaMessageContent {
  constructor(
    given?: Given,
    remotePath?: string,
    public thumbnail?: string,
    public duration = 0,
  ) {
    super(Type.Video, Media.Video, given, remotePath)
  }
  override digest() {
    return '[视频]'
  }
  override encode() {
    const { duration, thumbnail } = this
    return Object.assign(super.encode(), {
      binaryContent: thumbnail,
      content: JSON.stringify({ d: duration, duration }),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.thumbnail = payload.binaryContent
    if (!payload.content) return
    const { d, duration = 0 } = json(payload.content, length)
    this.duration = d ?? duration
  }
}

export class FileMessageContent extends MediaMessageContent {
  name = ''
  size = 0
  constructor(given?: Given, remotePath?: string, name?: string, size?: number) {
    super(Type.File, Media.File, given, remotePath)
    if (typeof given === 'object' && given.name) {
      this.name = given.name
      this.size = given.size
    } else if (remotePath) {
      this.name = name || remotePath.slice(remotePath.lastIndexOf('/') + 1)
      this.size = size ?? 0
    }
  }
  override digest() {
    return `[文件]${this.name}`
  }
  override encode() {
    return Object.assign(super.encode(), { searchableContent: this.name, content: String(this.size) })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    if (!payload.searchableContent) return
    this.name = payload.searchableContent
    this.size = Number(payload.content)
  }
}

export class StickerMessageContent extends MediaMessageContent {
  constructor(
    given?: Given,
    remotePath?: string,
    public width?: number,
    public height?: number,
  ) {
    super(Type.Sticker, Media.Sticker, given, remotePath)
  }
  override digest() {
    return '[表情]'
  }
  override encode() {
    // Other clients look for stickers among the files.
    return Object.assign(super.encode(), {
      mediaType: Media.File,
      binaryContent: pack({ x: this.width, y: this.height }),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    ;({ x: this.width, y: this.height } = unpack(payload.binaryContent, stickerSize))
  }
}

export class LocationMessageContent extends MessageContent {
  title = ''
  thumbnail?: string
  lat = 0
  long = 0
  constructor() {
    super(Type.Location)
  }
  override digest() {
    return '位置'
  }
  override encode() {
    const { title, thumbnail, lat, long } = this
    return Object.assign(super.encode(), {
      searchableContent: title,
      binaryContent: thumbnail,
      content: JSON.stringify({ lat, long }),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.title = payload.searchableContent ?? ''
    this.thumbnail = payload.binaryContent
    ;({ lat: this.lat = 0, long: this.long = 0 } = json(payload.content, place))
  }
}

export class LinkMessageContent extends MessageContent {
  title = ''
  contentDigest = ''
  url = ''
  thumbnail = ''
  constructor() {
    super(Type.Link)
  }
  override digest() {
    return (this.title || this.contentDigest).trim() || this.url
  }
  override encode() {
    const { title, contentDigest: d, url: u, thumbnail: t } = this
    return Object.assign(super.encode(), { searchableContent: title, binaryContent: pack({ d, u, t }) })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.title = payload.searchableContent ?? ''
    ;({ d: this.contentDigest = '', u: this.url = '', t: this.thumbnail = '' } = unpack(payload.binaryContent, link))
  }
}

/** A text that is still being written, and the same one when it is done. */
class StreamingText extends MessageContent {
  text = ''
  streamId = ''
  override digest() {
    return this.text
  }
  override encode() {
    return Object.assign(super.encode(), { searchableContent: this.text, content: this.streamId })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.text = payload.searchableContent ?? ''
    this.streamId = payload.content ?? ''
  }
}
export class StreamingTextGeneratingMessageContent extends StreamingText {
  override type = Type.Streaming_Text_Generating as number
}
export class StreamingTextGeneratedMessageContent extends StreamingText {
  override type = Type.Streaming_Text_Generated as number
}
