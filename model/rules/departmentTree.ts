import { nodeTypes } from './personOrDepartment'

/** What the walks below need of an address-book node. */
interface Node {
  id: number | string
  type: number
  name: string
  children?: Node[] | null
}

const search = <T extends Node>(tree: T[] | undefined | null, wanted: (node: T) => boolean): T | null => {
  for (const node of tree ?? []) {
    const found = wanted(node) ? node : search(node.children as T[], wanted)
    if (found) return found
  }
  return null
}

/** The department of this id, at any depth. */
export const findDataById = <T extends Node>(tree: T[], id: T['id']) =>
  search(tree, node => node.id === id && node.type === nodeTypes.department)

export const getList = <T extends Node>(tree: T[], id: T['id']) => search(tree, node => node.id === id)

/** A copy without the nodes of this id and all below them. */
export const delList = <T extends Node>(tree: T[] | undefined | null, id: T['id']): T[] =>
  (tree ?? []).filter(node => node.id !== id).map(node => ({ ...node, children: delList(node.children as T[], id) }))

/** All persons, flat. */
export const eliminateSection = <T extends Node>(tree: T[] | undefined | null): T[] =>
  (tree ?? []).flatMap(node => [
    ...(node.type === nodeTypes.person ? [node] : []),
    ...eliminateSection(node.children as T[]),
  ])

/** Chosen for somebody who stands directly under the organization. */
export const noDepartment = '无'

/** The departments alone; `addNone` puts a "none" at the end. */
export const eliminate = <T extends Node>(tree: T[], addNone = false): T[] => [
  ...tree
    .filter(node => node.type !== nodeTypes.person)
    .map(node => (node.children?.length ? { ...node, children: eliminate(node.children as T[]) } : { ...node })),
  ...(addNone ? [{ type: nodeTypes.department, id: -1, name: noDepartment } as T] : []),
]

/** Said to whoever would add one at the top of a company. */
export const mayAddNone = '仅组织机构管理员或人事管理员可以添加部门'
