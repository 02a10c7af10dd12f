import type { Id } from '~/model/api/service'
import type { ClockRule, RuleMember } from '~/model/records/attendance'
import { outOfOffice } from './clockTypes'
import { nodeTypes } from '../personOrDepartment'

/** Who has which rule. */

export const flatMembers = (members: RuleMember[] | null | undefined): RuleMember[] =>
  (members ?? []).flatMap(({ children, ...member }) => [member, ...flatMembers(children)])

/** Came with a department that is gone: counts until they have another one with a rule. */
export interface Heir {
  isHeir?: boolean
}
const sets = new WeakMap<object, { people: Set<string>; heirs: Set<string>; departments: Set<string> }>()
/** Lists of thousands are asked for everybody: each is read once. */
const setsOf = (members: RuleMember[]) => {
  const known = sets.get(members)
  if (known) return known
  const all = flatMembers(members)
  const ids = (isMeant: (member: RuleMember) => boolean) =>
    new Set(all.filter(isMeant).map(({ objectId }) => String(objectId)))
  const isHeir = (member: RuleMember) => !!(member as Heir).isHeir
  const found = {
    people: ids(it => it.objectType === nodeTypes.person && !isHeir(it)),
    heirs: ids(isHeir),
    departments: ids(it => it.objectType !== nodeTypes.person),
  }
  sets.set(members, found)
  return found
}

export const left = new WeakMap<Id[], Set<string>>()
const idsOf = (ids: Id[]) => {
  const found = left.get(ids) ?? new Set(ids.map(String))
  left.set(ids, found)
  return found
}

export interface Employed {
  id: Id
  /** The nearest first, up to the organization's top. */
  departments: Id[]
}
type Bound = ClockRule & { /** People of chosen departments whom the list leaves out. */ leftOut?: Id[] }

/** How near a list names this person: 0 themselves, then their departments; undefined when it doesn't. */
const nearness = (members: RuleMember[] | null, { id, departments }: Employed, leftOut?: Id[]) => {
  if (!members?.length) return
  const listed = setsOf(members)
  if (listed.people.has(String(id))) return 0
  if (leftOut && idsOf(leftOut).has(String(id))) return
  const at = departments.findIndex(department => listed.departments.has(String(department)))
  // The organization itself comes last.
  if (listed.heirs.has(String(id)) && (at < 0 || at === departments.length - 1)) return departments.length - 0.5
  return at < 0 ? undefined : at + 1
}

/** Their own entry counts, else that of the nearest department. */
export const ruleFor = <T extends Bound>(person: Employed, rules: T[]): { commute?: T; outside?: T } => {
  const nearest = (wanted: T[]) => {
    const found = wanted.flatMap(rule => {
      const near = nearness(rule.ruleMembers, person, rule.leftOut)
      return near === undefined ? [] : [{ rule, near }]
    })
    return found.sort((one, other) => one.near - other.near)[0]?.rule
  }
  return {
    commute: nearest(rules.filter(rule => rule.clockType !== outOfOffice)),
    outside: nearest(rules.filter(rule => rule.clockType === outOfOffice)),
  }
}
export const isSpared = (rule: ClockRule, person: Employed) => nearness(rule.ruleWhiteList, person) !== undefined
