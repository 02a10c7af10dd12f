import { z } from 'zod'
import type { AskName, Question } from '~/model/im/wire'
import { many } from '~/model/records/wire'

const id = z.string().min(1).max(200)
const ids = many(id, 2000).transform(all => [...new Set(all)])
const uid = z.string().regex(/^-?\d{1,19}$/)
const time = z.number().int().min(0)
const text = z.string().max(2000)
/** Every phone of the group keeps it for each member. */
const ofMember = z.string().max(100)

const conversation = z.object({ type: z.number().int(), target: id, line: z.literal(0).default(0) })

/** Unset keys may arrive as null. */
const unset = <Type extends z.ZodType>(type: Type) => type.nullish().transform(value => value ?? undefined)
const words = unset(z.string())
/** What lies on the sender's device stays there: paths and local texts are dropped. */
const content = z.object({
  type: z.number().int().min(0),
  searchableContent: words,
  pushContent: words,
  pushData: words,
  content: words,
  binaryContent: words,
  mediaType: unset(z.number()),
  remoteMediaUrl: words,
  mentionedType: unset(z.number()),
  mentionedTargets: unset(ids),
  extra: words,
})

/** What a device may ask, checked before anything reads it. */
export const requestSchemas: { [Name in AskName]: z.ZodType<Question<Name>> } = {
  hello: z.object({
    token: z.string().max(200),
    clientId: z.string().max(200),
    platform: z.number(),
    position: z.number().min(0),
    records: z.number().min(0),
    rest: unset(z.object({ upTo: z.number(), before: z.number() })),
    unpacks: unset(z.boolean()),
    keepsFriends: unset(z.boolean()),
    deviceToken: words,
    inTab: unset(z.boolean()),
  }),
  send: z.object({ key: id, conversation, content, to: unset(ids) }),
  recall: z.object({ uid }),
  delete: z.object({ uid }),
  update: z.object({ uid, content }),
  read: z.object({ conversation, time }),
  history: z.object({ conversation, before: uid, count: z.number().int().min(1), types: unset(many(z.number(), 100)) }),
  message: z.object({ uid }),
  search: z.object({
    word: z.string().trim().min(1).max(100),
    conversation: unset(conversation),
    before: unset(uid),
    without: unset(
      z.object({ uids: many(uid, 2000), conversations: many(z.object({ conversation, until: time }), 2000) }),
    ),
  }),
  users: z.object({ ids }),
  groups: z.object({ ids }),
  members: z.object({ groupId: id }),
  searchUsers: z.object({ word: text, type: z.number(), page: z.number().int().min(0) }),
  createGroup: z.object({
    name: text,
    portrait: text,
    extra: text,
    type: z.number().int().min(0).max(1),
    members: ids,
    notice: unset(content.extend({ extra: unset(text) })),
  }),
  addMembers: z.object({ groupId: id, members: ids, extra: unset(ofMember) }),
  removeMembers: z.object({ groupId: id, members: ids }),
  quitGroup: z.object({ groupId: id }),
  dismissGroup: z.object({ groupId: id }),
  modifyGroup: z.object({ groupId: id, field: z.number().int().min(0).max(6), value: text }),
  transferGroup: z.object({ groupId: id, owner: id }),
  setMemberType: z.object({ groupId: id, members: ids.refine(all => all.length), role: z.number().int() }),
  memberAlias: z.object({ groupId: id, memberId: id, alias: unset(text), extra: unset(ofMember) }),
  setting: z.object({ scope: z.number().int(), key: z.string().max(300), value: z.string().max(20_000) }),
  modifyMe: z.object({ field: z.number(), value: z.string() }),
  watch: z.object({ users: ids, groups: ids, seconds: z.number().min(0) }),
  ping: z.object({}),
  ice: z.object({}),
  talk: z.object({ conversation, on: z.boolean() }),
  sound: z.object({ conversation, data: text }),
  device: z.object({ hidden: z.boolean().optional(), call: text.optional(), deviceToken: unset(text) }),
  goodbye: z.object({ session: z.boolean() }),
}
