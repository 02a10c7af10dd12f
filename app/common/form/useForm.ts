import { computed, reactive, type Ref, ref, shallowReactive, shallowRef, toRaw, toValue, watch } from 'vue'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { type Check, type Field, isSame, toWire, type Values } from '~/model/rules/formFields'
import { isOwnOffice } from '~/app/common/request'
import { appProjectId } from '~/app/common/buildSettings'
import { usePage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { begin, changesOf, isShared, type Left, type Open, startOf, stillTyped } from './startValues'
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
  const fields = computed(() => toValue(described))
  /** As the office has it. */
  const base = shallowRef<Values>({ ...record })
  let isLoaded = false
  /** What stood there has come. */
  let isLate = false
  let isTouched = false
  /** People whom a new form leaves for the next one; those of a record are its own. */
  const isLeft = (key: string) => !stands && !isLoaded && isShared(fields.value, key)
  const changes = () => changesOf(values, opened, isLeft)

  const last: LastPress = {}
  const draftOf = draft
    ? drafts<Open, Left>(
        page,
        () => {
          // Closed again before its record has come.
          if (earlier?.isLate && !isLate) return { ...earlier, typed: { ...earlier.typed, ...changes() } }
          if (draft !== true) return last.once ? { typed: {}, then: {}, ...last } : undefined
          const typed = isTouched ? changes() : {}
          return last.once || Object.keys(typed).length ? { typed, then: opened, isLate, ...last } : undefined
        },
        // Once forms were known by all that they were handed.
        { about, former: page.query, part },
      )
    : undefined
  const before = draftOf?.takeUp()
  last.once = before?.once
  const { revision } = base.value as Pick<Open, 'revision'>
  const saved = listed && record ? justSaved(page.route.path, record) : undefined
  const beginning = begin({
    fields: fields.value,
    record: base.value,
    draft: { here: draftOf?.here, before },
    saved: saved?.changes,
  })
  const isRestored = !!beginning.restored

  /** What is typed now. */
  const values = reactive<Values>(beginning.shown)
  /** From `opened` its changes count; `earlier` was changed in a form like it, and never sent. */
  let { opened, left: earlier } = beginning
  /** What it had been opened with when a reload broke it off, until its record has come again. */
  let reopened = beginning.restored?.then
  if (earlier || beginning.restored?.isTouched) isTouched = true
  const entered = new Set<string>()
  /** Another one: the values are no longer those that its controls have given. */
  const turn = ref(0)

  const notes = createFieldNotes({ page, fields, values, opened: () => opened, hints })
  if (stands) notes.takeUp(changes())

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
        { values: seen(values), then: seen(opened), isTouched, revision },
        Object.fromEntries([...people('values', values), ...people('then', opened)]),
      ),
    { deep: true },
  )
  // Fields that arrive later, such as those of a template.
  watch(fields, now => {
    opened = { ...startOf(now, base.value), ...opened }
    const start: Values = { ...opened, ...stillTyped(now, earlier, opened) }
    for (const { key } of now) if (!(key in values)) values[key] = start[key]
  })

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
    /** The form goes on where a reload broke it off: nothing may be loaded over it. */
    isRestored,

    set({ key, clears = [] }: Pick<Field, 'key' | 'clears'>, value: unknown) {
      // Controls also tell what they begin with.
      if (!isSame(value, values[key])) {
        isTouched = true
        // What comes late brings nothing back that is typed over or rubbed out.
        for (const name of [key, ...clears]) delete earlier?.typed[name]
      }
      entered.add(key)
      notes.entered(key, value, clears)
      values[key] = value
      for (const other of clears) values[other] = Array.isArray(values[other]) ? [] : ''
    },

    /** The record has arrived. */
    load(loaded: object) {
      isLoaded = true
      base.value = { ...loaded }
      form.stood({ ...startOf(fields.value, base.value), ...reopened })
      reopened = undefined
    },

    /** The page knows by now what stood there when it was opened: what somebody types is a change of that. */
    stood(then: Values) {
      isLate = true
      // On a slow network somebody types before it.
      const own = Object.fromEntries(Object.entries(changes()).filter(([key]) => entered.has(key)))
      opened = { ...opened, ...then }
      if (!isRestored) Object.assign(values, then, stillTyped(fields.value, earlier, opened), own)
      if ((stands || isLoaded) && !Object.keys(own).length) notes.takeUp(changes())
    },

    /** What was typed is for nothing that can still be sent. */
    restart() {
      earlier = last.once = undefined
      isTouched = false
      notes.drop()
      Object.assign(values, Object.fromEntries(Object.entries(opened).filter(([key]) => !isLeft(key))))
      turn.value++
    },

    /** What was typed has gone where it belongs, without the office: the next form begins anew. */
    done: () => draftOf?.drop(),

    /** Somebody else has changed the record while this form stood open: it goes on from there, with what was typed here. */
    rebase({ now, clashes }: Changed) {
      const before = opened
      base.value = { ...base.value, ...now }
      opened = startOf(fields.value, base.value)
      // In a list, what others have added stays beside what was added here.
      const own = mergeChanges(opened, toRaw(values), before)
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
  const keepSaved = () => saved?.keep(changesOf(values, startOf(fields.value, { ...record }), isLeft))
  return { ...form, send: useSend({ ...form, saved: keepSaved }, last, draftOf) }
}
export type FormOf = ReturnType<typeof useForm>
