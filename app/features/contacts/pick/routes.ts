import type { Pages } from '~/app/pages'

const people = () => import('./PeoplePicker.vue')
const organizations = () => import('./OrganizationPicker.vue')
const tree = () => import('./TreePicker.vue')

export default {
  '/subpkgApprove/pages/selectPeople/selectPeople': people,
  '/subpkgApprove/pages/selectPeople/seleceOrganization': organizations,
  '/subpkgApprove/pages/selectPeople/selectAll': tree,
  '/subpkgProject/pages/selectPeople/selectPeople': people,
  '/subpkgProject/pages/selectPeople/seleceOrganization': organizations,
  '/subpkgProject/pages/selectPeople/selectAll': tree,
  '/subpkg2/pages/directory/directory': tree,
  '/subpkg2/pages/clock/clock': tree,
  '/subpkg1/pages/microdisk/micPeople': () => import('./MemberPicker.vue'),
} satisfies Pages
