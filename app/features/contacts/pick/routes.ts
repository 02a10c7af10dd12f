import type { Pages } from '~/app/pages'

export default {
  '/subpkgApprove/pages/selectPeople/selectPeople': () => import('./PeoplePicker.vue'),
  '/subpkgApprove/pages/selectPeople/seleceOrganization': () => import('./OrganizationPicker.vue'),
  '/subpkgApprove/pages/selectPeople/selectAll': () => import('./FieldPicker.vue'),
  '/subpkg2/pages/directory/directory': () => import('./DirectoryPicker.vue'),
  '/subpkg1/pages/microdisk/micPeople': () => import('./MemberPicker.vue'),
} satisfies Pages
