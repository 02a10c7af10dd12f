import type { Id } from '~/model/api/service'
import type { InspectionFault, InspectionLog, InspectionTask, PointLog, TaskPoint } from '~/model/records/inspection'
import type { PagesOf, Tool } from '~/app/pages'

interface AtPoint {
  data: TaskPoint
  taskId: Id
}
interface Found extends AtPoint {
  /** One stay at the point: what was typed there goes on after a slip of the finger, and says nothing about the next round. */
  stay?: number
}

interface Queries {
  '/subpkg1/pages/inspection/ordinary/index': Tool & { copyIndex?: number }
  '/subpkg1/pages/inspection/ordinary/pointList': { data: InspectionTask }
  '/subpkg1/pages/inspection/ordinary/setting': AtPoint & { sancQrCode?: 1 }
  '/subpkg1/pages/inspection/ordinary/patrol': Found
  '/subpkg1/pages/inspection/ordinary/patrolRecord': AtPoint
  '/subpkg1/pages/inspection/ordinary/patrolDetail': { data: PointLog }
  '/subpkg1/pages/inspection/ordinary/malfunction': Found
  '/subpkg1/pages/inspection/ordinary/maintenance': { data: InspectionFault }
  '/subpkg1/pages/inspection/ordinary/pointCopyList': { data: InspectionLog }
  '/subpkg1/pages/inspection/ordinary/taskRecord': AtPoint & { count: number }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg1/pages/inspection/ordinary/index': () => import('./OwnTasksPage.vue'),
  '/subpkg1/pages/inspection/ordinary/pointList': () => import('./TaskPointsPage.vue'),
  '/subpkg1/pages/inspection/ordinary/setting': () => import('./PointPage.vue'),
  '/subpkg1/pages/inspection/ordinary/patrol': () => import('./CheckInForm.vue'),
  '/subpkg1/pages/inspection/ordinary/patrolRecord': () => import('./CheckInsPage.vue'),
  '/subpkg1/pages/inspection/ordinary/patrolDetail': () => import('./CheckInPage.vue'),
  '/subpkg1/pages/inspection/ordinary/malfunction': () => import('./ReportFaultForm.vue'),
  '/subpkg1/pages/inspection/ordinary/maintenance': () => import('./RepairDoneForm.vue'),
  '/subpkg1/pages/inspection/ordinary/pointCopyList': () => import('./ReportedPatrolPage.vue'),
  '/subpkg1/pages/inspection/ordinary/taskRecord': () => import('./ReportedPointPage.vue'),
} satisfies PagesOf<Queries>
