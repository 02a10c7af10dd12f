import { Config } from './config'
import { MessageContentMediaType, MessageContentType as Type } from './constants'
import { MessageContent, MessagePayload, NotificationMessageContent } from './content'
import { LinkMessageContent, MediaMessageContent } from './textsAndMedia'
import { anything, list, number, record, text } from './fields'
import { _patchToJavaLong, b64_to_utf8, compare, longValue, pack, stringValue, unpack, unpackText } from './long'
import { Message } from './message'
import { writtenAt } from './messageTimeLimits'
import { Conversation } from './conversation'
import { messageContentFromMessagePayload } from './readContent'

/** One message of a chat record, as it travels. */
interface Entry {
  uid: string
  type: number
  target: string
  line: number
  from: string
  tos: unknown
  direction: number
  status: number
  serverTime: string
  ctype: number
  csc?: string
  cpc?: string
  cpd?: string
  cc?: string
  cmt: number
  cmts: string[]
  ce?: string
  cbc?: string
  mt?: number
  mru?: string
}

const recordFields = record({
  ms: list(
    record({
      uid: text,
      type: number,
      target: text,
      line: number,
      from: text,
      tos: anything,
      direction: number,
      status: number,
      serverTime: text,
      ctype: number,
      csc: text,
      cpc: text,
      cpd: text,
      cc: text,
      cmt: number,
      cmts: list(text),
      ce: text,
      cbc: text,
      mt: number,
      mru: text,
    }),
  ),
})

/** As many units of JSON, and of words to search in, go along with the message; a longer list travels as a file. */
const longest = 20480
const longs = ['uid', 'serverTime']

const entryOf = (message: Message, payload: MessagePayload): Entry => {
  const { conversation, messageContent: content } = message
  const isMedia = content instanceof MediaMessageContent
  return {
    uid: stringValue(message.messageUid),
    type: conversation.type,
    target: conversation.target,
    line: conversation.line,
    from: message.from,
    tos: message.to,
    direction: message.direction,
    status: message.status,
    serverTime: stringValue(writtenAt(message)),
    ctype: payload.type,
    csc: payload.searchableContent,
    cpc: payload.pushContent,
    cpd: payload.pushData,
    cc: payload.content,
    cmt: payload.mentionedType,
    cmts: payload.mentionedTargets,
    ce: payload.extra,
    cbc: payload.binaryContent || undefined,
    mt: isMedia ? content.mediaType : undefined,
    mru: isMedia ? content.remotePath : undefined,
  }
}

const messageOf = (entry: Entry): Message => {
  const payload = Object.assign(new MessagePayload(), {
    type: entry.ctype,
    searchableContent: entry.csc,
    pushContent: entry.cpc,
    pushData: entry.cpd,
    content: entry.cc,
    mentionedType: entry.cmt,
    mentionedTargets: entry.cmts,
    extra: entry.ce,
    binaryContent: entry.cbc,
    mediaType: entry.mt,
    remoteMediaUrl: entry.mru,
  })
  return Object.assign(
    new Message(
      new Conversation(entry.type, entry.target, entry.line),
      messageContentFromMessagePayload(payload, entry.from),
    ),
    {
      messageUid: longValue(entry.uid),
      from: entry.from,
      to: entry.tos,
      direction: entry.direction,
      status: entry.status,
      timestamp: Number(entry.serverTime),
    },
  )
}

/** All of them, and how many travel with the message itself. */
const entriesOf = (messages: Message[]) => {
  const all: Entry[] = []
  let length = 0
  let fitting = 0
  for (const message of messages) {
    const entry = entryOf(message, message.messageContent!.encode())
    all.push(entry)
    length += JSON.stringify(entry).length
    if (length <= longest || all.length === 1) fitting = all.length
  }
  return { all, fitting }
}

/** Several messages sent as one. */
export class CompositeMessageContent extends MediaMessageContent {
  title = ''
  messages: Message[] = []
  /** The whole list is here: the cut one that came along must not replace it. */
  loaded = false

  constructor() {
    super(Type.Composite_Message, MessageContentMediaType.General)
  }

  setMessages(messages: Message[]) {
    // The file of another list must not go along.
    this.file = undefined
    this.remotePath = ''
    this.messages = messages
      .flatMap(message =>
        message.messageContent instanceof ArticlesMessageContent
          ? message.messageContent
              .toLinkMessageContent()
              .map(link => Object.assign(new Message(), message, { messageContent: link }))
          : [message],
      )
      .sort((a, b) => compare(a.messageUid, b.messageUid))
  }

  override digest() {
    return `[聊天记录]${this.title}`
  }

