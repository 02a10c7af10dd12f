import type { Id } from '~/model/api/service'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { placedName, shortPlace } from '~/model/rules/placedNames'

/** People reach a page as nodes of the address book, as members and as creators of something. */
export interface Person {
  id?: Id
  userId?: Id
  memberId?: Id
  type?: number
  name?: string
  memberName?: string
  userName?: string
  creatorName?: string
  avatar?: string
  memberAvatar?: string
  userAvatar?: string
  creatorAvatar?: string
  departmentName?: string
  /** Of a node: its departments, from the top. */
  path?: string
  isNamesake?: boolean
  organizationName?: string
  hasLeft?: boolean
}

export const personOf = (it: Person) => ({
  id: it.memberId ?? it.userId ?? it.id,
  name: it.name ?? it.memberName ?? it.userName ?? it.creatorName ?? '',
  avatar: it.avatar ?? it.memberAvatar ?? it.userAvatar ?? it.creatorAvatar ?? '',
  isDepartment: it.type === nodeTypes.department,
})

interface Group extends Person {
  children?: Group[] | null
}
const idsIn = (chosen: readonly Group[]): unknown[] =>
  chosen.flatMap(it => [...(it.type === nodeTypes.department ? [] : [personOf(it).id]), ...idsIn(it.children ?? [])])
/** How many people were chosen, those of whole departments included; somebody may work in two. */
export const headsIn = (chosen: readonly Group[]) => new Set(idsIn(chosen)).size

/** What tells them from others of their name, in few letters. */
const placeOf = ({ path, departmentName = path, organizationName }: Person) =>
  shortPlace(departmentName) || organizationName
/** For a question that names nobody else. */
export const whoIs = (person: Person) => placedName(personOf(person).name, placeOf(person))

/** Of these texts, those that occur more than once. */
const twiceIn = (texts: string[]) => {
  const seen = new Set<string>()
  return new Set(texts.filter(text => seen.has(text) || !seen.add(text)))
}

/**
 * For where there is little more room than for names: of somebody who shares theirs it says where they work, and of two
 * whose departments are called alike for which company.
 */
export const toldApart = <T extends Person>(people: readonly T[]) => {
  const [names, places] = [twiceIn(people.map(it => personOf(it).name)), twiceIn(people.map(whoIs))]
  return people.map(entry => {
    const person = personOf(entry)
    const place = (places.has(whoIs(entry)) && entry.organizationName) || placeOf(entry)
    return { entry, ...person, place: entry.isNamesake || names.has(person.name) ? place : undefined }
  })
}

/** One of them is to be chosen, or named. */
export const optionsOf = (people: readonly Person[]) =>
  toldApart(people).map(({ id, name, place }) => ({ code: id!, name: placedName(name, place) }))
