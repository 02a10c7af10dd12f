import { inject, type InjectionKey } from 'vue'
import type { Envelope } from '~/model/api/service'
import type { Check, Values } from '~/model/rules/formFields'
import { changedByOthers, filedBefore, isExplained, isUnclear } from '~/app/common/errorCodes'
import { newFormPress, pressAs } from '~/app/common/request'
import { useSubmit } from '~/app/common/useSubmit'
import { ask as askUser, choose, toast } from '~/app/frame/dialogs'
import { backPages } from '~/app/frame/pages'

/** What is on its way to the office: a form waits for it. */
export interface Sending {
  running: boolean
  failed: boolean
}
export const sendingKey: InjectionKey<Set<Sending>> = Symbol('sending')
/** Where files on their way report to whatever is sent with them. */
export const useSendingAround = () => inject(sendingKey, undefined)
/** Why it can't go out yet. */
export const heldUpBy = (sending: Iterable<Sending>) => {
  const files = [...sending]
  if (files.some(({ running }) => running)) return '有附件在上传中'
  if (files.some(({ failed }) => failed)) return '有附件上传失败，请重试或删除'
}

/** How a record stands by now, and the fields that somebody else has changed as well. */
export interface Changed {
  now: Values
  clashes: string[]
}

interface Sent {
  /** ms before the page goes back. */
  after?: number
  /** Said when it has worked; else what the office says. */
  done?: string
  /** Said when nothing was changed. */
  unchanged?: string
  checks?: Check[]
  /** Asked before what can't be undone, or may not be meant: in these words, or in the page's own. */
  warns?: string | (() => Promise<boolean>)
  /** Where to, instead of back. */
  go?: () => unknown
  /** Files on their way don't hold it: whoever sends it takes them along. */
  early?: boolean
  /** Refused: the record may have changed meanwhile, and is read again. */
  again?: () => unknown
  /** Where to read what was sent before, if not on the page behind; false: the page itself asks what becomes of it. */
  filed?: (() => unknown) | false
  /** How the form holds what the office keeps, where that isn't the same. */
  held?: (record: Values) => Values
}

/** It lies with the draft, and outlives the page. */
export interface LastPress {
  /** The name of one that got no answer: the office may have done it, and must not do it again. */
  once?: string
}

interface Form {
  sending: Iterable<Sending>
  check(checks?: Check[]): boolean
  isChanged(): boolean
  body(): Values
  rebase(changed: Changed): void
  /** The office has it. */
  saved(): void
}

/** From the press until the page has left. */
export const useSend = (form: Form, last: LastPress, draft?: { keep(): void; drop(): void }) => {
  const { press, leave } = useSubmit()
  /** A refusal reads the record again; sent before that is there, the form would be refused once more. */
  let renewed: Promise<unknown> | undefined

  /** Checks, sends, and leaves when the office agrees; a refusal leaves everything as it was typed. */
  return <T>(
    request: (body: Values) => Promise<Envelope<T>>,
    {
      after = 1000,
      done,
      unchanged,
      checks,
      warns,
      go,
      early,
      again,
      filed = backPages,
      held = record => record,
    }: Sent = {},
  ) =>
    press(async () => {
      await renewed
      if (!form.check(checks)) return
      const wait = !early && heldUpBy(form.sending)
      if (wait) return toast(wait)
      if (unchanged && !form.isChanged()) return toast(unchanged)
      if (warns && !(await (typeof warns === 'string' ? askUser({ content: warns }) : warns()))) return
      const ask = () => {
        last.once ??= newFormPress()
        draft?.keep()
        return pressAs(last.once, () => request(form.body()))
      }
      let reply = await ask()
      if (reply.code === filedBefore && filed) {
        const choice = await choose(['查看已提交的内容', '再新增一条'], reply.msg)
        if (choice < 0) return
        if (choice === 0) {
          draft?.drop()
          return leave(0, filed)
        }
        last.once = undefined
        reply = await ask()
      }
      const { code, msg, data } = reply
      if (!isUnclear(code)) last.once = undefined
      if (code === changedByOthers) form.rebase({ ...(data as Changed), now: held((data as Changed).now) })
      if (code) {
        draft?.keep()
        renewed = Promise.resolve(again?.()).finally(() => (renewed = undefined))
        return isExplained(code) || toast(msg)
      }
      form.saved()
      toast(done ?? msg)
      draft?.drop()
      await leave(after, go)
    })
}