  override encode() {
    const payload = Object.assign(super.encode(), { content: this.title })
    const { all, fitting } = entriesOf(this.messages)
    const words = all.flatMap(({ csc }) => (csc ? `${csc} ` : [])).join('')
    if (words) payload.searchableContent = words.slice(0, longest)
    payload.binaryContent = pack({ ms: all.slice(0, fitting) }, ...longs)
    return payload
  }

  /** What has to travel as a file, where the message itself holds only the beginning. */
  wholeList(): string | undefined {
    const { all, fitting } = entriesOf(this.messages)
    return fitting < all.length ? longs.reduce(_patchToJavaLong, JSON.stringify({ ms: all })) : undefined
  }

  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.title = payload.content ?? ''
    this._decodeMessages(b64_to_utf8(payload.binaryContent ?? ''))
  }

  _decodeMessages(text: string) {
    if (this.loaded) return
    this.messages = []
    this.messages = (unpackText(text, recordFields, ...longs).ms as Entry[]).map(messageOf)
  }
}

const cardFields = record({ t: number, n: text, d: text, p: text, f: text })
const cardNames = ['[个人名片]', '[群组名片]', '[聊天室名]', '[频道名片]']

export class UserCardMessageContent extends MessageContent {
  name = ''
  constructor(
    public cardType = 0,
    public target = '',
    public displayName = '',
    public portrait = '',
    public from = '',
  ) {
    super(Type.UserCard)
  }
  override digest() {
    return (cardNames[this.cardType] ?? '[名片]') + this.displayName
  }
  override encode() {
    const { cardType: t, name: n, displayName: d, portrait: p, from: f } = this
    return Object.assign(super.encode(), { content: this.target, binaryContent: pack({ t, n, d, p, f }) })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.target = payload.content ?? ''
    const { t = 0, n = '', d = '', p = '', f = '' } = unpack(payload.binaryContent, cardFields)
    Object.assign(this, { cardType: t, name: n, displayName: d, portrait: Config.urlRedirect(p), from: f })
  }
}

const articleFields = record({ id: text, cover: text, title: text, url: text, digest: text, rr: anything })
const articlesFields = record({ top: articleFields, subArticles: list(articleFields) })

export class Article {
  articleId?: string
  cover = ''
  title = ''
  digest = ''
  url = ''
  readReport?: unknown

  toJson() {
    const { articleId: id, cover, title, url, digest, readReport: rr } = this
    return { id, cover, title, url, digest, rr }
  }
  fromJson({ id, rr, cover = '', title = '', digest = '', url = '' }: ReturnType<typeof articleFields>) {
    return Object.assign(this, { articleId: id, cover, title, digest, url, readReport: rr })
  }
  toLinkMessageContent() {
    const { url, title, digest: contentDigest, cover: thumbnail } = this
    return Object.assign(new LinkMessageContent(), { url, title, contentDigest, thumbnail })
  }
}

export class ArticlesMessageContent extends MessageContent {
  topArticle!: Article
  subArticles?: Article[]
  constructor() {
    super(Type.Articles)
  }
  override digest() {
    return this.topArticle.title
  }
  override encode() {
    const binaryContent = pack({
      top: this.topArticle.toJson(),
      subArticles: this.subArticles?.map(article => article.toJson()),
    })
    return Object.assign(super.encode(), { binaryContent })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    const { top, subArticles } = unpack(payload.binaryContent, articlesFields)
    this.topArticle = new Article().fromJson(top!)
    this.subArticles = subArticles?.map(article => new Article().fromJson(article))
  }
  toLinkMessageContent() {
    return [this.topArticle, ...(this.subArticles ?? [])].map(article => article.toLinkMessageContent())
  }
}

const richFields = record({
  remark: text,
  exName: text,
  exPortrait: text,
  exUrl: text,
  appId: text,
  datas: list(record({ key: text, value: text })),
})

export class RichNotificationMessageContent extends NotificationMessageContent {
  title = ''
  desc = ''
  remark?: string
  datas?: { key: string; value: string }[]
  exName?: string
  exPortrait?: string
  exUrl?: string
  appId?: string
  constructor() {
    super(Type.Rich_Notification)
  }
  formatNotification() {
    return this.title
  }
  override encode() {
    const { title, desc, remark, exName, exPortrait, exUrl, appId, datas } = this
    return Object.assign(super.encode(), {
      pushContent: title,
      content: desc,
      binaryContent: pack({ remark, exName, exPortrait, exUrl, appId, datas }),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    Object.assign(
      this,
      { title: payload.pushContent ?? '', desc: payload.content ?? '' },
      unpack(payload.binaryContent, richFields),
    )
  }
}
