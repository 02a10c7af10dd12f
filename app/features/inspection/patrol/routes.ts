/*
 * Ties the addresses of the patrolman's pages to a title, a loader and, for some, a header button.
 * Queries says what each address is opened with, and the table is checked against it by satisfies
 * when compiling. The same Queries flow into Addresses of the pages module, which makes them known
 * beyond this table.
 */
import type { Id } from '~/model/api/service'
import type { InspectionFault, InspectionLog, InspectionTask, PointLog, TaskPoint } from '~/model/records/inspection'
import type { PagesOf, Tool } from '~/app/pages'

/**
 * The whole point travels along, not just its id; the task's id comes separately.
 */
interface AtPoint {
  data: TaskPoint
  taskId: Id
}

interface Queries {
  '/subpkg1/pages/inspection/ordinary/index': Tool & { copyIndex?: number }
  '/subpkg1/pages/inspection/ordinary/pointList': { data: InspectionTask }
  '/subpkg1/pages/inspection/ordinary/setting': AtPoint & { sancQrCode?: 1 }
  '/subpkg1/pages/inspection/ordinary/patrol': AtPoint
  '/subpkg1/pages/inspection/ordinary/patrolRecord': AtPoint
  '/subpkg1/pages/inspection/ordinary/patrolDetail': { data: PointLog }
  '/subpkg1/pages/inspection/ordinary/malfunction': AtPoint
  '/subpkg1/pages/inspection/ordinary/maintenance': { data: InspectionFault }
  '/subpkg1/pages/inspection/ordinary/pointCopyList': { data: InspectionLog }
  '/subpkg1/pages/inspection/ordinary/taskRecord': AtPoint & { count: number }
}
/**
 * Merges into the interface there and leaves nothing at run time. Another interface merged in with
 * a different query for the same address would not compile.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * Each page is imported only when its function is called. Titles repeat, as with 点位列表, so only the
 * address tells pages apart.
 */
export default {
  '/subpkg1/pages/inspection/ordinary/index': ['巡更任务', () => import('./OwnTasksPage.vue')],
  '/subpkg1/pages/inspection/ordinary/pointList': [
    '点位列表',
    () => import('./TaskPointsPage.vue'),
    { button: 'scan' },
  ],
  '/subpkg1/pages/inspection/ordinary/setting': ['巡更任务', () => import('./PointPage.vue')],
  '/subpkg1/pages/inspection/ordinary/patrol': ['巡更打卡', () => import('./CheckInForm.vue'), { button: 'records' }],
  '/subpkg1/pages/inspection/ordinary/patrolRecord': ['巡更打卡记录', () => import('./CheckInsPage.vue')],
  '/subpkg1/pages/inspection/ordinary/patrolDetail': ['巡更打卡详情', () => import('./CheckInPage.vue')],
  '/subpkg1/pages/inspection/ordinary/malfunction': ['故障报修', () => import('./ReportFaultForm.vue')],
  '/subpkg1/pages/inspection/ordinary/maintenance': ['维修登记', () => import('./RepairDoneForm.vue')],
  '/subpkg1/pages/inspection/ordinary/pointCopyList': ['点位列表', () => import('./ReportedPatrolPage.vue')],
  '/subpkg1/pages/inspection/ordinary/taskRecord': ['任务记录', () => import('./ReportedPointPage.vue')],
} satisfies PagesOf<Queries>
