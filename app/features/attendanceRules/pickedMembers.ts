import type { Id } from '~/model/api/service'
import type { RuleMember } from '~/model/records/attendance'
import { flatMembers } from '~/model/rules/attendance/ruleOfPerson'
import { nodeTypes } from '~/model/rules/personOrDepartment'

/** People and departments as the address book gives them; `ruleId` on those that the rule has already. */
export type Node = {
  id?: Id
  type?: number
  name?: string
  departmentName?: string
  ruleId?: Id
  children?: Node[]
}

export const nodesOf = (members: RuleMember[] | null | undefined): Node[] =>
  flatMembers(members).map(({ objectId, objectType, objectName, departmentName, ruleId }) => ({
    id: objectId,
    type: objectType,
    name: objectName,
    departmentName,
    ruleId,
  }))

/** A department stands for itself and for everybody below it. */
export const membersOf = (nodes: Node[] = []): RuleMember[] =>
  nodes.flatMap(({ id, type, name, ruleId, children }) => [
    { objectType: type!, objectId: id!, objectName: name, ...(ruleId ? { ruleId } : {}) },
    ...membersOf(children),
  ])

/** Who is bound by name: people below a chosen department go with it. */
export const namedIn = (nodes: Node[] = []): RuleMember[] => {
  const departments = (list: Node[] = []): Node[] =>
    list.flatMap(({ children, ...node }) => (node.type === nodeTypes.person ? [] : [node, ...departments(children)]))
  return membersOf([...nodes.filter(({ type }) => type === nodeTypes.person), ...departments(nodes)])
}

export const peopleOf = (nodes: Node[] = []): Node[] =>
  nodes.flatMap(node => [...(node.type === nodeTypes.person ? [node] : []), ...peopleOf(node.children)])
