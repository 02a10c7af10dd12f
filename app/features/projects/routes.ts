import type { Pages } from '~/app/pages'

const project = '/subpkgProject/pages/'

export default {
  '/subpkgProject2/pages/ProgramManagement/ProgramManagement': () => import('./hub/HubPage.vue'),
  [`${project}projectManagement/projectManagement`]: () => import('./register/ListPage.vue'),
  [`${project}projectManagement/projectEstablish`]: () => import('./register/CreatePage.vue'),
  [`${project}projectManagement/projectAllDetail`]: () => import('./register/DetailPage.vue'),
  [`${project}projectManagement/projectChangeDetail`]: () => import('./register/ChangePage.vue'),
} satisfies Pages
