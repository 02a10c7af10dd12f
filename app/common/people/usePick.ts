import { onMounted, shallowRef } from 'vue'
import type { Id } from '~/model/api/service'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { toast } from '~/app/frame/dialogs'
import { onPageShow } from '~/app/frame/pageEvents'
import { openPage, topPage, usePage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { goneOf } from './colleagues'
import type { PickedMember } from './pickedMembers'
import { personOf } from './person'
import { last, lineOf, members, type Picked, type PickerQuery, type PickName, picking, queryOf } from './pickerPages'

/**
 * People or departments that a page asks for. A result counts once, and only after a confirmed pick; the present
 * choice shows ticked when the picker opens.
 */
export const usePick = (name: PickName) => {
  const line = lineOf(name)
  const page = usePage()
  const choice = picking(name, page.id)
  const chosen = shallowRef<Picked[]>(last.get(name))
  let isPicked = false
  const listeners: (() => unknown)[] = []

  const keep = (now: Picked[]) => {
    chosen.value = now
    // Of members, only what was confirmed in the picker is left for the next form.
    if (line.on !== members) last.set(name, now)
  }
  const open = (more: PickerQuery = {}) => {
    choice.tick(chosen.value)
    return openPage(line.on, {
      ...queryOf(name),
      workOf: page.id,
      ...(line.on === members ? { userList: chosen.value as PickedMember[] } : {}),
      ...more,
    })
  }

  /** Who was chosen for the last form, which may be a year old, and has gone since: with them this one would be refused. */
  const left = shallowRef('')
  const old = chosen.value
  onMounted(async () => {
    const areMembers = line.on === members
    // A record keeps its members, whoever of them has gone.
    const isOfRecord = () => areMembers && chosen.value !== old
    if (!line.stays || isOfRecord()) return
    const found = await goneOf(chosen.value, areMembers ? storage.get('OrganizingId') : undefined)
    const gone = new Map(found.map(({ id, name }) => [String(id), name]))
    const isHere = (person: Picked) => !gone.has(String(personOf(person).id))
    if (isOfRecord() || chosen.value.every(isHere)) return
    chosen.value = chosen.value.filter(isHere)
    // Members may also have been chosen for another company.
    if (areMembers) return
    left.value = [...gone.values()].join('、')
    last.set(name, last.get(name).filter(isHere))
  })

  onPageShow(() => {
    const found = choice.take()
    if (!found) return
    if (line.refusesDepartments && found.some(({ type }) => type === nodeTypes.department)) {
      toast('重新选择，请勿选择部门！')
      setTimeout(() => topPage() === page && open(), 1500)
      return
    }
    isPicked = true
    chosen.value = found
    for (const tell of listeners) tell()
  })

  return {
    name,
    people: chosen,
    left,
    open,
    /** After a confirmed pick. */
    onPicked: (tell: () => unknown) => void listeners.push(tell),
    remove: (person: Picked) => keep(chosen.value.filter(other => other !== person)),
    /** Whom a record or a draft has already; nothing after a pick, which is newer. */
    fill(list: object[]) {
      if (!isPicked && !choice.awaits()) chosen.value = list as Picked[]
    },
    clear: () => keep([]),
    ids: () => chosen.value.map(entry => personOf(entry).id as Id),
  }
}
export type PickOf = ReturnType<typeof usePick>
