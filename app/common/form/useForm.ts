import { computed, reactive, type Ref, ref, shallowReactive, shallowRef, toRaw, toValue, watch } from 'vue'
import { type Check, type Field, isSame, toWire, type Values } from '~/model/rules/formFields'
import { isOwnOffice } from '~/app/common/request'
import { appProjectId } from '~/app/common/buildSettings'
import { usePage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { asTyped, changesOf, isShared, merge, mergeTyped, startOf, type Typed } from './startValues'
import { drafts } from './drafts'
import { createFieldNotes } from './fieldNotes'
import { justSaved } from './justSaved'
import { type Changed, type LastPress, type Sending, useSend } from './sendForm'

interface Options {
  /** What is changed; without it something new is made. */
  record?: object
  /** It stands at the office as it is, though it has no id of its own here. */
  stands?: boolean
  /** It is a row of the list behind the form, as that was read last. */
  listed?: boolean
  /** Sends the organization and the project with it. */
  here?: boolean
  /**
   * false: what is typed here never lies on the phone; 'reload': no longer than the page is open. Where the phone ends the
   * app with it, an hour.
   */
  draft?: boolean | 'reload'
  /** What it is for, where the page is handed more than that. */
  about?: object
  /** From then on what is typed is for nothing any more. */
  until?: number
  /** Its name among several forms of a page. */
  part?: string
  checks?: Check[]
  /** Once refused, every empty field says so, not the first alone. */
  hints?: boolean
}

const hour = 3_600_000
const only = (values: Values, is: (key: string) => boolean): Values =>
  Object.fromEntries(Object.entries(values).filter(([key]) => is(key)))

/** A form's values by the description of its fields: checks, drafts that survive a reload, and one `send` from the press until the page has left. */
export const useForm = (described: Field[] | Ref<Field[]>, options: Options = {}) => {
  const {
    record,
    stands = !!record && 'id' in record,
    listed,
    here,
    draft: isKept = true,
    about,
    part,
    hints = false,
  } = options
  const page = usePage()
  const fields = computed(() => toValue(described))
  /** As the office has it. */
  const base = shallowRef<Values>({ ...record })
  let isLoaded = false
  let isTouched = false
  /** People whom a new form leaves for the next one; those of a record are its own. */
  const isLeft = (key: string) => !stands && !isLoaded && isShared(fields.value, key)
  const fieldAt = (key: string) => fields.value.find(field => field.key === key)
  /** Thousands of people are a new list when they change: each is looked at once. */
  const compared = new Map<string, [now: unknown, then: unknown, isChange: boolean]>()
  const isChanged = (key: string) => {
    const [now, then] = [toRaw(values[key]), opened[key]]
    if (fieldAt(key)?.kind !== 'people') return !isSame(now, then)
    const known = compared.get(key)
    if (known?.[0] === now && known?.[1] === then) return known![2]
    const isChange = !isSame(now, then)
    compared.set(key, [now, then, isChange])
    return isChange
  }
  const changes = () => only(values, isChanged)

  const last: LastPress = {}
  const draft = isKept
    ? drafts<Typed>(
        page,
        () => {
          // What is typed unseen lies nowhere.
          const typed = only(changes(), key => !fieldAt(key)?.masked)
          return last.once || Object.keys(typed).length
            ? { typed, then: only(opened, key => key in typed && (isHere || key in before.then)), isTouched, ...last }
            : undefined
        },
        {
          about,
          // Once forms were known by all that they were handed.
          former: page.query,
          part,
          long: () => fields.value.flatMap(({ key, kind }) => (kind === 'people' ? key : [])),
          lasting(now, isOpen) {
            const isPersonal = isKept === 'reload'
            // People alone are for the next form; with anything else they are this one's.
            const isOwn = isTouched && Object.keys(now.typed).some(key => !isLeft(key))
            const until = isPersonal && isOpen ? Date.now() + hour : options.until
            if (isPersonal ? isOpen : isOwn) return { ...now, until }
            return last.once ? { ...now, typed: {}, then: {}, until } : undefined
          },
        },
      )
    : undefined
  const before = asTyped(draft?.takeUp() ?? {})
  /** What stands at the office is known by now. */
  let isHere = !!record
  /** Typed on a page that is closed: where a colleague has changed the same since, it gives way once the record is here. */
  let earlier = draft?.isOfPage ? undefined : only(before.typed, key => key in before.then)
  /** Some of it was typed earlier. */
  let isBegun = Object.keys(before.typed).length > 0
  isTouched = before.isTouched ?? isBegun
  last.once = before.once
  const saved = listed && record ? justSaved(page.route.path, record) : undefined
  /** Whom a new form is for, its controls tell first: they begin with those of the last one. */
  const isKnown = (key: string) => !isLeft(key) || key in base.value
  const start = () => ({ ...only(startOf(fields.value, base.value), isKnown), ...saved?.changes() })
  // Nothing stands there, or it is still to come: the form goes on as it was left.
  const beginning: Record<'opened' | 'shown', Values> = record
    ? merge(fields.value, { ...before, earlier }, start)
    : { opened: { ...start(), ...before.then }, shown: { ...start(), ...before.typed } }

  /** What is typed now. */
  const values = reactive<Values>(beginning.shown)
  /** From it the changes count. */
  let { opened } = beginning
  /** Another one: the values are no longer those that its controls have given. */
  const turn = ref(0)

  const notes = createFieldNotes({ page, fields, values, opened: () => opened, hints })
  const tellBegun = () => (stands || isLoaded) && isBegun && notes.takeUp(only(changes(), key => !isLeft(key)))
  if (record) tellBegun()

  watch(
    () => Object.entries(values).map(([key, value]) => fieldAt(key)?.kind === 'people' || value),
    () => draft?.changed(),
    { deep: true },
  )
  // Fields that arrive later, such as those of a template.
  watch(fields, now => {
    opened = { ...start(), ...opened }
    for (const { key } of now) if (!(key in values)) values[key] = opened[key]
  })
  if (stands) earlier = undefined
  /** It has come, or come again. */
  const take = (now: () => Values) => {
    isHere = true
    const { shown, ...merged } = merge(fields.value, { typed: changes(), then: opened, earlier }, now)
    opened = merged.opened
    Object.assign(values, shown)
  }

  const sending = shallowReactive(new Set<Sending>())
  const form = {
    fields,
    /** What is being changed, as it was loaded. */
    record: base,
    values,
    refused: notes.refused,
    sending,
    isTakenUp: notes.isTakenUp,
    turn,

    set({ key, clears = [] }: Pick<Field, 'key' | 'clears'>, value: unknown) {
      // Controls also tell what they begin with.
      if (values[key] !== undefined && !isSame(value, values[key])) isTouched = true
      notes.entered(key, value, clears)
      values[key] = value
      for (const other of clears) values[other] = Array.isArray(values[other]) ? [] : ''
    },

    /** The record has arrived. */
    load(loaded: object) {
      base.value = { ...loaded }
      take(() => startOf(fields.value, base.value))
      isLoaded = true
      earlier = undefined
      tellBegun()
    },

    /** The page knows by now what stood there when it was opened: what somebody types is a change of that. */
    stood(then: Values) {
      take(() => then)
      tellBegun()
    },

    /** What was typed is for nothing that can still be sent. */
    restart() {
      last.once = undefined
      isTouched = isBegun = false
      notes.drop()
      // Whom a new form is for, its controls tell anew.
      for (const key of Object.keys(values).filter(isLeft)) values[key] = undefined
      Object.assign(values, opened)
      turn.value++
    },

    /** What was typed has gone where it belongs, without the office: the next form begins anew. */
    done: () => draft?.drop(),

    /** Somebody else has changed the record while this form stood open: it goes on from there, with what was typed here. */
    rebase({ now, clashes }: Changed) {
      const before = opened
      base.value = { ...base.value, ...now }
      opened = startOf(fields.value, base.value)
      // In a list, what others have added stays beside what was added here.
      const own = mergeTyped(fields.value, opened, toRaw(values), before)
      Object.assign(values, opened, own.changes)
      turn.value++
      // The office may know a field by another name.
      notes.changed(
        fields.value.filter(
          ({ key, keys = [key] }) => own.clashes.includes(key) || keys.some(name => clashes.includes(name)),
        ),
      )
    },

    /** What stood there when it was opened: a request that isn't a record says so in its own way. */
    opened: () => opened,
    isChanged: (): boolean => !isSame(opened, { ...values }),
    body() {
      const isChange = (record || isLoaded) && isOwnOffice()
      // A change names what is empty, too: left out it would stay, and a colleague may have filled it in since.
      const said = isChange ? fields.value.map(field => ({ ...field, spare: false })) : fields.value
      return {
        ...toWire(said, values, base.value),
        ...(here ? { organizationId: storage.get('OrganizingId'), projectId: appProjectId } : {}),
        ...(isChange ? { opened: toWire(said, opened, base.value) } : {}),
      }
    },

    refuse: notes.refuse,
    refusalAt: notes.at,
    refusalIn: notes.inRow,
    forgive: notes.forgive,
    check: (checks = options.checks) => notes.check(checks),
  }
  const isSaved = () => {
    saved?.keep(only(changesOf(values, startOf(fields.value, { ...record })), key => !isLeft(key)))
    opened = { ...opened, ...toRaw(values) }
  }
  return { ...form, send: useSend({ ...form, saved: isSaved }, last, draft) }
}
export type FormOf = ReturnType<typeof useForm>
