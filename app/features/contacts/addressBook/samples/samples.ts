import type { AddressBookNode } from '~/model/records/people'
import { nodeTypes } from '~/model/rules/personOrDepartment'

/** What the two pages show until invitations reach beyond the own organization. */
export const department: AddressBookNode[] = [
  { id: 101, type: nodeTypes.person, name: '张晓明' },
  { id: 102, type: nodeTypes.person, name: '李文博' },
  { id: 103, type: nodeTypes.department, name: '市场部' },
  { id: 104, type: nodeTypes.department, name: '技术部' },
]
export const organizations: AddressBookNode[] = [
  '示例集团',
  '示例科技有限公司',
  '示例文化有限公司',
  '示例物业有限公司',
].map((name, at) => ({
  id: at + 1,
  type: nodeTypes.department,
  name,
  children: department,
}))
