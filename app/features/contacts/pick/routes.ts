import type { Id } from '~/model/api/service'
import type { PickedMember } from '~/app/common/people/pickedMembers'
import type { PickerQuery, PickName } from '~/app/common/people/pickerPages'
import type { ForPage } from '~/app/frame/pageWork'
import type { PagesOf } from '~/app/pages'

interface MemberQuery extends ForPage {
  picker?: PickName
  /** 0 only shows the members, 1 those of a space, 2 and 3 of a file, 4 of a form; above that a picker is named. */
  micPermission?: number
  /** Goes to whoever is picked. */
  fileObj?: { id: Id; url: string; name: string }
  /** Of what has these members. */
  id?: Id
  ownerId?: Id
  userList?: PickedMember[]
  /** Whom to choose from, when it isn't the whole company. */
  outOf?: PickedMember[]
}

interface Queries {
  '/subpkgApprove/pages/selectPeople/selectPeople': PickerQuery
  '/subpkgApprove/pages/selectPeople/seleceOrganization': PickerQuery
  '/subpkgApprove/pages/selectPeople/selectAll': PickerQuery
  '/subpkgProject/pages/selectPeople/selectPeople': PickerQuery
  '/subpkgProject/pages/selectPeople/seleceOrganization': PickerQuery
  '/subpkgProject/pages/selectPeople/selectAll': PickerQuery
  '/subpkg2/pages/directory/directory': PickerQuery
  '/subpkg2/pages/clock/clock': PickerQuery
  '/subpkg1/pages/microdisk/micPeople': MemberQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

const people = () => import('./PeoplePicker.vue')
const organizations = () => import('./OrganizationPicker.vue')
const tree = () => import('./TreePicker.vue')

export default {
  '/subpkgApprove/pages/selectPeople/selectPeople': ['', people],
  '/subpkgApprove/pages/selectPeople/seleceOrganization': ['', organizations],
  '/subpkgApprove/pages/selectPeople/selectAll': ['', tree],
  '/subpkgProject/pages/selectPeople/selectPeople': ['', people],
  '/subpkgProject/pages/selectPeople/seleceOrganization': ['', organizations],
  '/subpkgProject/pages/selectPeople/selectAll': ['', tree],
  '/subpkg2/pages/directory/directory': ['企业通讯录', tree],
  '/subpkg2/pages/clock/clock': ['', tree],
  '/subpkg1/pages/microdisk/micPeople': ['人员列表', () => import('./MemberPicker.vue')],
} satisfies PagesOf<Queries>
