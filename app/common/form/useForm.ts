import {
  computed,
  inject,
  type InjectionKey,
  nextTick,
  reactive,
  type Ref,
  ref,
  shallowReactive,
  shallowRef,
  toRaw,
  toValue,
  watch,
} from 'vue'
import type { Envelope } from '~/model/api/service'
import { mergeChanges } from '~/model/rules/mergeChanges'
import {
  type Check,
  type Field,
  isMissing,
  isSame,
  type Refused,
  refusalOf,
  textOf,
  toWire,
  type Values,
} from '~/model/rules/formFields'
import { changedByOthers, filedBefore, isExplained, isUnclear } from '~/app/common/errorCodes'
import { isOwnOffice, newFormPress, pressAs } from '~/app/common/request'
import { useSubmit } from '~/app/common/useSubmit'
import { appProjectId } from '~/app/common/buildSettings'
import { ask as askUser, choose, toast } from '~/app/frame/dialogs'
import { backPages, usePage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { begin, changesOf, isShared, type Left, type Open, startOf, stillTyped } from './startValues'
import { drafts } from './drafts'
import { justSaved } from './justSaved'

/** What is on its way to the office: a form waits for it. */
export interface Sending {
  running: boolean
  failed: boolean
}

interface Options {
  /** What is changed; without it something new is made. */
  record?: object
  /** It stands at the office as it is, though it has no id of its own here. */
  stands?: boolean
  /** It is a row of the list behind the form, as that was read last. */
  listed?: boolean
  /** Sends the organization and the project with it. */
  here?: boolean
  /** false: what is typed here never lies on the phone; 'reload': no longer than the page is open. */
  draft?: boolean | 'reload'
  /** What it is for, where the page is handed more than that. */
  about?: object
  /** Its name among several forms of a page. */
  part?: string
  checks?: Check[]
  /** Once refused, every empty field says so, not the first alone. */
  hints?: boolean
}

interface Sent {
  /** ms before the page goes back. */
  after?: number
  /** Said when it has worked; else what the office says. */
  done?: string
  /** Said when nothing was changed. */
  unchanged?: string
  checks?: Check[]
  /** Asked before what can't be undone. */
  warns?: string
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

/** How a record stands by now, and the fields that somebody else has changed as well. */
interface Changed {
  now: Values
  clashes: string[]
}
const saidOf = (field: Field, values: Values) => {
  const text = textOf(field, values[field.key], values)
  return text && field.kind !== 'rows' && field.kind !== 'files' && field.kind !== 'pictures'
    ? `为“${text.length > 30 ? `${text.slice(0, 30)}…` : text}”`
    : ''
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

/** A form's values by the description of its fields: checks, drafts that survive a reload, and one `send` from the press until the page has left. */
export const useForm = (described: Field[] | Ref<Field[]>, options: Options = {}) => {
  const {
    record,
    stands = !!record && 'id' in record,
    listed,
    here,
    draft = true,
    about,
    part,
    hints = false,
  } = options
  const page = usePage()
  const { press, leave } = useSubmit()
  const fields = computed(() => toValue(described))
  const base = shallowRef<Values>({ ...record })
  let isTouched = false
  let isChange = !!record
  /** People whom a new form leaves for the next one; those of a record are its own. */
  let isRecord = stands
  const isLeft = (key: string) => !isRecord && isShared(fields.value, key)
  const changes = () => changesOf(values, before, isLeft)
  /** The name of a press that got no answer: the office may have done it, and must not do it again. */
  let once: string | undefined
  let isRefused = false
  /** A refusal reads the record again; sent before that is there, the form would be refused once more. */
  let renewed: Promise<unknown> | undefined
  const draftOf = draft
    ? drafts<Open, Left>(
        page,
        () => {
          const typed = draft === true && isTouched ? changes() : {}
          return once || Object.keys(typed).length
            ? { typed, then: draft === true ? before : {}, once, isRefused }
            : undefined
        },
        about,
        part,
      )
    : undefined
  const { revision } = base.value as Pick<Open, 'revision'>
  const saved = listed && record ? justSaved(page.route.path, record) : undefined
  const {
    shown,
    opened,
    restored,
    left: earlier,
  } = begin({
    fields: fields.value,
    record: base.value,
    draft: draftOf,
    saved: saved?.changes,
  })
  let [before, left, then] = [opened, earlier, restored?.then]
  once = draftOf?.before?.once
  const typed = () => stillTyped(fields.value, left, before)
  const values = reactive<Values>(shown)
  if (left || restored?.isTouched) isTouched = true
  const entered = new Set<string>()
  const refused = ref<Refused>()
  const isHinting = ref(false)
  /** What somebody else has made of a field meanwhile, beside what was typed. */
  const others = ref<Record<string, string>>({})
  const sending = shallowReactive(new Set<Sending>())
  const turn = ref(0)
  /** A change begun earlier and never sent is no fact: what stands is said beside it, until it is dropped or sent. */
  const isTakenUp = ref(false)
  let begun: Values = {}
  const standing = (field: Field, record: Values) => {
    const stands = isMissing({ kind: 'lines' }, record[field.key]) ? '为空' : saidOf(field, record)
    return `尚未提交${stands && `，已保存的内容${stands}`}`
  }
  const takeUp = () => {
    begun = changes()
    const marks = fields.value.filter(({ key }) => key in begun).map(field => [field.key, standing(field, before)])
    others.value = Object.fromEntries(marks)
    isTakenUp.value = marks.length > 0
  }
  if (stands) takeUp()

  const fieldAt = (key: string) => fields.value.find(field => field.key === key)
  /** What is typed unseen doesn't lie on the phone. */
  const seen = (values: Values) =>
    Object.fromEntries(
      Object.entries(values).filter(([key]) => !fieldAt(key)?.masked && fieldAt(key)?.kind !== 'people'),
    )
  const people = (part: 'values' | 'then', of: Values) =>
    Object.entries(of).flatMap(([key, list]) =>
      fieldAt(key)?.kind === 'people' && list ? [[`${part}.${key}`, toRaw(list)]] : [],
    )
  watch(
    // Thousands of people are a new list when they change.
    () => Object.entries(values).map(([key, value]) => fieldAt(key)?.kind === 'people' || value),
    () =>
      draftOf?.write(
        { values: seen(values), then: seen(before), isTouched, revision },
        Object.fromEntries([...people('values', values), ...people('then', before)]),
      ),
    { deep: true },
  )
  // Fields that arrive later, such as those of a template.
  watch(fields, now => {
    before = { ...startOf(now, base.value), ...before }
    const start: Values = { ...before, ...typed() }
    for (const { key } of now) if (!(key in values)) values[key] = start[key]
  })

  const form = {
    fields,
    /** What is being changed, as it was loaded. */
    record: base,
    values,
    refused,
    sending,
    isTakenUp,
    /** Another one: the values are no longer those that its controls have given. */
    turn,
    /** The form goes on where a reload broke it off: nothing may be loaded over it. */
    isRestored: !!restored,

    set({ key, clears = [] }: Pick<Field, 'key' | 'clears'>, value: unknown) {
      isTouched = true
      entered.add(key)
      // Controls also tell what they begin with.
      if (others.value[key] && !isSame(value, values[key])) delete others.value[key]
      values[key] = value
      for (const other of clears) values[other] = Array.isArray(values[other]) ? [] : ''
      if (
        refused.value &&
        [key, ...clears].some(name => refused.value!.key.split('.')[0] === name || refused.value!.with === name)
      )
        refused.value = undefined
    },

    /** The record has arrived. */
    load(loaded: object) {
      isChange = isRecord = true
      // On a slow network somebody types before it.
      const own = Object.fromEntries(Object.entries(changes()).filter(([key]) => entered.has(key)))
      base.value = { ...loaded }
      before = { ...startOf(fields.value, base.value), ...then }
      then = undefined
      if (!form.isRestored) Object.assign(values, before, typed(), own)
      if (!Object.keys(own).length) takeUp()
    },

    /** What was typed is for nothing that can still be sent. */
    restart() {
      left = once = undefined
      isTouched = isTakenUp.value = false
      others.value = {}
      Object.assign(values, Object.fromEntries(Object.entries(before).filter(([key]) => !isLeft(key))))
      turn.value++
    },

    /** What was typed has gone where it belongs, without the office: the next form begins anew. */
    done: () => draftOf?.drop(),

    /** Somebody else has changed the record while this form stood open: it goes on from there, with what was typed here. */
    rebase({ now, clashes }: Changed) {
      const opened = before
      base.value = { ...base.value, ...now }
      before = startOf(fields.value, base.value)
      // In a list, what others have added stays beside what was added here.
      const own = mergeChanges(before, toRaw(values), opened)
      Object.assign(values, before, own.changes)
      turn.value++
      // The office may know a field by another name.
      const changed = fields.value.filter(
        ({ key, keys = [key] }) => own.clashes.includes(key) || keys.some(name => clashes.includes(name)),
      )
      others.value = Object.fromEntries(changed.map(field => [field.key, `已被他人修改${saidOf(field, before)}`]))
      refused.value = undefined
      void nextTick(() =>
        document
          .querySelector(`[data-page="${page.id}"] .refused`)
          ?.scrollIntoView({ block: 'center', behavior: 'smooth' }),
      )
    },

    /** What stood there when it was opened: a request that isn't a record says so in its own way. */
    opened: () => before,
    isChanged: (): boolean => !isSame(before, { ...values }),
    body: () => ({
      ...toWire(fields.value, values, base.value),
      ...(here ? { organizationId: storage.get('OrganizingId'), projectId: appProjectId } : {}),
      // Also what was empty: a colleague may have filled it in since.
      ...(isChange && isOwnOffice()
        ? {
            opened: toWire(
              fields.value.map(field => ({ ...field, spare: false })),
              before,
              base.value,
            ),
          }
        : {}),
    }),

    /** Says what is wrong, at the field too. */
    refuse(refusal: Refused) {
      refused.value = refusal
      toast(refusal.text)
      void nextTick(() =>
        document
          .querySelector(`[data-page="${page.id}"] .refused`)
          ?.scrollIntoView({ block: 'center', behavior: 'smooth' }),
      )
    },

    /** The same within a list of small records: they are known by their ids. */
    refusalIn(list: string, at: number, row: Values, column: Field) {
      const { key } = column
      if (refused.value?.key === `${list}.${at}.${key}`) return refused.value.text
      const [now, then] = [begun, before].map(({ [list]: rows }) =>
        (rows as Values[] | undefined)?.find(({ id }) => id && isSame(id, row.id)),
      )
      return isTakenUp.value && now && then && isSame(row[key], now[key]) && !isSame(now[key], then[key])
        ? standing(column, then)
        : undefined
    },

    /** What is wrong with a field. */
    refusalAt(name: string) {
      const { key, with: other, text } = refused.value ?? {}
      if (name === key || name === other) return text
      if (others.value[name]) return others.value[name]
      const field = isHinting.value && fields.value.find(({ key }) => key === name)
      return field && isMissing(field, values[name]) ? field.need : undefined
    },
    /** It has become a form of another kind: nothing is wrong yet. */
    forgive() {
      refused.value = undefined
      isHinting.value = false
    },

    check(checks = options.checks): boolean {
      const refusal = refusalOf(fields.value, values, checks)
      isHinting.value = hints && !!refusal
      if (refusal) form.refuse(refusal)
      return !refusal
    },

    /** Checks, sends, and leaves when the office agrees; a refusal leaves everything as it was typed. */
    send: <T>(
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
        const wait = !early && heldUpBy(sending)
        if (wait) return toast(wait)
        if (unchanged && !form.isChanged()) return toast(unchanged)
        if (warns && !(await askUser({ content: warns }))) return
        const ask = () => {
          once ??= newFormPress()
          draftOf?.keep()
          return pressAs(once, () => request(form.body()))
        }
        let reply = await ask()
        if (reply.code === filedBefore && filed) {
          const choice = await choose(['查看已提交的内容', '再新增一条'], reply.msg)
          if (choice < 0) return
          if (choice === 0) {
            draftOf?.drop()
            return leave(0, filed)
          }
          once = undefined
          reply = await ask()
        }
        const { code, msg, data } = reply
        if (!isUnclear(code)) once = undefined
        if (code === changedByOthers) form.rebase({ ...(data as Changed), now: held((data as Changed).now) })
        if (code) {
          isRefused = !isUnclear(code)
          draftOf?.keep()
          renewed = Promise.resolve(again?.()).finally(() => (renewed = undefined))
          return isExplained(code) || toast(msg)
        }
        saved?.keep(changesOf(values, startOf(fields.value, { ...record }), isLeft))
        toast(done ?? msg)
        draftOf?.drop()
        await leave(after, go)
      }),
  }
  return form
}
export type FormOf = ReturnType<typeof useForm>
