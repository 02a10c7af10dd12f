import type { Pages } from '~/app/pages'

export default {
  '/subpkg2/pages/addressBook/inviteOrganization': () => import('./OrganizationPage.vue'),
  '/subpkg2/pages/addressBook/inviteDepartment': () => import('./DepartmentPage.vue'),
} satisfies Pages
