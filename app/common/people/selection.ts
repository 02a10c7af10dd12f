import type { AddressBookNode } from '~/model/records/people'

const same = (one: AddressBookNode, other: AddressBookNode) => one.id === other.id && one.type === other.type
export const keyOf = ({ id, type }: AddressBookNode) => `${id}-${type}`

const collect = (nodes: AddressBookNode[] | undefined, into: Set<string>) => {
  for (const node of nodes ?? []) {
    into.add(keyOf(node))
    collect(node.children, into)
  }
  return into
}

/** Keys of everything that these nodes hold, themselves included. */
export const within = (nodes: AddressBookNode[]) => collect(nodes, new Set())

/** The selection without these nodes and whatever lies below them. */
export const without = (selection: AddressBookNode[], nodes: AddressBookNode[]) => {
  const gone = within(nodes)
  return selection.filter(entry => !gone.has(keyOf(entry)))
}

/** The selection together with these nodes, each once. */
export const withAll = (selection: AddressBookNode[], nodes: AddressBookNode[]) => {
  const known = new Set(selection.map(keyOf))
  return [...selection, ...nodes.filter(node => !known.has(keyOf(node)))]
}

/** What a tap on a row's mark makes of the selection. */
export const toggled = (selection: AddressBookNode[], node: AddressBookNode, single: boolean) =>
  selection.some(entry => same(entry, node)) ? without(selection, [node]) : [...(single ? [] : selection), node]

export const holdsAll = (selection: AddressBookNode[], nodes: AddressBookNode[]) => {
  const held = new Set(selection.map(keyOf))
  return nodes.length > 0 && nodes.every(node => held.has(keyOf(node)))
}
