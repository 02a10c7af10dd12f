import type { AddressBookNode } from '~/model/records/people'

type Nodes = AddressBookNode[]
const same = (one: AddressBookNode, other: AddressBookNode) => one.id === other.id && one.type === other.type
export const keyOf = ({ id, type }: AddressBookNode) => `${id}-${type}`

const collect = (nodes: Nodes | undefined, into: Set<string>) => {
  for (const node of nodes ?? []) {
    into.add(keyOf(node))
    collect(node.children, into)
  }
  return into
}

/** Keys of everything that these nodes hold, themselves included. */
export const within = (nodes: Nodes) => collect(nodes, new Set())

/** The selection without these nodes: a department that holds one gives way to all else that it holds. */
export const without = (selection: Nodes, nodes: Nodes): Nodes => {
  const gone = within(nodes)
  const named = new Set(nodes.map(keyOf))
  const rest = (entry: AddressBookNode): Nodes => {
    if (gone.has(keyOf(entry))) return []
    const holds = [...within(entry.children ?? [])].some(key => named.has(key))
    return holds ? entry.children!.flatMap(rest) : [entry]
  }
  return selection.flatMap(rest)
}

/** The selection together with these nodes, each once; what lies below them is part of them. */
export const withAll = (selection: Nodes, nodes: Nodes): Nodes => {
  const below = within(nodes.flatMap(({ children }) => children ?? []))
  const known = within(selection)
  return [...selection.filter(entry => !below.has(keyOf(entry))), ...nodes.filter(node => !known.has(keyOf(node)))]
}

/** What a tap on a row's mark makes of the selection. */
export const toggled = (selection: Nodes, node: AddressBookNode, single: boolean): Nodes => {
  if (single) return selection.some(entry => same(entry, node)) ? [] : [node]
  return within(selection).has(keyOf(node)) ? without(selection, [node]) : withAll(selection, [node])
}

export const holdsAll = (selection: Nodes, nodes: Nodes) => {
  const held = within(selection)
  return nodes.length > 0 && nodes.every(node => held.has(keyOf(node)))
}
