/*
 * Maps addresses under the shared `path` prefix to pages that load only when their import function
 * is called. Two addresses, areaList and PlantList, open the same component.
 */
import type { Pages } from '~/app/pages'
import { path } from './names'

export default {
  [`${path}LayOut`]: () => import('./setup/SetupPage.vue'),
  [`${path}ReviseGear`]: () => import('./setup/ChangePage.vue'),
  [`${path}AddRule`]: () => import('./setup/RulePage.vue'),
  [`${path}AddArea`]: () => import('./areas/AreaForm.vue'),
  [`${path}AddPlant`]: () => import('./areas/JoinPage.vue'),
  [`${path}areaList`]: () => import('./areas/AreaPage.vue'),
  [`${path}PlantList`]: () => import('./areas/AreaPage.vue'),
  [`${path}plantdetail`]: () => import('./history/DevicePage.vue'),
} satisfies Pages
