import { inspectionApi } from '~/model/api'
import type { InspectionTask } from '~/model/records/inspection'
import { fetchQrReader } from '~/app/common/gadgets/readQrCode'
import { fetchPreview } from '~/app/common/openDocuments'
import { fetchColleagues } from '~/app/common/people/colleagues'
import { members } from '~/app/common/people/pickerPages'
import { pages } from '~/app/pages'
import { reportFault } from '~/app/frame/appFaults'
import { keepApp } from '~/app/frame/keepApp'
import { keep, toKeep } from './offlineTasks'

const parts = [
  () => import('./OwnTasksPage.vue'),
  () => import('./TaskPointsPage.vue'),
  () => import('~/app/common/gadgets/Scanner.vue'),
  () => import('./PointPage.vue'),
  () => import('./CheckInForm.vue'),
  () => import('~/app/common/form/sheets/WheelSheet.vue'),
  () => import('~/app/common/upload/Upload.vue'),
  // Whoever takes a photo looks whether it is sharp.
  fetchPreview,
  () => import('./ReportFaultForm.vue'),
  pages[members][1],
  fetchColleagues,
]
export const fetchParts = async () => {
  // On a first visit nothing would open them yet.
  const opens = keepApp()
  // The largest of all, and without it nobody gets past the first label.
  const reader = fetchQrReader().catch(reportFault)
  for (const part of parts) await part().catch(reportFault)
  await Promise.all([reader, opens])
  // Also what came before the worker.
  await keepApp()
}
const fetchPoints = async (tasks: InspectionTask[]) => {
  for (const task of tasks) {
    const reply = await inspectionApi.getTasksPoints(task.id).catch(reportFault)
    if (reply?.code === 0) keep(task.id, toKeep(task, reply.data))
  }
}
/** All that a walk needs comes while there still is a network. */
export const fetchWalks = (tasks: InspectionTask[]) => Promise.all([fetchParts(), fetchPoints(tasks)])
