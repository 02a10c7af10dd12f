import { fetchReader } from '~/app/common/gadgets/read'

const parts = [
  () => import('~/app/common/gadgets/Scanner.vue'),
  () => import('./PointPage.vue'),
  () => import('./CheckForm.vue'),
  () => import('./FaultForm.vue'),
  () => import('~/app/common/upload/Upload.vue'),
  () => import('~/app/common/form/sheets/WheelSheet.vue'),
  fetchReader,
]
/** All that a walk needs comes while there still is a network. */
export const fetchWalk = async () => {
  for (const part of parts) await part().catch(() => {})
}
